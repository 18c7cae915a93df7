// What the editor's buttons do to the sound: presets, wave files, module menus and the morph's corners. Each is an
// action of the node "ZelkController" below the DSP root. Works without a window.
#pragma once

#include <QtCore/QPointer>

#include "editor/ActionNode.h"
#include "framework/keyedData.h"
#include "framework/kxDSP.h"
#include "kxQtGUI/kxContextMenu.h"
#include "plugin/PresetBrowser.h"
#include "plugin/PresetPrograms.h"
#include "plugin/editorParts.h"
#include "plugin/zovTfx.h"

class Router;

class ZelkController final : public QObject,
                             public ActionNode,
                             public PluginController,
                             public PresetPrograms,
                             private kxObserver {
    Q_OBJECT
public:
    ZelkController(CFenwrightPlugin& plugin, kxDSP& root);
    ~ZelkController() override;

    void setEditor(QWidget* editor) { editor_ = editor; }  // the parent of dialogs and menus

    PresetBrowser& presetBrowser() override { return browser_; }

    // Steps forward or back, as the number does: it names no preset.
    void programChange(int program) override;
    void loadDefaultPreset() override;

    // Presets. Paths are the browser's, with extension.
    void savePatch();
    bool loadPreset(const QString& path);  // all of it or, with false, nothing
    void stepPreset(int direction);        // to the next one that can be read
    void randomize();

    // Wave slots: 0 is the module Wave, 1 and 2 are the files of Double Wave.
    void loadWave(int slot);
    void stepWave(int slot, int direction);  // to the next file of the folder that can be loaded
    void clearWave(int slot);                // 1 or 2

    void selectMorphState(int corner);  // Shift stores it first, Alt clears it instead
    // Moves the morph position there; if it stood there already, what was turned since goes back.
    static void recallCorner(Router& router, int corner);
    void saveMorphPoints();
    void loadMorphPoints(const QString& file);

signals:
    void showInfo(QString name);  // the help text of this name

public slots:
    void loadItem(int callerId, QString path, int actionType);
    void fixItem(QString path);  // writes it anew below a folder "ZelkFixed"
    void waveSelected(QString filePath);
    void disablePreviewHasChecked(int state);  // a Qt::CheckState

private:
    // While one lives, the synth knows that a sound is on its way and nothing in it moves by itself. Nor does it
    // tell the host of changes: that is left for afterwards.
    class Loading {
    public:
        explicit Loading(kxDSP& root) : root_(root) { tell(1); }
        ~Loading() { tell(0); }
        Loading(const Loading&) = delete;
        Loading& operator=(const Loading&) = delete;

    private:
        void tell(bool isLoading);
        kxDSP& root_;
    };

    void notify(kxDSP* node, int kind, int index, float value, const void* data, int extra) override;

    bool send(int key) { return tell(root_, key); }
    bool send(int key, const QString& text) { return tell(root_, key, text.toStdString()); }  // as UTF-8
    bool send(int key, std::int32_t number) { return tell(root_, key, number); }
    QString text(int key) { return QString::fromStdString(askText(root_, key)); }
    int number(int key, int otherwise) { return ask<std::int32_t>(root_, key).value_or(otherwise); }

    bool applyState(const zovTfxData& preset, int& generation);
    bool writePreset(const QString& file);
    bool setWave(int slot, const QString& file);

    kxContextMenu* newMenu(const QString& title);
    static void popUp(QMenu* menu, const QWidget* button);
    void showPresetMenu(QWidget* button);
    void showModuleMenu(QWidget* button, int slot);
    void showMorphDiscMenu(QWidget* button);

    CFenwrightPlugin& plugin_;
    kxDSP& root_;
    kxDSPProxy rootProxy_;
    PresetBrowser browser_;
    const QString morphFolder_;
    QPointer<QWidget> editor_;
    QPointer<kxContextMenu> menu_;  // the one that was opened last
    QString unreadablePreset_;      // the browser's last choice, if it was
    int lastProgram_ = -1;
    bool randomizing_ = false;
    bool waveDialogOpen_ = false;
};
