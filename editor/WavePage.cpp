#include "editor/WavePage.h"

#include "editor/SpectrumDisplay.h"
#include "editor/forms/ui_WavePage.h"

WavePage::WavePage(QWidget* parent) : PageWithRootDSP(parent), form_(std::make_unique<Ui_WavePage>()) {
    form_->setupUi(this);
    setFonts({form_->LabelWave1, form_->LabelWave2, form_->LabelSettings, form_->LabelSM}, 125);
}

WavePage::~WavePage() = default;
