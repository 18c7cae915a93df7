// Divides time into intervals and repeats the beginning of each until it ends: ever faster or slower, from side to
// side, or frozen and dying away.
#include "engine/core/commonTypes.h"
#include "engine/core/registry.h"
#include "engine/dsp/onePole.h"
#include "engine/dsp/songPhase.h"
#include "engine/modules/motion/common/StereoFrame.h"
#include "engine/modules/motion/common/curves.h"

namespace Zov::N4 {
namespace {

enum { On, IntervalLength, NumSteps, Width, Length, Sweep, Decay, Freeze, FreezeVol, Mix, Sync };

const kxParameterTypeString noteType("1/64|1/32T|1/64D|1/32|1/16T|1/32D|1/16|1/8T|1/16D|1/8|1/4T|1/8D|1/4");
constexpr double noteLengths[] = {1. / 16, 1. / 12, 3. / 32, 1. / 8, 1. / 6, 3. / 16, 1. / 4,
                                  1. / 3,  3. / 8,  1. / 2,  2. / 3, 3. / 4, 1};
const kxParameterTypeSquared timeType(10, 1000, "%.0f", "ms");
const kxParameterTypeString stepsType("2|3|4|5|6|7|8|10|12|14|16|20|24|28|32|40|48|56|64");
constexpr int stepCounts[] = {2, 3, 4, 5, 6, 7, 8, 10, 12, 14, 16, 20, 24, 28, 32, 40, 48, 56, 64};
const kxParameterTypeExp decayType(0.05f, 100, nullptr, "s");
const kxParameterTypeFloat volumeType(-12, 6, "%.1f", "dB");

const ParameterRecord parameters[] = {
    {On, "On", 0, 1, "On", &onOffType},
    {IntervalLength, "IntervalLength", 0, 0.5f, "IntervalLength", &noteType},
    {NumSteps, "NumSteps", 0, 0.18f, "NumSteps", &stepsType},
    {Width, "Width", 0, 0, "Width", &percentType},
    {Length, "Length", 0, 1, "Length", &percentType},
    {Sweep, "Sweep", 0, 0.5f, "Sweep", &bipolarType},
    {Decay, "Decay", 0, 0.65f, "Freeze Decay", &decayType},
    {Freeze, "Freeze", 0, 0, "Freeze", &onOffType},
    {FreezeVol, "FreezeVol", 0, 0.6f, "Freeze Vol", &volumeType},
    {Mix, "Mix", 0, 1, "Mix", &percentType},
    {Sync, "Sync", 0, 1, "Sync", &onOffType},
};
const ParameterRecord freeInterval{IntervalLength, "IntervalLength", 0, 0.5f, "IntervalLength", &timeType};

// What holds for one interval. Lengths in frames.
struct Timing {
    double interval = 1000, step = 250;
    float gap = 0, fade = 1, fadeOutStep = 1;
    float freezeDecay = 1;  // per step
    StereoFrame width{1, 1};
};

struct Repeat {
    bool isFrozen = false, isStopped = false;
    double delay = 0;      // frames
    float extraSpeed = 0;  // above that of the input
    float stepGain = 1, freezeGain = 1, freezeVolume = 1;
    float catchUpGain = 1, catchUpStep = 0;  // fades before it would reach the input
    StereoFrame width{1, 1};
};

class Stutter final : public N4Effect {
public:
    Stutter(kxDSP* owner, kxStreamInfo* stream) : N4Effect(owner, stream, parameters) {}

    const ParameterRecord* getParameterInfo(int index) override {
        return index == IntervalLength && !switchedOn(Sync) ? &freeInterval : N4Effect::getParameterInfo(index);
    }

    void setParameter(int index, float x) override {
        N4Effect::setParameter(index, x);
        if (index == Sync) reportAgain(IntervalLength);
    }

    void tempoChanged(int flags, double jump) override {
        N4Effect::tempoChanged(flags, jump);
        const bool isDisplaced = switchedOn(Sync) && !keepsGrid(jump, noteLengths[stepOf(IntervalLength)]);
        if ((flags & zovPlugin::Transport::Started) || isDisplaced)
            untilInterval_ = fade_ < 1 ? (1 - fade_) / fadeStep_ : 0;  // a crossfade that is cut short clicks
    }

private:
    void reset() override {
        tailLength_ = static_cast<int>(1.1f * sampleRate_);
        // An interval of a second grows by half on its way to the grid.
        for (StereoRing* ring : {&live_, &frozen_}) ring->resize(static_cast<int>(1.6f * sampleRate_));
        timing_ = {};
        now_ = before_ = {};
        untilInterval_ = untilStep_ = 0;
        fade_ = 1;
        isSwapped_ = wasSwitchedOff_ = false;
        lows_[0] = lows_[1] = StereoFrame{};
    }

    void update() override {
        const float mix = switchedOn(On) ? getParameter(Mix) : 0, sweep = 2 * getParameter(Sweep) - 1;
        wet_.target = 0.5f * wetGain(mix);
        dry_.target = dryGain(mix);
        wasSwitchedOff_ |= !switchedOn(On);
        sweepStep_ = std::exp2(5 * sweep * std::abs(sweep) / 12) - 1;
    }

    void settle() override { untilInterval_ = 0; }  // what was under way would repeat silence

    void render(const Block& block) override {
        const float lowCut = onePoleCoefficient(100 / sampleRate_);
        for (int i = 0; i < block.frames; ++i) {
            const StereoFrame x = frameAt(block, i);
            live_.push(x);
            if (!now_.isFrozen && (fade_ >= 1 || !before_.isFrozen)) frozen_.push(x);
            now_.delay -= now_.extraSpeed;
            before_.delay -= before_.extraSpeed;
            if (untilInterval_ < 0.5)
                startInterval(i);
            else if (untilStep_ < 0.1 && untilInterval_ >= 1)  // two crossfades in a row would click
                startStep();

            if (untilStep_ < timing_.gap) now_.stepGain = std::max(now_.stepGain - timing_.fadeOutStep, 0.0f);
            StereoFrame y = play(now_);
            if (fade_ < 1) {
                fade_ = std::min(fade_ + fadeStep_, 1.0f);
                y = y * fade_ + play(before_) * (1 - fade_);
            }
            --untilInterval_;
            --untilStep_;

            lows_[0] += (y - lows_[0]) * lowCut;
            lows_[1] += (lows_[0] - lows_[1]) * lowCut;
            setFrame(block, i, wet_.current * (y - lows_[1]) + dry_.current * x);
            glides_.next();
        }
        if (now_.isFrozen) listenToTail(block);
    }

    StereoFrame play(Repeat& repeat) {
        repeat.catchUpGain -= repeat.catchUpStep;
        repeat.isStopped |= repeat.catchUpGain <= 0.001f;
        if (!repeat.isStopped && repeat.delay < 0) now_.isStopped = before_.isStopped = true;
        if (repeat.isStopped) return StereoFrame{};
        const float spacing = std::min(0.5f * (repeat.extraSpeed + 1), 1.0f);  // half of what a frame moves on
        const StereoFrame taps = (repeat.isFrozen ? frozen_ : live_).twoTaps(repeat.delay, spacing);
        if (repeat.isFrozen) --repeat.delay;  // its ring stands still
        return taps * repeat.width * (repeat.catchUpGain * repeat.freezeGain * repeat.stepGain * repeat.freezeVolume);
    }

    void startInterval(int frame) {
        before_ = now_;
        now_.isFrozen = switchedOn(Freeze) && !wasSwitchedOff_;
        wasSwitchedOff_ = !switchedOn(On);
        if (keepsToGrid() || !now_.isFrozen) timing_ = timingAt(frame);
        if (keepsToGrid()) untilInterval_ = 0, isSwapped_ = false;
        untilInterval_ += timing_.interval;
        untilStep_ = 0;
        step_ = 0;
        if (now_.isFrozen) {
            now_.extraSpeed = 0;
            if (before_.isFrozen) now_.freezeGain *= timing_.freezeDecay;
            now_.freezeVolume = std::pow(10.0f, realValue(FreezeVol) / 20);
        } else {
            now_ = {};
        }
        startRepeat();
    }

    void startStep() {
        before_ = now_;
        ++step_;
        now_.extraSpeed += sweepStep_;
        if (now_.isFrozen) now_.freezeGain *= timing_.freezeDecay;
        if (now_.freezeGain < 1e-6f) now_.freezeGain = 0;
        startRepeat();
    }

    void startRepeat() {
        untilStep_ += timing_.step;
        fade_ = 0;
        fadeStep_ = 1 / timing_.fade;
        isSwapped_ = !isSwapped_;
        now_.width = isSwapped_ ? swapped(timing_.width) : timing_.width;
        now_.delay = now_.isFrozen ? timing_.interval : step_ * timing_.step;
        now_.extraSpeed = std::max(now_.extraSpeed, -1.0f);
        now_.stepGain = now_.extraSpeed > -1 ? 1 : 0;

        const bool catchesUp = now_.delay < (timing_.fade + timing_.step) * (now_.extraSpeed + now_.isFrozen);
        const auto frames = catchesUp ? static_cast<float>(now_.delay / (now_.extraSpeed + 1) - 1) : 0;
        now_.isStopped = catchesUp && frames <= 5;
        now_.catchUpGain = 1;
        now_.catchUpStep = frames > 5 ? 1 / frames : 0;
    }

    bool keepsToGrid() const { return switchedOn(Sync) && noteLengths[stepOf(IntervalLength)] > 0.25; }

    double intervalAt(int frame) {
        if (!switchedOn(Sync)) return timeType.realValue(getParameter(IntervalLength)) * 0.001 * sampleRate_;
        const double perQuarterNote = stream_->samplesPerQuarterNote();
        double grid = noteLengths[stepOf(IntervalLength)];
        while (grid * perQuarterNote > sampleRate_ + 0.5) grid /= 2;
        if (!keepsToGrid()) return grid * perQuarterNote;
        // To the first point that is at least half an interval away.
        return (1.5 - SongStep(songTime(*stream_, frame) / grid + 0.5).passed) * grid * perQuarterNote;
    }

    Timing timingAt(int frame) {
        Timing timing{.interval = intervalAt(frame)};
        timing.step = timing.interval / stepCounts[stepOf(NumSteps)];
        const auto step = static_cast<float>(timing.step);
        timing.gap = step * 0.99f * (1 - getParameter(Length));
        timing.fade = std::min(0.004f * sampleRate_, 0.8f * step);
        timing.fadeOutStep = 1 / std::min(timing.fade, 0.4f * step);
        timing.freezeDecay = std::pow(0.01f, step / (sampleRate_ * realValue(Decay)));
        timing.width = StereoFrame{1 - getParameter(Width), 1 + getParameter(Width) / 2};
        return timing;
    }

    Glide wet_{glides_}, dry_{glides_};
    float sweepStep_ = 0;
    bool wasSwitchedOff_ = false;  // ends a freeze for one interval, so that it takes new sound
    Timing timing_;
    double untilInterval_ = 0, untilStep_ = 0;  // frames
    int step_ = 0;
    bool isSwapped_ = false;
    Repeat now_, before_;
    float fade_ = 1, fadeStep_ = 0;
    StereoFrame lows_[2]{};
    StereoRing live_, frozen_;  // the second stops recording while it is played
};

const RegisteredModule<Stutter> registered("Stutter", EffectModule);

}  // namespace
}  // namespace Zov::N4
