// Cuts up a beat: chance or a button decides at every step whether it is played as it comes, repeated, taken from
// further back, shortened, scratched or frozen.
#include "engine/core/commonTypes.h"
#include "engine/core/registry.h"
#include "engine/dsp/Noise.h"
#include "engine/dsp/songPhase.h"
#include "engine/modules/motion/common/curves.h"
#include "engine/modules/motion/rhythm/GrooveOffset.h"
#include "engine/modules/motion/rhythm/SegmentPlayer.h"
#include "framework/keyedData.h"

namespace Zov::N4 {
namespace {

// clang-format off
enum {
    Speed, Repeat, RepeatNow, Reorder, ReorderNow, Gate, GateNow, GateTime, AutoPan, Scratch, ScratchNow, ScratchType,
    Freeze, FreezeNow, Rate, RandomRate, Sweep, RandomSweep, ShownCount,
    Steps = ShownCount,  // data: a byte for each step that weighs its chances
    PlayedStep = 20,     // get: int32
};
// clang-format on
enum { RandomCurve = 6, OctaveUp, OctaveDown };  // scratches after the six curves

const kxParameterTypeString speedType("1/8 note|1/16 note|1/8 triplet|1/16 triplet");
const kxParameterTypeSquared chanceType(0, 100, "%.0f", "%");
const kxParameterTypeString scratchType("1|2|3|4|5|6|Random|Oct Up|Oct Down");
const kxParameterTypeFloat loopType(68, 2, "%.1f", "ms");
const kxParameterTypeFloat sweepType(-12, 12, "%+.2f", "semi");

constexpr int button = fourCharCode("butn");
const ParameterRecord parameters[] = {
    {Speed, "Speed", 0, 0.33f, "Speed", &speedType, nullptr, 2},
    {Repeat, "Repeat", 0, 0, "Repeat Probability", &chanceType},
    {RepeatNow, "RepeatNow", button, 0, "Repeat", &onOffType},
    {Reorder, "Reorder", 0, 0, "Re-order Probability", &chanceType},
    {ReorderNow, "ReorderNow", button, 0, "Re-order", &onOffType},
    {Gate, "Gate", 0, 0, "Gate Probability", &chanceType},
    {GateNow, "GateNow", button, 0, "Gate", &onOffType},
    {GateTime, "GateTime", 0, 0.33f, "Gate Time", &percentType},
    {AutoPan, "AutoPan", 0, 0.5f, "Auto Pan", &percentType},
    {Scratch, "Scratch", 0, 0, "Scratch Probability", &chanceType},
    {ScratchNow, "ScratchNow", button, 0, "Scratch", &onOffType},
    {ScratchType, "ScratchType", 0, 0.75f, "Scratch Type", &scratchType, nullptr, 2},
    {Freeze, "Freeze", 0, 0, "Freeze Probability", &chanceType},
    {FreezeNow, "FreezeNow", button, 0, "Freeze", &onOffType},
    {Rate, "Rate", 0, 0.5f, "Rate", &loopType},
    {RandomRate, "RandomRate", 0, 0, "Random Rate", &percentType},
    {Sweep, "Sweep", 0, 0.5f, "Sweep", &sweepType},
    {RandomSweep, "RandomSweep", 0, 0, "Random Sweep", &percentType},
    {Steps, "Steps", 0, 0},
};

constexpr struct Grid {
    double stepLength;  // quarter notes
    int steps;
} grids[] = {{1. / 2, 16}, {1. / 4, 16}, {2. / 3, 12}, {1. / 3, 12}};

constexpr struct Curve {
    double slowing;  // of the speed, which starts at 1
    int steps;
} curves[] = {{0.4, 1}, {1.1, 1}, {1.52, 1}, {1.3, 2}, {2.8, 2}, {1.3, 4}};

using Weights = std::array<std::uint8_t, 16>;
constexpr std::uint8_t fullWeight = 240;

class BeatCutter final : public N4Effect {
public:
    BeatCutter(kxDSP* owner, kxStreamInfo* stream) : N4Effect(owner, stream, parameters, ShownCount) {
        weights_.fill(fullWeight);
    }

    bool setData(int key, const void* bytes, int length) override {
        const auto weights = exactValueOf<Weights>(bytes, length);
        if (key != Steps || !weights) return false;
        std::ranges::copy(*weights, weights_.begin());
        return true;
    }

    const void* getData(int key, int& length) override {
        if (key == PlayedStep) return answers_.copy<std::int32_t>(key, playedStep_, length);
        if (key != Steps) return noAnswer(length);
        Weights weights;
        std::ranges::copy(weights_, weights.begin());
        return answers_.copy(key, weights, length);
    }

    void tempoChanged(int flags, double jump) override {
        N4Effect::tempoChanged(flags, jump);
        if ((flags & zovPlugin::Transport::Started) || !keepsGrid(jump, grid_.stepLength)) {
            nextStepTime_ = dueNow;
        } else {  // the step that is under way goes on
            nextStepTime_ += jump;
            step_ = SongStep(step_ + jump / grid_.stepLength + 0.5).inCycle(grid_.steps);
        }
    }

    void pollObserver() override {
        N4Effect::pollObserver();
        groove_.poll(*this);
    }

private:
    using Segment = SegmentPlayer::Segment;

    void reset() override {
        const auto length = static_cast<int>(4 * sampleRate_);
        ring_.resize(length);
        setLongestPath(length);
        stepStarts_.resize(7);
        fadeLength_ = static_cast<int>(sampleRate_ / 1000);
        players_.fill(SegmentPlayer(sampleRate_));
        recorded_ = knownStarts_ = step_ = 0;
        playedStep_ = 0;
        nextStepTime_ = dueNow;
        pan_ = 0.5f;
        hasRepeated_ = false;
        noise_.restart();
    }

    void update() override {
        grid_ = grids[stepOf(Speed)];
        loopLength_ = realValue(Rate) * 0.001f * sampleRate_;
    }

    void rest(int frames) override {
        for (int i = 0; i < frames; ++i) ring_.push(StereoFrame{});
        knownStarts_ = 0;
        nextStepTime_ = dueNow;
        playedStep_ = stepAfter(0, songTime(*stream_)).inCycle(grid_.steps);
    }

    void render(const Block& block) override {
        for (int i = 0; i < block.frames;) {
            if (framesToStep(i) < 1 && players_[1].isSilent()) startStep(songTime(*stream_, i));
            const auto frames = static_cast<int>(std::max(1.0, std::min<double>(framesToStep(i), block.frames - i)));
            recorded_ += frames;
            for (const int end = i + frames; i < end; ++i) {
                ring_.push(frameAt(block, i));
                setFrame(block, i, players_[0].next(ring_, loopLength_) + players_[1].next(ring_, loopLength_));
            }
        }
    }

    double framesToStep(int frame) const {  // a step exactly on a frame isn't left to rounding
        return (nextStepTime_ - songTime(*stream_, frame)) * stream_->samplesPerQuarterNote() + 1e-3;
    }

    // Steps start a fade's length before the grid.
    double headStart() const { return fadeLength_ * stream_->quarterNotesPerSample(); }
    double startOf(SongStep step) const {
        const double onGrid = static_cast<double>(step.number) * grid_.stepLength;
        return onGrid + groove_.at(onGrid, *stream_) - headStart();
    }
    // A step counts as begun a tenth of its length before its start, which a groove may put ahead of the grid.
    SongStep stepAfter(int steps, double now) const {
        SongStep next((now + headStart()) / grid_.stepLength + 1.1);
        for (int i = 0; i < grid_.steps && startOf(next) < now + 0.1 * grid_.stepLength; ++i) ++next.number;
        next.number += steps - 1;
        return next;
    }

    void startStep(double now) {
        if (nextStepTime_ == dueNow) step_ = stepAfter(0, now).inCycle(grid_.steps);
        const double stepFrames = std::min(grid_.stepLength * stream_->samplesPerQuarterNote(), 1e8);
        const bool isGated = chooseGate();
        const double frames = stepFrames * (isGated ? getParameter(GateTime) : 1);
        Segment segment{.length = static_cast<int>(frames), .delay = chooseSource()};
        float gain = 1.3333f;  // 1 in the middle
        int steps = 1;
        if (const float draw = noise_.unit(); stepOf(ScratchNow) || draw < chanceOf(Scratch)) {
            steps = scratch(segment, draw, stepFrames);
        } else {
            const bool freezes = stepOf(FreezeNow) || noise_.unit() < chanceOf(Freeze);
            if (freezes && noise_.unit() < 0.005f * realValue(Freeze) &&
                weightOf((step_ + 1) % grid_.steps) > 0.5f * weightOf(step_))
                steps = 2;
            // A plain step lasts until the next one, however late that comes.
            segment.length = static_cast<int>(frames * (steps == 1 && !isGated ? 4 : steps));
            if (freezes) gain = freeze(segment);
        }
        segment.gains = StereoFrame{dryGain(pan_), wetGain(pan_)} * gain;
        std::swap(players_[0], players_[1]);
        players_[0].takeOver(players_[1], segment);

        const SongStep next = stepAfter(steps, now);
        step_ = next.inCycle(grid_.steps);
        nextStepTime_ = std::max(startOf(next), now + 0.05);
    }

    float weightOf(int step) const { return static_cast<float>(weights_[step]) / fullWeight; }
    float chanceOf(int index) const { return weightOf(step_) * 0.01f * realValue(index); }

    // Gated steps go further out pair by pair: one on the left is always answered on the right.
    bool chooseGate() {
        const bool isGated =
            getParameter(GateTime) < 0.995f && (stepOf(GateNow) || noise_.unit() < chanceOf(Gate) || pan_ < 0.49f);
        const float spread = 0.5f * getParameter(AutoPan) * getParameter(AutoPan);
        pan_ = isGated && spread > 0 ? 1 - pan_ : 0.5f;
        if (isGated && pan_ <= 0.5f) pan_ = std::max(pan_ - spread, 0.0f);
        return isGated;
    }

    // The frames since the start of the step that is to be played.
    double chooseSource() {
        hasRepeated_ = ((stepOf(RepeatNow) && step_ % 2) || noise_.unit() < chanceOf(Repeat)) && !hasRepeated_;
        int back = 1;
        if (!hasRepeated_) {
            const float draw = noise_.unit();
            back = stepOf(ReorderNow) || draw < chanceOf(Reorder) ? static_cast<int>(draw * 10000) % 8 : 0;
        }
        playedStep_ = (grid_.steps + step_ - (hasRepeated_ ? 0 : back)) % grid_.steps;
        const std::int64_t delay = back > 0 && back <= knownStarts_ ? recorded_ - stepStarts_[back - 1] : back;
        stepStarts_.push(recorded_);
        ++knownStarts_;
        return static_cast<double>(delay % ring_.length());
    }

    // Answers the steps that it takes.
    int scratch(Segment& segment, float draw, double stepFrames) const {
        const int type = stepOf(ScratchType);
        if (type == OctaveUp) segment.delay = std::max(segment.delay, std::floor(stepFrames + fadeLength_));
        if (type > RandomCurve) {
            segment.speed = type == OctaveUp ? 2 : 0.5;
            return 1;
        }
        const Curve& curve = curves[type == RandomCurve ? static_cast<int>(draw * 10000) % RandomCurve : type];
        segment.length *= curve.steps;
        segment.speedStep = -curve.slowing / std::max(segment.length, 1);
        return curve.steps;
    }

    // Answers its gain: by ear, short loops sound louder.
    float freeze(Segment& segment) {
        segment.loopFactor = noise_.bipolar() * getParameter(RandomRate) + 1;
        segment.firstLoop = std::max(static_cast<int>(segment.loopFactor * loopLength_), fadeLength_);
        const float octaves = std::lerp(2 * getParameter(Sweep) - 1, noise_.bipolar(),
                                        getParameter(RandomSweep) * getParameter(RandomSweep));
        const auto loop = static_cast<float>(segment.firstLoop);
        const int afterFirst = segment.length == segment.firstLoop ? 1 : segment.length - segment.firstLoop;
        segment.loopSpeed = std::exp2(octaves * loop / static_cast<float>(afterFirst));
        return loop / static_cast<float>(fadeLength_) * 0.0079998f + 0.66665f;
    }

    static constexpr double dueNow = -std::numeric_limits<double>::infinity();

    std::array<Relaxed<std::uint8_t>, std::tuple_size_v<Weights>> weights_;
    Relaxed<int> playedStep_ = 0;
    Answers answers_;
    GrooveOffset groove_;

    Grid grid_ = grids[0];
    float loopLength_ = 0;  // frames
    int fadeLength_ = 1;
    double nextStepTime_ = dueNow;  // quarter notes
    int step_ = 0;                  // the one that starts then
    float pan_ = 0.5f;
    bool hasRepeated_ = false;
    std::int64_t recorded_ = 0, knownStarts_ = 0;
    DelayRingOf<std::int64_t> stepStarts_;  // in recorded frames
    std::array<SegmentPlayer, 2> players_;  // the second fades out
    Noise noise_;
    StereoRing ring_;
};

const RegisteredModule<BeatCutter> registered("BeatCutter", EffectModule);

}  // namespace
}  // namespace Zov::N4
