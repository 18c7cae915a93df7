// Gives each key an arpeggio of its own, over a chord from a scale; or one arpeggio to all keys.
#include <algorithm>
#include <bitset>
#include <utility>

#include "engine/core/commonTypes.h"
#include "engine/core/registry.h"
#include "engine/dsp/noteValues.h"
#include "engine/modules/midi/arpeggio/ArpNoteList.h"
#include "engine/modules/midi/arpeggio/ComplexArp.h"
#include "engine/modules/midi/arpeggio/StepFlash.h"
#include "engine/modules/midi/chords/chords.h"
#include "engine/patterns/N4MidiPartArp.h"

namespace Zov::N4::polyArp {
namespace {

// clang-format off
enum {
    Active, Rate, Mode, PolyMode, Scale, Swing, Gate, Add2, Add3, Add4, Add5, Add6, Add7,
    AddOctave1, AddOctave2, AddOctave3, AccentEvery, BreakEvery, CombineEvery, ResetEvery, ParameterCount,
};
// clang-format on

const kxParameterTypeString orderType{"Up|Down|Up/Down|Up Alt|Down Alt|Random"};
const kxParameterTypeString keyType{"A|Am|A#|A#m|B|Bm|C|Cm|C#|C#m|D|Dm|D#|D#m|E|Em|F|Fm|F#|F#m|G|Gm|G#|G#m"};

const kxParameterTypeString countType{"--|3|4|5|6|7|8|3/4|3/5|3/6|3/7|3/8|4/5|4/6|4/7|4/8|5/6|5/7|5/8|6/7|6/8|7/8"};
constexpr CountPair countPairs[] = {{},     {3, 3}, {4, 4}, {5, 5}, {6, 6}, {7, 7}, {8, 8}, {3, 4},
                                    {3, 5}, {3, 6}, {3, 7}, {3, 8}, {4, 5}, {4, 6}, {4, 7}, {4, 8},
                                    {5, 6}, {5, 7}, {5, 8}, {6, 7}, {6, 8}, {7, 8}};

const kxParameterTypeString resetType{"2|3|4|5|6|7|8|12|16|24|32|64|Never"};
constexpr int resetCounts[] = {2, 3, 4, 5, 6, 7, 8, 12, 16, 24, 32, 64, 100000};

// clang-format off
const ParameterRecord parameters[] = {
    {Active,       "Active",       0, 1,     "On",                    &onOffType},
    {Rate,         "Rate",         0, 0.67f, "Rate",                  &arpeggioNoteValues.type},
    {Mode,         "Mode",         0, 0,     "Mode",                  &orderType},
    {PolyMode,     "PolyMode",     0, 1,     "Mode",                  &onOffType},
    {Scale,        "Scale",        0, 0,     "Scale",                 &keyType},
    {Swing,        "Swing",        0, 0,     "Swing",                 &percentType},
    {Gate,         "Gate",         0, 0.5f,  "Gate",                  &percentType},
    {Add2,         "Add2",         0, 0,     "Add 2nd",               &onOffType},
    {Add3,         "Add3",         0, 1,     "Add 3rd",               &onOffType},
    {Add4,         "Add4",         0, 0,     "Add 4th",               &onOffType},
    {Add5,         "Add5",         0, 1,     "Add Fifth",             &onOffType},
    {Add6,         "Add6",         0, 0,     "Add Sixth",             &onOffType},
    {Add7,         "Add7",         0, 0,     "Add Seventh",           &onOffType},
    {AddOctave1,   "AddOctave1",   0, 1,     "Add Octave 1",          &onOffType},
    {AddOctave2,   "AddOctave2",   0, 0,     "Add Octave 2",          &onOffType},
    {AddOctave3,   "AddOctave3",   0, 0,     "Add Octave 3",          &onOffType},
    {AccentEvery,  "AccentEvery",  0, 0,     "Accent Every x Steps",  &countType},
    {BreakEvery,   "BreakEvery",   0, 0,     "Break Every x Steps",   &countType},
    {CombineEvery, "CombineEvery", 0, 0,     "Combine Every x Steps", &countType},
    {ResetEvery,   "ResetEvery",   0, 0,     "Reset Every x Steps",   &resetType},
};
// clang-format on

// Accents lie one entry behind what the list shows; stored patches rely on it.
CountPair accentPair(int entry) {
    return entry == 0 ? CountPair{} : entry == 1 ? CountPair{2, 2} : countPairs[entry - 1];
}

class PolyArp final : public N4MidiPartArp, Ensemble {
public:
    PolyArp(kxDSP* owner, kxStreamInfo* stream) : N4MidiPartArp(owner, stream) {
        setParameterTable(parameters, ParameterCount, ParameterCount);
    }

    bool prepare(kxStreamInfo* stream) override {
        applyParameters();
        active_ = stepOf(Active) > 0;
        poly_ = switchedOn(PolyMode);
        pedal_ = false;
        keys_.clear();
        std::ranges::fill(voices_, ComplexArp(*this));
        sounding_.reset();
        flash_.setSounding(false);
        noise.restart();
        return N4MidiPartArp::prepare(stream);
    }

    void process(float* const* in, float* const* out, int frames, int& flags, int offset) override {
        takeSettings();
        renderBlock(in, out, frames, flags, offset);
        now_ += frames;
    }

    bool midiIn(MidiEvent& event) override {
        takeSettings();
        if (startsNote(event)) {
            keys_.add(event);
            if (active_) press(event.data1);
        } else if (endsNote(event)) {
            keys_.remove(event.data1, pedal_);
            releaseKey(event.data1);
        } else if (isController(event, MidiController::Sustain)) {
            pedal_ = event.data2 > 63;
            if (!pedal_) releasePedal();
        } else {
            if (endsAll(event)) {
                keys_.clear();
                stopAll();
            }
            return N4MidiPart::midiIn(event);
        }
        planNextEvent();
        return active_ || N4MidiPart::midiIn(event);
    }

    const void* getData(int key, int& length) override {
        return key == StepFlash::key ? flash_.read(length) : noAnswer(length);
    }

private:
    void takeSettings() {
        if (const double stretch = tempo_.takeStretch(*stream_); stretch != 1) {
            for (ComplexArp& voice : voices_) voice.stretchWait(now_, stretch);
            planNextEvent();
        }
        if (!takeChange()) return;
        order = static_cast<Order>(stepOf(Mode));
        stepLength = arpeggioNoteValues.at(getParameter(Rate));
        swing = getParameter(Swing) / 6.0;
        gate = 0.05 + 0.94 * getParameter(Gate);
        accents = accentPair(stepOf(AccentEvery));
        breaks = countPairs[stepOf(BreakEvery)];
        ties = countPairs[stepOf(CombineEvery)];
        const int resetEvery = resetCounts[stepOf(ResetEvery)];
        const bool resetChanged = std::exchange(stepsToReset, resetEvery) != resetEvery;
        for (ComplexArp& voice : voices_) {
            voice.armCounts();
            if (resetChanged) voice.requestReset();
        }

        const bool active = stepOf(Active) > 0, poly = switchedOn(PolyMode);
        const bool switched = std::exchange(active_, active) != active;
        const bool modeChanged = std::exchange(poly_, poly) != poly;
        if (switched && active_) send(MidiEvent::Controller, MidiController::Sustain, 0);  // its release stays here
        if (switched || modeChanged) stopAll();
    }

    void press(int key) {
        if (!poly_ && voices_[0].state() == ComplexArp::Running) return followKeys();
        ComplexArp& voice = poly_ ? chooseVoice() : voices_[0];
        voice.arm(key, poly_ ? buildChord(key) : heldKeys(), now_);
        if (const auto leader = std::ranges::find_if(voices_, &ComplexArp::isFresh); leader != voices_.end())
            voice.join(*leader);
        else if (count(ComplexArp::Running) == 0)
            voice.start({.due = now_, .swing = swing, .gate = gate});
    }

    void releaseKey(int key) {
        if (!poly_) return followKeys();
        for (ComplexArp& voice : voices_) {
            if (voice.state() == ComplexArp::Idle || voice.key() != key) continue;
            if (pedal_)
                voice.heldByPedal = true;
            else
                letGo(voice);
        }
    }

    void releasePedal() {
        keys_.dropReleased();
        if (!poly_) return followKeys();
        for (ComplexArp& voice : voices_)
            if (voice.heldByPedal) letGo(voice);
    }

    void letGo(ComplexArp& voice) {
        if (voice.state() == ComplexArp::Running && count(ComplexArp::Running) == 1 && count(ComplexArp::Armed) > 0)
            voice.stopAtNextStep();  // which starts those that wait
        else
            voice.stop();
    }

    void followKeys() {
        if (keys_.count() == 0) voices_[0].stop();
        voices_[0].loadKeys(heldKeys());
    }

    void stopAll() {
        for (ComplexArp& voice : voices_) voice.stop();
        queue_.execute(MidiOutQueue::Clear);
        send(MidiEvent::Controller, MidiController::AllNotesOff, 0);
    }

    long count(ComplexArp::State state) const { return std::ranges::count(voices_, state, &ComplexArp::state); }

    ComplexArp& chooseVoice() {
        const auto idle = std::ranges::find(voices_, ComplexArp::Idle, &ComplexArp::state);
        return idle != voices_.end() ? *idle : *std::ranges::min_element(voices_, {}, &ComplexArp::since);
    }

    HeldNotes heldKeys() const {
        HeldNotes notes;
        for (int i = 0; i < keys_.count(); ++i) notes.add(keys_.byPitch(i).start.data1);
        return notes;
    }

    HeldNotes buildChord(int key) const {
        constexpr int intervals[] = {0, 2, 4, 5, 7, 9, 11};
        HeldNotes notes;
        for (int octave = 0; octave < 4; ++octave)
            for (int degree = 0; degree < 7; ++degree)
                if ((octave == 0 || stepOf(AddOctave1 + octave - 1)) && (degree == 0 || stepOf(Add2 + degree - 1)))
                    notes.add(scaleNote(key + 12 * octave + intervals[degree]));
        return notes;
    }

    int scaleNote(int note) const {
        const int entry = stepOf(Scale);  // the list begins with A
        const int moved = note + chords::stepIntoScale(note, {.type = entry % 2, .root = (entry / 2 + 9) % 12});
        return moved < 0 ? 1 : moved > 127 ? 126 : moved;
    }

    ComplexArp* nextVoice() {
        ComplexArp* next = nullptr;
        for (ComplexArp& voice : voices_)
            if (voice.state() == ComplexArp::Running && (!next || voice.pulse().due < next->pulse().due)) next = &voice;
        return next;
    }

    void planNextEvent() {
        queue_.execute(MidiOutQueue::Clear);
        if (const ComplexArp* const voice = nextVoice())
            post({.kind = QueuedEvent::Own, .time = static_cast<int>(voice->pulse().due - now_)});
    }

    void handleQueuedEvent(QueuedEvent&, int) override {
        ComplexArp& due = *nextVoice();
        for (ComplexArp& voice : voices_)
            if (voice.state() == ComplexArp::Armed && due.beginsStep()) voice.start(due.pulse());
        due.fireStep(stream_->samplesPerQuarterNote());
        planNextEvent();
    }

    // Voices may want the same note: the later one strikes it again, and the end of either ends it.
    void startNote(int note, int velocity) override {
        if (sounding_[note]) send(MidiEvent::NoteOff, note, 0);
        send(MidiEvent::NoteStart, note, velocity);
        sounding_.set(note);
        flash_.setSounding(true);
    }

    void endNote(int note) override {
        send(MidiEvent::NoteOff, note, 0);
        flash_.setSounding(sounding_.reset(note).any());
    }

    std::vector<ComplexArp> voices_{6, ComplexArp(*this)};
    ArpNoteList keys_;  // in every mode, so that a switch finds them as they are
    std::bitset<128> sounding_;
    bool active_ = true, poly_ = true, pedal_ = false;
    std::int64_t now_ = 0;  // the frame with which the block begins
    StepFlash flash_;
};

const RegisteredModule<PolyArp> registered("PolyArp", MidiModule);

}  // namespace
}  // namespace Zov::N4::polyArp
