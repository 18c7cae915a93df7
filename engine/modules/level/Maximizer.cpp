// Drives the sound into a limiter that looks ahead, so that it gets loud and no peak passes the ceiling.
#include <array>

#include "engine/core/N4Effect.h"
#include "engine/core/registry.h"
#include "engine/dsp/DelayRing.h"
#include "engine/dsp/onePole.h"
#include "engine/modules/level/dynamics/detector.h"
#include "framework/keyedData.h"

namespace Zov::N4 {
namespace {

enum { Threshold, Ceiling, LookAhead, Release, Knee, LowMono };

const kxParameterTypeFloat thresholdType(-40, 0, "%.1f", "dB"), ceilingType(-20, 0, "%.1f", "dB FS");
const kxParameterTypeSquared lookAheadType(0, 20, "%.1f", "ms");
const kxParameterTypeExp releaseType(0.01f, 10, nullptr, "s"), lowMonoType(10, 1000, nullptr, "Hz");
const kxParameterTypeString kneeType("Hard|Soft");

const ParameterRecord parameters[] = {
    {Threshold, "Threshold", 0, 0.5f, "Threshold", &thresholdType},
    {Ceiling, "Ceiling", 0, 0.75f, "Ceiling", &ceilingType},
    {LookAhead, "LookAhead", 0, 0, "LookAhead", &lookAheadType},
    {Release, "Release", 0, 0.5f, "Release", &releaseType},
    {Knee, "Knee", 0, 0, "Knee", &kneeType, nullptr, 2},
    {LowMono, "LowMono", 0, 0, "LF Mono", &lowMonoType},
};

// Spreads the reduction that a piece of the signal needs over the eight pieces that leave the delay before it.
class GainSchedule {
public:
    static constexpr int pieces = 8;

    // Takes the peak of the frame that enters; the gain for the one that leaves.
    double next(float peak, float knee, int pieceLength) {
        piecePeak_ = std::max(piecePeak_, peak);
        if (++pieceFrames_ >= pieceLength) {
            constexpr double weights[pieces - 1] = {0.0553936, 0.1982507, 0.3935860, 0.6064140,
                                                    0.8017493, 0.9446064, 1};  // 3 x^2 - 2 x^3 in sevenths
            const double change = 1 / std::max(1.0, static_cast<double>(piecePeak_ + knee)) - 1;
            for (int i = 0; i < pieces - 1; ++i) changes_[i] = std::min(change * weights[i], changes_[i + 1]);
            changes_.back() = change;
            step_ = (1 + changes_[0] - gain_) / pieceLength;
            piecePeak_ = 0;
            pieceFrames_ = 0;
            stepsLeft_ = pieceLength;
        }
        if (stepsLeft_ > 0) {
            --stepsLeft_;
            gain_ += step_;
        }
        return gain_;
    }

private:
    std::array<double, pieces> changes_{};  // of the gain from 1, the next first
    double gain_ = 1, step_ = 0;
    float piecePeak_ = 0;
    int pieceFrames_ = 0, stepsLeft_ = 0;  // the length may change in the middle of a piece
};

class Maximizer final : public N4Effect {
public:
    Maximizer(kxDSP* owner, kxStreamInfo* stream) : N4Effect(owner, stream, parameters) {}

    bool setData(int key, const void*, int) override { return key == fourCharCode("LAH5") && fixLookAhead(); }

    const void* getData(int key, int& length) override {
        switch (key) {
            case DataKey::Latency:
                fixLookAhead();
                return answers_.copy<std::int32_t>(key, GainSchedule::pieces * pieceLength(), length);
            case fourCharCode("metr"): return answers_.copy(key, inputPeak_.take(0.9f), length);
            case fourCharCode("omtl"): return answers_.copy(key, leftPeak_.take(0.9f), length);
            case fourCharCode("omtr"): return answers_.copy(key, rightPeak_.take(0.9f), length);
            case fourCharCode("met2"): return answers_.copy(key, readGainMeter(), length);
            case fourCharCode("rmtl"): return answers_.copy(key, 1 - readGainMeter(), length);
            case fourCharCode("rmtr"): return answers_.copy(key, 1 - shownGain_, length);
            default: return noAnswer(length);
        }
    }

private:
    // A host that compensates for the delay gets one of 2.45 ms; once.
    bool fixLookAhead() {
        if (std::exchange(lookAheadFixed_, true)) return false;
        setParameter(LookAhead, 0.35f);
        return true;
    }

    int pieceLength() const {
        return std::max(1, static_cast<int>(realValue(LookAhead) * sampleRate_ / 1000) / GainSchedule::pieces);
    }

    float readGainMeter() {  // 40 dB from 0 to 1
        return shownGain_ = std::max(0.0f, 1 + std::log10(lowestGain_.take()) / 2);
    }

    void reset() override {
        for (DelayRing* line : {&left_, &right_}) line->resize(maxBlockSize_ + static_cast<int>(0.022f * sampleRate_));
        peaks_.resize(maxBlockSize_);
        peakDecay_ = static_cast<float>(1 - followerCoefficient(1 / 4447.065, sampleRate_));  // 0.225 ms
        crossfade_ = 0;
        lowestGain_.reset();
        shownGain_ = 1;
    }

    void update() override {
        drive_.target = std::pow(10.0f, -realValue(Threshold) / 20);
        ceiling_.target = 0.99f * std::pow(10.0f, getParameter(Ceiling) - 1);
        release_ = followerCoefficient(std::exp(4.5 * getParameter(Release) - 4.5), sampleRate_);
        knee_ = static_cast<float>(stepOf(Knee));
        monoCoefficient_ = onePoleCoefficient((getParameter(LowMono) < 0.01f ? 1 : realValue(LowMono)) / sampleRate_);
        pieceLength_ = pieceLength();
        if (const bool scheduled = getParameter(LookAhead) >= 0.1f; scheduled != scheduled_) {
            scheduled_ = scheduled;
            schedule_ = {};
            releaseInForce_ = release_;
        }
    }

    void settle() override {
        delay_ = nextDelay_ = GainSchedule::pieces * pieceLength_;
        schedule_ = {};
        gain_ = 1;
        releaseInForce_ = release_;
        sideLow_ = sideRest_ = previousMid_ = 0;
        for (Meter* meter : {&inputPeak_, &leftPeak_, &rightPeak_}) meter->reset();
    }

    void render(const Block& block) override {
        meterInput(block);
        takeInput(block);
        if (!scheduled_)  // the gain falls a little before each peak of this block
            for (int i = block.frames - 2; i >= 0; --i) peaks_[i] = std::max(peaks_[i], peaks_[i + 1] * peakDecay_);

        double lowest = 1;
        for (int i = 0; i < block.frames; ++i) {
            const int age = block.frames - 1 - i;
            if (scheduled_)
                followSchedule(peaks_[i], left_[age] + right_[age]);
            else
                followPeak(peaks_[i]);

            const float left = leaving(left_, age), right = leaving(right_, age);
            moveCrossfade();
            // Both ways of looking ahead can miss a peak: in a short delay, or while the delay changes.
            const double peak = std::max(std::abs(left), std::abs(right));
            if (gain_ * peak > 1) gain_ = 1 / peak;
            lowest = std::min(lowest, gain_);

            const double gain = gain_ * nextCeiling(gain_ * peak);
            block.left[i] = static_cast<float>(left * gain);
            block.right[i] = static_cast<float>(right * gain);
        }
        lowestGain_.lowerTo(static_cast<float>(lowest));
    }

    void meterInput(const Block& block) {
        const float left = std::min(peakOf(block.left, block.frames), 1.0f);
        const float right = std::min(peakOf(block.right, block.frames), 1.0f);
        leftPeak_.raiseTo(left);
        rightPeak_.raiseTo(right);
        inputPeak_.raiseTo(std::max(left, right));
    }

    // The lines get the driven signal at twice its level, without the lows of its side.
    void takeInput(const Block& block) {
        for (int i = 0; i < block.frames; ++i) {
            const float left = soundOrSilence(block.left[i]), right = soundOrSilence(block.right[i]);
            const float drive = drive_.next(), mid = (left + right) * drive, side = (left - right) * drive;
            sideLow_ += (side + 1e-8f - sideLow_) * monoCoefficient_;
            const float sideHigh = side - (sideLow_ + sideRest_);
            sideRest_ += sideHigh * monoCoefficient_;
            left_.push(mid + sideHigh);
            right_.push(mid - sideHigh);
            peaks_[i] = std::abs(mid) + std::abs(sideHigh);
        }
    }

    void followPeak(float peak) {
        const double wanted = 1 / std::max(1.0f, peak + knee_);
        if (wanted >= gain_) {
            gain_ += (wanted - gain_) * releaseInForce_;
        } else {
            gain_ = wanted;
            releaseInForce_ = release_;
        }
    }

    // After a reduction the gain rises again only from the next zero crossing on.
    void followSchedule(float peak, float mid) {
        if ((mid < 0) != (std::exchange(previousMid_, mid) < 0)) releaseInForce_ = release_;
        const double wanted = schedule_.next(peak, knee_, pieceLength_);
        if (wanted >= gain_) {
            gain_ += (wanted - gain_) * releaseInForce_;
        } else {
            gain_ = wanted;
            releaseInForce_ = 0;
        }
    }

    float leaving(const DelayRing& line, int age) const {
        const float sample = line[age + delay_];
        return sample + (line[age + nextDelay_] - sample) * (static_cast<float>(crossfade_) * (1.0f / crossfadeLength));
    }

    void moveCrossfade() {
        if (++crossfade_ < crossfadeLength) return;
        crossfade_ = 0;
        delay_ = std::exchange(nextDelay_, GainSchedule::pieces * pieceLength_);
    }

    // A ceiling on its way down is pressed further by any frame that would pass the new one.
    float nextCeiling(double level) {
        const float goal = ceiling_.target;
        if (ceiling_.step >= 0) return ceiling_.current = std::min(ceiling_.next(), goal);
        const float fitting = std::nextafter(static_cast<float>(goal / std::max(level, 0.01)), 0.0f);
        return ceiling_.current = std::max(goal, std::min(ceiling_.next(), fitting));
    }

    static constexpr int crossfadeLength = 1000;  // frames from one delay to the next

    Glide drive_{glides_}, ceiling_{glides_};
    float monoCoefficient_ = 0, sideLow_ = 0, sideRest_ = 0;
    DelayRing left_, right_;
    int pieceLength_ = 1, delay_ = 0, nextDelay_ = 0, crossfade_ = 0;
    bool scheduled_ = false, lookAheadFixed_ = false;

    std::vector<float> peaks_;  // of the frames that enter in this block
    float peakDecay_ = 0, knee_ = 0, previousMid_ = 0;
    GainSchedule schedule_;
    double gain_ = 1, release_ = 1, releaseInForce_ = 1;

    Meter inputPeak_, leftPeak_, rightPeak_, lowestGain_{1};
    Relaxed<float> shownGain_ = 1.0f;
    Answers answers_;
};

const RegisteredModule<Maximizer> registered("Maximizer", EffectModule);

}  // namespace
}  // namespace Zov::N4
