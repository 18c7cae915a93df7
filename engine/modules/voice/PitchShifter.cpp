// Shifts any sound by up to four octaves: a tap runs through a short line at another speed, and at the line's end fades
// over to a place whole periods of the input away.
#include <cmath>

#include "engine/core/N4Effect.h"
#include "engine/core/commonTypes.h"
#include "engine/core/registry.h"
#include "engine/dsp/DelayRing.h"
#include "engine/dsp/Lanes.h"
#include "engine/dsp/sines.h"
#include "engine/modules/voice/pitch/CrossingPeriod.h"

namespace Zov::N4 {
namespace {

enum { Shift, Mode, Mix };

const kxParameterTypeFloat shiftType(-48, 48, "%.1f");
const kxParameterTypeString modeType("Vocal|Instrument|Bass|Beats|Chords|Textures|FSU");

const ParameterRecord parameters[] = {
    {Shift, "Shift", 0, 0.5f, "Shift", &shiftType},
    {Mode, "Mode", 0, 0, "Mode", &modeType},
    {Mix, "Mix", 0, 1, "Mix", &percentType},
};

constexpr struct {
    float lineSeconds, longestSeconds;  // as a rule, and for a low note that needs more to fade by whole periods
    float fadeSeconds, bandHz;
} modes[] = {
    {0.04f, 0.04f, 0.01525f, 665},   {0.02f, 0.06f, 0.01525f, 542.5f}, {0.04f, 0.04f, 0.00575f, 175},
    {0.01f, 0.01f, 0.0048f, 787.5f}, {0.08f, 0.08f, 0.02f, 787.5f},    {0.12f, 0.12f, 0.02f, 787.5f},
    {0.2f, 0.2f, 0.02f, 787.5f},
};
constexpr float longestLineSeconds = 0.2f;

constexpr int driftInterval = 32;  // frames between two steps of the drift towards its target

// Where the line is read: one place, or two while it fades from one to the next. All in frames.
struct Tap {
    // `drift` is the speed less 1.
    void advance(float drift, const CrossingPeriod& crossings) {
        for (float* place : {&delay, &nextDelay})
            *place = drift != 0 ? std::clamp(*place - drift, 0.0f, end) : *place > 0.1f ? *place * 0.99f : 0;
        if (fadeStep == 0) {
            if (drift > 0 && delay < margin) {
                const float period = crossings.period();
                startFade(delay + std::ceil((margin - delay) / period) * period, delay / drift);
            } else if (drift < 0 && delay > std::clamp(crossings.period(), usualEnd - margin, end - margin)) {
                const float place = std::fmod(delay, crossings.period());
                startFade(place < delay ? place : crossings.shortest(), (end - delay) / -drift);
            }
        }
        if ((fade += fadeStep) < 1) return;
        delay = nextDelay;
        fade = fadeStep = 0;
    }

    // It must be over before the old place leaves the line.
    void startFade(float place, float framesLeft) {
        nextDelay = std::min(place, end);
        fadeStep = 1 / std::max(std::min({margin, 0.4f * usualEnd, 0.9f * framesLeft}), 1.0f);
    }

    // Twice the level of the line.
    Lanes read(const DelayRingOf<Lanes>& line, float drift) const {
        const float width = std::min((1 + drift) / 2, 1.0f);
        const Lanes old = readRingInterpolated(line, delay, width);
        if (fadeStep == 0) return old;
        return old + (readRingInterpolated(line, nextDelay, width) - old) * smoothStep(fade);
    }

    float usualEnd = 0, end = 0, margin = 0;  // the longest delays; how far from either end a fade starts
    float delay = 0, nextDelay = 0, fade = 0, fadeStep = 0;
};

class PitchShifter final : public N4Effect {
public:
    PitchShifter(kxDSP* owner, kxStreamInfo* stream) : N4Effect(owner, stream, parameters) {}

private:
    void reset() override {
        const int longest = static_cast<int>(longestLineSeconds * sampleRate_);
        line_.resize(longest + 2);
        setLongestPath(longest);
        untilDrift_ = driftInterval;
        mode_ = -1;
    }

    void update() override {
        const float mix = getParameter(Mix);
        wantedDrift_ = std::exp2(realValue(Shift) / 12) - 1;
        wantedMode_ = stepOf(Mode);
        dry_.target = 1 - mix * mix;
        wet_.target = mix - 0.5f * mix * mix;
    }

    void settle() override {
        if (mode_ != wantedMode_) takeMode();
        drift_ = wantedDrift_;
        gain_ = 1;
        turning_ = false;
        bypassed_ = 0;
    }

    void takeMode() {
        const auto& mode = modes[mode_ = wantedMode_];
        tap_ = {.usualEnd = std::floor(mode.lineSeconds * sampleRate_) - 1,
                .end = std::floor(mode.longestSeconds * sampleRate_) - 1,
                .margin = mode.fadeSeconds * sampleRate_};
        crossings_.reset(sampleRate_, mode.bandHz / sampleRate_);
    }

    void render(const Block& block) override {
        const float gainStep = 100 / sampleRate_, bypassStep = gainStep / 0.4f;
        for (int i = 0; i < block.frames; ++i) {
            glides_.next();
            if (mode_ == wantedMode_)
                gain_ = std::min(gain_ + gainStep, 1.0f);
            else if ((gain_ = std::max(gain_ - gainStep, 0.0f)) == 0)
                takeMode();
            if (--untilDrift_ == 0) moveDrift();

            const Lanes input{block.left[i], block.right[i]};
            crossings_.process(0.5f * (input[0] + input[1]));
            line_.push(input);
            tap_.advance(drift_, crossings_);
            Lanes shifted = tap_.read(line_, drift_);
            if (turning_ || bypassed_ > 0) {
                bypassed_ = std::clamp(bypassed_ + (turning_ ? bypassStep : -bypassStep), 0.0f, 1.0f);
                shifted += (2 * input - shifted) * bypassed_;
            }
            const Lanes output = (shifted * wet_.current + input * dry_.current) * gain_;
            block.left[i] = output[0];
            block.right[i] = output[1];
        }
    }

    // A tap that turns round, or sets out upwards from no delay, jumps without a fade. The input stands in meanwhile.
    void moveDrift() {
        untilDrift_ = driftInterval;
        const float way = wantedDrift_ - drift_;
        const float next =
            std::abs(way) < 1e-4f ? wantedDrift_ : drift_ + way * std::min(driftInterval / tap_.usualEnd, 1.0f);
        turning_ = bypassed_ < 1 && (next > 0 ? drift_ <= 0 : next < 0 && drift_ > 0);
        if (!turning_) drift_ = next;
    }

    DelayRingOf<Lanes> line_;  // left and right are the first two lanes
    CrossingPeriod crossings_;
    Tap tap_;
    float drift_ = 0, wantedDrift_ = 0;
    int untilDrift_ = driftInterval;
    bool turning_ = false;
    float bypassed_ = 0;  // share of the input in place of the tap
    int mode_ = -1, wantedMode_ = 0;
    float gain_ = 1;  // goes to 0 for a change of mode
    Glide dry_{glides_}, wet_{glides_};
};

const RegisteredModule<PitchShifter> registered("PitchShifter", EffectModule);

}  // namespace
}  // namespace Zov::N4
