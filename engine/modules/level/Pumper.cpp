// Ducks the sound in time with the song or with notes, as a compressor would that listens to a kick drum.
#include <atomic>

#include "engine/core/N4Effect.h"
#include "engine/core/commonTypes.h"
#include "engine/core/registry.h"
#include "engine/dsp/noteValues.h"
#include "engine/dsp/songPhase.h"
#include "framework/keyedData.h"

namespace Zov::N4 {
namespace {

enum { Depth, AttackTime, HoldTime, ReleaseTime, ReleaseShape, AutoOn, Shift, Speed, Trigger };
enum { CurveChangesKey = 10, SinceTriggerKey };

constexpr float cyclesPerQuarterNote[] = {0.25f, 0.5f, 0.75f, 1, 1.5f, 2, 3, 4, 6, 8, 12};
const NoteValues speeds{kxParameterTypeString("Bar|1/2|1/2T|1/4|1/4T|1/8|1/8T|1/16|1/16T|1/32|1/32T"),
                        cyclesPerQuarterNote};
const kxParameterTypeString autoType("By MIDI|Auto");
const kxParameterTypeBiSquared shiftType(-100, 100, "%.1f", "ms");

const ParameterRecord parameters[] = {
    {Depth, "Depth", 0, 0.8f, "Depth", &percentType},
    {AttackTime, "AttackTime", 0, 0.05f, "Attack Time", &percentType},
    {HoldTime, "HoldTime", 0, 0.1f, "Hold Time", &percentType},
    {ReleaseTime, "ReleaseTime", 0, 0.6f, "Release Time", &percentType},
    {ReleaseShape, "ReleaseShape", 0, 0.1f, "Release Shape", &percentType},
    {AutoOn, "AutoOn", 0, 1, "Auto Trigger", &autoType},
    {Shift, "Shift", 0, 0.5f, "Trigger Offset", &shiftType},
    {Speed, "Speed", 0, 0.3f, "Speed", &speeds.type},
    {Trigger, "Trigger", fourCharCode("butn"), 0, "Manual Trigger", &onOffType},
};

// The gain dives toward a floor, holds, and recovers to 1.
class DuckingEnvelope {
public:
    void setShape(float depth, double diveFrames, double holdFrames, double recoveryFrames, float recoveryPower) {
        wantedFloor_ = (1 - depth) * (1 - depth);
        steps_ = {1 / diveFrames, 1 / holdFrames, 1 / recoveryFrames};
        diveFactor_ = static_cast<float>(std::pow(bottom, steps_[Dive]));
        recoveryPower_ = recoveryPower;
    }

    void trigger() {
        floor_ = wantedFloor_;
        gain_ = std::max(gain_, floor_);
        range_ = gain_ - floor_;
        stage_ = Dive;
        phase_ = 0;
        curve_ = 1;
    }

    float next() {
        if (stage_ == Rest) return gain_ = 1;
        if (stage_ == Recovery) recover();
        gain_ = floor_ + curve_ * range_;
        if (stage_ == Dive) curve_ *= diveFactor_;
        if (phase_ < 1)
            phase_ += steps_[stage_];
        else
            startNextStage();
        return gain_;
    }

private:
    enum Stage { Dive, Hold, Recovery, Rest };
    static constexpr float bottom = 0.01f;  // of the curve
    static constexpr int pieceLength = 20;  // frames: the recovery is drawn in straight pieces

    void startNextStage() {
        stage_ = static_cast<Stage>(stage_ + 1);
        phase_ = 0;
        range_ = 1 - (stage_ == Hold ? gain_ : floor_);
        curve_ = pieceEnd_ = bottom;
        pieceLeft_ = 0;
    }

    // Even in decibels at a power of 1; the higher it is, the sooner the gain is back.
    void recover() {
        if (pieceLeft_-- > 0) {
            curve_ += pieceStep_;
            return;
        }
        const auto ahead = static_cast<float>(std::max(0.0, 1 - (phase_ + pieceLength * steps_[Recovery])));
        curve_ = std::exchange(pieceEnd_, std::pow(bottom, std::pow(ahead, recoveryPower_)));
        pieceStep_ = (pieceEnd_ - curve_) / pieceLength;
        pieceLeft_ = pieceLength - 1;
    }

    std::array<double, Rest> steps_{};  // of the phase, in each stage
    float wantedFloor_ = 1, diveFactor_ = 1, recoveryPower_ = 1;
    Stage stage_ = Rest;
    double phase_ = 0;
    float gain_ = 1, floor_ = 1, range_ = 0, curve_ = 1, pieceEnd_ = 0, pieceStep_ = 0;
    int pieceLeft_ = 0;
};

class Pumper final : public N4Effect {
public:
    Pumper(kxDSP* owner, kxStreamInfo* stream) : N4Effect(owner, stream, parameters) {}

    void setParameter(int index, float value) override {
        if (index == Trigger && std::exchange(value, 0.0f) > 0) triggerWaits_ = true;
        N4Effect::setParameter(index, value);
        if (index >= Depth && index <= ReleaseShape) ++curveChanges_;
    }

    bool midiIn(MidiEvent& event) override {
        if (!startsNote(event)) return false;
        triggerWaits_ = true;
        return true;
    }

    const void* getData(int key, int& length) override {
        switch (key) {
            case CurveChangesKey:
            case fourCharCode("chgd"): return answers_.copy<std::int32_t>(key, curveChanges_, length);
            case SinceTriggerKey:
            case fourCharCode("crps"): return answers_.copy(key, static_cast<float>(secondsSinceTrigger_), length);
            default: return noAnswer(length);
        }
    }

private:
    void reset() override {
        envelope_ = {};
        triggerWaits_ = false;
        secondsSinceTrigger_ = 0;
    }

    void update() override {
        const double hold = getParameter(HoldTime), release = getParameter(ReleaseTime);
        envelope_.setShape(getParameter(Depth), (getParameter(AttackTime) + 0.01) / 10 * sampleRate_,
                           (hold * hold + 0.001) / 2 * sampleRate_, (release * release + 0.01) * sampleRate_,
                           std::pow(100.0f, getParameter(ReleaseShape)));
        automatic_ = stepOf(AutoOn);
        period_ = 1.0 / speeds.at(getParameter(Speed));
        shiftFrames_ = std::ceil(realValue(Shift) * sampleRate_ / 1000);
    }

    bool isBusy() const override { return true; }  // the envelope runs on in silence

    void render(const Block& block) override {
        block.passSilence();
        const auto nextTrigger = [&](int frame) {
            return automatic_ ? nextStepFrame(*stream_, period_, frame, shiftFrames_ * stream_->quarterNotesPerSample())
                              : block.frames;
        };
        const bool silent = block.isInputSilent();
        int due = triggerWaits_.exchange(false) ? 0 : nextTrigger(0);
        double seconds = secondsSinceTrigger_ + block.frames / sampleRate_;
        for (int i = 0; i < block.frames; ++i) {
            if (i == due) {
                envelope_.trigger();
                seconds = (block.frames - i) / sampleRate_;
                due = nextTrigger(i + 1);
            }
            const float gain = envelope_.next();
            if (silent) continue;
            block.left[i] *= gain;
            block.right[i] *= gain;
        }
        secondsSinceTrigger_ = seconds;
    }

    DuckingEnvelope envelope_;
    bool automatic_ = true;
    double period_ = 1;  // quarter notes
    float shiftFrames_ = 0;
    std::atomic<bool> triggerWaits_ = false;
    std::atomic<std::int32_t> curveChanges_ = 0;
    Relaxed<double> secondsSinceTrigger_ = 0.0;
    Answers answers_;
};

const RegisteredModule<Pumper> registered("Pumper", EffectModule);

}  // namespace
}  // namespace Zov::N4
