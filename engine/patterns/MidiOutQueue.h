// Events that a part has composed ahead of time, each to reach the parts below it at its exact sample.
#pragma once

#include <array>

#include "framework/MidiEvent.h"
#include "framework/realtime.h"

namespace Zov::N4 {

struct QueuedEvent {
    enum Kind : std::uint8_t { Cancelled, NoteStart, PitchBend, Midi, Own };

    Kind kind = Cancelled;
    std::int32_t time = 0;  // samples from the start of the current block; negative when overdue
    double rest = 0;        // of a sample, which rounding has left over
    std::int32_t id = 0;    // of a lane, pad or row, as the part likes
    MidiEvent event = {};
    std::array<std::int32_t, 3> values{};  // the part's own
    bool ignoresTempo = false;             // its wait has a length in seconds, and no place in the song

    bool isNoteOn() const { return kind == Midi && event.status == MidiEvent::NoteOn; }
    bool isNoteOff() const { return kind == Midi && event.status == MidiEvent::NoteOff; }
};

// Kept in the order of time; equal times stay in the order in which they were posted. Audio thread, but for one
// entrance.
class MidiOutQueue {
public:
    static constexpr int capacity = 512;
    static constexpr int never = 99999999;

    // Cancelled entries stay in the queue and do nothing when their time comes.
    enum Command : std::uint8_t {
        Clear,     // without sending anything
        CancelId,  // all kinds
        CancelAllButNoteOffs,
        CancelNoteOffs,     // of a note
        StopNotes,          // as CancelAllButNoteOffs, and pending note-offs are due now
        CancelNewNoteOffs,  // of a note, from the newest note start on
        CancelNonMidi,
        StopMidi,    // as CancelNonMidi, and pending note-offs are due now
        CancelMidi,  // of an id
    };

    // In a queue that is full without its cancelled entries the new one takes the place of the earliest, which is
    // answered; otherwise a cancelled one is.
    QueuedEvent insert(const QueuedEvent& entry);
    void execute(Command command, int argument = 0);
    // The same from the editor's thread: carried out at the start of the next block. False when too many wait.
    bool request(Command command, int argument = 0) { return requests_.push({command, argument}); }

    int count() const { return count_; }
    int nextEventTime() const { return count_ > 0 ? at(0).time : never; }
    QueuedEvent takeNext();
    int newestNoteStart() const { return newestNoteStart_; }  // its time, which may lie in earlier blocks; -1 at first

    void reset();  // as new; while nobody renders
    void takeRequests();
    void endBlock(int frames);    // times count from the next one
    void stretch(double factor);  // what is still to come; between two blocks

private:
    struct Request {
        Command command;
        int argument;
    };

    QueuedEvent& at(int i) { return entries_[(head_ + i) % capacity]; }
    const QueuedEvent& at(int i) const { return entries_[(head_ + i) % capacity]; }
    template <typename Matches>
    void cancel(Matches matches);
    void dropCancelled();
    void releaseNoteOffsNow();
    void moveToPlace(int i);

    std::array<QueuedEvent, capacity> entries_;
    int head_ = 0, count_ = 0;
    int newestNoteStart_ = -1;
    SpscRing<Request, 64> requests_;
};

// Refuses a second trigger of the same thing within a short time. Times are in the owner's unit, from the start of the
// current block.
class TriggerGuard {
public:
    enum Answer : int { Accepted, SameId, OtherId };

    explicit TriggerGuard(float guardTime) : guardTime_(guardTime) {}
    // `nearest` receives the time to the nearest trigger of that key, at most 100.
    Answer check(float time, int key, int id, float* nearest = nullptr);
    void advance(float elapsed);
    void forget(int id);  // its next trigger is accepted
    void clear() { count_ = 0; }
    void setGuardTime(float time) { guardTime_ = time; }

private:
    struct Entry {
        int key, id;
        float age;
    };
    std::array<Entry, 64> entries_;
    int head_ = 0, count_ = 0;
    float guardTime_;
};

}  // namespace Zov::N4
