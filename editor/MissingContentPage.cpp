#include "editor/MissingContentPage.h"

#include <QtCore/QDir>
#include <QtCore/QTimer>

#include "editor/CFenwrightController.h"
#include "editor/PluginSettings.h"
#include "editor/forms/ui_MissingContent.h"
#include "editor/prompts.h"
#include "platform/os/system.h"

namespace {

constexpr char contentFile[] = "Zelk.big", settingsKey[] = "ContentLocation";
constexpr int readingTime = 100;  // milliseconds for a look at the chosen folder

QString defaultLocation() {
    return QString::fromStdString(Os::shellFolder(Os::ShellFolder::ProgramFiles)) + "/Zovantic";
}

QString location() {
    return PluginSettings::value(settingsKey).value_or(defaultLocation());
}

}  // namespace

MissingContentPage::MissingContentPage(QWidget* parent)
    : FullScreenPage(parent), form_(std::make_unique<Ui_MissingContent>()) {
    form_->setupUi(this);
    connect(form_->browseButton, &kxPushButton::clicked, this, &MissingContentPage::browse);
}

MissingContentPage::~MissingContentPage() = default;

void MissingContentPage::setController(CFenwrightController& controller) {
    controller_ = &controller;
    RenderData& request = form_->Label->layer(2);
    request.setText(QString(request.text).replace("%s", contentFile));
    showLocation(location());
}

void MissingContentPage::showLocation(const QString& folder) {
    form_->Label->layer(3).setText(
        form_->Label->fontMetrics().elidedText(folder, Qt::ElideMiddle, form_->Label->width()));
}

void MissingContentPage::browse() {
    QString start = location();  // or the nearest folder above it that is still there
    while (!QFileInfo(start).isDir() && start.count('/') > 1) start = QFileInfo(start).path();
    if (!QFileInfo(start).isDir()) start = defaultLocation();
    const QPointer<MissingContentPage> alive = this;
    const QString folder = Prompts::chooseFolder(window(), tr("Choose Content Location"), start);
    if (!alive || folder.isEmpty()) return;
    showLocation(folder);
    QTimer::singleShot(readingTime, this, [=, this] {
        PluginSettings::setValue(settingsKey, folder);
        controller_->showPageByAction(CFenwrightController::defaultPageAction);
    });
}
