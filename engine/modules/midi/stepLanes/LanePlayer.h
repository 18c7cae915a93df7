// The playing side of the step sequencer: keys, and a clock for each lane that runs from the key, not with the song.
#pragma once

#include "engine/dsp/Noise.h"
#include "engine/modules/midi/stepLanes/StepPattern.h"
#include "engine/patterns/HeldKeys.h"
#include "engine/patterns/N4MidiPartArp.h"
#include "engine/patterns/PhraseClock.h"
#include "engine/patterns/groove.h"
#include "engine/patterns/requests.h"
#include "engine/patterns/sequencerKeys.h"

namespace Zov::N4::stepLanes {

class LanePlayer : public N4MidiPartArp {
public:
    // clang-format off
    enum {
        Active, Latch, MasterGrooveDepth, Groove, GrooveDepth, HumanizeDepth, Pitch, ScaleRoot, ScaleType,
        FirstLaneActive,
        FirstLaneType = FirstLaneActive + laneCount,
        Speed = FirstLaneType + laneCount,
        FirstPattern,
        FirstName = FirstPattern + patternSlots,
        ViewStep = FirstName + patternSlots, ViewLane, ViewPattern, Selectors, ResetView,
        ParameterCount,
    };
    // clang-format on

    using N4MidiPartArp::N4MidiPartArp;

    bool prepare(kxStreamInfo* stream) override;
    void process(float* const* in, float* const* out, int frames, int& flags, int offset) override;
    bool midiIn(MidiEvent& event) override;
    void tempoChanged(int flags, double jump) override;
    void patchDisabled() override;

protected:
    enum Request : unsigned { ResyncLanes = 1, EndNotes = 2 };
    struct Selector {
        Relaxed<std::int32_t> device = 0, octaveOrParameter = 0;
    };

    // Any thread.
    bool isRunning() const { return running_; }
    int currentPattern() const { return pattern_; }
    int currentStep(int lane) const { return lanes_[lane].step; }  // the one that it is waiting for
    void redraw() { redraws_.fetch_add(1, std::memory_order_relaxed); }

    std::array<SharedPattern, patternSlots> patterns_;
    std::array<Selector, laneCount> selectors_;
    SharedGrooveTable masterGroove_;  // each within -1..1
    PendingBits requests_;
    std::atomic<std::uint32_t> redraws_{0};

private:
    // Times are quarter notes on the lane's own grid, on which step 0 lies at 0.
    struct Lane {
        double stepTime() const { return step * stepLength; }
        double forwardPosition() const;
        void moveOn();

        bool runs = false;
        double position = 0;  // at the block's start
        int direction = 1;
        Relaxed<int> step = 0;
        // The lane as it was at the last resync, which follows each edit.
        double stepLength = 1;
        int loopStart = 0, loopEnd = 1;
        bool pingPong = false;
    };

    void handleQueuedEvent(QueuedEvent& entry, int offset) override;
    void takeRequests();
    void keyDown(int key);
    void keyUp(int key);
    void stop();
    void forgetKeys();
    void resyncLanes();
    double timeToStep(const Lane& lane, double humanize);
    void scheduleStep(int index, int offset);
    void playNoteStep(const StepRecord& step, int octave, int offset);

    Relaxed<bool> running_ = false;
    Relaxed<int> pattern_ = 0;
    std::array<Lane, laneCount> lanes_;
    double basePosition_ = 0;  // runs also while no lane does
    PhraseClock clock_;
    HeldKeys held_;
    Noise noise_;
    int transpose_ = 0;
    bool active_ = true, latch_ = true;
    bool stopsAtRelease_ = false;  // the patch was disabled under held keys
};

}  // namespace Zov::N4::stepLanes
