// A wide pad: seven detuned oscillators for each note, through a ladder filter.
#include <cmath>

#include "engine/core/registry.h"
#include "engine/dsp/LadderFilter.h"
#include "engine/modules/instruments/synths/N4Synth.h"
#include "engine/modules/instruments/synths/SuperOscillators.h"

namespace Zov::N4 {
namespace {

class SuperVoice final : public N4SynthVoice {
public:
    using N4SynthVoice::N4SynthVoice;

    void start() {
        oscillators_.start(noise_);
        filter_ = {};
    }

private:
    void control(const Controls& controls) override {
        constexpr float edgesAtMiddleC = 523.25116f;  // a second
        oscillators_.set(std::exp(controls.pitch) * edgesAtMiddleC / settings_.sampleRate, controls.detune,
                         settings_.shape, settings_.sub);
        filter_.setCoefficients(controls.cutoff, controls.resonance);
    }

    void generate(float* left, float* right, int frames) override {
        LadderFilter<float> filter = filter_;
        for (int i = 0; i < frames; ++i)
            left[i] = right[i] = filter.process(0.5f * oscillators_.nextOscillatorSample());
        filter_ = filter;
    }

    SuperOscillators oscillators_;
    LadderFilter<float> filter_;
};

const SynthTable& table() {
    static const SynthTable made = synthTable("PrivateParameterPlaceholder", 0);
    return made;
}

class SuperAnalog final : public N4Synth {
public:
    SuperAnalog(kxDSP* owner, kxStreamInfo* stream) : N4Synth(owner, stream, table()) { makeVoices<SuperVoice>(); }

private:
    void startNote(const MidiEvent& event, bool glides) override {
        if (auto* const voice = static_cast<SuperVoice*>(startVoice(event, glides))) voice->start();
    }
};

const RegisteredModule<SuperAnalog> registered("SuperAnalog", InstrumentModule);

}  // namespace
}  // namespace Zov::N4
