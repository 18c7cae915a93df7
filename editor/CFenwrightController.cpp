#include "editor/CFenwrightController.h"

#include <QtCore/QTimer>
#include <QtGui/QCursor>
#include <QtGui/QPainter>
#include <QtWidgets/QLabel>
#include <QtWidgets/QToolTip>

#include "editor/BlurThread.h"
#include "editor/CallAction.h"
#include "editor/MultiPurposeDisplay.h"
#include "framework/keyedData.h"
#include "plugin/CFenwrightPlugin.h"
#include "plugin/QDataStreamQt43.h"
#include "plugin/zovTfx.h"
#include "resources/config/PluginConfig.h"

namespace {

constexpr char buildSuffix[] = ".15ceeea";
constexpr int presetNameKey = 3188;
constexpr char missingContentPage[] = "MissingContentPage";

// Skinned controls are opaque: where one reaches into a caption, it would cut the letters.
void showCaptions(const Page& page) {
    for (QLabel* caption : page.findChildren<QLabel*>()) {
        caption->setAttribute(Qt::WA_TransparentForMouseEvents);
        caption->raise();
    }
}

}  // namespace

CFenwrightController::CFenwrightController(zov::Node* parent, CFenwrightPlugin& plugin)
    : ActionNode(parent), plugin_(plugin) {
    setNodeName("FW_Controller");
    addAction("ShowVersion", std::make_unique<CallAction>([this] {
                  const QString version = "Zelk V" + readProductVersion() + buildSuffix;
                  if (display)
                      showInfoText(version);
                  else
                      QToolTip::showText(QCursor::pos(), version);
              }));
    addAction("ShowMissingContentPage", std::make_unique<CreatePageAction>(*this, missingContentPage));
    addAction("ShowDefaultPage", std::make_unique<CallAction>([this] { showPageByAction(defaultPageAction); }));
}

CFenwrightController::~CFenwrightController() {
    showPage({});
}

Page* CFenwrightController::showPage(const QString& typeName) {
    if (display) display->active = false;
    if (pageContainer) {
        QImage covered;
        if (page_ && !typeName.isEmpty()) {
            covered = QImage(pageContainer->size(), QImage::Format_ARGB32_Premultiplied);
            covered.fill(Qt::black);
            pageContainer->render(&covered);
        }
        closePage();
        if (!typeName.isEmpty()) page_ = PageFactory::instance().create(typeName.toStdString(), pageContainer);
        if (auto* fullScreen = qobject_cast<FullScreenPage*>(page_)) {
            fullScreen->setUnalteredBackground(covered);
            fullScreen->setGeometry(pageContainer->rect());
            auto* blur = new BlurThread(this, covered);
            connect(blur, &BlurThread::imageGenerated, fullScreen, &FullScreenPage::setBackground);
            blur->start();
        }
        if (auto* switching = dynamic_cast<SetControllerInterface*>(page_.data())) switching->setController(*this);
        if (page_) {
            showCaptions(*page_);
            page_->show();
        }
    }
    pageName_ = typeName;
    if (page_ && !pageStates_[pageName_].isEmpty()) {
        QDataStreamQt43 stream(pageStates_[pageName_]);
        page_->restoreState(stream);
    }
    emit pageCreated();
    if (display && !typeName.isEmpty()) display->active = true;
    return page_;
}

void CFenwrightController::closePage() {
    if (!page_) return;
    storePageState();
    emit pageAboutToBeDestroyed();
    delete page_;
}

void CFenwrightController::storePageState() {
    QByteArray bytes;
    QDataStreamQt43 stream(&bytes, QIODevice::WriteOnly);
    page_->saveState(stream);
    pageStates_[pageName_] = bytes;
}

Page* CFenwrightController::openPage(const Action& action, const QString& typeName) {
    pageAction_ = action.name();
    return showPage(typeName);
}

void CFenwrightController::showPageByAction(const QString& name) {
    if (Action* action = findAction(name == defaultPageAction ? defaultPage : name)) action->trigger();
}

void CFenwrightController::returnToPage(const QString& name) {
    pageAction_.clear();
    showPageByAction(name);
}

void CFenwrightController::showPageDelayed(const QString& name) {
    QTimer::singleShot(0, this, [=, this] { showPageByAction(name); });
}

void CFenwrightController::showInfoText(const QString& text) {
    if (display) display->showText(text);
}

void CFenwrightController::saveState(QDataStream& stream) {
    if (!page_) return;
    storePageState();
    stream << pageAction_ << pageStates_;
}

// The name comes from a session: it may only open a page, and a page that is open stays.
void CFenwrightController::restoreState(QDataStream& stream, bool fromPreset) {
    QString action;
    QMap<QString, QByteArray> states;
    stream >> action >> states;
    if (stream.status() != QDataStream::Ok) return;

    const bool opensPage = qobject_cast<CreatePageAction*>(findAction(action));
    if (!fromPreset && opensPage && action != pageAction_ && pageName_ != missingContentPage) showPageByAction(action);
    pageStates_ = states;
}

void CFenwrightController::loadItem(int, QString path, int) {
    const auto preset = zovTfxReader(fourCharCode("Zelk")).read(path);
    if (!preset || !preset->complete) return;
    for (const auto& [id, bytes] : preset->chunks)
        if ((id == fourCharCode("Kxlm") || id == fourCharCode("mlxK")) &&
            (!plugin_.setChunk(DataKey::State, bytes.data(), static_cast<int>(bytes.size())) ||
             plugin_.isIncompatibleSettings()))
            return;
    Router& router = *plugin_.router();
    for (std::size_t i = 0; i < preset->controls.size(); ++i)
        router.setParameter(static_cast<int>(i), preset->controls[i]);
    const QByteArray name = path.remove(".tfx", Qt::CaseInsensitive).toUtf8();
    router.setData(presetNameKey, name.constData(), name.size() + 1);
    tell(router, DataKey::PresetLoaded);
}

bool CreatePageAction::trigger() {
    emit triggerStart();
    open();
    emit triggerEnd();
    return true;
}

void CreatePageAction::open() {
    auto* page = qobject_cast<PageWithRootDSP*>(controller_.openPage(*this, page_));
    if (page && dsp_) page->setRootDSP(dsp_);
}

bool TogglePageAction::trigger() {
    emit triggerStart();
    if (controller_.pageName() == page_) {
        controller_.returnToPage(returnPage_);
    } else {
        if (!controller_.pageAction().isEmpty()) returnPage_ = controller_.pageAction();
        open();
    }
    emit triggerEnd();
    return true;
}
