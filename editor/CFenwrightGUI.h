// The root of an editor: binds its widgets to the instance and keeps its state.
#pragma once

#include <QtCore/QPointer>
#include <memory>

#include "editor/AssignmentFiles.h"
#include "editor/QtGui.h"
#include "kxQtGUI/Dispatcher.h"
#include "kxQtGUI/kxContextMenu.h"
#include "plugin/CFenwrightPlugin.h"

class CFenwrightController;
class CFenwrightKeyboardController;
class Ui_MainFrame;

class CFenwrightGUI : public zov::QtGui {
    Q_OBJECT
public:
    explicit CFenwrightGUI(CFenwrightPlugin& plugin);
    ~CFenwrightGUI() override;

    CFenwrightPlugin& plugin() const { return plugin_; }
    Router& router() const { return *plugin_.router(); }
    InstanceAssignments& assignments() const { return *plugin_.assignments(); }
    Dispatcher& dispatcher() const { return *dispatcher_; }
    CFenwrightController& controller() const { return *controller_; }

    // For controls that aren't bound by a target, between touchParameter() and releaseParameter() of the router.
    void editRootParameter(int index, double value);

    void reparent(void* hostWindow, int dx, int dy) override;
    void detach() override;
    void idle() override;
    void parameterChanged(int index, float value) override;
    void highlightControl(int index, int colour) override;
    int getControlIndexFromPoint(int x, int y) override;
    bool restoreState(const char* bytes, long length, bool isPreset) override;  // from any thread
    const char* saveState(int& length) override;
    void setSettingsCompatible(bool compatible) override;
    void aboutToClose() override;

public slots:
    void automationRequestedAt(QWidget* receiver, QPoint pos);
    void contextMenuRequested(zovPlugin::IDSPInterface* dsp, long parameterIndex, QPoint pos);

protected:
    QWidget& pluginFrame() const;  // holds the product's form

    MenuColours menuColours_;

private:
    void addAssignmentActions();
    zovPlugin::IAutomationInterface* automation() const;  // null when the host has none

    CFenwrightPlugin& plugin_;
    const std::unique_ptr<Ui_MainFrame> frame_;
    std::unique_ptr<Dispatcher> dispatcher_;
    std::unique_ptr<CFenwrightController> controller_;
    AssignmentFiles assignmentFiles_;
    std::unique_ptr<CFenwrightKeyboardController> keyboards_;  // null when the root takes no notes from the editor
    QPointer<kxContextMenu> learnMenu_;
    QByteArray savedState_;
    bool isFirstIdle_ = true;
};
