#include "editor/ZelkGUI.h"

#include <QtCore/QFile>
#include <QtWidgets/QToolTip>

#include "editor/CFenwrightController.h"
#include "editor/InfoText.h"
#include "editor/ModuleUI.h"
#include "editor/MultiPurposeDisplay.h"
#include "editor/NotificationFactory.h"
#include "editor/PluginSettings.h"
#include "editor/ZelkController.h"
#include "editor/forms/ui_Zelk.h"
#include "framework/keyedData.h"
#include "kxQtGUI/kxApplication.h"

namespace {

constexpr int windowWidth = 1175;  // on every page

// In the colours of the help panel. They are the application's: those of a host that has its own stay.
void styleToolTips() {
    if (!qobject_cast<kxApplication*>(qApp)) return;
    QPalette tips = QToolTip::palette();
    for (const auto role : {QPalette::ToolTipBase, QPalette::Window}) tips.setColor(role, QColor(0x2d2d2d));
    for (const auto role : {QPalette::ToolTipText, QPalette::WindowText}) tips.setColor(role, QColor(0xbbbbbb));
    QToolTip::setPalette(tips);
    QToolTip::setFont(QFont("Arial", 8));
}

}  // namespace

ZelkGUI::ZelkGUI(CFenwrightPlugin& plugin, ZelkController& synthController)
    : CFenwrightGUI(plugin), form_(std::make_unique<Ui_Zelk>()) {
    menuColours_ = ZelkMenu(this).colours;
    styleToolTips();
    setAttribute(Qt::WA_AlwaysShowToolTips);  // inside the host's window the editor is active only after a click
    showsToolTips_ = QVariant(PluginSettings::value("ShowTooltips").value_or("true")).toBool();
    kxApplication::setShowToolTips(showsToolTips_);
    for (int i = 0; i < moduleCount; ++i) {
        modulePanels_[i] = std::make_unique<ModuleUI>(i);
        connect(modulePanels_[i].get(), &ModuleUI::showModuleInfo, this, &ZelkGUI::showInfo);
    }

    dispatcher().setFactory(std::make_unique<NotificationFactory>());

    CFenwrightController& pages = controller();
    kxDSP* root = router().root();
    pages.addAction("EasyPage", std::make_unique<CreatePageAction>(pages, "EasyPage", root));
    pages.addAction("WavePage", std::make_unique<CreatePageAction>(pages, "WavePage", root));
    pages.addAction("SetupPage", std::make_unique<TogglePageAction>(pages, "SetupPage"));
    auto mainPage = std::make_unique<TogglePageAction>(pages, "MainPage", root);
    mainPage->setReturnPage("EasyPage");
    pages.addAction("MainPage", std::move(mainPage));
    connect(&pages, &CFenwrightController::pageCreated, this, &ZelkGUI::enterPage);

    form_->setupUi(&pluginFrame());
    setFonts({form_->EasyPageButton, form_->WavePageButton, form_->MainPageButton}, 125, QFont::Bold);
    form_->tooltipdisplay->setParent(this);
    form_->tooltipdisplay->hide();

    form_->MultiDisplay->textFormat = "%n: %v %u";
    form_->MultiDisplay->hidesWhenFinished = true;
    form_->MultiDisplay->setHoldTime(2000);
    connect(form_->MultiDisplay, &MultiPurposeDisplay::showingInfoText, form_->PresetName, &QWidget::setHidden);
    connect(&synthController, &ZelkController::showInfo, this, &ZelkGUI::showInfo);

    setFixedSize(windowWidth, Page::fullHeight);
    pages.display = form_->MultiDisplay;
    pages.pageContainer = form_->PageFrame;
    pages.defaultPage = "EasyPage";
    pages.showPageByAction(pages.defaultPage);
    synthController.setEditor(this);
}

// The page gives the panels back while they are still there.
ZelkGUI::~ZelkGUI() {
    disconnect(&controller(), nullptr, this, nullptr);
    controller().showPage({});
}

MultiPurposeDisplay& ZelkGUI::headerDisplay() const {
    return *form_->MultiDisplay;
}

void ZelkGUI::setShowToolTips(bool show) {
    showsToolTips_ = show;
    PluginSettings::setValue("ShowTooltips", show ? "true" : "false");
    kxApplication::setShowToolTips(show);
}

void ZelkGUI::enterPage() {
    Page* page = controller().page();
    for (auto [button, name] : {std::pair(form_->EasyPageButton, "EasyPage"),
                                {form_->MainPageButton, "MainPage"},
                                {form_->WavePageButton, "WavePage"},
                                {form_->SetupPageButton, "SetupPage"}})
        button->setChecked(page && controller().pageName() == name);
    if (!page) return;
    page->enter(*this);
    setHeight(page->windowHeight(height()));
}

void ZelkGUI::setHeight(int newHeight) {
    if (newHeight == height()) return;
    form_->tooltipdisplay->move(form_->tooltipdisplay->x(), newHeight < Page::fullHeight ? 30 : 121);
    setFixedSize(windowWidth, newHeight);
    if (auto* host =
            dynamic_cast<zovPlugin::IDSPParentInterface*>(plugin().queryInterface(zov::InterfaceId::DspParent))) {
        std::int32_t size[2];
        getSize(size[0], size[1]);  // in the screen's pixels
        tell(*host, DataKey::EditorSize, size);
    }
    placeAt(0, 0);
}

void ZelkGUI::showInfo(QString name) {
    QFile file(":/txt/" + name.remove('/').remove(' ') + ".txt");
    if (!file.open(QIODevice::ReadOnly)) return;
    form_->infotext->setPlainText(QString::fromUtf8(file.readAll()));
    form_->tooltipdisplay->show();
    form_->tooltipdisplay->raise();
}

void ZelkGUI::highlightControl(int index, int colour) {
    CFenwrightGUI::highlightControl(index, colour);
    if (Page* page = controller().page()) page->highlightControl(index, colour);
}

int ZelkGUI::getControlIndexFromPoint(int x, int y) {
    const int index = CFenwrightGUI::getControlIndexFromPoint(x, y);
    Page* page = controller().page();
    return index >= 0 || !page ? index : page->controlIndexAt(page->mapFrom(this, {x, y}));
}
