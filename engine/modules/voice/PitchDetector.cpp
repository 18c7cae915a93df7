// A tuner: leaves the sound alone and tells its note.
#include <cmath>

#include "engine/core/N4Effect.h"
#include "engine/core/registry.h"
#include "engine/modules/voice/pitch/PeriodFinder.h"
#include "engine/modules/voice/pitch/scales.h"
#include "framework/keyedData.h"
#include "framework/text.h"

namespace Zov::N4 {
namespace {

enum { Range };

const ParameterRecord parameters[] = {{Range, "Range", 0, 0.5f, "Voice Range", &voiceRangeType}};

// "A4 +1.2 (440.305 Hz)"
std::string noteText(float frequency) {
    if (frequency <= 0) return "--";
    const double pitch = 12 * std::log2(frequency / 27.5);  // semitones above A0
    const int note = static_cast<int>(std::lround(pitch)), octave = (note + 9) / 12;
    return scaleKeyType.valueNames()[pitchClassOf(note)] + std::to_string(octave) +
           formatNumber(" +%.1f", 100 * (pitch - note)) + formatNumber(" (%.3f Hz)", frequency);
}

class PitchDetector final : public N4Effect {
public:
    PitchDetector(kxDSP* owner, kxStreamInfo* stream) : N4Effect(owner, stream, parameters) {}

    const void* getData(int key, int& length) override {
        const float frequency = frequency_;
        switch (key) {
            case fourCharCode("gTxt"): return answers_.copy(key, noteText(frequency), length);
            case fourCharCode("tune"):  // 100 to 600 Hz
                return answers_.copy(key, frequency > 0 ? std::clamp((frequency - 100) * 0.002f, 0.f, 1.f) : 0.5f,
                                     length);
            default: return noAnswer(length);
        }
    }

private:
    void reset() override {
        input_.reset(sampleRate_);
        finder_.reset(sampleRate_);
        untilSearch_ = searchInterval();
        period_ = 0;
        frequency_ = 0;
    }

    void update() override { finder_.setRange(stepOf(Range)); }

    void render(const Block& block) override {
        for (int done = 0; done < block.frames;) {
            const int count = std::min(block.frames - done, untilSearch_);
            input_.push(block.left + done, block.right + done, count);
            done += count;
            untilSearch_ -= count;
            if (untilSearch_ == 0) search();
        }
    }

    int searchInterval() const { return static_cast<int>(0.02f * sampleRate_); }

    void search() {
        constexpr float pitchedScore = 0.7f;  // noise seldom reaches it, a voice 10 dB above noise nearly always
        const int back = std::max(finder_.span(), static_cast<int>(0.025f * sampleRate_));
        const auto found = finder_.find(input_, input_.now() - static_cast<PeriodFinder::Time>(back),
                                        {.hint = period_, .leastScore = 0.12f, .refine = true});
        period_ = found.score >= pitchedScore ? found.period : 0;
        finder_.follow(period_);
        frequency_ = period_ > 0 ? sampleRate_ / period_ : 0;
        untilSearch_ = searchInterval();
    }

    PeriodFinder::Input input_;
    PeriodFinder finder_;
    int untilSearch_ = 1;
    float period_ = 0;                 // frames; 0 without a pitch
    Relaxed<float> frequency_ = 0.0f;  // the same in Hz, for the editor
    Answers answers_;
};

const RegisteredModule<PitchDetector> registered("PitchDetector", EffectModule);

}  // namespace
}  // namespace Zov::N4
