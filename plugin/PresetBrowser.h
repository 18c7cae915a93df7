// The preset files below one folder: listed, offered as a menu, stepped through. Whoever listens to loadItem() loads
// them.
#pragma once

#include <QtCore/QObject>
#include <QtCore/QPointer>
#include <QtCore/QSet>
#include <QtCore/QStringList>
#include <QtWidgets/QMenu>
#include <array>
#include <map>
#include <vector>

#include "framework/realtime.h"

// A preset's path is the one that menus show, relative to the folder and without extension. Every name in it ends
// before its first dot, so that several files may share a path; menus then show whole names.
//
// Each preset can be loaded in several ways, its variants, told apart by the ending of their menu entries; a mask has a
// bit for each of those to offer. Callers, such as two preset displays, each have a current preset, known by their
// number. User-interface thread only.
class PresetBrowser : public QObject {
    Q_OBJECT
public:
    PresetBrowser(const QString& product, const QString& extension, const QStringList& variants, const QString& folder);
    ~PresetBrowser() override;

    const QString& presetFolder() const { return root_; }  // ends with "/"; empty when there is none
    void rescan();
    void setOutdated() { outdated_ = true; }  // rescans when the list is next used
    int itemCount() const { return static_cast<int>(items_.size()); }
    int currentIndex() const { return currentIndex_; }  // selected last; any thread
    QString itemName(int index) const;                  // empty outside the list, as the next one
    QString itemPath(int index) const;
    int indexOfName(const QString& name) const;  // whatever the case; 0 when there is none

    QString findItemPath(const QString& key) const;  // the file that loadItem() meant
    // The file of caller 0; empty without one, and for a path that leads out of the folder: it may come from a session.
    QString currentItemPath() const;
    bool isCurrentItemCertain() const;  // its name can mean no other file
    void setCurrentItem(int callerId, const QString& name);
    // What a sound calls its file: the path in the folder without extension, once saved with "User/" before it. Where
    // that could also mean another file, it is the other way round.
    QString nameToKeep(const QString& file, bool saved) const;

    void nextPatch(int callerId, unsigned variantMask);
    void previousPatch(int callerId, unsigned variantMask);
    bool attachMenu(QMenu* menu, int callerId, unsigned variantMask);  // false when there are no presets

signals:
    void loadItem(int callerId, QString path, int actionType);  // path with extension; the variant's number
    void loadUnknownItem(QString name);
    void fixItem(QString path);

public slots:
    bool loadPatchByIndex(unsigned index);
    void itemSelected(QAction* action);

private:
    struct PresetItem {
        QString folder;  // "Bass/Deep/"
        QString name;
        QString file;  // relative to the folder, without extension
    };
    struct Current {
        QString name;       // as told
        int position = -1;  // item * variants + variant
        QString file;       // as in PresetItem; empty in doubt
    };

    void scan(const QString& folder, const QString& shownFolder, int depth, QSet<QString>& entered);
    int variantCount() const { return variants_.size(); }
    QString fileAt(int index) const { return root_ + items_[index].file + extension_; }
    // By which a sound may call it: the last one, that menus show, comes from older sessions.
    std::array<QString, 3> namesOf(int position) const;
    void step(int callerId, unsigned variantMask, int direction);
    void select(int position);
    QMenu* subMenu(QMenu* parent, const QString& title);

    const QString extension_;
    const QStringList variants_;
    QString root_;
    bool outdated_ = false;
    std::vector<PresetItem> items_;
    std::map<int, Current> current_;  // by caller
    int caller_ = -1;                 // asked last
    Relaxed<int> currentIndex_ = 0;
    std::vector<QPointer<QMenu>> subMenus_;  // of the menu attached last
};
