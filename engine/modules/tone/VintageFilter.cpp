// A ladder filter with saturating resonance, whose cutoff follows an LFO and the signal's level.
#include <algorithm>
#include <cmath>
#include <utility>

#include "engine/core/N4Effect.h"
#include "engine/core/commonTypes.h"
#include "engine/core/registry.h"
#include "engine/dsp/HalfBandPath.h"
#include "engine/dsp/Lanes.h"
#include "engine/dsp/SongLfo.h"
#include "engine/dsp/noteValues.h"

namespace Zov::N4 {
namespace {

enum { Mode, Cutoff, Resonance, Fat, EnvDepth, Attack, Release, LfoDepth, LfoRate, LfoSync, Output };

const kxParameterTypeString modeType("LP24|LP18|LP12|BP|HP");
const kxParameterTypeExp cutoffType(20, 20000, nullptr, "Hz"), timeType(0.01f, 10, nullptr, "s");
const kxParameterTypeFloat fatType(0, 200, "%.0f", "%");
const kxParameterTypeLfoRate lfoRateType(0.01f, 10);
const kxParameterTypedB outputType(-100, 0, "%+.1f");

const ParameterRecord parameters[] = {
    {Mode, "Mode", 0, 0, "Mode", &modeType},
    {Cutoff, "Cutoff", 0, 0.5f, "Cutoff", &cutoffType},
    {Resonance, "Resonance", 0, 0.5f, "Resonance", &percentType},
    {Fat, "Fat", 0, 0.5f, "Fat", &fatType},
    {EnvDepth, "EnvDepth", 0, 0.5f, "Env Depth", &bipolarType},
    {Attack, "Attack", 0, 0.1f, "Attack", &timeType},
    {Release, "Release", 0, 0.25f, "Release", &timeType},
    {LfoDepth, "LfoDepth", 0, 0, "LFO Depth", &percentType},
    {LfoRate, "LfoRate", 0, 0.5f, "LFO Rate", &lfoRateType},
    {LfoSync, "LfoSync", 0, 0, "LFO Sync", &onOffType},
    {Output, "Output", 0, 1, "Output", &outputType},
};
const ParameterRecord syncedRate = {LfoRate, "LfoRate", 0, 0.5f, "LFO Rate", &lfoNoteValues.type};

constexpr float leastEnergy = 0.0001f;  // where the envelope leaves the cutoff alone

// Twice the signal while it is small, flat at a quarter. Left and right are two lanes, here and below.
Lanes saturated(Lanes x) {
    x = limited(x, 0.25f);
    return 2 * x - x * x * (x * (32 / 3.0f));
}

// Four one-pole low-passes in a row, at twice the sample rate.
struct Ladder {
    Lanes input{}, stages[4] = {};

    void process(Lanes x, float coefficient) {
        Lanes before = std::exchange(input, x);
#pragma GCC unroll 4
        for (Lanes& stage : stages) {
            // Only the last two steps wait for the stage in front.
            x = (stage + coefficient * (before - 2 * stage)) + coefficient * x;
            before = std::exchange(stage, x);
        }
    }

    // `share` of the way from a mode to the next.
    Lanes response(int mode, float share) const {
        const auto of = [&](int mode) {
            return mode == 0   ? stages[3]
                   : mode == 1 ? stages[2]
                   : mode == 2 ? stages[1]
                   : mode == 3 ? stages[2] - stages[0]
                               : input - 2 * stages[0] + stages[1];
        };
        return share == 0 ? of(mode) : of(mode) + (of(mode + 1) - of(mode)) * share;
    }
};

// A new mode is reached through all that lie between, a crossfade each.
struct ModeWalk {
    int mode = 0, target = 0;
    float share = 0;  // of the next higher mode

    // At the start of a block: what its frames add to the share.
    float start(float speed, int frames) {
        if (mode < target && share > 0.97f) {
            ++mode;
            share = 0;
        } else if (mode >= target && share < 0.03f) {
            share = mode > target ? 1 : 0;
            mode = std::max(mode - 1, target);
        }
        const float way = (mode < target ? 1 : 0) - share;
        return std::clamp(way / static_cast<float>(frames), -speed, speed);
    }
};

class VintageFilter final : public N4Effect {
public:
    VintageFilter(kxDSP* owner, kxStreamInfo* stream) : N4Effect(owner, stream, parameters) {
        showWhileOn(LfoSync, syncedRate);
    }

private:
    struct Signal {
        Ladder ladder;
        HalfBandPath early, late;
        Lanes dc{};
        float detectorLows = 0, energy = leastEnergy;
        float cutoff = 0.45f, cutoffStep = 0;  // as a coefficient
    };

    void reset() override {
        signal_ = {};
        framesPerTick_ = std::max(static_cast<int>(sampleRate_ * 0.0005f + 0.5f), 1);
        untilTick_ = 1;
        envelope_ = leastEnergy;
        lfo_.restart();
    }

    void update() override {
        walk_.target = stepOf(Mode);
        const float frequency = realValue(Cutoff) * 0.87271f / sampleRate_;
        cutoffTarget_ = (0.426f * frequency + 1) * frequency;  // fitted: the resonance stands at the cutoff
        resonance_ = 0.9f * getParameter(Resonance) + 0.05f;
        fat_ = 8 * std::pow(getParameter(Fat), 3.0f);
        output_.target = getParameter(Output) * getParameter(Output);

        const auto coefficient = [&](int index) {
            return -std::expm1(-0.001f * std::exp(4 - 6 * getParameter(index)));
        };
        const float depth = getParameter(EnvDepth) - 0.5f;
        envelopeDepth_ = 8 * std::abs(depth) * depth;
        attack_ = coefficient(Attack);
        release_ = coefficient(Release);

        lfoDepth_ = 16 * getParameter(LfoDepth) * getParameter(LfoDepth);
        synced_ = stepOf(LfoSync);
        lfoRate_ = synced_ ? lfoNoteValues.at(getParameter(LfoRate)) : realValue(LfoRate) / sampleRate_;
    }

    void settle() override {
        walk_.mode = walk_.target;
        walk_.share = 0;
        smoothedCutoff_ = cutoffTarget_;
    }

    void rest(int frames) override {
        synced_ ? lfo_.meet(*stream_, lfoRate_) : lfo_.run(lfoRate_);
        lfo_.advance(frames);
    }

    // The coefficient that the next half millisecond leads to.
    float tick(float meanEnergy) {
        envelope_ += (meanEnergy - envelope_) * (envelope_ < meanEnergy ? attack_ : release_);
        smoothedCutoff_ += (cutoffTarget_ - smoothedCutoff_) * 0.03f;
        const float lfo = (1 - std::abs(lfo_.phase())) * lfo_.phase();
        const float level = std::log(envelope_) + 9.21f;  // above the least
        return std::min(std::exp(lfo * lfoDepth_ + level * envelopeDepth_) * smoothedCutoff_, 0.4535f);
    }

    void render(const Block& block) override {
        synced_ ? lfo_.follow(*stream_, lfoRate_) : lfo_.run(lfoRate_);
        const float walkStep = walk_.start(controlStep_, block.frames), period = static_cast<float>(framesPerTick_);
        const float detectorCoefficient = 3000 / sampleRate_, dcCoefficient = 150 / sampleRate_;
        const float nudge = resonance_ > 0.9f ? 0.0001f * resonance_ : 0;  // starts it singing
        Signal s = signal_;
        for (int i = 0; i < block.frames; ++i) {
            lfo_.advance();
            if (--untilTick_ == 0) {
                untilTick_ = framesPerTick_;
                s.cutoffStep = (tick(s.energy / period) - s.cutoff) / period;
                s.energy = period * leastEnergy;
            }
            s.cutoff += s.cutoffStep;
            const Lanes x = Lanes{block.left[i], block.right[i]} + nudge;
            const float highs = x[0] + x[1] - s.detectorLows;
            s.detectorLows += highs * detectorCoefficient;
            s.energy += highs * highs;

            // The resonance bends low cutoffs. The polynomials are fitted, for the same resonance at every cutoff.
            const Lanes back = saturated(s.ladder.stages[3] - fat_ * x);
            const float bent = s.cutoff - (back[0] + back[1]) * (s.cutoff * std::max(0.2f - s.cutoff, 0.0f));
            const float coefficient = bent * (1.8f - 0.8f * bent), room = (0.6f - s.cutoff) * (0.6f - s.cutoff);
            const float feedback = ((3.5f * room + 3.02f) * room + 0.68f) * resonance_;

            s.ladder.process(x - feedback * back, coefficient);
            Lanes y = s.early.process(s.ladder.response(walk_.mode, walk_.share), lanes(0.6092f));
            walk_.share += walkStep;
            s.ladder.process(-feedback * saturated(s.ladder.stages[3]), coefficient);  // no input between two frames
            y += s.late.process(s.ladder.response(walk_.mode, walk_.share), lanes(0.155f));

            s.dc += (y - s.dc) * dcCoefficient;
            y = (y - s.dc) * output_.next();
            block.left[i] = y[0];
            block.right[i] = y[1];
        }
        signal_ = s;
        listenToTail(block);
    }

    Glide output_{glides_};
    ModeWalk walk_;
    float cutoffTarget_ = 0, smoothedCutoff_ = 0, resonance_ = 0, fat_ = 0;
    Signal signal_;

    int framesPerTick_ = 1, untilTick_ = 1;
    float envelope_ = leastEnergy, envelopeDepth_ = 0, attack_ = 0, release_ = 0, lfoDepth_ = 0;
    SongLfo lfo_;
    bool synced_ = false;
    double lfoRate_ = 0;  // cycles per quarter note when synced, else per frame
};

const RegisteredModule<VintageFilter> registered("VintageFilter", EffectModule);

}  // namespace
}  // namespace Zov::N4
