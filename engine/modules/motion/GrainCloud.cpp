// A granular delay: short pieces of the last seconds come back at other pitches and places, forwards or backwards, and
// may be recorded again.
#include <array>

#include "engine/core/commonTypes.h"
#include "engine/core/registry.h"
#include "engine/dsp/Noise.h"
#include "engine/dsp/onePole.h"
#include "engine/dsp/sines.h"
#include "engine/modules/motion/common/StereoFrame.h"
#include "engine/modules/motion/common/curves.h"

namespace Zov::N4 {
namespace {

// clang-format off
enum {
    RateSync, Rate, Length, Attack, Direction, Probability, RandomPan, Pitch, RandomPitch, PitchQuantize,
    DelaySync, Delay, RandomDelay, AltDelay, Feedback, FeedbackDelay, LowCut, HighCut, Mix
};
// clang-format on
enum { Forwards, Reverse, Alternating, Random };

const kxParameterTypeExp rateType(1, 100, nullptr, "Hz");
const kxParameterTypeSquared lengthType(0, 800, "%.1f", "%");
const kxParameterTypeString directionType("Forwards|Reverse|Alternating|Random");
const kxParameterTypeFloat pitchType(-12, 12, "%+.2f", "semi");
const kxParameterTypeSquared randomPitchType(0, 100, "%.1f", "%");
const kxParameterTypeString quantizeType("Off|1 semi|2 semi|Major|Minor|Fifths|Octaves");
const kxParameterTypeSquared delayType(0, 4000, "%.0f", "ms");
const kxParameterTypeSquared extraDelayType(0, 2000, "%.0f", "ms");
const kxParameterTypeExp lowCutType(20, 1000, nullptr, "Hz");
const kxParameterTypeExp highCutType(1000, 20000, nullptr, "Hz");

// The two Sync switches are only stored.
const ParameterRecord parameters[] = {
    {RateSync, "RateSync", 0, 0, "Sync", &onOffType},
    {Rate, "Rate", 0, 0.5f, "Rate", &rateType},
    {Length, "Length", 0, 0.5f, "Length", &lengthType},
    {Attack, "Attack", 0, 0.5f, "Attack", &percentType},
    {Direction, "Direction", 0, 0, "Direction", &directionType},
    {Probability, "Probability", 0, 1, "Probability", &percentType},
    {RandomPan, "RandomPan", 0, 0, "Random Pan", &percentType},
    {Pitch, "Pitch", 0, 0.5f, "Pitch", &pitchType},
    {RandomPitch, "RandomPitch", 0, 0, "Random Pitch", &randomPitchType},
    {PitchQuantize, "PitchQuantize", 0, 0, "Pitch Quantize", &quantizeType},
    {DelaySync, "DelaySync", 0, 0, "Sync", &onOffType},
    {Delay, "Delay", 0, 0, "Delay", &delayType},
    {RandomDelay, "RandomDelay", 0, 0, "Random Delay", &extraDelayType},
    {AltDelay, "AltDelay", 0, 0, "Alternating Delay", &extraDelayType},
    {Feedback, "Feedback", 0, 0, "Feedback", &percentType},
    {FeedbackDelay, "FeedbackDelay", 0, 0, "Feedback Delay", &delayType},
    {LowCut, "LowCut", 0, 0, "Low Cut", &lowCutType},
    {HighCut, "HighCut", 0, 1, "High Cut", &highCutType},
    {Mix, "Mix", 0, 1, "Mix", &percentType},
};

// What the semitones -12..12 become, for each choice after "Off".
// clang-format off
constexpr signed char scales[][25] = {
    {-12, -11, -10,  -9,  -8,  -7,  -6,  -5, -4, -3, -2, -1, 0, 1, 2, 3, 4,  5,  6,  7,  8,  9, 10, 11, 12},
    {-12, -10, -10,  -8,  -8,  -6,  -6,  -4, -4, -2, -2,  0, 0, 0, 2, 2, 4,  4,  6,  6,  8,  8, 10, 10, 12},
    {-12, -12, -10, -10,  -8,  -7,  -7,  -5, -5, -3, -3, -1, 0, 0, 2, 2, 4,  5,  5,  7,  7,  9,  9, 11, 12},
    {-12, -10, -10,  -9,  -9,  -7,  -5,  -5, -4, -4, -2, -2, 0, 0, 2, 3, 3,  5,  7,  7,  8,  8, 10, 10, 12},
    {-12, -12, -12, -12,  -5,  -5,  -5,  -5, -5,  0,  0,  0, 0, 0, 0, 0, 7,  7,  7,  7,  7, 12, 12, 12, 12},
    {-12, -12, -12, -12, -12, -12, -12, -12,  0,  0,  0,  0, 0, 0, 0, 0, 0, 12, 12, 12, 12, 12, 12, 12, 12},
};
// clang-format on

struct Grain {
    double envelope = 0, envelopeStep = 0, releaseStep = 0;  // free at 0 and below
    double delay = 0, speed = 0;                             // frames; negative speeds play backwards
    StereoFrame gains{};

    // Two reads for each frame, half a step apart.
    StereoFrame next(const StereoRing& ring) {
        envelope += envelopeStep;
        if (envelope > 1) {
            envelope = 1;
            envelopeStep = releaseStep;
        }
        const auto weight = static_cast<float>(envelope * envelope * (1.5 - envelope));  // half a smooth step
        const StereoFrame taps = ring.at(delay) + ring.at(delay - 0.5 * speed);
        delay += 1 - speed;
        return taps * (weight * gains);
    }
};

class GrainCloud final : public N4Effect {
public:
    GrainCloud(kxDSP* owner, kxStreamInfo* stream) : N4Effect(owner, stream, parameters) {}

private:
    void reset() override {
        tailLength_ = static_cast<int>(16 * sampleRate_);
        ring_.resize(tailLength_);
        writtenAhead_ = 0;
        nextGrain_ = 0;
        isAlternate_ = false;
        highCut_ = lowCut_ = StereoFrame{};
        noise_.restart();
    }

    void update() override {
        triggerStep_ = realValue(Rate) / sampleRate_;
        const float overlap = realValue(Length) * 0.01f;
        feedback_ = -0.99f * getParameter(Feedback) * (overlap >= 2 ? 2 / overlap : 1);
        feedbackDelay_ = static_cast<int>(framesOf(FeedbackDelay) + 1);

        lowCutCorner_ =
            getParameter(LowCut) > 0.01f ? onePoleCoefficient(realValue(LowCut) / sampleRate_) : 10 / sampleRate_;
        // At its top the high cut turns into a lift, by ear, against the dullness of reading between frames.
        highCutCorner_ = std::lerp(onePoleCoefficient(realValue(HighCut) / sampleRate_), 1.33f,
                                   std::max(getParameter(HighCut) - 0.8f, 0.0f) * 5);
        wet_ = wetGain(getParameter(Mix));
        dry_ = dryGain(getParameter(Mix));
    }

    void settle() override {
        grains_ = {};
        untilTrigger_ = 0;
    }

    void render(const Block& block) override {
        // Feedback is written ahead, and the input added when its time comes. Where none was written, the ring holds
        // its last round.
        while (writtenAhead_ < feedbackDelay_) ring_[-++writtenAhead_] = StereoFrame{};
        writtenAhead_ = std::max(writtenAhead_ - block.frames, feedbackDelay_);

        for (int i = 0; i < block.frames; ++i) {
            const StereoFrame x = frameAt(block, i);
            ring_.advance();
            // The gain is right for the mean of the grains; an echo in time with them meets their peaks.
            ring_[-feedbackDelay_] = limited((highCut_ - lowCut_) * feedback_, 4);
            ring_[0] += x;

            untilTrigger_ -= triggerStep_;
            if (untilTrigger_ < 0) trigger();
            StereoFrame sum = bothSides(2e-8f);
#pragma GCC unroll 8
            for (Grain& grain : grains_)
                if (grain.envelope > 0) sum += grain.next(ring_);
            highCut_ += (sum - highCut_) * highCutCorner_;
            lowCut_ += (highCut_ - lowCut_) * lowCutCorner_;
            setFrame(block, i, (highCut_ - lowCut_) * wet_ + x * dry_);
        }
        listenToTail(block);
    }

    void trigger() {
        untilTrigger_ += 1;
        isAlternate_ = !isAlternate_;
        if (noise_.unit() >= 1.0001f * getParameter(Probability) || grains_[nextGrain_].envelope > 0) return;
        grains_[nextGrain_] = makeGrain();
        nextGrain_ = (nextGrain_ + 1) % grains_.size();
    }

    Grain makeGrain() {
        Grain grain;
        const double length = std::max(realValue(Length) * 0.01 / triggerStep_, 2.0), x = getParameter(Attack);
        const double attack = std::clamp(length * smoothStep(x), 1.0, length - 1);
        grain.envelope = grain.envelopeStep = 1 / attack;
        grain.releaseStep = -1 / std::max(std::floor(length - attack), 1.0);

        float semitones = std::lerp(realValue(Pitch), 12 * noise_.bipolar(), 0.01f * realValue(RandomPitch));
        if (const int scale = stepOf(PitchQuantize)) semitones = scales[scale - 1][static_cast<int>(semitones + 12.5f)];
        const int direction = stepOf(Direction);
        const bool forwards = direction == Forwards || (direction == Alternating && isAlternate_) ||
                              (direction == Random && noise_.unit() >= 0.5f);
        grain.speed = (forwards ? 1 : -1) * std::exp2(semitones / 12.0);

        const float extra = isAlternate_ ? 0 : framesOf(AltDelay);
        grain.delay = std::floor(noise_.unit() * framesOf(RandomDelay) + framesOf(Delay) + 1 + extra);
        if (grain.speed > 1) grain.delay += std::floor((grain.speed - 1) * length);  // what it will catch up

        const float pan = getParameter(RandomPan) > 0 ? noise_.bipolar() * getParameter(RandomPan) : 0;
        grain.gains = StereoFrame{std::min(1 + pan, 1.0f), std::min(1 - pan, 1.0f)};
        return grain;
    }

    float framesOf(int index) const {
        return realValue(index) * 0.001f * sampleRate_;
    }

    double untilTrigger_ = 0, triggerStep_ = 0;  // in periods
    float feedback_ = 0, lowCutCorner_ = 0, highCutCorner_ = 0, wet_ = 0, dry_ = 0;
    int feedbackDelay_ = 1, writtenAhead_ = 0;  // frames
    bool isAlternate_ = false;
    std::array<Grain, 8> grains_;
    std::size_t nextGrain_ = 0;  // while it still sounds, triggers are lost
    StereoFrame highCut_{}, lowCut_{};
    Noise noise_;
    StereoRing ring_;
};

const RegisteredModule<GrainCloud> registered("GrainCloud", EffectModule);

}  // namespace
}  // namespace Zov::N4
