#include "editor/CFenwrightGUI.h"

#include <QtCore/QThread>

#include "editor/CFenwrightController.h"
#include "editor/CFenwrightKeyboardController.h"
#include "editor/CallAction.h"
#include "editor/MultiPurposeDisplay.h"
#include "editor/ShowAlertAction.h"
#include "editor/forms/ui_MainFrame.h"
#include "editor/learnMenu.h"
#include "kxQtGUI/kxApplication.h"
#include "plugin/QDataStreamQt43.h"
#include "synth/CFenwrightDSP.h"

namespace {

constexpr char incompatiblePage[] = "IncompatibleSettingsPage";  // of no type: the page area stays empty

int editorCount = 0;  // of all instances

}  // namespace

CFenwrightGUI::CFenwrightGUI(CFenwrightPlugin& plugin)
    : plugin_(plugin),
      frame_(std::make_unique<Ui_MainFrame>()),
      dispatcher_(std::make_unique<Dispatcher>(plugin.router()->root())),
      controller_(std::make_unique<CFenwrightController>(plugin.router()->root(), plugin)),
      assignmentFiles_(*plugin.assignments()) {
    ++editorCount;
    frame_->setupUi(this);
    // Where widgets look for them.
    frame_->PluginFrame->setProperty("dispatcher", QVariant::fromValue<void*>(dispatcher_.get()));
    frame_->PluginFrame->setProperty("router", QVariant::fromValue<void*>(&router()));

    router().setDispatcher(dispatcher_.get());
    connect(dispatcher_.get(), &Dispatcher::beginValueChange, &router(), &Router::touchParameter);
    connect(dispatcher_.get(), &Dispatcher::valueChanged, &router(), &Router::editParameter);
    connect(dispatcher_.get(), &Dispatcher::endValueChange, &router(), &Router::releaseParameter);
    connect(dispatcher_.get(), &Dispatcher::stateChanged, &router(), &Router::activateCompareLight);
    connect(dispatcher_.get(), &Dispatcher::automationStateRequested, &router(), &Router::resendAutomationState);
    connect(dispatcher_.get(), &Dispatcher::someValueChanged, &router(), &Router::onSomeValueChanged);
    connect(dispatcher_.get(), &Dispatcher::contextMenuRequested, this, &CFenwrightGUI::contextMenuRequested);

    connect(controller_.get(), &CFenwrightController::pageCreated, &router(), &Router::resetAutomationLightsFromCache);
    controller_->addAction(incompatiblePage, std::make_unique<CreatePageAction>(*controller_, incompatiblePage));
    addAssignmentActions();

    auto* root = dynamic_cast<CFenwrightDSP*>(router().root());
    if (!root || !root->enginePatch()) return;
    keyboards_ = std::make_unique<CFenwrightKeyboardController>(*root, root->enginePatch()->heldNotes());
    keyboards_->setPitchWheelName("PitchWheel");
    connect(controller_.get(), &CFenwrightController::pageCreated, keyboards_.get(),
            [this] { keyboards_->attach(*this); });
    connect(controller_.get(), &CFenwrightController::pageAboutToBeDestroyed, keyboards_.get(),
            &CFenwrightKeyboardController::detach);
}

CFenwrightGUI::~CFenwrightGUI() {
    if (--editorCount == 0) ShowAlertAction::closeAll();
}

void CFenwrightGUI::addAssignmentActions() {
    const auto add = [this](const char* name, auto work) {
        controller_->addAction(name, std::make_unique<CallAction>([=, this] { work(assignmentFiles_, this); }));
    };
    add("LoadAssignments", [](AssignmentFiles& files, QWidget* window) { files.load(window); });
    add("SaveAssignments", [](AssignmentFiles& files, QWidget* window) { files.save(window); });
    add("ResetAssignments", [](AssignmentFiles& files, QWidget*) { files.reset(); });
}

QWidget& CFenwrightGUI::pluginFrame() const {
    return *frame_->PluginFrame;
}

void CFenwrightGUI::editRootParameter(int index, double value) {
    kxDSP* root = router().root();
    const float before = root->getParameter(index);
    root->setParameter(index, static_cast<float>(value));  // which holds it to 0..1
    const float now = root->getParameter(index);
    // An envelope's handle that is dragged straight up asks for its time too.
    if (controller_->display && now != before) controller_->display->someValueChanged(root, index);
    router().editParameter(root, index, now);
}

void CFenwrightGUI::reparent(void* hostWindow, int dx, int dy) {
    QtGui::reparent(hostWindow, dx, dy);
    if (plugin_.isIncompatibleSettings()) controller_->showPageByAction(incompatiblePage);
    if (automation() && automation()->parameterClicked(-1))  // the host has a menu for its automation
        connect(qobject_cast<kxApplication*>(qApp), &kxApplication::requestAutomationAt, this,
                &CFenwrightGUI::automationRequestedAt, Qt::UniqueConnection);
}

void CFenwrightGUI::detach() {
    disconnect(qApp, nullptr, this, nullptr);
    QtGui::detach();
}

void CFenwrightGUI::idle() {
    dispatcher_->poll();
    if (std::exchange(isFirstIdle_, false)) controller_->showInfoText("Zelk");
    const auto moved = assignments().takeLastApplied();
    if (keyboards_) keyboards_->idle();
    if (moved.node && controller_->display) controller_->display->someValueChanged(moved.node, moved.parameterIndex);
    QtGui::idle();
}

void CFenwrightGUI::parameterChanged(int index, float value) {
    router().setParameter(index, value);
}

void CFenwrightGUI::highlightControl(int index, int colour) {
    router().setAutomationState(index, colour);
}

int CFenwrightGUI::getControlIndexFromPoint(int x, int y) {
    QWidget* control = childAt(x, y);
    if (!control || control->property("automationLayer").toInt() <= 0) return -1;
    for (const kxDSP::kxParameter& parameter : dispatcher_->getConnectedParameters(control))
        if (const int index = router().indexOf(parameter.node, parameter.index); index >= 0) return index;
    return -1;
}

zovPlugin::IAutomationInterface* CFenwrightGUI::automation() const {
    return dynamic_cast<zovPlugin::IAutomationInterface*>(plugin_.queryInterface(zov::InterfaceId::Automation));
}

void CFenwrightGUI::automationRequestedAt(QWidget* receiver, QPoint pos) {
    if (!isAncestorOf(receiver)) return;  // another instance's editor
    const QPoint point = receiver->mapTo(this, pos);
    if (const int index = getControlIndexFromPoint(point.x(), point.y()); index >= 0)
        automation()->parameterClicked(index);
}

void CFenwrightGUI::contextMenuRequested(zovPlugin::IDSPInterface* dsp, long parameterIndex, QPoint pos) {
    if (learnMenu_) learnMenu_->deleteLater();
    learnMenu_ = new kxContextMenu(this);
    learnMenu_->colours = menuColours_;
    learnMenu_->applyColorScheme();
    if (fillLearnMenu(*learnMenu_, assignments(), dsp, static_cast<int>(parameterIndex))) learnMenu_->popup(pos);
}

// The host frees its bytes right after the call.
bool CFenwrightGUI::restoreState(const char* bytes, long length, bool isPreset) {
    const auto restore = [this, isPreset, copy = QByteArray(bytes, static_cast<int>(length))] {
        QDataStreamQt43 stream(copy);
        controller_->restoreState(stream, isPreset);
    };
    if (QThread::currentThread() == thread())
        restore();
    else
        QMetaObject::invokeMethod(this, restore, Qt::QueuedConnection);
    return true;
}

const char* CFenwrightGUI::saveState(int& length) {
    savedState_.clear();
    QDataStreamQt43 stream(&savedState_, QIODevice::WriteOnly);
    controller_->saveState(stream);
    length = savedState_.size();
    return savedState_.isEmpty() ? nullptr : savedState_.constData();
}

void CFenwrightGUI::setSettingsCompatible(bool compatible) {
    if (!compatible)
        controller_->showPageDelayed(incompatiblePage);
    else if (controller_->pageAction() == incompatiblePage)
        controller_->showPageDelayed(CFenwrightController::defaultPageAction);
}

void CFenwrightGUI::aboutToClose() {
    assignmentFiles_.saveLast();
    keyboards_.reset();
}
