// Stereo flanger: a swept delay with feedback for each channel. A trigger starts the sweep anew and brings it in.
#include "engine/core/commonTypes.h"
#include "engine/core/registry.h"
#include "engine/dsp/SongLfo.h"
#include "engine/dsp/noteValues.h"
#include "engine/dsp/onePole.h"
#include "engine/modules/motion/common/StereoFrame.h"
#include "engine/modules/motion/common/curves.h"

namespace Zov::N4 {
namespace {

enum { Trigger, Sync, Rate, Depth, PreDelay, Feedback, Invert, LowCut, LfoWave, LfoPhase, Mix };

const kxParameterTypeLfoRate rateType(0.01f, 10);
const kxParameterTypeSquared timeType(0, 12, "%.2f", "ms");
const kxParameterTypeExp lowCutType(20, 1000, nullptr, "Hz");
const kxParameterTypeFloat phaseType(-180, 180, "%+.0f", "deg");

const ParameterRecord parameters[] = {
    {Trigger, "Trigger", 0, 0, "Trigger", &onOffType},    {Sync, "Sync", 0, 0, "Sync", &onOffType},
    {Rate, "Rate", 0, 0.5f, "Rate", &rateType},           {Depth, "Depth", 0, 0.5f, "Depth", &timeType},
    {PreDelay, "PreDelay", 0, 0.25f, "Delay", &timeType}, {Feedback, "Feedback", 0, 0.5f, "Feedback", &bipolarType},
    {Invert, "Invert", 0, 0, "Invert", &onOffType},       {LowCut, "LowCut", 0, 0, "Low Cut", &lowCutType},
    {LfoWave, "LfoWave", 0, 0, "LFO Wave", &percentType}, {LfoPhase, "LfoPhase", 0, 0.5f, "Offset", &phaseType},
    {Mix, "Mix", 0, 0.5f, "Mix", &percentType},
};
const ParameterRecord syncedRate{Rate, "Rate", 0, 0.5f, "Rate", &lfoNoteValues.type};

class Flanger final : public N4Effect {
public:
    Flanger(kxDSP* owner, kxStreamInfo* stream) : N4Effect(owner, stream, parameters) { showWhileOn(Sync, syncedRate); }

    void setParameter(int index, float x) override {
        if (index == Feedback) isFeedbackCapped_ = false;
        N4Effect::setParameter(index, x);
    }

    void tempoChanged(int flags, double jump) override {
        N4Effect::tempoChanged(flags, jump);
        if (stepOf(Sync)) reportAgain(Rate);
    }

    void patchDisabled() override {
        isFeedbackCapped_ = true;
        changed();
    }

private:
    void reset() override {
        for (DelayRing& line : lines_) line.resize(static_cast<int>(0.025f * sampleRate_));
        lfo_.restart();
        delayed_ = lows_ = StereoFrame{};
        triggerLevel_ = 0;
        wasTriggered_ = false;
        isFeedbackCapped_ = false;
    }

    void update() override {
        isTriggered_ = stepOf(Trigger);
        if (isTriggered_ && triggerLevel_ < 1) {
            triggerLevel_ = 1;
            wasTriggered_ = true;
            lfo_.restart();
        }
        const bool synced = stepOf(Sync);
        followsSong_ = synced && !wasTriggered_;
        syncedRate_ = lfoNoteValues.at(getParameter(Rate));
        lfo_.run(synced ? syncedRate_ * stream_->quarterNotesPerSample() : realValue(Rate) / sampleRate_);
        shape_.target = 2 * getParameter(LfoWave);
        rightOffset_.target = 2 * getParameter(LfoPhase) + 1;
        depth_.target = realValue(Depth) * 0.001f * sampleRate_;
        preDelay_.target = realValue(PreDelay) * 0.001f * sampleRate_;
        lowCut_ = onePoleCoefficient((getParameter(LowCut) < 0.01f ? 5 : realValue(LowCut)) / sampleRate_);

        const float feedback = 8.1f * (getParameter(Feedback) - 0.5f), cube = feedback * feedback * feedback;
        feedback_.target = isFeedbackCapped_ ? std::clamp(feedback, -3.0f, 3.0f) : feedback;
        const float mix = std::lerp(getParameter(Mix), 0.5f, triggerLevel_ * triggerLevel_);
        dry_.target = dryGain(mix);
        // By ear: softer where the feedback begins to sing.
        wet_.target = (switchedOn(Invert) ? -1 : 1) * wetGain(mix) * (1 - 0.000122f * cube * cube);
    }

    void rest(int frames) override {
        releaseTrigger(frames);
        if (followsSong_) lfo_.meet(*stream_, syncedRate_);
        lfo_.advance(frames);
    }

    void render(const Block& block) override {
        releaseTrigger(block.frames);
        if (followsSong_) lfo_.follow(*stream_, syncedRate_);
        for (int i = 0; i < block.frames; ++i) {
            glides_.next();
            const StereoFrame x = frameAt(block, i);
            const StereoFrame entering = cubicSaturation(limited(feedback_.current * delayed_, 2)) * 0.25f + x;
            lows_ += (entering + 1e-8f - lows_) * lowCut_;
            lines_[0].push(entering[0] - lows_[0]);
            lines_[1].push(entering[1] - lows_[1]);

            const float phase = lfo_.advance();
            const StereoFrame delays = delaysAt(phase, shiftedPhase(phase, rightOffset_.current));
            const StereoFrame taps{readRingInterpolated(lines_[0], delays[0], 0.5f),
                                   readRingInterpolated(lines_[1], delays[1], 0.5f)};
            delayed_ += highLift * (0.5f * taps - delayed_);
            setFrame(block, i, delayed_ * wet_.current + x * dry_.current);
        }
        listenToTail(block);
    }

    // The mix returns to the one that is set within two quarter notes.
    void releaseTrigger(int frames) {
        if (isTriggered_ || triggerLevel_ <= 0) return;
        const auto fall = static_cast<float>(0.5 * frames * stream_->quarterNotesPerSample());
        triggerLevel_ = std::max(triggerLevel_ - fall, 0.0f);
        changed();
    }

    // A triangle at shape 0, a parabola at 1, round at both ends at 2.
    StereoFrame delaysAt(float leftPhase, float rightPhase) const {
        const StereoFrame triangle{std::abs(leftPhase), std::abs(rightPhase)}, square = triangle * triangle;
        const float shape = shape_.current;
        const StereoFrame sweep =
            shape < 1 ? (square - triangle) * shape + triangle : (square - square * square) * (shape - 1) + square;
        return sweep * depth_.current + preDelay_.current;
    }

    static constexpr float highLift = 1.32f;  // by ear: gives back the highs that reading between frames takes

    Glide depth_{glides_}, preDelay_{glides_};  // frames
    Glide feedback_{glides_};                   // four times the loop's gain
    Glide shape_{glides_}, rightOffset_{glides_}, wet_{glides_}, dry_{glides_};
    Relaxed<bool> isFeedbackCapped_ = false;  // until it is set again
    bool isTriggered_ = false, wasTriggered_ = false, followsSong_ = false;
    float triggerLevel_ = 0;  // 1 while it is held
    float syncedRate_ = 0;    // cycles per quarter note
    float lowCut_ = 0;
    SongLfo lfo_;
    StereoFrame delayed_{}, lows_{};
    DelayRing lines_[2];
};

const RegisteredModule<Flanger> registered("Flanger", EffectModule);

}  // namespace
}  // namespace Zov::N4
