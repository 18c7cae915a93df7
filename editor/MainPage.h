// All of the synth's controls: the ten modules, the envelopes and what modulates.
#pragma once

#include <array>
#include <memory>

#include "editor/Page.h"

class Ui_MainPage;
class kxEnvelope;

class MainPage final : public PageWithRootDSP {
    Q_OBJECT
public:
    explicit MainPage(QWidget* parent);
    ~MainPage() override;

    void enter(ZelkGUI& window) override;
    void setRootDSP(zovPlugin::IDSPInterface* dsp) override;
    void highlightControl(int index, int colour) override;
    int controlIndexAt(QPoint place) override;

private:
    // An envelope and its twin, which shows where modulation has moved it to. Handle h > 0 stands for the parameter
    // first + h - 1.
    struct Envelope {
        kxEnvelope *shown, *modulated;
        int first;
        bool sustains;  // the fourth one has slopes instead
    };
    void setUpEnvelope(const Envelope& envelope, kxEnvelope& editor);
    void connectEnvelope(const Envelope& envelope);
    void request(int first, int count);  // data items of the synth, whose answers fill the displays

    const std::unique_ptr<Ui_MainPage> form_;
    ZelkGUI* window_ = nullptr;
    std::array<Envelope, 4> envelopes_;
};
