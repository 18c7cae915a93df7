#include "zovAAXWrapper/ZOVAAX_GUI.h"

#include "zovAAXWrapper/ZOVAAX_Parameters.h"

ZOVAAX_Parameters* ZOVAAX_GUI::parameters() const {
    return dynamic_cast<ZOVAAX_Parameters*>(parameters_);
}

ZOVAAX_GUI::~ZOVAAX_GUI() {
    if (attached_) DeleteViewContainer();
}

aax::Result ZOVAAX_GUI::GetViewSize(aax::Point& size) {
    const ZOVAAX_Parameters* instance = parameters();
    zovPlugin::IRTASGUIInterface* editor = instance ? instance->openEditor() : nullptr;
    if (!editor) return aax::ErrorNullObject;
    int width = 0, height = 0;
    editor->getSize(width, height);
    size = {static_cast<float>(height), static_cast<float>(width)};
    return aax::Success;
}

aax::Result ZOVAAX_GUI::TimerWakeup() {
    if (ZOVAAX_Parameters* instance = parameters()) instance->editorIdle();
    return aax::Success;
}

aax::Result ZOVAAX_GUI::ParameterUpdated(const std::string& id) {
    const ZOVAAX_Parameters* instance = parameters();
    if (!instance) return aax::ErrorNullObject;
    if (!instance->forwardsHostChanges()) return aax::Success;
    const int index = instance->parameterIndexOfId(id);
    if (!instance->openEditor() || index < 0) return aax::ErrorNullObject;
    if (const auto value = instance->hostValue(index)) instance->openEditor()->parameterChanged(index, *value);
    return aax::Success;
}

aax::Result ZOVAAX_GUI::SetControlHighlightInfo(const std::string& id, bool on, std::int32_t colour) {
    const ZOVAAX_Parameters* instance = parameters();
    if (!instance || !instance->openEditor()) return aax::ErrorNullObject;
    const int index = instance->parameterIndexOfId(id);
    if (index >= 0) instance->openEditor()->highlightControl(index, on ? colour : -1);
    return aax::Success;
}

void ZOVAAX_GUI::CreateViewContents() {
    ZOVAAX_Parameters* instance = parameters();
    if (instance) instance->attachView(this);
    attached_ = instance;
}

void ZOVAAX_GUI::CreateViewContainer() {
    if (!container_) return;
    const std::int32_t type = container_->GetType();
    if (type != aax::ViewContainer::NativeView && type != aax::ViewContainer::NativeWindow) return;
    if (ZOVAAX_Parameters* instance = parameters()) instance->openView(container_->GetPtr());
}

void ZOVAAX_GUI::DeleteViewContainer() {
    if (ZOVAAX_Parameters* instance = parameters()) instance->closeView();
    attached_ = false;
}

int AAXModifierGetter::getModifiers() {
    std::uint32_t modifiers = 0;
    if (view_ && view_->GetViewContainer()) view_->GetViewContainer()->GetModifiers(modifiers);
    return static_cast<int>(modifiers);
}

aax::AAX_CEffectGUI* createEffectGUI() {
    return new ZOVAAX_GUI;
}
