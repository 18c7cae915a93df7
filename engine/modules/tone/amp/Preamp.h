// The three clipping stages of the guitar amplifier.
#pragma once

#include <utility>

#include "engine/dsp/Lanes.h"
#include "engine/dsp/StateVariable.h"
#include "engine/dsp/onePole.h"

namespace Zov::N4 {

// Left and right are two lanes. The first two stages work off centre; all keep their own DC out of what follows.
// Against aliasing a stage also clips the point halfway to the last sample, but on the right only the first one does,
// and so the sides sound a little different.
class Preamp {
public:
    float gain = 0, bias = 0, topBoost = 0;  // of the first two stages
    float lowPass = 0;                       // coefficient, behind each of them
    float lastGain = 0, lastCurve = 0, lastLimit = 2;

    // Stands where silence leaves it at the least bias.
    explicit Preamp(float sampleRate = 44100) : presenceCoefficient_(onePoleCoefficient(5500 / sampleRate)) {
        const float at30Hz = onePoleCoefficient(30 / sampleRate), at60Hz = onePoleCoefficient(60 / sampleRate);
        first_ = {Lanes{0.5f, 0.5f}, Lanes{at30Hz, at60Hz}, Lanes{at30Hz, at60Hz / 2}, lanes(-1.073126f),
                  lanes(-0.97014f)};
        second_ = {Lanes{0.5f, 0}, Lanes{at30Hz, 0}, Lanes{at30Hz, at60Hz}, lanes(-0.5f), lanes(-0.48958f)};
        last_ = {Lanes{0.5f, 0}, Lanes{at30Hz, 0}, Lanes{at30Hz, at60Hz}, Lanes{}, Lanes{}};
    }

    void copyLeftToRight() {
        for (Stage* stage : {&first_, &second_, &last_})
            for (Lanes* state : {&stage->lastInput, &stage->dc, &stage->output}) (*state)[1] = (*state)[0];
        presence_.band[1] = presence_.band[0];
        presence_.low[1] = presence_.low[0];
    }

    Lanes process(Lanes x) {
        first_.process(x * gain - 2 * bias + first_.dc * (1 - bias), lowPass);  // its DC shifts its working point
        presence_.process(first_.output, presenceCoefficient_, 1.0f);
        second_.process((presence_.band * topBoost + first_.output) * gain - 0.5f, lowPass);

        const Lanes input = lastGain * second_.output;
        const Lanes halfway = bent(last_.halfwayTo(input), lastLimit, lastCurve),
                    now = bent(input, lastLimit, lastCurve);
        const Lanes dcHalfway = last_.dc + (halfway - last_.dc) * last_.halfwayBlocker;
        last_.dc = dcHalfway + (now - dcHalfway) * last_.blocker;
        return now - last_.mean(dcHalfway, last_.dc);
    }

private:
    static Lanes bent(Lanes x, float limit, float curve) {
        x = limited(x, limit);
        return x - x * x * (x * curve);
    }

    struct Stage {
        Lanes halfwayShare, halfwayBlocker, blocker;  // the last two are coefficients
        Lanes lastInput, dc, output = {};

        Lanes halfwayTo(Lanes input) { return (input + std::exchange(lastInput, input)) / 2; }
        Lanes mean(Lanes halfway, Lanes now) const { return now + (halfway - now) * halfwayShare; }

        void process(Lanes input, float lowPass) {
            constexpr float curve = 1 / 12.0f;  // flat at 2
            const Lanes halfway = bent(halfwayTo(input), 2, curve) - dc, dcHalfway = dc + halfwayBlocker * halfway;
            const Lanes now = bent(input, 2, curve) - dcHalfway;
            dc = dcHalfway + blocker * now;
            output += (mean(halfway, now) - output) * lowPass;
        }
    };

    Stage first_, second_, last_;
    float presenceCoefficient_;
    StateVariable<Lanes> presence_;
};

}  // namespace Zov::N4
