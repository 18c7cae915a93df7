// A plain soft tone for each note, to try routing and outputs with; the hits of phrase sequencers stay silent.
#include <cmath>

#include "engine/core/N4Instrument.h"
#include "engine/core/N4PatchContext.h"
#include "engine/core/N4Voice.h"
#include "engine/core/registry.h"
#include "framework/keyedData.h"

namespace Zov::N4 {
namespace {

enum { Level };
constexpr int renderCountKey = fourCharCode("nRen");  // get: int32, shows that the engine runs

const kxParameterTypedB levelType{-100, 12, "%+.1f", "dB"};

const ParameterRecord parameters[] = {
    {Level, "Level", 0, 0.5f, "Level", &levelType},
};

struct ToneVoice : N4Voice {
    void release(State next) {
        state = std::min<int>(state, next);
        fade = 0.99f;
    }

    bool render(float* left, float* right, int frames, float level) {
        for (int i = 0; i < frames; ++i) {
            phase += step;
            if (phase > 1) phase -= 2;
            const float tone = (phase - phase * phase * phase) * amplitude * level;
            amplitude *= fade;
            left[i] += tone;
            right[i] += tone;
        }
        score = static_cast<float>(state) + priority + amplitude;
        return amplitude > 1e-6f;
    }

    float phase = 0, step = 0;  // a cycle goes from -1 to 1
    float amplitude = 0, fade = 1;
};

class TestSynth final : public N4Instrument, public N4Voices<ToneVoice> {
public:
    TestSynth(kxDSP* owner, kxStreamInfo* stream)
        : N4Instrument(owner, stream, parameters), N4Voices(voicePool(owner)) {}

    void reset() override { freeAllVoices(); }

    void update() override { level_ = 4 * value(Level) * value(Level); }

    const void* getData(int key, int& length) override {
        return key == renderCountKey ? answers_.copy<std::uint32_t>(key, renderCount_, length) : noAnswer(length);
    }

    void pollObserver() override {
        if (const std::uint32_t count = renderCount_; count != std::exchange(reportedCount_, count))
            report(kxObserver::DataChanged, renderCountKey);
        kxDSP::pollObserver();
    }

    // Only the engine's own note starts are played; a plain note-on ends its note.
    bool play(const MidiEvent& event) override {
        const int kind = event.status & 0xF0;
        if (kind == MidiEvent::NoteStart && startsNote(event)) {
            start(event);
        } else if (kind == MidiEvent::NoteStart || kind == MidiEvent::NoteOff || kind == MidiEvent::NoteOn) {
            forEachVoice([&](ToneVoice& voice) {
                if (voice.note == event.data1) voice.release(killsNote(event) ? N4Voice::Stopped : N4Voice::Released);
            });
        } else if (endsAll(event)) {
            resetAllVoices();
        } else {
            return kind == MidiEvent::PitchState || kind == MidiEvent::Controller;
        }
        return true;
    }

    void fadeVoice(ToneVoice& voice) override { voice.release(N4Voice::Stopped); }

    bool render(float* left, float* right, int frames) override {
        renderCount_ = renderCount_ + 1;
        return renderVoices([&](ToneVoice& voice) { return voice.render(left, right, frames, level_); });
    }

private:
    void start(const MidiEvent& event) {
        ToneVoice* const voice = allocateVoice();
        if (!voice) return;
        const float pitch = event.data1 + static_cast<float>(event.transposition) + event.finePitch;
        voice->note = event.data1;
        voice->phase = 0;
        voice->step = std::min(1.0f, 880 * std::exp2((pitch - 69) / 12) / sampleRate_);
        voice->amplitude = static_cast<float>(event.data2 * event.data2) * 0.0001f * event.gain;
        voice->fade = 1;
    }

    float level_ = 0;
    Relaxed<std::uint32_t> renderCount_ = 0u;
    std::uint32_t reportedCount_ = 0;
    Answers answers_;
};

const RegisteredModule<TestSynth> registered("TestSynth", InstrumentModule);

}  // namespace
}  // namespace Zov::N4
