// Ten resonators an octave apart, summed with a gain each.
#include <algorithm>
#include <array>
#include <cmath>

#include "engine/core/N4Effect.h"
#include "engine/core/registry.h"
#include "engine/dsp/Lanes.h"

namespace Zov::N4 {
namespace {

constexpr int bandCount = 10;
enum { Output = bandCount, ParameterCount };

const kxParameterTypeCutBoost bandType(-12, 12), outputType(-20, 20);

const ParameterRecord parameters[] = {
    {0, "Band31", 0, 0.5f, "31 Hz", &bandType},         {1, "Band63", 0, 0.5f, "63 Hz", &bandType},
    {2, "Band125", 0, 0.5f, "125 Hz", &bandType},       {3, "Band250", 0, 0.5f, "250 Hz", &bandType},
    {4, "Band500", 0, 0.5f, "500 Hz", &bandType},       {5, "Band1k", 0, 0.5f, "1 kHz", &bandType},
    {6, "Band2k", 0, 0.5f, "2 kHz", &bandType},         {7, "Band4k", 0, 0.5f, "4 kHz", &bandType},
    {8, "Band8k", 0, 0.5f, "8 kHz", &bandType},         {9, "Band16k", 0, 0.5f, "16 kHz", &bandType},
    {Output, "Output", 0, 0.5f, "Output", &outputType},
};

// Factors for the two highest bands, which half the sample rate would bend. By ear.
struct Correction {
    double width8k, angle8k, width16k, angle16k, gain16k;
};

Correction correctionAt(float sampleRate) {
    if (sampleRate <= 65000) return {0.86, 1.27, 0.78, 0.91, 1.8};
    if (sampleRate <= 130000) return {0.98, 0.96, 0.9, 0.93, 2.5};
    return {1, 1, 1, sampleRate <= 184000 ? 0.93 : 0.91, 2.5};
}

class GraphicEQ final : public N4Effect {
public:
    GraphicEQ(kxDSP* owner, kxStreamInfo* stream) : N4Effect(owner, stream, parameters) {}

private:
    // The lanes are left and right of one band, then of the next.
    struct TwoBands {
        Lanes feedback1{}, feedback2{}, gain{}, last{}, beforeLast{};
    };
    struct Filters {
        std::array<TwoBands, bandCount / 2> bands;
        Lanes lastInput{}, inputBeforeLast{};
        Lanes bottom{};  // a low-pass that fills in below the lowest band
    };

    void setLanes(Lanes TwoBands::*field, int band, double value) {
        Lanes& both = filters_.bands[band / 2].*field;
        both[band % 2 * 2] = both[band % 2 * 2 + 1] = static_cast<float>(value);
    }

    void setGain(int index, float gain) {
        gains_[index] = gain;
        if (index < bandCount) setLanes(&TwoBands::gain, index, gain);
    }

    void reset() override {
        filters_ = {};
        unity_ = {};
        const Correction correction = correctionAt(sampleRate_);
        double angle = 156.25 / sampleRate_, width = angle / 2;
        for (int band = 0; band < bandCount; ++band, angle *= 2, width *= 2) {
            angle *= band == 8 ? correction.angle8k : band == 9 ? correction.angle16k : 1;
            width *= band == 8 ? correction.width8k : band == 9 ? correction.width16k : 1;
            if (width > 1.25) break;  // at low rates the highest bands have no room, and would run away
            const double feedback2 = -(1 - width) * (1 - width);
            setLanes(&TwoBands::feedback2, band, feedback2);
            setLanes(&TwoBands::feedback1, band, 4 * std::cos(angle) * feedback2 / (feedback2 - 1));
            unity_[band] = static_cast<float>((1 - 0.33 * angle) * angle * (band == 9 ? correction.gain16k : 1));
        }
        unity_[Output] = 0.318f;
    }

    // A band goes down a little with a neighbour that is cut, into which it would reach.
    float bandGain(int band) {
        const float own = getParameter(band), below = band > 0 ? getParameter(band - 1) : 0.5f;
        const float cut = std::min({below, band + 1 < bandCount ? getParameter(band + 1) : 0.5f, 0.5f}) - 0.5f;
        return std::exp((own + cut * (own >= 0.5f ? 1 - 0.6f * own : 1.4f * own) - 0.5f) * 3.7f);
    }

    void update() override {
        for (int band = 0; band < bandCount; ++band) targets_[band] = bandGain(band) * unity_[band];
        targets_[Output] = std::exp((getParameter(Output) - 0.5f) * 4.605f) * unity_[Output];
        bottomGain_ = -4 * std::min(bandGain(0), 1.0f);
    }

    void settle() override {
        for (int i = 0; i < ParameterCount; ++i) setGain(i, targets_[i]);
    }

    void render(const Block& block) override {
        const bool arrived = std::ranges::equal(gains_, targets_, [](float gain, float target) {
            return std::abs(gain - target) <= 1e-4f * std::abs(target);
        });
        if (arrived) settle();

        const float bottomCoefficient = 31.25f / sampleRate_, glideCoefficient = 625 / sampleRate_;
        Filters& f = filters_;
        for (int i = 0; i < block.frames; ++i) {
            const Lanes x = {block.left[i], block.right[i], block.left[i], block.right[i]};
            const Lanes change = x - f.inputBeforeLast;
            f.inputBeforeLast = f.lastInput;
            f.lastInput = x;
            Lanes sum = {};
#pragma GCC unroll 5
            for (TwoBands& bands : f.bands) {
                const Lanes y = bands.feedback1 * bands.last + (bands.feedback2 * bands.beforeLast + change);
                bands.beforeLast = bands.last;
                bands.last = y;
                sum += y * bands.gain;
            }
            f.bottom += (x * bottomGain_ - f.bottom) * bottomCoefficient;
            const Lanes y = (sum + Lanes{sum[2], sum[3], sum[0], sum[1]} + f.bottom) * gains_[Output];
            block.left[i] = y[0];
            block.right[i] = y[1];

            if (arrived) continue;
            const int turn = Output - i % ParameterCount;  // one gain moves in each frame
            setGain(turn, gains_[turn] + (targets_[turn] - gains_[turn]) * glideCoefficient);
        }
    }

    std::array<float, ParameterCount> unity_{}, targets_{}, gains_{};  // unity_: the gains at 0 dB
    float bottomGain_ = 0;
    Filters filters_;
};

const RegisteredModule<GraphicEQ> registered("GraphicEQ", EffectModule);

}  // namespace
}  // namespace Zov::N4
