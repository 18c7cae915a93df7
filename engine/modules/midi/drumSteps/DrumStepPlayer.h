// The playing side of the drum sequencer: pad and pattern keys, the chain, and one clock for all ten pads.
#pragma once

#include <bitset>

#include "engine/modules/midi/drumSteps/PatternChain.h"
#include "engine/patterns/HeldKeys.h"
#include "engine/patterns/N4MidiPartArp.h"
#include "engine/patterns/PhraseClock.h"
#include "engine/patterns/requests.h"

namespace Zov::N4::drumSteps {

class DrumStepPlayer : public N4MidiPartArp {
public:
    // clang-format off
    enum {
        Active, Play, Stop, Latch, GrooveDepth, Speed, SyncMode, Triplets, Dynamics,
        FirstSolo,
        FirstMute = FirstSolo + padCount,
        Dummy1 = FirstMute + padCount, Dummy2, Chaining, NoteOffResponse,
        FirstPattern,
        ResetView = FirstPattern + patternCount,
        ParameterCount,
    };
    // clang-format on
    enum PadState : std::int32_t { Plays, Soloed, Muted, BesideASolo, SoloedAndMuted };

    using N4MidiPartArp::N4MidiPartArp;

    bool prepare(kxStreamInfo* stream) override;
    void process(float* const* in, float* const* out, int frames, int& flags, int offset) override;
    bool midiIn(MidiEvent& event) override;
    void tempoChanged(int flags, double jump) override;
    void patchDisabled() override;

    // Any thread.
    bool isRunning() const { return running_; }
    int currentPattern() const { return pattern_; }
    int shownStep() const { return shownStep_; }  // the one that was played last
    bool isChaining() const { return stepOf(Chaining) > 0; }
    const PatternChain& chain() const { return chain_; }
    int stepsPerBar() const { return switchedOn(Triplets) ? 12 : stepCount; }
    PadState padState(int pad) const;
    void requestResync() { requests_.raise(Resync); }
    // From 16 on: pattern - 16 joins or leaves the chain.
    void requestSelection(int pattern) { requestedSelection_.set(pattern); }

    std::array<DrumPattern, patternCount> patterns;

protected:
    enum Request : unsigned { StopNow = 1, ForgetKeys = 2, ReleaseKey = 4, Resync = 8 };
    enum Notice : unsigned {
        PlayStateChanged = 1,
        StepChanged = 2,
        SelectionChanged = 4,  // the pattern that plays, or the chain
        FirstPadHit = 8,
        FirstOwnNotice = FirstPadHit << padCount,
    };

    // Any thread.
    void requestStart();  // of the current pattern, as by its key
    void requestStop();
    void setPlayButton(bool on);                   // it holds the pattern without a key
    double position() const { return position_; }  // quarter notes at normal speed, on and on

    // Audio thread.
    void blockActions();
    void dropRequests();
    void stop();

    PendingBits requests_, notices_;
    PendingValue requestedAudition_;
    Relaxed<bool> playButton_ = false;

private:
    void renderSpan(float* const* in, float* const* out, int frames, int& flags, int offset) override;
    void handleQueuedEvent(QueuedEvent& entry, int offset) override;
    void takeRequests();
    void handleKey(const MidiEvent& event);
    void playPadKey(int pad, const MidiEvent& event);
    void pressPatternKey(int pattern, bool keepPosition);
    void releasePatternKey(int pattern);
    void forgetKeys();
    void select(int request);
    bool setPattern(int pattern);

    bool plays(int pad) const { return padState(pad) <= Soloed; }
    int velocityOf(int level);
    double startPosition(bool starting, bool skipSync) const;
    void jumpTo(double position);
    void resyncPads(int offset, double catchUp = 0);
    double straightTime() const { return passStart_ + step_ * 4.0 / steps_; }
    double swungTime();
    void moveOn();
    void scheduleStep(int offset);
    void playStep(int offset);

    PendingValue requestedStart_, requestedSelection_;
    Relaxed<bool> running_ = false;
    Relaxed<int> pattern_ = 0, shownStep_ = 0;
    Relaxed<double> position_ = 0.0;  // of the running frame
    PatternChain chain_;

    PhraseClock clock_;
    TriggerGuard guard_{0.04f};
    double passStart_ = 0;  // of the step that is planned
    int step_ = 0, steps_ = stepCount;
    double played_ = 0;  // straight time of the last step
    HeldKeys held_;
    std::bitset<padCount> pressedPads_;
    int editorPattern_ = 0;  // whose key the editor pressed last
    bool active_ = true, latch_ = false;
    bool stopPending_ = false, switchPending_ = false, chainArmed_ = false;
    bool songHasJumped_ = false;   // since the last step
    bool stopsAtRelease_ = false;  // the patch was disabled under held keys
};

}  // namespace Zov::N4::drumSteps
