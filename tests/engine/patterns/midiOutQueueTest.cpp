#include "engine/patterns/MidiOutQueue.h"

#include <gtest/gtest.h>

#include "engine/patterns/N4MidiPartArp.h"
#include "tests/engine/core/testEngine.h"

using namespace Zov::N4;

namespace {

QueuedEvent midi(int time, int status, int note, int id = 0) {
    return {.kind = QueuedEvent::Midi, .time = time, .id = id, .event = midiMessage(status, note, 100)};
}

// What is still to come, as "time:id" or "time:-" where it was cancelled.
std::string contentsOf(MidiOutQueue& queue) {
    std::string text;
    while (queue.count() > 0) {
        const QueuedEvent entry = queue.takeNext();
        text += std::to_string(entry.time) + ":" +
                (entry.kind == QueuedEvent::Cancelled ? "-" : std::to_string(entry.id)) + " ";
    }
    return text;
}

// Starts a note every `distance` samples, each of them half as long.
class Pulse : public N4MidiPartArp {
public:
    using N4MidiPartArp::N4MidiPartArp;
    void process(float* const* in, float* const* out, int frames, int& flags, int offset) override {
        if (queue_.count() == 0) post({.kind = QueuedEvent::Own, .time = first});
        renderBlock(in, out, frames, flags, offset);
    }
    void handleQueuedEvent(QueuedEvent& entry, int offset) override {
        if (entry.kind == QueuedEvent::Own) {
            QueuedEvent note{.kind = QueuedEvent::NoteStart, .time = offset, .event = midiMessage(0x10, 60, 127)};
            note.event.gain = 1;
            post(note);
            post(midi(offset + distance / 2, 0x80, 60));
            post({.kind = QueuedEvent::Own, .time = offset + distance});
        }
        N4MidiPartArp::handleQueuedEvent(entry, offset);
    }
    static inline int first = 100, distance = 500;
};

}  // namespace

TEST(MidiOutQueue, KeepsTheOrderOfEqualTimes) {
    MidiOutQueue queue;
    for (const auto& [time, id] : {std::pair(5, 1), {5, 2}, {7, 3}, {3, 4}, {5, 5}, {-2, 6}})
        queue.insert(midi(time, 0x90, 60, id));
    queue.endBlock(4);
    EXPECT_EQ(contentsOf(queue), "-6:6 -1:4 1:1 1:2 1:5 3:3 ");

    // The earliest makes room, and is handed back.
    MidiOutQueue full;
    for (int i = 0; i < MidiOutQueue::capacity; ++i) full.insert(midi(i, 0x80, i % 128));
    const QueuedEvent lost = full.insert(midi(1000, 0x90, 60));
    EXPECT_TRUE(lost.isNoteOff() && lost.time == 0);
    EXPECT_EQ(full.count(), MidiOutQueue::capacity);

    // What was cancelled makes room first.
    full.execute(MidiOutQueue::CancelNoteOffs, 100);
    EXPECT_EQ(full.insert(midi(1000, 0x90, 61)).kind, QueuedEvent::Cancelled);
    EXPECT_EQ(full.nextEventTime(), 1);
}

TEST(MidiOutQueue, CarriesOutCommands) {
    const auto after = [](MidiOutQueue::Command command, int argument) {
        MidiOutQueue queue;
        queue.insert(midi(10, 0x80, 60, 1));
        queue.insert({.kind = QueuedEvent::NoteStart, .time = 20, .id = 2, .event = midiMessage(0x10, 60, 100)});
        queue.insert(midi(30, 0x80, 60, 3));
        queue.insert(midi(40, 0xB0, 60, 2));
        queue.insert({.kind = QueuedEvent::Own, .time = 50, .id = 5});
        queue.request(command, argument);
        queue.takeRequests();
        return contentsOf(queue);
    };
    using Queue = MidiOutQueue;
    EXPECT_EQ(after(Queue::Clear, 0), "");
    EXPECT_EQ(after(Queue::CancelId, 2), "10:1 20:- 30:3 40:- 50:5 ");
    EXPECT_EQ(after(Queue::CancelAllButNoteOffs, 0), "10:1 20:- 30:3 40:- 50:- ");
    EXPECT_EQ(after(Queue::CancelNoteOffs, 60), "10:- 20:2 30:- 40:2 50:5 ");
    EXPECT_EQ(after(Queue::StopNotes, 0), "0:1 0:3 20:- 40:- 50:- ");
    EXPECT_EQ(after(Queue::CancelNewNoteOffs, 60), "10:1 20:2 30:- 40:2 50:5 ");
    EXPECT_EQ(after(Queue::CancelNonMidi, 0), "10:1 20:- 30:3 40:2 50:- ");
    EXPECT_EQ(after(Queue::StopMidi, 0), "0:1 0:3 20:- 40:2 50:- ");
    EXPECT_EQ(after(Queue::CancelMidi, 2), "10:1 20:2 30:3 40:- 50:5 ");

    Queue queue;
    queue.insert(midi(10, 0x90, 60, 1));
    queue.insert(midi(20, 0x80, 60, 2));
    queue.insert(midi(30, 0x80, 62, 3));
    queue.execute(Queue::StopMidi);
    EXPECT_EQ(contentsOf(queue), "0:3 10:1 10:2 ") << "no note may be left without its end";
}

TEST(MidiOutQueue, PlaysPartsAtTheExactSample) {
    addModuleCreator(
        "Pulse", [](kxDSP* owner, kxStreamInfo* stream) -> kxDSP* { return new Pulse(owner, stream); }, MidiModule);
    const std::string parts = "<N4Part Type=\"Pulse\" Children=\"1\"/><N4Part Type=\"Tone\"/>";
    TestEngine engine(parts);
    int wrong = 0;
    for (int start = 0; start < 20 * 333; start += 333) {
        engine.render(333);
        for (int i = 0; i < 333; ++i) {
            const int time = start + i - Pulse::first;
            const bool sounds = time >= 0 && time % Pulse::distance < Pulse::distance / 2;
            wrong += (engine.out[0][i] != 0) != sounds;
        }
    }
    EXPECT_EQ(wrong, 0);

    // After a reset nothing comes that was posted before it.
    engine.render(250);
    engine.patch().prepare(nullptr);
    engine.render(333);
    EXPECT_EQ(engine.out[0][Pulse::first - 1], 0);
    EXPECT_NE(engine.out[0][Pulse::first], 0);

    // A part that always has something to do right now doesn't stop the sound.
    Pulse::distance = 0;
    TestEngine busy(parts);
    busy.render(333);
    Pulse::distance = 500;
}

TEST(TriggerGuard, RefusesRepeats) {
    TriggerGuard guard(0.05f);
    float nearest;
    EXPECT_EQ(guard.check(0.01f, 60, 1, &nearest), TriggerGuard::Accepted);
    EXPECT_EQ(nearest, 100);
    EXPECT_EQ(guard.check(0.03f, 60, 1, &nearest), TriggerGuard::SameId);
    EXPECT_NEAR(nearest, 0.02f, 1e-6);
    EXPECT_EQ(guard.check(0.03f, 60, 2), TriggerGuard::OtherId);
    EXPECT_EQ(guard.check(0.03f, 61, 2), TriggerGuard::Accepted);
    guard.advance(0.1f);
    EXPECT_EQ(guard.check(0, 60, 2, &nearest), TriggerGuard::Accepted);
    EXPECT_EQ(nearest, 100);
}
