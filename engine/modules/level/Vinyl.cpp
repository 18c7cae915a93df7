// A worn record: rectified highs, and surface noise, pops and crackles for as long as music plays.
#include <atomic>
#include <numbers>

#include "engine/core/N4Effect.h"
#include "engine/core/commonTypes.h"
#include "engine/core/registry.h"
#include "engine/dsp/Noise.h"
#include "engine/dsp/StateVariable.h"

namespace Zov::N4 {
namespace {

enum { Drive, Frequency, Resonance, Saturation, Wide, NoiseLevel, Density, Tone, Pops, Hold, Release };

const kxParameterTypeExp frequencyType(50, 5000, nullptr, "Hz"), toneType(3500, 14000, nullptr, "Hz");
const kxParameterTypeExp timeType(0.01f, 10, nullptr, "s");

const ParameterRecord parameters[] = {
    {Drive, "Drive", 0, 0, "Drive", &percentType},
    {Frequency, "Freq", 0, 0.5f, "Freq", &frequencyType},
    {Resonance, "Reso", 0, 0.5f, "Reso", &percentType},
    {Saturation, "Saturation", 0, 0.5f, "Saturation", &percentType},
    {Wide, "Wide", 0, 1, "Wide", &onOffType},
    {NoiseLevel, "Noise", 0, 0.5f, "Noise Level", &percentType},
    {Density, "Density", 0, 0.5f, "Density", &percentType},
    {Tone, "Tone", 0, 1, "Tone", &toneType},
    {Pops, "Pops", 0, 0.33f, "Pops", &percentType},
    {Hold, "Hold", 0, 0.334f, "Hold", &timeType},
    {Release, "Release", 0, 0.667f, "Release", &timeType},
};

// All numbers of this module are by ear.
class Vinyl final : public N4Effect {
public:
    Vinyl(kxDSP* owner, kxStreamInfo* stream) : N4Effect(owner, stream, parameters) {}

    void setParameter(int index, float value) override {
        if (index == NoiseLevel || index == Tone) crackleNow_ = true;
        if (index == Hold) holdCut_ = false;
        if (index == Release) releaseCut_ = false;
        N4Effect::setParameter(index, value);
    }

    void patchDisabled() override {
        holdCut_ = releaseCut_ = true;
        changed();
    }

private:
    struct Side {
        StateVariable<> drive, crackle;
    };

    void reset() override {
        random_.restart();
        left_ = right_ = {};
        surface_ = {};
        surfaceCoefficient_ = 500 / sampleRate_;
        popDecay_ = 32 / sampleRate_;
        envelope_ = amplitude_ = pop_ = 0;
        quietFrames_ = std::numeric_limits<int>::max();
        popCountdown_ = static_cast<int>(random_.unit() * sampleRate_);
        clickPoint_ = -1;
        popIsDull_ = holdCut_ = releaseCut_ = false;
        crackleNow_ = true;
    }

    void update() override {
        const float drive = getParameter(Drive), resonance = getParameter(Resonance);
        driveCoefficient_ = std::min(2 * std::numbers::pi_v<float> * realValue(Frequency) / sampleRate_, 1.0f);
        driveDamping_ = 1 - 0.7f * resonance;
        leftDrive_ = (16 - 4.8f * resonance) * drive * drive;
        rightDrive_ = stepOf(Wide) ? -leftDrive_ : leftDrive_;
        squareShare_ = 1 - getParameter(Saturation) * getParameter(Saturation);

        const float level = getParameter(NoiseLevel), density = getParameter(Density), tone = getParameter(Tone);
        level_ = level < 0.5f ? level * level : 10 * (level - 0.5f) * (level - 0.5f) + 0.25f;
        popLevel_ = 4 * getParameter(Pops) * getParameter(Pops);
        longestInterval_ = std::exp(1.69f - 4.69f * density) * sampleRate_;
        hissChance_ = 0.07f * density + 0.01f;
        const float corner = std::min(realValue(Tone) / sampleRate_, 0.8f);  // beyond, the filter would run away
        toneCoefficient_ = (6.7f - 8 * corner) * corner;
        toneSpread_ = 0.5f * tone + 0.16f;
        crackleDamping_ = 0.35f * (tone + 1);

        const float hold = realValue(Hold), release = getParameter(Release);
        holdLength_ = static_cast<int>((holdCut_ ? std::min(hold, 1.0f) : hold) * sampleRate_);
        const double fallRate = releaseCut_ && release > 0.5f ? 7.3 : std::exp(5.44 - 6.9077 * release);
        releaseFactor_ = std::exp(-fallRate / sampleRate_);
    }

    bool isBusy() const override { return envelope_ >= 1e-4; }

    void render(const Block& block) override {
        if (crackleNow_.exchange(false) || static_cast<float>(crackleCountdown_) > longestInterval_)
            crackleCountdown_ = 0;
        amplitude_ = std::min(amplitude_, 0.4f * static_cast<float>(envelope_));

        for (int i = 0; i < block.frames; ++i) {
            const float left = block.left[i] + 1e-8f, right = block.right[i] + 1e-8f;
            const float envelope = followPresence(left + right), chance = random_.unit();
            movePop(chance, envelope);
            const float dullPop = popIsDull_ ? pop_ : 0, brightPop = pop_ - dullPop;
            surface_.process((dullPop + chance - 0.5f) * amplitude_ + 1e-8f, surfaceCoefficient_, 1.0f);

            float sparkLeft = 1e-8f, sparkRight = 1e-8f;
            if (chance < hissChance_) {
                sparkLeft = 40 * (chance - hissChance_) * (surface_.low + surface_.band);
                sparkRight = 40 * (chance - hissChance_) * (surface_.low - surface_.band);
            }
            if (--crackleCountdown_ < 0) {
                const float square = chance * chance;
                crackleCoefficient_ = ((chance - 1) * toneSpread_ + 1) * toneCoefficient_;
                amplitude_ += 0.33f * (0.4f * envelope * chance - amplitude_);
                crackleCountdown_ = static_cast<int>(square * square * longestInterval_);
                for (float* spark : {&sparkLeft, &sparkRight}) {
                    const float size = random_.unit();
                    *spark = size * size * square * envelope;
                }
            }
            block.left[i] = wear(left_, left, leftDrive_, brightPop + sparkLeft);
            block.right[i] = wear(right_, right, rightDrive_, brightPop + sparkRight);
        }
    }

    float followPresence(float sum) {
        if (std::abs(sum) > 0.003f) {
            envelope_ = level_;
            quietFrames_ = 0;
            if (amplitude_ < 0.2f * level_) amplitude_ = 0.4f * level_;
        } else if (quietFrames_ < holdLength_) {
            ++quietFrames_;
        } else {
            envelope_ *= releaseFactor_;
        }
        return static_cast<float>(envelope_);
    }

    // About one a turn of the record, and most have a click shortly before them.
    void movePop(float chance, float envelope) {
        if (--popCountdown_ < 0 || popCountdown_ == clickPoint_) {
            pop_ += (chance - 0.5f) * popLevel_ * envelope;
            if (popCountdown_ < 0) popCountdown_ = static_cast<int>((chance + 0.8f) * sampleRate_);
            const float click = random_.unit();
            clickPoint_ = click > 0.75f ? -1 : static_cast<int>(0.04f * sampleRate_ * click + 0.02f);
            popIsDull_ = clickPoint_ % 2 != 0;
        }
        pop_ += (1e-8f - pop_) * popDecay_;
    }

    float wear(Side& side, float x, float drive, float spark) {
        const float high = std::abs(side.drive.process(x, driveCoefficient_, driveDamping_));
        side.crackle.process(spark, crackleCoefficient_, crackleDamping_);
        return x + drive * ((4 * high * high - high) * squareShare_ + high) + surface_.low + side.crackle.low;
    }

    Noise random_;
    Side left_, right_;
    float driveCoefficient_ = 0, driveDamping_ = 1, leftDrive_ = 0, rightDrive_ = 0, squareShare_ = 0;

    float level_ = 0;
    double envelope_ = 0, releaseFactor_ = 0;
    int holdLength_ = 0, quietFrames_ = 0;
    Relaxed<bool> holdCut_ = false, releaseCut_ = false;  // since the patch was disabled, until they are set again

    StateVariable<> surface_;
    float surfaceCoefficient_ = 0, amplitude_ = 0, hissChance_ = 0;

    float pop_ = 0, popLevel_ = 0, popDecay_ = 0;
    int popCountdown_ = 0, clickPoint_ = -1;
    bool popIsDull_ = false;  // it goes through the surface's filter in place of the crackles'

    float longestInterval_ = 0, toneCoefficient_ = 0, toneSpread_ = 0, crackleCoefficient_ = 0, crackleDamping_ = 1;
    int crackleCountdown_ = 0;
    std::atomic<bool> crackleNow_ = true;  // so that a knob is heard at once
};

const RegisteredModule<Vinyl> registered("Vinyl", EffectModule);

}  // namespace
}  // namespace Zov::N4
