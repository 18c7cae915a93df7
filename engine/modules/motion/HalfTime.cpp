// Plays the input slower and lower, and catches up with it at the start of every loop. May work on a band only.
#include <array>

#include "engine/core/commonTypes.h"
#include "engine/core/registry.h"
#include "engine/dsp/EQBand.h"
#include "engine/dsp/songPhase.h"
#include "engine/modules/motion/common/StereoFrame.h"
#include "engine/modules/motion/common/curves.h"

namespace Zov::N4 {
namespace {

enum { On, LoopLength, Mode, FadeInTime, FadeOutTime, Smooth, HPF, LPF, Band, Mix };

const kxParameterTypeString loopType(
    "1/16|1/8T|1/16D|1/8|1/4T|1/8D|1/4|1/2T|1/4D|1/2|3/4|1 Bar|1.5 Bars|2 Bars|4 Bars");
constexpr double loopLengths[] = {1. / 4, 1. / 3, 3. / 8, 1. / 2, 2. / 3, 3. / 4, 1, 4. / 3, 1.5, 2, 3, 4, 6, 8, 16};
const kxParameterTypeString modeType("1.5|2|4");
const kxParameterTypeString fadeType("Hard|Soft|1/16|1/8|1/4|1/2|1 Bar|2 Bars|4 Bars");
const kxParameterTypeExp crossfadeType(1, 200, nullptr, "ms");
const kxParameterTypeFilterHP_withOff highPassType;
const kxParameterTypeFilterLP_withOff lowPassType;

const ParameterRecord parameters[] = {
    {On, "On", 0, 0, "On", &onOffType},
    {LoopLength, "LoopLength", 0, 0.5f, "LoopLength", &loopType},
    {Mode, "Mode", 0, 0.58f, "Mode", &modeType},
    {FadeInTime, "FadeInTime", 0, 0, "Fade In", &fadeType},
    {FadeOutTime, "FadeOutTime", 0, 0, "Fade Out", &fadeType},
    {Smooth, "Smooth", 0, 0.3f, "Xfade", &crossfadeType},
    {HPF, "HPF", 0, 0, "HPF", &highPassType},
    {LPF, "LPF", 0, 1, "LPF", &lowPassType},
    {Band, "Band", 0, 0, "Band", &onOffType},
    {Mix, "Mix", 0, 1, "Mix", &percentType},
};

// A slower song counts double. At this tempo the longest loop falls 14.4 seconds behind.
constexpr double slowestTempo = 50;
constexpr float ringSeconds = 14.9f, longestCrossfadeSeconds = 0.2f;

// One block of both channels on its way through filters.
class Buffer {
public:
    void resize(int frames) {
        for (std::vector<float>& channel : channels_) channel.resize(static_cast<std::size_t>(frames));
    }
    StereoFrame operator[](int i) const { return StereoFrame{channels_[0][i], channels_[1][i]}; }
    void set(int i, StereoFrame x) {
        channels_[0][i] = x[0];
        channels_[1][i] = x[1];
    }
    void filter(std::span<EQBand> bands, int frames) {
        float* const channels[] = {channels_[0].data(), channels_[1].data()};
        EQBand::process(bands, channels, 2, frames);
    }

private:
    std::vector<float> channels_[2];
};

class HalfTime final : public N4Effect {
public:
    HalfTime(kxDSP* owner, kxStreamInfo* stream) : N4Effect(owner, stream, parameters) {}

    void tempoChanged(int flags, double jump) override {
        N4Effect::tempoChanged(flags, jump);
        if (!(flags & zovPlugin::Transport::Started) && keepsGrid(jump, loopLength_ / tempoFactor_)) return;
        isRestartDue_ = true;
        hasJustRestarted_ = false;  // the song's next loop start counts, however near it is
    }

private:
    enum { LoopHighPass, LoopLowPass, BelowBand, AboveBand, FilterCount };

    void reset() override {
        tailLength_ = static_cast<int>(ringSeconds * sampleRate_);
        ring_.resize(tailLength_);
        for (Buffer* buffer : {&loop_, &below_, &above_}) buffer->resize(maxBlockSize_);
        for (EQBand& filter : filters_) filter.init(sampleRate_);
    }

    void update() override {
        for (tempoFactor_ = 1; stream_->tempo() * tempoFactor_ < slowestTempo;) tempoFactor_ *= 2;
        const double quarterNote = stream_->samplesPerQuarterNote() / tempoFactor_;
        loopLength_ = loopLengths[stepOf(LoopLength)];
        loopFrames_ = loopLength_ * quarterNote;
        lag_ = 0.25f * static_cast<float>(stepOf(Mode) + 1);
        crossfadeFrames_ = std::min(realValue(Smooth) * 0.001f * sampleRate_, static_cast<float>(loopFrames_ / 2));

        const int fade = stepOf(switchedOn(On) ? FadeInTime : FadeOutTime);
        const double fadeFrames = fade == 0 ? 1 : fade == 1 ? 0.01 * sampleRate_ : (1 << fade) * quarterNote / 16;
        amountStep_ = (switchedOn(On) ? 1 : -1) / fadeFrames;

        const auto design = [&](int filter, int index, EQBand::Type type) {
            filters_[filter].design(2 * realValue(index) / sampleRate_, 1.414f, 0, type);
        };
        design(LoopHighPass, HPF, EQBand::HighPass2);
        design(LoopLowPass, LPF, EQBand::LowPass2);
        design(BelowBand, HPF, EQBand::LowPass2);
        design(AboveBand, LPF, EQBand::HighPass2);
        belowGain_.target = getParameter(HPF) > 0 && !switchedOn(Band) ? 1 : 0;
        aboveGain_.target = getParameter(LPF) < 1 && !switchedOn(Band) ? 1 : 0;
        wet_.target = 0.5f * wetGain(getParameter(Mix));
        dry_.target = dryGain(getParameter(Mix));
    }

    void settle() override {
        for (EQBand& filter : filters_) filter.settle();
        amount_ = switchedOn(On) ? 1 : 0;
        delay_ = 0;
        crossfade_ = 1;
        hasJustRestarted_ = isRestartDue_ = false;
    }

    void render(const Block& block) override {
        const double longestDelay = (ringSeconds - longestCrossfadeSeconds) * sampleRate_;
        int untilRestart = framesToLoopStart(0);
        for (int i = 0; i < block.frames; ++i) {
            ring_.push(frameAt(block, i));
            below_.set(i, ring_[0]);
            above_.set(i, ring_[0]);
            loop_.set(i, readLoop());
            // A song that stands still never reaches its start.
            if (--untilRestart < 1 || delay_ > longestDelay) isRestartDue_ = hasJustRestarted_ = true;
            if (!isRestartDue_ || crossfade_ < 1) continue;
            delayBefore_ = std::exchange(delay_, 0);
            crossfade_ = 0;
            isRestartDue_ = false;
            untilRestart = framesToLoopStart(i) - 1;
        }

        const std::span filters(filters_);
        loop_.filter(filters.subspan(LoopHighPass, 2), block.frames);
        below_.filter(filters.subspan(BelowBand, 1), block.frames);
        above_.filter(filters.subspan(AboveBand, 1), block.frames);

        for (int i = 0; i < block.frames; ++i) {
            amount_ = std::clamp(amount_ + amountStep_, 0.0, 1.0);
            const StereoFrame x = frameAt(block, i);
            const StereoFrame kept = belowGain_.current * below_[i] + aboveGain_.current * above_[i];
            const StereoFrame change = wet_.current * loop_[i] + (1 - dry_.current) * (kept - x);
            setFrame(block, i, x + change * static_cast<float>(amount_));
            glides_.next();
        }
    }

    StereoFrame readLoop() {
        StereoFrame y = ring_.twoTaps(delay_, lag_);
        delay_ += lag_;
        if (crossfade_ < 1) {
            const float frames = isRestartDue_ ? std::min(crossfadeFrames_, 0.004f * sampleRate_) : crossfadeFrames_;
            crossfade_ = std::min(crossfade_ + 1 / frames, 1.0f);
            y = y * crossfade_ + ring_.twoTaps(delayBefore_, lag_) * (1 - crossfade_);
            delayBefore_ += lag_;
        }
        return y;
    }

    // A start that comes less than a quarter loop after the last one is left out.
    int framesToLoopStart(int frame) {
        const double ahead = 1 - SongStep(songTime(*stream_, frame) * tempoFactor_ / loopLength_).passed;
        hasJustRestarted_ &= ahead < 0.25;
        return static_cast<int>((ahead + (hasJustRestarted_ ? 1 : 0)) * loopFrames_ + 0.5);
    }

    Glide wet_{glides_}, dry_{glides_}, belowGain_{glides_}, aboveGain_{glides_};
    double amount_ = 0, amountStep_ = 0;  // the fade between off and on
    double tempoFactor_ = 1, loopLength_ = 1, loopFrames_ = 1;
    float lag_ = 0.5f;                    // frames that the loop falls behind with each one
    double delay_ = 0, delayBefore_ = 0;  // frames
    float crossfade_ = 1, crossfadeFrames_ = 1;
    bool hasJustRestarted_ = false, isRestartDue_ = false;
    std::array<EQBand, FilterCount> filters_;
    Buffer loop_, below_, above_;  // the slow sound, and the input on both sides of its band
    StereoRing ring_;
};

const RegisteredModule<HalfTime> registered("HalfTime", EffectModule);

}  // namespace
}  // namespace Zov::N4
