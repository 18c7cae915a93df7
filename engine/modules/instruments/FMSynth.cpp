// A carrier and two modulators for each note. The second one dies away: a bell-like attack on a steady tone.
#include <cmath>

#include "engine/core/N4Instrument.h"
#include "engine/core/N4PatchContext.h"
#include "engine/core/N4Voice.h"
#include "engine/core/commonTypes.h"
#include "engine/core/registry.h"
#include "engine/dsp/FixedPhase.h"
#include "engine/dsp/sines.h"
#include "engine/dsp/standardFrames.h"

namespace Zov::N4 {
namespace {

enum { Ratio, Fine, Depth, VelSens, PerModulator };

const kxParameterTypeInt ratioType{0, 32};

// clang-format off
const ParameterRecord parameters[] = {
    {0, "M1Ratio",   0, 0.05f, "Mod1 Ratio",    &ratioType,   "Modulator 1 coarse tune"},
    {1, "M1Fine",    0, 0,     "Mod1 Fine",     &percentType, "Modulator 1 fine tune"},
    {2, "M1Depth",   0, 0.2f,  "Mod1 Depth",    &percentType, "Modulator 1 level"},
    {3, "M1VelSens", 0, 0.5f,  "Mod1 Vel Sens", &percentType, "Modulator 1 velocity to level"},
    {4, "M2Ratio",   0, 0.5f,  "Mod2 Ratio",    &ratioType,   "Modulator 2 coarse tune"},
    {5, "M2Fine",    0, 0,     "Mod2 Fine",     &percentType, "Modulator 2 fine tune"},
    {6, "M2Depth",   0, 0.5f,  "Mod2 Depth",    &percentType, "Modulator 2 level"},
    {7, "M2VelSens", 0, 0.5f,  "Mod2 Vel Sens", &percentType, "Modulator 2 velocity to level"},
};
// clang-format on

struct FMVoice : N4Voice {
    struct Modulator {
        float next() {  // cycles a frame, for the carrier
            const float ramp = bipolarRamp(phase += step);
            return (ramp - ramp * ramp * ramp) * depth;
        }
        FixedPhase phase = 0, step = 0;
        float depth = 0;
        float scale = 0;  // of the depth, by key and velocity
    };

    void release(State next) {
        state = std::min<int>(state, next);
        fade = std::pow(0.99f, frame);
    }

    bool render(float* __restrict left, float* __restrict right, int frames) {
        for (int i = 0; i < frames; ++i) {
            phase += toPhase(cycles + modulators[0].next() + modulators[1].next() * bell);
            bell *= bellFade;
            const float tone = quinticSine(bipolarRamp(phase)) * amplitude;
            amplitude *= fade;
            left[i] += tone;
            right[i] += tone;
        }
        score = amplitude + priority;
        return amplitude > 1e-6f;
    }

    Modulator modulators[2];
    FixedPhase phase = 0;
    float cycles = 0;              // a frame
    float frame = 1;               // its length in usual frames
    float bell = 0, bellFade = 1;  // envelope of the second modulator
    float amplitude = 0, fade = 1;
};

class FMSynth final : public N4Instrument, public N4Voices<FMVoice> {
public:
    FMSynth(kxDSP* owner, kxStreamInfo* stream) : N4Instrument(owner, stream, parameters), N4Voices(voicePool(owner)) {}

    void reset() override { freeAllVoices(); }

    void update() override {
        forEachVoice([this](FMVoice& voice) { tune(voice); });
    }

    bool play(const MidiEvent& event) override {
        if (startsNote(event))
            start(event);
        else if (endsNote(event) || endsAll(event))
            forEachVoice([&](FMVoice& voice) {
                if (endsAll(event) || voice.note == event.data1) voice.release(N4Voice::Released);
            });
        return startsNote(event) || endsNote(event);
    }

    void fadeVoice(FMVoice& voice) override { voice.release(N4Voice::Stopped); }

    bool render(float* left, float* right, int frames) override {
        return renderVoices([&](FMVoice& voice) { return voice.render(left, right, frames); });
    }

private:
    void start(const MidiEvent& event) {
        FMVoice* const voice = allocateVoice();
        if (!voice) return;
        const float note = event.data1, velocity = event.data2;
        voice->note = event.data1;
        voice->phase = 0;
        voice->cycles = 440 * std::exp2((note - 69) / 12) / sampleRate_;
        voice->frame = standardFrames(sampleRate_);
        voice->bellFade = std::pow(0.999f, voice->frame);
        voice->amplitude = voice->bell = velocity * velocity / (127 * 127);
        voice->fade = 1;
        const float touch = (velocity * velocity - 1) * 6.2e-5f - 0.5f;  // -0.5..0.5
        for (int i = 0; i < 2; ++i)
            voice->modulators[i] = {.scale = (touch * value(i * PerModulator + VelSens) + 0.5f) *
                                             std::exp2((note - 60) / 12)};
        tune(*voice);
    }

    void tune(FMVoice& voice) {
        for (int i = 0; i < 2; ++i) {
            FMVoice::Modulator& modulator = voice.modulators[i];
            const int first = i * PerModulator;
            const float fine = value(first + Fine), depth = value(first + Depth);
            const float ratio = static_cast<float>(stepOf(first + Ratio)) + fine * fine;
            modulator.step = toPhase(voice.cycles * ratio);
            if (ratio == 0) modulator.phase = 0;
            modulator.depth = depth * depth * modulator.scale / 2 * voice.frame;
        }
    }
};

const RegisteredModule<FMSynth> registered("FMSynth", InstrumentModule);

}  // namespace
}  // namespace Zov::N4
