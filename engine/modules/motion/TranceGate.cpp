// Chops the sound into steps in time with the song, each with a length, filter, level and place of its own. A step's
// filter starts from rest while the one before rings out.
#include <numbers>

#include "engine/core/commonTypes.h"
#include "engine/core/expandedTable.h"
#include "engine/core/registry.h"
#include "engine/dsp/Lanes.h"
#include "engine/dsp/Noise.h"
#include "engine/dsp/StateVariable.h"
#include "engine/dsp/songPhase.h"
#include "engine/modules/motion/common/StereoFrame.h"
#include "engine/modules/motion/common/curves.h"
#include "engine/modules/motion/rhythm/GatePattern.h"
#include "engine/modules/motion/rhythm/GrooveOffset.h"
#include "framework/keyedData.h"

namespace Zov::N4 {
namespace {

constexpr int patternCount = GatePattern::factoryCount;

// clang-format off
enum { Pattern, Rate, Swing, Attack, Gate, Release, FilterMode, Cutoff, Reso, EnvMod, LfoMod, LfoSteps, Mix, ShownCount };
// clang-format on
enum {                       // data keys
    FirstSlot = ShownCount,  // of the patterns that a patch stores: those that were set or edited
    PlayingStep = 46,        // get: int32
    ChangeCount,             // get: int32
    StepCount,               // of the chosen pattern; get: int32, set: one byte
    Edited,                  // set: the chosen pattern was changed in place
    FirstForEditor,          // get: any pattern, to be changed in place
    LoadFactory = DataKey::FullyWet,
};
enum { Off, LowPass, BandPass, HighPass, Phaser };

const kxParameterTypeInt patternType(1, patternCount - 1);
const kxParameterTypeString rateType(
    "1/2 dotted|1/4 dotted|1/8 dotted|1/16 dotted|1/32 dotted|1/2 note|1/4 note|1/8 note|1/16 note|1/32 note|"
    "1/2 triplet|1/4 triplet|1/8 triplet|1/16 triplet|1/32 triplet");
constexpr double stepsPerQuarterNote[] = {1. / 3, 2. / 3, 4. / 3, 8. / 3, 16. / 3, 0.5, 1, 2,
                                          4,      8,      0.75,   1.5,    3,       6,   12};
const kxParameterTypeFloat swingType(50, 66.6667f, "%.1f", "%");
const kxParameterTypeString filterType("Off|LP|BP|HP|Phaser");
const kxParameterTypeString lfoType(
    "Random|2 steps|3 steps|4 steps|5 steps|6 steps|7 steps|8 steps|9 steps|10 steps|11 steps|12 steps|16 steps|"
    "24 steps|32 steps|48 steps|64 steps|96 steps|128 steps|192 steps|256 steps");
constexpr int lfoPeriods[] = {0, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 16, 24, 32, 48, 64, 96, 128, 192, 256};

// clang-format off
const auto parameters = expandedTable(FirstSlot + patternCount, {
    {Pattern, "Pattern", 0, 0, "Pattern", &patternType, nullptr, 2},
    {Rate, "Rate", 0, 0.58f, "Rate", &rateType, nullptr, 2},
    {Swing, "Swing", 0, 0, "Swing", &swingType},
    {Attack, "Attack", 0, 0.25f, "Attack", &percentType},
    {Gate, "Gate", 0, 0.5f, "Hold", &percentType},
    {Release, "Release", 0, 0.25f, "Release", &percentType},
    {FilterMode, "FilterMode", 0, 0.25f, "Filter Mode", &filterType, nullptr, 2},
    {Cutoff, "Cutoff", 0, 0.5f, "Cutoff", &bipolarType},
    {Reso, "Reso", 0, 0.5f, "Resonance", &bipolarType},
    {EnvMod, "EnvMod", 0, 0.5f, "Env Mod", &bipolarType},
    {LfoMod, "LfoMod", 0, 0, "LFO Mod", &percentType},
    {LfoSteps, "LfoSteps", 0, 0, "LFO Wave", &lfoType, nullptr, 2},
    {Mix, "Mix", 0, 1, "Mix", &percentType},
    {FirstSlot, "Pattern%", 0, 0},
});
// clang-format on
const ParameterRecord namedPattern{Pattern, "Pattern", 0, 0, "Pattern", &GatePattern::factoryNames, nullptr, 2};

// A step's value, 0..1, pulled towards 1 or 0 by a knob of -1..1.
float biased(float value, float bias) {
    return bias >= 0 ? (1 - value) * bias + value : (bias + 1) * value;
}

// Four lanes: left and right of the step that plays, then of the one before.
struct Paths {
    Lanes pan{}, corner{}, damping{};
    Lanes allPass{}, phaserFeedback{}, phaserMix{};
    StateVariable<Lanes> filter;
    std::array<Lanes, 7> phaser{};
};

void handOn(Lanes& values, float left, float right) {
    values = Lanes{left, right, values[0], values[1]};
}
void handOn(Lanes& values, float both) {
    handOn(values, both, both);
}

class TranceGate final : public N4Effect {
public:
    TranceGate(kxDSP* owner, kxStreamInfo* stream) : N4Effect(owner, stream, parameters, ShownCount) {}

    const ParameterRecord* getParameterInfo(int index) override {
        return index == Pattern && hasFactorySet_ ? &namedPattern : N4Effect::getParameterInfo(index);
    }

    void setParameter(int index, float x) override {
        const int before = chosen();
        N4Effect::setParameter(index, x);
        if (index == Pattern && chosen() != before) ++changeCount_;
    }

    bool setData(int key, const void* bytes, int length) override {
        const auto given = bytesOf(bytes, length);
        if (const auto slot = slotOf(key, FirstSlot)) {
            const bool clears = given.size() <= 1;
            if (clears)
                patterns_[*slot].clear();
            else if (!patterns_[*slot].read(given))
                return false;
            isStored_[*slot] = !clears;
        } else if (key == Edited || (key == StepCount && !given.empty())) {
            if (key == StepCount) patterns_[chosen()].setStepCount(static_cast<std::uint8_t>(given[0]));
            isStored_[chosen()] = true;
        } else if (key == LoadFactory) {
            for (int i = 0; i < patternCount; ++i) patterns_[i].loadFactory(i);
            isStored_ = {};
            hasFactorySet_ = true;
            return true;
        } else {
            return false;
        }
        ++changeCount_;
        return true;
    }

    const void* getData(int key, int& length) override {
        if (const auto slot = slotOf(key, FirstSlot); slot && isStored_[*slot]) return patterns_[*slot].data(length);
        if (const auto slot = slotOf(key, FirstForEditor)) return patterns_[*slot].data(length);
        switch (key) {
            case PlayingStep: return answers_.copy<std::int32_t>(key, playingStep_, length);
            case ChangeCount: return answers_.copy<std::int32_t>(key, changeCount_, length);
            case StepCount: return answers_.copy<std::int32_t>(key, patterns_[chosen()].stepCount(), length);
            default: return noAnswer(length);
        }
    }

    void tempoChanged(int flags, double jump) override {
        N4Effect::tempoChanged(flags, jump);
        if (!(flags & zovPlugin::Transport::Started) && keepsGrid(jump, 1 / stepsPerQuarterNote[stepOf(Rate)])) return;
        endStep();
    }

    void pollObserver() override {
        N4Effect::pollObserver();
        groove_.poll(*this);
    }

private:
    static std::optional<int> slotOf(int key, int first) {
        return key >= first && key < first + patternCount ? std::optional(key - first) : std::nullopt;
    }
    int chosen() const { return std::clamp(stepOf(Pattern), 1, patternCount) - 1; }

    void reset() override {
        envelope_ = {};
        paths_ = {};
        lastInput_ = Lanes{};
        energy_ = StereoFrame{};
        playingStep_ = 0;
        noise_.restart();
    }

    void update() override {
        const float slow = 1 - getParameter(Attack), x = getParameter(Release);
        attackRate_ = std::exp(6.9f * slow * slow);
        release_ = std::exp(-std::exp(6.3f - 6.3f * (x >= 0.1f ? x : 4 * x - 0.3f)) / sampleRate_);
        mode_ = stepOf(FilterMode);
        mix_.target = getParameter(Mix);
    }

    void rest(int frames) override {
        for (int i = 0; i < frames; ++i) nextLevels(i);
        paths_.filter = {};
        paths_.phaser = {};
        lastInput_ = Lanes{};
    }

    void render(const Block& block) override {
        Paths& p = paths_;
        for (int i = 0; i < block.frames; ++i) {
            const Lanes levels = nextLevels(i);
            const StereoFrame in = frameAt(block, i);
            energy_ += in * in;
            const Lanes x{in[0], in[1], in[0], in[1]};
            Lanes y = x;
            if (mode_ == Phaser) {
                const Lanes fed = x - p.phaserFeedback * p.phaser.back();
                y += (allPassChain<6>(fed, p.allPass, p.phaser.data()) - x) * p.phaserMix;
            } else if (mode_ != Off) {
                Lanes high = p.filter.process(lastInput_ + x + 1e-8f, p.corner, p.damping);
                high += (lastInput_ - x) * Lanes{1, 0, 1, 0};  // on the left the input itself comes half a frame later
                y = 0.5f * (mode_ == LowPass ? p.filter.low : mode_ == BandPass ? p.filter.band : high);
            }
            lastInput_ = x;
            y *= levels * p.pan;
            setFrame(block, i, in + mix_.next() * (StereoFrame{y[0], y[1]} + StereoFrame{y[2], y[3]} - in));
        }
        if (mode_ != Phaser) p.phaser = {};
        if (mode_ == Phaser || mode_ == Off) p.filter = {};
    }

    Lanes nextLevels(int frame) {
        Envelope& e = envelope_;
        ++e.frames;
        e.phase += e.phaseStep;
        e.attack += e.phaseStep * attackRate_;
        if (e.phase > 1) [[unlikely]]
            startStep(frame);
        e.level += e.levelStep;
        const auto phase = static_cast<float>(e.phase);
        e.levelBefore = e.levelBefore * release_ + 1e-8f;
        if (phase > e.gate) e.level = e.level * release_ + 1e-8f;
        const float now = static_cast<float>(std::min(e.attack, 1.0)) * e.level, before = (1 - phase) * e.levelBefore;
        return Lanes{now, now, before, before};
    }

    // Within milliseconds, by how loud the step before still sounds. That one fades, and the step that is under way
    // takes its place as far as its own attack would have gone.
    void endStep() {
        Envelope& e = envelope_;
        const auto left = static_cast<float>(1 - e.phase), before = left * e.levelBefore;
        const float frames = std::floor(0.002f * sampleRate_ * before) + 1.01f;
        e.phaseStep = std::max(left / frames, e.phaseStep);
        const float heard = static_cast<float>(std::min(e.attack, 1.0)) * e.level;
        e.levelStep = std::min(before, e.level - heard) / frames;
        e.level = heard;
        e.attack = e.gate = 1;
    }

    void startStep(int frame) {
        // How far the step that ends lay above -40 dB, as the logarithm of its power.
        const float power = (energy_[0] + energy_[1]) / envelope_.frames;
        const float loudness = std::log(std::max(power, 1e-4f) / 1e-4f);
        energy_ = StereoFrame{};

        const SongStep place = startClock(frame);
        const GatePattern& pattern = patterns_[chosen()];
        playingStep_ = place.inCycle(pattern.stepCount());
        const GatePattern::Step step = pattern.step(playingStep_);
        envelope_.levelBefore = envelope_.level;
        envelope_.level = (1 - (step.pan - 0.5f) * (step.pan - 0.5f)) * step.volume * 4;
        envelope_.gate = biased(step.gate, 2 * getParameter(Gate) - 1);
        handOn(paths_.pan, 1 - step.pan, step.pan);

        const int period = lfoPeriods[stepOf(LfoSteps)];
        const float lfo =
            period > 0 ? -std::cos(2 * std::numbers::pi_v<float> * place.inCycle(period) / period) : noise_.bipolar();
        const float knob = getParameter(Cutoff) - 0.5f, lfoDepth = 4 * getParameter(LfoMod) * getParameter(LfoMod);
        const float pitch = 6.9f * step.cutoff + (std::abs(knob) * 24 + 4) * knob + lfo * lfoDepth +
                            3 * (getParameter(EnvMod) - 0.5f) * loudness;
        const float damping = biased(step.damping, 1 - 2 * getParameter(Reso));
        startPhaser(pitch, damping);
        startFilter(pitch, damping);
    }

    // The step lasts until the grid's next point, so that all which was early or late is made up for.
    SongStep startClock(int frame) {
        constexpr double earliest = 0.05;  // quarter notes before its point, from when on a step counts as begun
        const double now = songTime(*stream_, frame), rate = stepsPerQuarterNote[stepOf(Rate)];
        SongStep place((now + earliest) * rate);
        const auto gridEnd = [&] { return static_cast<double>(place.number + 1) / rate; };
        const auto earliestEnd = [&] { return gridEnd() + std::min(groove_.at(gridEnd(), *stream_), 0.0) - earliest; };
        for (int i = 0; i < 16 && earliestEnd() <= now; ++i) ++place.number;  // the groove is ahead
        const double length = gridEnd() + groove_.at(gridEnd(), *stream_) - now;
        double pace = 1 + (place.inCycle(2) ? 1 : -1) * getParameter(Swing) / 6;
        if (pace > 1 && now + length / pace < earliestEnd()) pace = 1;  // or it would start a second time
        envelope_.phaseStep =
            length > 0 ? static_cast<float>(pace / (length * stream_->samplesPerQuarterNote())) : 0.01f;
        envelope_.phase = envelope_.attack = envelope_.levelStep = envelope_.frames = 0;
        return place;
    }

    // In both, `pitch` is the logarithm of the corner, and the laws are by ear.
    void startPhaser(float pitch, float damping) {
        const float corner = std::exp(pitch - 1.9f) * 200 * std::numbers::pi_v<float> / sampleRate_;
        const float feedback = (damping - 1) * 0.9f * std::max(1 - 0.1f * (pitch - 3.9f) * (pitch - 3.9f), 0.0f);
        handOn(paths_.allPass, std::max(1 - corner, -0.99f));
        handOn(paths_.phaserFeedback, feedback);
        handOn(paths_.phaserMix, 0.5f - 0.175f * feedback);
        for (Lanes& state : paths_.phaser) handOn(state, 0);
    }

    void startFilter(float pitch, float damping) {
        const float height = std::exp(pitch);
        float q = 1.4f - (1 - damping * damping) * 1.33f + std::max(1 - height, 0.0f);
        float corner = std::max(height, 1.0f) * 100 / sampleRate_;
        if (const float excess = corner - (1.95f - 0.8f * q); excess > 0) {  // over what is stable
            if (mode_ == HighPass) envelope_.level /= 1 + excess;
            q += std::min(excess, 1.0f) * (0.74f - q);
            corner = std::min(corner, 1.95f - 0.8f * q);
        }
        handOn(paths_.corner, corner);
        handOn(paths_.damping, q);
        handOn(paths_.filter.band, 0);
        handOn(paths_.filter.low, 0);
    }

    struct Envelope {
        double phase = 1;     // in the step; the first frame starts one
        double attack = 0;    // counted apart, so that a slower one doesn't take back what has risen
        float phaseStep = 1;  // as a float it is the same however the song's position was rounded
        float gate = 0, level = 0, levelBefore = 0;
        float levelStep = 0;  // per frame, while a step ends early
        float frames = 0;     // since the step began
    };

    std::array<GatePattern, patternCount> patterns_;
    std::array<bool, patternCount> isStored_{};
    Relaxed<bool> hasFactorySet_ = false;
    std::atomic<std::int32_t> changeCount_{1};
    Relaxed<int> playingStep_ = 0;
    Answers answers_;
    GrooveOffset groove_;

    Glide mix_{glides_};
    float attackRate_ = 1, release_ = 0;  // attacks per step; factor per frame
    int mode_ = Off;
    Envelope envelope_;
    Paths paths_;
    Lanes lastInput_{};
    StereoFrame energy_{};  // of the input since the step began
    Noise noise_;
};

const RegisteredModule<TranceGate> registered("TranceGate", EffectModule);

}  // namespace
}  // namespace Zov::N4
