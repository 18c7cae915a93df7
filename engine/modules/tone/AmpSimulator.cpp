// A guitar amplifier: clipping stages, tone controls and a loudspeaker, whose sound may feed back.
#include <algorithm>
#include <atomic>
#include <cmath>

#include "engine/core/N4Effect.h"
#include "engine/core/commonTypes.h"
#include "engine/core/registry.h"
#include "engine/dsp/DelayRing.h"
#include "engine/dsp/onePole.h"
#include "engine/modules/tone/amp/Preamp.h"

namespace Zov::N4 {
namespace {

// clang-format off
enum {
    Drive, SoftClip, TopBoost, Bias, Feedback, Bass, Mid, MidFreq, Treble, Output, CabModel, Stereo,
    LowF, LowQ, MidF, MidQ, MidG, MidShelf, Comb1, Comb2, CombMix, HighF, HighQ, Trim,  // hidden: the cabinet
    ParameterCount
};

const kxParameterTypeString cabinetType(R"(D.I.|Brit|1x8"|1x12"|2x10"|2x12"|4x10"|4x12"|1x15" Bass|4x10" Bass|Radio)");
constexpr float cabinets[][ParameterCount - LowF] = {
    {0,     0.5,   1,     0,     0.477, 0.758, 1,     1,     0.5,   0.697, 0.636, 0.386},
    {0.152, 0.47,  0.455, 0.106, 0.492, 0.515, 0.303, 0.886, 0.621, 0.394, 0.4,   0.5},
    {0.235, 0.886, 0.318, 0.409, 0,     0.477, 0.735, 0.705, 0.697, 0.477, 0.697, 0.55},
    {0.212, 0.818, 0.477, 0.348, 0.076, 0.53,  0.614, 0.258, 0.333, 0.402, 0.652, 0.5},
    {0.242, 0.886, 0.591, 0.894, 0.439, 0.5,   0.848, 0.818, 0.833, 0.5,   0.303, 0.5},
    {0.205, 0.689, 0.455, 0,     0.379, 0.561, 0.697, 0.598, 0.697, 0.5,   0.303, 0.5},
    {0.167, 0.886, 0.227, 0.545, 0.515, 0.47,  0.629, 0.826, 0.379, 0.5,   0.879, 0.5},
    {0.333, 0.886, 0.477, 0.455, 0.371, 0.515, 0.735, 0.75,  0.735, 0.402, 0.78,  0.5},
    {0.212, 0.6,   0.045, 0.523, 0.53,  0.386, 0.659, 0.326, 0.53,  0.417, 0.182, 1},
    {0.288, 0.386, 0.045, 0.523, 0.53,  0.386, 0.644, 0.242, 0.545, 0,     0,     1},
    {0.947, 0.545, 0.318, 0.409, 0.485, 0.477, 0.682, 0.652, 0.402, 0.5,   0.553, 0.5},
};
// clang-format on

const kxParameterTypeFloat driveType(0, 11, "%.1f"), gainType(-12, 12, "%.1f", "dB");
const kxParameterTypeExp midType(250, 4000, nullptr, "Hz");
const kxParameterTypeString stereoType("Mono|Stereo");

const ParameterRecord parameters[] = {
    {Drive, "Drive", 0, 0, "Drive", &driveType},
    {SoftClip, "SoftClip", 0, 0, "Soft Clip", &percentType},
    {TopBoost, "TopBoost", 0, 0, "Top Boost", &percentType},
    {Bias, "Bias", 0, 0, "Edge", &percentType, "Adjust dc bias for assymetric clipping"},
    {Feedback, "Feedback", 0, 0, "Feedback", &percentType},
    {Bass, "Bass", 0, 0.5f, "Bass", &gainType},
    {Mid, "Mid", 0, 0.5f, "Mid", &gainType},
    {MidFreq, "MidFreq", 0, 0.5f, "Mid Freq", &midType},
    {Treble, "Treble", 0, 0.5f, "Treble", &gainType},
    {Output, "Output", 0, 0.5f, "Output", &gainType},
    {CabModel, "CabModel", 0, 0.1f, "Cab Model", &cabinetType},
    {Stereo, "Stereo", 0, 0, "Mode", &stereoType},
    {LowF, "LowF", 0, 0.25f, "Low Freq", &percentType},
    {LowQ, "LowQ", 0, 0.5f, "Low Q", &percentType},
    {MidF, "MidF", 0, 0.5f, "Mid Freq", &percentType},
    {MidQ, "MidQ", 0, 0.5f, "Mid Q", &percentType},
    {MidG, "MidG", 0, 0.5f, "Mid Gain", &gainType},
    {MidShelf, "MidShelf", 0, 0.5f, "Mid Shelf", &gainType},
    {Comb1, "Comb1", 0, 1, "Comb 1", &percentType},
    {Comb2, "Comb2", 0, 1, "Comb 2", &percentType},
    {CombMix, "CombMix", 0, 0.5f, "Comb Mix", &gainType},
    {HighF, "HighF", 0, 0.5f, "High Freq", &percentType},
    {HighQ, "HighQ", 0, 0.5f, "High Q", &percentType},
    {Trim, "Trim", 0, 0.5f, "Trim", &gainType},
};

constexpr float leastBias = 0.1f;
constexpr float longestComb = 0.01f;      // seconds
constexpr float feedbackFrequency = 220;  // Hz
constexpr float fullCurve = 0.083333f;    // of the last stage: flat where it limits

// Both have left and right as two lanes.
struct ToneStack {
    float bassGain = 0, bassCoefficient = 0, midGain = 0, midCoefficient = 0, trebleCoefficient = 0;
    Lanes bass{};
    StateVariable<Lanes> mid, treble;

    Lanes process(Lanes x) {
        bass += (x - bass) * bassCoefficient;
        mid.process(x, midCoefficient, 1.0f);
        treble.process(bass * bassGain + x + mid.band * midGain, trebleCoefficient, 1.0f);
        return treble.low;
    }
};

struct Cabinet {
    struct Filter : StateVariable<Lanes> {
        float coefficient = 0, damping = 0;
        Lanes highPass(Lanes x) { return process(x, coefficient, damping); }
    };
    Filter mid, top, bottom;
    float midGain = 0, shelfGain = 0, combGain = 0;
    int combDelays[2] = {1, 1};
    Lanes last{};

    Lanes process(Lanes x, DelayRingOf<Lanes>& comb) {
        const Lanes highs = mid.highPass(x);
        comb.push(highs);
        const Lanes voiced =
            (comb[combDelays[0]] + comb[combDelays[1]]) * combGain + highs * shelfGain + mid.band * midGain + x;
        top.highPass(voiced + last);
        last = voiced;
        return bottom.highPass(top.low);
    }
};

class AmpSimulator final : public N4Effect {
public:
    AmpSimulator(kxDSP* owner, kxStreamInfo* stream) : N4Effect(owner, stream, parameters, LowF) { chooseCabinet(); }

    void setParameter(int index, float x) override {
        if (index == Feedback) feedbackCut_ = false;
        N4Effect::setParameter(index, x);
        if (index == CabModel) chooseCabinet();
    }

    void patchDisabled() override {
        feedbackCut_ = true;
        changed();
    }

private:
    void chooseCabinet() {
        const auto& cabinet = cabinets[stepOf(CabModel)];
        for (int i = LowF; i < ParameterCount; ++i) N4Effect::setParameter(i, cabinet[i - LowF]);
        isNewCabinet_ = true;
        changed();
    }

    float squared(int index) { return getParameter(index) * getParameter(index); }
    float onePole(float hertz) const { return onePoleCoefficient(hertz / sampleRate_); }

    void reset() override {
        preamp_ = Preamp(sampleRate_);
        preamp_.bias = leastBias;
        tone_ = {};
        cabinet_ = {};
        comb_.resize(combDelay(longestComb * sampleRate_));
        heard_.resize(static_cast<int>(sampleRate_ / feedbackFrequency));
        feedbackCut_ = false;
    }

    // All laws are by ear.
    void update() override {
        const bool isNewCabinet = isNewCabinet_.exchange(false);
        output_.target = std::exp((getParameter(Output) - 0.5f) * 2.7726f) * getParameter(Trim) * 0.087f;
        if (isNewCabinet) output_.settle();  // its trim comes with its filters
        feedback_ = feedbackCut_ ? 0 : 0.01f * squared(Feedback) * getParameter(Feedback);

        const bool stereo = stepOf(Stereo) == 1;
        if (stereo && !stereo_) preamp_.copyLeftToRight();
        stereo_ = stereo;

        updatePreamp();
        updateTone();
        updateCabinet();
    }

    // Soft Clip shifts the drive from the last stage to the first two.
    void updatePreamp() {
        const float drive = getParameter(Drive), soft = getParameter(SoftClip);
        const float early = (2 - soft) * soft * drive, late = (1 - 0.5f * soft) * drive;
        gain_.target = 16 * early * early + 0.25f;
        preamp_.lowPass = onePole(18000 * (1 - early) * (1 - early) + 4000);
        lastGain_.target = 8 * late * late + 0.5f;
        lastCurve_.target = late * fullCurve;
        lastLimits_ = late > 0.01f;
        topBoost_.target = 8 * squared(TopBoost);
        biasTarget_ = 0.9f * getParameter(Bias) + leastBias;
    }

    void updateTone() {
        const float bass = getParameter(Bass) - 0.5f;  // below the middle it is a low cut that rises
        tone_.bassGain = bass > 0 ? 4 * squared(Bass) - 1 : -1;
        tone_.bassCoefficient = onePole(bass > 0 ? 150 : 1000 * bass * bass + 20);
        tone_.midGain = 4 * squared(Mid) - 1;
        const auto coefficient = [this](float hertz) {  // nearer to half the sample rate the resonances would pile up
            return stateVariableCoefficient(std::min(hertz / sampleRate_, 0.32f), 1);
        };
        tone_.midCoefficient = coefficient(realValue(MidFreq));
        tone_.trebleCoefficient = coefficient(5000 * squared(Treble) + 2000);
    }

    static int combDelay(float frames) { return std::max(static_cast<int>(frames + 0.5f), 1); }

    void updateCabinet() {
        Cabinet& c = cabinet_;
        c.bottom.coefficient = onePole(1000 * squared(LowF) + 20);
        c.bottom.damping = 2 - 1.8f * getParameter(LowQ);
        c.mid.coefficient = onePole(std::min(6000 * squared(MidF) + 100, 0.28f * sampleRate_));  // stable up to there
        c.mid.damping = 2 - 1.8f * getParameter(MidQ);
        c.midGain = 8 * squared(MidG) - 2;
        c.shelfGain = 8 * squared(MidShelf) - 2;
        const float length = 1 - getParameter(Comb1), delay = length * length * longestComb * sampleRate_;
        c.combDelays[0] = combDelay(delay);
        c.combDelays[1] = combDelay(delay - delay * getParameter(Comb2));
        c.combGain = getParameter(CombMix) - 0.5f;
        c.top.damping = 1 - 0.8f * getParameter(HighQ);
        c.top.coefficient = stateVariableCoefficient((18000 * squared(HighF) + 2000) / sampleRate_, c.top.damping);
    }

    void followGlides() {
        const float gain = gain_.current;
        preamp_.gain = gain;
        preamp_.topBoost = topBoost_.current;
        preamp_.lastGain = (gain > 4 ? 1 : 16 / (gain * gain)) * lastGain_.current;
        preamp_.lastCurve = lastCurve_.current;
        // Beyond its limit the curve runs away. One that is nearly straight is limited only where it gets flat.
        const float curve = lastCurve_.current;
        preamp_.lastLimit = lastLimits_ || curve > 0.01f * fullCurve ? 2
                            : curve > 0                              ? std::sqrt(1 / (3 * curve))
                                                                     : INFINITY;
    }

    // In mono both lanes leave the preamp with the same, so the right one of what follows is ready when it is needed.
    void render(const Block& block) override {
        const float feedbackDelay = sampleRate_ / feedbackFrequency - 1, biasStep = 0.1f * controlStep_;
        followGlides();
        for (int i = 0; i < block.frames; ++i) {
            if (glides_.isMoving()) {
                glides_.next();
                followGlides();
            }
            preamp_.bias += (biasTarget_ - preamp_.bias) * biasStep;
            const float left = block.left[i], right = block.right[i], back = heard_.linear(feedbackDelay) * feedback_;
            Lanes y = preamp_.process((stereo_ ? 2 * Lanes{left, right} : lanes(left + right)) + back);
            y = cabinet_.process(tone_.process(stereo_ ? y : lanes(y[0])), comb_);
            heard_.push((y[0] + y[1]) / 2);
            block.left[i] = y[0] * output_.current;
            block.right[i] = y[1] * output_.current;
        }
    }

    Glide gain_{glides_}, topBoost_{glides_}, lastGain_{glides_}, lastCurve_{glides_}, output_{glides_};
    float biasTarget_ = leastBias, feedback_ = 0;
    bool stereo_ = false, lastLimits_ = false;
    Relaxed<bool> feedbackCut_ = false;  // until Feedback is set again
    std::atomic<bool> isNewCabinet_ = false;

    Preamp preamp_;
    ToneStack tone_;
    Cabinet cabinet_;
    DelayRingOf<Lanes> comb_;
    DelayRing heard_;  // what left the cabinet
};

const RegisteredModule<AmpSimulator> registered("AmpSimulator", MidiEffectModule);

}  // namespace
}  // namespace Zov::N4
