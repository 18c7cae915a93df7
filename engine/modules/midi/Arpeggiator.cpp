// Plays the held keys one after the other, each for half a step.
#include <algorithm>
#include <cmath>
#include <utility>

#include "engine/core/commonTypes.h"
#include "engine/core/registry.h"
#include "engine/dsp/Noise.h"
#include "engine/dsp/noteValues.h"
#include "engine/modules/midi/arpeggio/ArpNoteList.h"
#include "engine/modules/midi/arpeggio/StepFlash.h"
#include "engine/patterns/N4MidiPartArp.h"

namespace Zov::N4 {
namespace {

enum { Active, Rate, Latch, Retrig, Mode, Octaves, ParameterCount };
constexpr int stepCounterKey = 17;

enum Retrigger { Never, FirstNote, EachNote };
const kxParameterTypeString retriggerType{"Off|1st Note|Each Note"};

enum Order { Up, Down, UpAndDown, UpThenDown, PlayOrder, Random, Chord };
const kxParameterTypeString orderType{"Up|Down|Up and Down|Up then Down|Play Order|Random|Chord"};

const kxParameterTypeInt octavesType{1, 3};

// clang-format off
const ParameterRecord parameters[] = {
    {Active,  "Active",  0, 1,     "On",      &onOffType},
    {Rate,    "Rate",    0, 0.67f, "Rate",    &arpeggioNoteValues.type},
    {Latch,   "Latch",   0, 0,     "Latch",   &onOffType},
    {Retrig,  "Retrig",  0, 0.5f,  "Retrig",  &retriggerType},
    {Mode,    "Mode",    0, 0,     "Mode",    &orderType},
    {Octaves, "Octaves", 0, 0,     "Octaves", &octavesType},
};
// clang-format on

class Arpeggiator final : public N4MidiPartArp {
public:
    Arpeggiator(kxDSP* owner, kxStreamInfo* stream) : N4MidiPartArp(owner, stream) {
        setParameterTable(parameters, ParameterCount, ParameterCount);
    }

    bool prepare(kxStreamInfo* stream) override {
        applyParameters();
        active_ = stepOf(Active) > 0;
        pedal_ = false;
        notes_.clear();
        becomeIdle();
        place_ = -1;
        direction_ = 1;
        steps_ = 0;
        noise_.restart();
        return N4MidiPartArp::prepare(stream);
    }

    void process(float* const* in, float* const* out, int frames, int& flags, int offset) override {
        takeSettings();
        renderBlock(in, out, frames, flags, offset);
    }

    bool midiIn(MidiEvent& event) override {
        takeSettings();
        if (startsNote(event)) {
            press(event);
        } else if (endsNote(event)) {
            notes_.remove(event.data1, isLatched());
            if (stopWithoutNotes() && sounding_.empty()) waitFrom(0, 0);
        } else if (isController(event, MidiController::Sustain)) {
            pedal_ = event.data2 > 63;
            followLatch();
        } else {
            if (endsAll(event)) silence();
            return N4MidiPart::midiIn(event);
        }
        return active_ || N4MidiPart::midiIn(event);
    }

    void patchDisabled() override { silence(); }

    const void* getData(int key, int& length) override {
        if (key == stepCounterKey) return answers_.copy<std::int32_t>(key, state_ == Idle ? -1 : +steps_, length);
        return key == StepFlash::key ? flash_.read(length) : noAnswer(length);
    }

private:
    enum State { Idle, Running, Stopping };

    bool isLatched() const { return pedal_ || stepOf(Latch) > 0; }

    void takeSettings() {
        followTempo();
        if (!takeChange()) return;
        followLatch();
        if (const bool active = stepOf(Active) > 0; std::exchange(active_, active) == active) return;
        if (active_)
            start();
        else if (state_ != Idle)
            handOver();
    }

    void followLatch() {
        if (isLatched()) return;
        notes_.dropReleased();
        stopWithoutNotes();
    }

    void press(const MidiEvent& key) {
        notes_.add(key);
        if (!active_) return;
        restart_ |= stepOf(Retrig) == EachNote || (stepOf(Retrig) == FirstNote && notes_.count() == 1);
        if (state_ == Idle)
            start();
        else
            state_ = Running;
    }

    void start() {
        send(MidiEvent::Controller, MidiController::Sustain, 0);
        send(MidiEvent::Controller, MidiController::AllNotesOff, 0);
        restart_ = true;
        if (notes_.count() == 0) return;
        state_ = Running;
        waitFrom(0, 0);
    }

    bool stopWithoutNotes() {
        if (state_ != Running || notes_.count() > 0) return false;
        state_ = Stopping;
        return true;
    }

    // The chord goes on sounding as if it had been played without the arpeggiator.
    void handOver() {
        endStep();
        becomeIdle();
        if (pedal_) send(MidiEvent::Controller, MidiController::Sustain, 127);
        for (int i = 0; i < notes_.count(); ++i) {
            auto [start, released] = notes_.byArrival(i);
            if (released && !pedal_) continue;
            N4MidiPart::midiIn(start);
            if (released) send(MidiEvent::NoteOff, start.data1, 64);
        }
    }

    void silence() {
        notes_.clear();
        endStep();
        becomeIdle();
    }

    void becomeIdle() {
        state_ = Idle;
        queue_.execute(MidiOutQueue::Clear);
        sounding_.clear();
        flash_.setSounding(false);
        flash_.forget();
    }

    void waitFrom(int frame, double frames) {
        const double wanted = std::min(frames, 1e9), whole = std::floor(wanted + 0.5);
        queue_.execute(MidiOutQueue::Clear);
        post({.kind = QueuedEvent::Own, .time = frame + static_cast<int>(whole), .rest = wanted - whole});
    }

    void handleQueuedEvent(QueuedEvent& entry, int frame) override {  // a step begins, or its second half
        if (!sounding_.empty())
            endStep();
        else if (state_ == Running)
            playStep();
        if (state_ == Stopping) return becomeIdle();
        const double halfStep = arpeggioNoteValues.at(getParameter(Rate)) * 0.5;
        waitFrom(frame, halfStep * stream_->samplesPerQuarterNote() + entry.rest);
    }

    void playStep() {
        steps_ = (steps_ + 1) % 16;
        const int order = stepOf(Mode), count = notes_.count(), octaves = stepOf(Octaves);
        place_ = nextPlace(order, order == Chord && octaves == 1 ? 1 : count * octaves);
        const int position = place_ % count, octave = place_ / count;
        if (order == Chord)
            for (int i = 0; i < count; ++i) play(notes_.byPitch(i).start, octave + (i < position));
        else
            play((order == PlayOrder ? notes_.byArrival(position) : notes_.byPitch(position)).start, octave);
        flash_.setSounding(true);
    }

    int nextPlace(int order, int places) {
        if (order == Random) return noise_.next() % places;
        if (order != Chord && std::exchange(restart_, false)) {
            direction_ = 1;
            return order == Down ? places - 1 : 0;
        }
        if (order == Up || order == PlayOrder) return place_ + 1 < places ? place_ + 1 : 0;
        if (order == Down) return (place_ > 0 ? std::min(place_, places) : places) - 1;

        const int next = place_ + direction_, skipped = order != UpThenDown && places > 1;
        if (next >= 0 && next < places) return next;
        direction_ = next < 0 ? 1 : -1;
        return next < 0 ? skipped : places - 1 - skipped;
    }

    void play(MidiEvent note, int octave) {
        int number = note.data1 + 12 * octave;
        while (number > 127) number -= 12;
        note.data1 = static_cast<std::uint8_t>(number);
        sounding_.push_back(number);
        N4MidiPart::midiIn(note);
    }

    void endStep() {
        for (const int number : sounding_) send(MidiEvent::NoteOff, number, 64);
        sounding_.clear();
        flash_.setSounding(false);
    }

    ArpNoteList notes_;
    boost::container::static_vector<int, ArpNoteList::capacity> sounding_;
    bool active_ = true, pedal_ = false, restart_ = true;
    int place_ = -1;  // of the last step, counted through the notes of all octaves
    int direction_ = 1;
    Noise noise_;

    Relaxed<State> state_ = Idle;
    Relaxed<int> steps_ = 0;
    StepFlash flash_;
    Answers answers_;
};

const RegisteredModule<Arpeggiator> registered("Arpeggiator", MidiModule);

}  // namespace
}  // namespace Zov::N4
