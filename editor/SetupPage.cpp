#include "editor/SetupPage.h"

#include "editor/ZelkGUI.h"
#include "editor/forms/ui_SetupPage.h"

SetupPage::SetupPage(QWidget* parent) : FullScreenPage(parent), form_(std::make_unique<Ui_SetupPage>()) {
    form_->setupUi(this);
    form_->ShowTooltips->addItems({"No", "Yes"});
}

SetupPage::~SetupPage() = default;

void SetupPage::enter(ZelkGUI& window) {
    setFonts({form_->CCLabel, form_->Eco_label, form_->PitchBendRange_label, form_->ShowTooltipLabel}, 0, QFont::Bold);
    if (window.height() < fullHeight) form_->SetupBox->setGeometry(277, 40, 606, 221);
    form_->ShowTooltips->setCurrentIndex(window.showsToolTips());
    connect(form_->ShowTooltips, qOverload<int>(&QComboBox::currentIndexChanged), &window, &ZelkGUI::setShowToolTips);
}
