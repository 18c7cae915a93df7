#include "editor/ModuleUI.h"

#include "editor/forms/ui_Module.h"
#include "kxQtGUI/Dispatcher.h"
#include "synth/Zelk.h"

namespace {

const char* const doubleWave = "Double Wave";  // has a page of its own

}  // namespace

ModuleUI::ModuleUI(int slot) : form_(std::make_unique<Ui_Module>()), slot_(slot) {
    form_->setupUi(this);
    connect(form_->ModuleInfo, &QPushButton::clicked, this, [this] { emit showModuleInfo(moduleName_); });
}

ModuleUI::~ModuleUI() = default;

bool ModuleUI::event(QEvent* event) {
    if (event->type() == QEvent::ParentChange && !isBound_ && findDispatcher(this)) {
        isBound_ = true;
        bindToSlot();
    }
    return kxFrame::event(event);
}

// The form says "ShaperN" for the slot.
void ModuleUI::bindToSlot() {
    const auto bind = [](QWidget* widget, const QString& target) { widget->setProperty("target", target); };
    for (QWidget* control : findChildren<QWidget*>()) {
        const QString target = control->property("target").toString();
        if (target.contains("ShaperN"))
            bind(control, QString(target).replace("ShaperN", QString("Shaper%1").arg(slot_ + 1)));
    }
    bind(form_->WaveName, "./patch/synth/user:289|./ZelkController/LoadWave");
    bind(form_->LoadWave, "./ZelkController/LoadWave");
    bind(form_->PrevWave, "./patch/synth/user:292|./ZelkController/PrevWave");
    bind(form_->NextWave, "./patch/synth/user:292|./ZelkController/NextWave");
    bind(form_->WaveSubTypeMenu, "WaveSubType");
    bind(form_->Display, QString("./patch/synth/user:%1").arg(ZelkData::SlotSpectrum + slot_));
    bind(this, QString("./patch/synth/user:%1").arg(ZelkData::ShaperChanged + slot_));
}

void ModuleUI::setModuleName(const QString& name) {
    moduleName_ = name;
    const bool isDoubleWave = name == doubleWave, isWave = name == "Wave";
    form_->ShaperType->setCaption(name);
    form_->ShaperType->setGeometry(25, 3, isWave ? 94 : 164, 18);
    for (QWidget* label : {form_->LabelEnvMod, form_->LabelLFOMod, form_->LabelCtrlMod})
        label->setEnabled(name != "None");
    for (QWidget* control : std::initializer_list<QWidget*>{form_->WaveSubTypeMenu, form_->LoadWave, form_->PrevWave,
                                                            form_->NextWave, form_->WaveName})
        control->setVisible(isWave);
    for (QWidget* caption : {form_->ShaperNParam1Name, form_->ShaperNParam2Name, form_->ShaperNParam3Name,
                             form_->ShaperNParam4Name, form_->ShaperNParam5Name})
        caption->setVisible(!isDoubleWave);
    form_->WavePageInfoText->setVisible(isDoubleWave);
}

void ModuleUI::setControlNames(const std::array<QString, 5>& names) {
    kxLineEdit* const captions[] = {form_->ShaperNParam1Name, form_->ShaperNParam2Name, form_->ShaperNParam3Name,
                                    form_->ShaperNParam4Name, form_->ShaperNParam5Name};
    for (int i = 0; i < 5; ++i) captions[i]->setText(names[i]);
}

void ModuleUI::configureControls(bool hasMain, const std::array<Control, 4>& controls,
                                 const std::array<bool, 3>& depths) {
    const bool isDoubleWave = moduleName_ == doubleWave, isActive = hasMain && !isDoubleWave;
    for (QWidget* control : std::initializer_list<QWidget*>{form_->Main, form_->ModSource1, form_->ModSource2,
                                                            form_->ModSource3, form_->ModuleInfo})
        control->setVisible(isActive);
    kxFader* const depthFaders[] = {form_->ModDepth1, form_->ModDepth2, form_->ModDepth3};
    for (int i = 0; i < 3; ++i) depthFaders[i]->setVisible(isActive && depths[i]);

    kxWidgetStack* const stacks[] = {form_->ControlStack1, form_->ControlStack2, form_->ControlStack3,
                                     form_->ControlStack4};
    for (int i = 0; i < 4; ++i) {
        if (controls[i] == Choice) stacks[i]->raiseWidget(2);
        if (controls[i] == Fader) stacks[i]->raiseWidget(0);
        if (controls[i] == CentredFader) stacks[i]->raiseWidget(1);
        stacks[i]->setVisible(controls[i] != NoControl && !isDoubleWave);
    }

    const bool isInUpperRow = slot_ < 5;
    const int background = isActive ? (isInUpperRow ? 3 : 1) : (isInUpperRow ? 4 : 2);
    for (int number = 1; number <= 4; ++number) layer(number).setDrawIntensity(number == background ? 255 : 0);
}
