// Moves every partial by the same number of hertz, up, down or both ways. With feedback they spiral on.
#include <cstdint>

#include "engine/core/commonTypes.h"
#include "engine/core/registry.h"
#include "engine/dsp/Lanes.h"
#include "engine/modules/motion/common/StereoFrame.h"

namespace Zov::N4 {
namespace {

enum { Mode, Freq, Feedback, Mix };
enum { Up, Down, UpAndDown, Stereo };

const kxParameterTypeString modeType("Up|Down|Up & Down|Stereo");
const kxParameterTypeExp frequencyType(0.01f, 10000, nullptr, "Hz");

const ParameterRecord parameters[] = {
    {Mode, "Mode", 0, 0, "Mode", &modeType},
    {Freq, "Freq", 0, 0.25f, "Freq", &frequencyType},
    {Feedback, "Feedback", 0, 0, "Feedback", &percentType},
    {Mix, "Mix", 0, 1, "Mix", &percentType},
};

// Makes two copies of each channel that lie 90 degrees apart. They are the branches of a half-band filter, around which
// the signal is turned by a quarter of the sample rate: that is what the signs do.
class AllpassPair {
public:
    struct Copies {
        StereoFrame a, b;
    };

    Copies process(StereoFrame input) {
        const float sign = signs[count_ % 4], nextSign = signs[(count_ + 1) % 4];
        Lanes* const past = past_[count_ % 2];
        const Lanes lastOutput = past_[++count_ % 2][sections];
        Lanes x = Lanes{input[0], input[1], input[0], input[1]} * sign;
#pragma GCC unroll 6
        for (int i = 0; i < sections; ++i) {
            const Lanes y = (past[i] - coefficients[i] * past[i + 1]) + coefficients[i] * x;
            past[i] = x;
            x = y;
        }
        past[sections] = x;
        return {StereoFrame{x[0], x[1]} * sign, StereoFrame{lastOutput[2], lastOutput[3]} * nextSign};
    }

private:
    static constexpr int sections = 6;
    static constexpr float signs[] = {1, 1, -1, -1};
    // Chain A for left and right, chain B for left and right.
    static constexpr Lanes coefficients[sections] = {
        {0.0638359487f, 0.0638359487f, 0.225621775f, 0.225621775f},
        {0.422101229f, 0.422101229f, 0.600833118f, 0.600833118f},
        {0.73875016f, 0.73875016f, 0.835030317f, 0.835030317f},
        {0.898276269f, 0.898276269f, 0.938383281f, 0.938383281f},
        {0.963409722f, 0.963409722f, 0.979095101f, 0.979095101f},
        {0.989318132f, 0.989318132f, 0.99672395f, 0.99672395f},
    };

    Lanes past_[2][sections + 1] = {};  // the input and each section's output, for even and for odd frames
    unsigned count_ = 0;
};

// -cos and sin of a phase whose turn is 2^32, from a polynomial for the sine of half the angle.
StereoFrame quadrature(std::uint32_t phase) {
    const StereoFrame angle{static_cast<float>(static_cast<std::int32_t>(phase)),
                            static_cast<float>(static_cast<std::int32_t>(phase + (1u << 30)))};
    const StereoFrame z = angle * angle * 0x1p-62f;
    const StereoFrame half = angle * (7.3145834e-10f + z * (-3.007804e-10f + z * (3.701433e-11f - z * 2.0314362e-12f)));
    return 2 * half * half - 1;
}

class FrequencyShifter final : public N4Effect {
public:
    FrequencyShifter(kxDSP* owner, kxStreamInfo* stream) : N4Effect(owner, stream, parameters) {}

private:
    void reset() override {
        phase_ = 0;
        forget();
    }
    void forget() {
        network_ = {};
        shifted_ = lows_ = top_ = StereoFrame{};
    }

    void update() override {
        const double halfTurns = 2.0 * realValue(Freq) / sampleRate_;
        phaseStep_ = halfTurns < 2e-6 ? 0 : static_cast<std::uint32_t>(std::min(halfTurns, 0.996) * 0x1p31);
        feedback_ = 0.95f * getParameter(Feedback);
        wantedMode_ = stepOf(Mode);
        mix_.target = wantedMode_ == mode_ ? getParameter(Mix) : 0;  // the mode changes while only the input is heard
    }

    void settle() override {
        mode_ = wantedMode_;
        mix_.target = mix_.current = getParameter(Mix);
    }

    void render(const Block& block) override {
        if (mode_ != wantedMode_ && mix_.current < 0.01f) {
            mode_ = wantedMode_;
            forget();
            changed();
        }
        const StereoFrame direction{mode_ == Up ? 1.0f : -1.0f, mode_ == Down ? -1.0f : 1.0f};
        const float level = mode_ == UpAndDown ? 1 - 0.7f * feedback_ : 1;
        const float lowCut = 250 / sampleRate_;  // 40 Hz
        for (int i = 0; i < block.frames; ++i) {
            const StereoFrame x = frameAt(block, i) + 1e-8f;
            const StereoFrame carrier = quadrature(phase_ += phaseStep_);
            if (mode_ == UpAndDown) {
                shifted_ = (feedback_ * shifted_ + 2 * x) * carrier[0] - lows_;
            } else {
                // At both ends of the band the copies fall in phase and gain 3 dB, so neither end may go round: this is
                // the low cut's mirror image at half the sample rate.
                const StereoFrame returned = shifted_ - top_;
                top_ = -(top_ + lowCut * returned);
                // Without feedback a frame needn't wait for the one before.
                const auto [a, b] = network_.process(feedback_ > 0 ? feedback_ * returned + x : x);
                shifted_ = direction * carrier[1] * a + (carrier[0] * b - lows_);
            }
            lows_ += lowCut * shifted_;
            setFrame(block, i, x + mix_.current * (shifted_ * level - x));
            mix_.next();
        }
    }

    Glide mix_{glides_};
    float feedback_ = 0;
    int mode_ = Up, wantedMode_ = Up;
    std::uint32_t phase_ = 0, phaseStep_ = 0;
    AllpassPair network_;
    StereoFrame shifted_{}, lows_{}, top_{};
};

const RegisteredModule<FrequencyShifter> registered("FrequencyShifter", EffectModule);

}  // namespace
}  // namespace Zov::N4
