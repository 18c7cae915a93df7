// Turns the signal into a square that follows its level, filters that, and adds it.
#include <algorithm>
#include <array>
#include <cmath>
#include <vector>

#include "engine/core/N4Effect.h"
#include "engine/core/commonTypes.h"
#include "engine/core/registry.h"
#include "engine/dsp/EQBand.h"
#include "engine/dsp/Lanes.h"

namespace Zov::N4 {
namespace {

enum { InHP, EnvRate, OutHP, OutLP, Wide, Solo, Oversampling, Level };

const kxParameterTypeFloat inHighPassType(200, 800, "%.0f", "Hz"), outHighPassType(1000, 4000, "%.0f", "Hz");
const kxParameterTypeFloat outLowPassType(2000, 12000, "%.0f", "Hz");
const kxParameterTypedB levelType(-100, 12, "%+.1f");

const ParameterRecord parameters[] = {
    {InHP, "InHP", 0, 0.5f, "Input HP", &inHighPassType},
    {EnvRate, "EnvRate", 0, 0.5f, "Env Speed", &percentType},
    {OutHP, "OutHP", 0, 0.33333f, "Output HP", &outHighPassType},
    {OutLP, "OutLP", 0, 0.4f, "Output LP", &outLowPassType},
    {Wide, "Wide", 0, 0, "Wide", &onOffType},
    {Solo, "Solo", 0, 0, "Solo", &onOffType},
    {Oversampling, "Oversampling", 0, 1, "Oversampling", &onOffType},
    {Level, "Level", 0, 0.5f, "Level", &levelType},
};

// To 24 bits, with 0 an eighth of a step off a boundary.
Lanes quantised(Lanes x) {
    constexpr float steps = 8385381, offset = 100.12575f;
    return (truncated(steps * x + offset) - offset) * (1 / steps);
}

// Brings twice the rate down again: a state-variable low-pass a little below a quarter of it. Its gain is 2.
struct DownSampler {
    Lanes lastInput{}, band{}, low{};

    Lanes process(Lanes x) {
        const Lanes y = low;
        band += 1.0908152f * (x + lastInput - low - 1.073981f * band);
        low += 1.0020454f * band;
        lastInput = x;
        return y;
    }
};

class DiodeClip final : public N4Effect {
public:
    DiodeClip(kxDSP* owner, kxStreamInfo* stream) : N4Effect(owner, stream, parameters) {}

private:
    // Left and right as two lanes.
    struct Squarer {
        Lanes envelope{}, taken{}, held{}, follower{}, lastSide{};
        float holdLeft = 0.5f;  // frames
        DownSampler downSampler;
    };

    void reset() override {
        tailLength_ = static_cast<int>(sampleRate_);
        for (std::vector<float>& channel : wet_) channel.resize(static_cast<std::size_t>(maxBlockSize_));
        for (EQBand& band : inputBands_) band.init(sampleRate_);
        for (EQBand& band : outputBands_) band.init(sampleRate_);
        squarer_ = {};
    }

    void update() override {
        const auto position = [&](int index) { return 2 * realValue(index) / sampleRate_; };
        inputBands_[0].design(position(InHP), 1.414f, 0, EQBand::HighPass1);
        inputBands_[1].design(position(InHP), 1.111f, 0, EQBand::HighPass2);
        outputBands_[0].design(position(OutHP), 1.414f, 0, EQBand::HighPass2);
        outputBands_[1].design(position(OutLP), 1.414f, 0, EQBand::LowPass1);
        envelopeCoefficient_ = -std::expm1(-std::exp(12 - 12 * getParameter(EnvRate)) / sampleRate_);
        oversampling_ = switchedOn(Oversampling);
        rightSign_ = switchedOn(Wide) ? -1 : 1;
        dry_ = switchedOn(Solo) ? 0 : 1;
        levelTarget_ = 10 * getParameter(Level) * getParameter(Level);
    }

    void settle() override {
        for (EQBand& band : inputBands_) band.settle();
        for (EQBand& band : outputBands_) band.settle();
        squarer_.envelope = Lanes{};
        level_ = levelTarget_;
    }

    // The sign comes from a low-pass of the signal, and so stands a quarter of a cycle off.
    void makeSquare(float* left, float* right, int frames) {
        const float holdLength = std::max(sampleRate_ / 50000, 1.0f), followerCoefficient = 100 / sampleRate_;
        Squarer s = squarer_;
        for (int i = 0; i < frames; ++i) {
            const Lanes x = {left[i], right[i]};
            s.envelope += (magnitude(x) - s.envelope) * envelopeCoefficient_;
            if (--s.holdLeft < 0) {
                s.holdLeft += holdLength;
                s.taken = x;
                s.held = quantised(x);
            }
            s.follower += (s.held - s.follower) * followerCoefficient;
            const Lanes side = s.held - s.follower - s.taken;
            Lanes y = side >= 0 ? s.envelope : -s.envelope;
            if (oversampling_) {
                s.downSampler.process(side + s.lastSide >= 0 ? s.envelope : -s.envelope);
                y = 0.5f * s.downSampler.process(y);
                s.lastSide = side;
            }
            left[i] = y[0];
            right[i] = y[1];
        }
        squarer_ = s;
    }

    void render(const Block& block) override {
        float* const wet[] = {wet_[0].data(), wet_[1].data()};
        std::copy_n(block.left, block.frames, wet[0]);
        std::copy_n(block.right, block.frames, wet[1]);
        EQBand::process(inputBands_, wet, 2, block.frames);
        makeSquare(wet[0], wet[1], block.frames);
        EQBand::process(outputBands_, wet, 2, block.frames);

        float level = level_;
        for (int i = 0; i < block.frames; ++i) {
            if (level != levelTarget_) level += (levelTarget_ - level) * controlStep_;
            block.left[i] = block.left[i] * dry_ + wet[0][i] * level;
            block.right[i] = block.right[i] * dry_ + wet[1][i] * level * rightSign_;
        }
        level_ = level;
    }

    std::array<EQBand, 2> inputBands_, outputBands_;
    std::array<std::vector<float>, 2> wet_;
    Squarer squarer_;
    float envelopeCoefficient_ = 0, dry_ = 1, rightSign_ = 1, level_ = 0, levelTarget_ = 0;
    bool oversampling_ = true;
};

const RegisteredModule<DiodeClip> registered("DiodeClip", EffectModule);

}  // namespace
}  // namespace Zov::N4
