// One voice of PolyArp: goes through its notes in steps that rest, tie and accent by counts of their own.
#pragma once

#include <cstdint>

#include "engine/core/HeldNotes.h"
#include "engine/dsp/Noise.h"

namespace Zov::N4::polyArp {

enum class Order { Up, Down, UpDown, UpAlt, DownAlt, Random };

// Steps from one mark to the next, the two in turns.
struct CountPair {
    static constexpr int never = 1000000;
    int first = never, second = never;
    bool isOn() const { return first != never; }
};

// What the voices of a part share.
class Ensemble {
public:
    virtual ~Ensemble() = default;
    virtual void startNote(int note, int velocity) = 0;
    virtual void endNote(int note) = 0;

    Order order = Order::Up;
    double stepLength = 0.25;    // quarter notes
    double swing = 0, gate = 0;  // shares of a step
    CountPair accents, breaks, ties;
    int stepsToReset = 2;
    Noise noise;
};

// Times are frames on the part's clock.
class ComplexArp {
public:
    enum State { Idle, Armed, Running };  // Armed: it waits for the next step of a voice that runs

    // Where a voice stands in the beat.
    struct Pulse {
        std::int64_t due = 0;  // its next event
        double carry = 0;      // frames that rounding has left over
        bool isShort = false;  // the second step of a swinging pair
        double swing = 0, gate = 0;
    };

    explicit ComplexArp(Ensemble& ensemble) : ensemble_(&ensemble) {}

    void arm(int key, const HeldNotes& notes, std::int64_t now);
    void start(const Pulse& pulse);
    // In place of start(): takes up the steps of one that isFresh(), and catches up with its first note.
    void join(const ComplexArp& leader);
    void stop();
    void stopAtNextStep() { stopsAtNextStep_ = true; }
    void fireStep(double framesPerQuarter);  // the event that is due: a step's beginning, or the end of its note
    void stretchWait(std::int64_t now, double factor);

    void loadKeys(const HeldNotes& notes) { notes_ = notes; }
    void armCounts();  // those that were off
    void requestReset() { resetWanted_ = true; }

    State state() const { return state_; }
    int key() const { return key_; }
    std::int64_t since() const { return since_; }
    const Pulse& pulse() const { return pulse_; }
    bool isFresh() const { return state_ == Running && isFresh_; }  // its first note isn't over yet
    bool beginsStep() const { return halfSteps_ % 2 == 0; }         // with its next event

    bool heldByPedal = false;

private:
    struct Count {
        int left = CountPair::never;
        bool takesSecond = false;
        bool step(const CountPair& pair);  // true when this one is marked
        bool isOff() const { return left > 10000; }
    };

    void waitFor(double frames);  // from the last event on
    void restart();
    void prepareStep();
    int noteAt(int position);
    void strike(int note, int velocity);
    void endNote();

    Ensemble* ensemble_;
    State state_ = Idle;
    int key_ = 0;
    HeldNotes notes_;
    std::int64_t since_ = 0;
    bool isFresh_ = false, stopsAtNextStep_ = false, resetWanted_ = false;

    Pulse pulse_;
    double length_ = 0;  // of the running step, in quarter notes
    int halfSteps_ = 0, rests_ = 0;
    Count accents_, breaks_, ties_;
    int tie_ = 0;  // half steps for which the note is still to be held

    bool isRest_ = false;
    int nextNote_ = -1, nextVelocity_ = 0;
    int sounding_ = -1, soundingVelocity_ = 0;
};

}  // namespace Zov::N4::polyArp
