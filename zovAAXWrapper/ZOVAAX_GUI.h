// The host's view of an instance. It puts the instance's editor, which outlives it, into the host's window.
#pragma once

#include "framework/plugin.h"
#include "platform/aax/effect.h"

class ZOVAAX_Parameters;

class ZOVAAX_GUI final : public aax::AAX_CEffectGUI {
public:
    ~ZOVAAX_GUI() override;  // also for a host that forgets DeleteViewContainer()

    aax::Result GetViewSize(aax::Point& size) override;
    aax::Result TimerWakeup() override;
    aax::Result ParameterUpdated(const std::string& id) override;
    aax::Result SetControlHighlightInfo(const std::string& id, bool on, std::int32_t colour) override;
    void CreateViewContents() override;
    void CreateViewContainer() override;
    void DeleteViewContainer() override;

private:
    ZOVAAX_Parameters* parameters() const;
    bool attached_ = false;  // the instance knows this view
};

class AAXModifierGetter final : public ModifierGetter {
public:
    explicit AAXModifierGetter(const aax::AAX_CEffectGUI* view) : view_(view) {}
    int getModifiers() override;

private:
    const aax::AAX_CEffectGUI* view_;  // may be null
};

aax::AAX_CEffectGUI* createEffectGUI();
