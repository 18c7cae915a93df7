// The playing side of the loop automator: which lanes run, where they are, and the values that they send.
#pragma once

#include "engine/core/N4Voice.h"
#include "engine/modules/midi/automation/LanePattern.h"
#include "engine/patterns/N4MidiPartArp.h"
#include "engine/patterns/PhraseClock.h"
#include "engine/patterns/PublishedPatterns.h"
#include "framework/keyedData.h"

namespace Zov::N4::automation {

// Its lanes hold parameters as an instrument holds voices: it gives them back before it leaves or is bypassed.
class LanePlayback : public N4MidiPartArp, public N4VoiceOwner {
public:
    // clang-format off
    enum {
        Active,
        FirstLaneActive,
        Speed = FirstLaneActive + laneCount, Dummy1, Dummy2,
        FirstMode,
        FirstKey = FirstMode + laneCount,
        Pattern = FirstKey + laneCount,
        FirstName,
        ViewLane = FirstName + laneCount, EditTool, ResetView,
        ParameterCount,
    };
    // clang-format on

    using N4MidiPartArp::N4MidiPartArp;

    bool prepare(kxStreamInfo* stream) override;
    void process(float* const* in, float* const* out, int frames, int& flags, int offset) override;
    bool midiIn(MidiEvent& event) override;
    void tempoChanged(int flags, double jump) override;
    void patchDisabled() override;
    void freeAllVoices() override { patchDisabled(); }
    void resetAllVoices() override {}

protected:
    enum class Mode { Constant, KeyHeld, KeyTriggered };
    enum Notice : unsigned { LanesChanged = 1, CursorsMoved = 2, FirstOwnNotice = 4 };

    // Editing side: the next block carries them out.
    void publish(const LanePattern& pattern) { played_.publish(0, pattern); }
    void requestStart(int lane) { requests_.raise(1u << lane); }  // of a constant lane that is on and stands still
    void requestResync() { requests_.raise(Resync); }
    void requestTime(float laneTime);

    // Any thread.
    Mode modeOf(int lane) const { return static_cast<Mode>(stepOf(FirstMode + lane)); }
    bool isRunning(int lane) const { return lanes_[lane].running; }
    int cursorOf(int lane) const { return lanes_[lane].cursor; }  // -1 unless it plays

    PendingBits notices_;
    Relaxed<int> activity_ = 0;  // 10 with each step that sends a value

private:
    enum Request : unsigned { Resync = 1u << laneCount, TakeTime = Resync << 1 };
    static constexpr int hostLoopId = 33;

    // Times are in units of elapsed_.
    struct Glide {
        double began, interval;
        float from, to;
        int tick, ticks;  // the next one, and the last
    };
    struct Lane {
        bool enabled = false;  // and the part is active
        Mode mode = Mode::Constant;
        Relaxed<bool> running = false;
        bool hadPoints = false, drives = false;
        Relaxed<int> cursor = -1;

        // While it runs and has points:
        bool plays = false;
        LanePlace place;  // of the next step
        double stepLength = 0;
        int loopStart = 0, loopEnd = 0;
        double due = 0, delay = 0;  // the step's straight time, and what the groove adds
        std::optional<Glide> glide;
    };

    void handleQueuedEvent(QueuedEvent& entry, int offset) override;
    void renderSpan(float* const* in, float* const* out, int frames, int& flags, int offset) override;

    void takeRequests();
    void takeSettings();
    void takePattern(bool resync);
    void followHostLoop(int frames);
    template <typename T>
    std::optional<T> askParent(int key) const;
    double referenceTime() const;
    double timeOf(int lane) const;
    double timeToJoin(int lane) const;
    const LaneRecord& recordOf(int lane) const { return played_.playing().lanes[lane]; }
    bool isConstant(int lane) const { return lanes_[lane].enabled && lanes_[lane].mode == Mode::Constant; }
    bool takesPart(int lane) const { return lanes_[lane].running || isConstant(lane); }

    void runAt(int lane, double time, bool keepsWay = false);
    void stop(int lane);
    void takeStep(int lane);
    void beginGlide(int lane, double began, int step, const LaneRecord::Neighbour& next);
    void joinGlide(int lane);
    void aimAtStep(int lane);
    int frameOf(double time) const { return now_ + clock_.framesOf(time - elapsed_); }
    void plan(int lane);
    void sendValue(int lane, float value);

    PublishedPatterns<LanePattern, 1> played_;
    PendingBits requests_;
    Relaxed<float> requestedTime_ = 0.0f;

    std::array<Lane, laneCount> lanes_;
    PhraseClock clock_;
    double elapsed_ = 0;                  // units, at the running frame
    int now_ = 0;                         // frames of this block
    bool isInStep_ = false;               // with a sequencer above, which runs
    std::optional<double> lastHostTurn_;  // the time of its loop's end that was planned for
};

}  // namespace Zov::N4::automation
