// The editor's node "FW_Controller": its actions open pages, of which one is visible at a time.
#pragma once

#include <QtCore/QDataStream>
#include <QtCore/QMap>
#include <QtCore/QPointer>

#include "editor/ActionNode.h"
#include "editor/Page.h"

class CFenwrightPlugin;
class InstanceAssignments;
class MultiPurposeDisplay;

class CFenwrightController : public QObject, public ActionNode {
    Q_OBJECT
public:
    static constexpr char defaultPageAction[] = "_defaultpage_";  // whatever the window has chosen

    CFenwrightController(zov::Node* parent, CFenwrightPlugin& plugin);
    ~CFenwrightController() override;

    // Set by the window before the first page.
    QWidget* pageContainer = nullptr;
    QString defaultPage;  // the action that defaultPageAction stands for
    QPointer<MultiPurposeDisplay> display;

    Page* page() const { return page_; }
    QString pageName() const { return pageName_; }      // its type, kept even when there is no page of that type
    QString pageAction() const { return pageAction_; }  // the action that opened it

    Page* showPage(const QString& typeName);  // closes the one before; an empty name does only that
    Page* openPage(const Action& action, const QString& typeName);
    virtual void showPageByAction(const QString& name);
    void returnToPage(const QString& name);     // by its action; the page keeps its own way back
    void showPageDelayed(const QString& name);  // from the event loop
    void showInfoText(const QString& text);     // in the header

    // The page and what each page keeps.
    virtual void saveState(QDataStream& stream);  // writes nothing without a page
    virtual void restoreState(QDataStream& stream, bool fromPreset);

public slots:
    void loadItem(int callerId, QString path, int actionType);  // a preset, for a browser that has no other loader

signals:
    void pageCreated();  // after each switch, also to no page
    void pageAboutToBeDestroyed();

protected:
    CFenwrightPlugin& plugin_;

private:
    void closePage();
    void storePageState();

    QPointer<Page> page_;
    QString pageName_, pageAction_;
    QMap<QString, QByteArray> pageStates_;  // by type name
};

// Opens a page and binds it to the node, if there is one.
class CreatePageAction : public Action {
    Q_OBJECT
public:
    CreatePageAction(CFenwrightController& controller, QString page, zovPlugin::IDSPInterface* dsp = nullptr)
        : controller_(controller), page_(std::move(page)), dsp_(dsp) {}
    bool trigger() override;

protected:
    void open();

    CFenwrightController& controller_;
    const QString page_;
    zovPlugin::IDSPInterface* const dsp_;
};

// Once more goes back to the page before.
class TogglePageAction final : public CreatePageAction {
    Q_OBJECT
public:
    using CreatePageAction::CreatePageAction;
    void setReturnPage(const QString& action) { returnPage_ = action; }
    bool trigger() override;

private:
    QString returnPage_;
};
