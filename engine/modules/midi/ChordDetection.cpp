// Tells the chord from the keys that are held, and bends one of twelve MIDI files to it; or plays a single note that
// carries the chord's type to instruments that know chords.
#include <algorithm>
#include <utility>

#include "engine/core/commonTypes.h"
#include "engine/core/expandedTable.h"
#include "engine/core/registry.h"
#include "engine/modules/midi/chords/chords.h"
#include "engine/patterns/HeldKeys.h"
#include "engine/patterns/MidiPhrase.h"
#include "engine/patterns/N4MidiPartArp.h"
#include "engine/patterns/phraseLists.h"

namespace Zov::N4::chords {
namespace {

// clang-format off
enum {
    TriggerMode, Latency, SequencerOn, CurPhrase, Latch, SwingDepth, SwingMode,
    FirstPhrase,
    FirstName = FirstPhrase + patternSlots,
    ParameterCount = FirstName + patternSlots,
};
// clang-format on
constexpr int chordNameKey = 32;

const kxParameterTypeString triggerType{"NoteOn|NoteOn/NoteOff"};
const kxParameterTypeInt windowType{0, 200, "%d", " ms"};
const kxParameterTypeInt phraseType{0, patternSlots};

// clang-format off
const auto parameters = expandedTable(ParameterCount, {
    {TriggerMode,      "TriggerMode",  0, 0, "Trigger Mode",     &triggerType},
    {Latency,          "Latency",      0, 0, "Trigger Window",   &windowType},
    {SequencerOn,      "SequencerOn",  0, 1, "Sequencer On/Off", &onOffType},
    {CurPhrase,        "CurPhrase",    0, 0, "Current Phrase",   &phraseType},
    {Latch,            "Latch",        0, 0, "Trigger Window",   &onOffType},
    {SwingDepth,       "SwingDepth",   0, 0, "Swing",            &percentType},
    {SwingMode,        "SwingMode",    0, 0, "Swing Mode",       &swingModeType},
    {FirstPhrase,      "Phrase%",      0, 0, "Phrase %"},
    {FirstName,        "PhraseName%",  0, 0, "PhraseName %"},
});
// clang-format on

constexpr int nearKeys = 2;  // semitones

class ChordDetection final : public N4MidiPartArp {
public:
    ChordDetection(kxDSP* owner, kxStreamInfo* stream) : N4MidiPartArp(owner, stream) {
        setParameterTable(parameters.data(), FirstPhrase, ParameterCount);
    }

    bool prepare(kxStreamInfo* stream) override {
        applyParameters();
        held_.clear();
        forgetNotes();
        playing_ = false;
        velocity_ = windowLeft_ = 0;
        return N4MidiPartArp::prepare(stream);
    }

    void process(float* const* in, float* const* out, int frames, int& flags, int offset) override {
        takeSettings();
        if (playing_ && cursor_.isStale()) changePhrase();
        renderBlock(in, out, frames, flags, offset);
        cursor_.advance(frames, clock_);
        windowLeft_ = std::max(windowLeft_ - frames, 0);
    }

    bool midiIn(MidiEvent& event) override {
        takeSettings();
        if (!isKey(event)) {
            if (endsAll(event)) {
                held_.clear();
                forgetNotes();
                lastKeyReleased();
            }
            passOn(event);
        } else if (startsNote(event)) {
            press(event);
        } else {
            passOnEnd(event);
            releaseKey(event.data1);
        }
        return true;
    }

    void tempoChanged(int flags, double) override {
        takeSettings();
        if (flags & zovPlugin::Transport::Stopped) stop();
        if (playing_) schedulePhraseEvent(0);
    }

    void patchDisabled() override { stop(); }

    bool setData(int key, const void* bytes, int length) override {
        return phrases_.hasKey(key) ? phrases_.setData(key, bytes, length) : N4MidiPartArp::setData(key, bytes, length);
    }

    const void* getData(int key, int& length) override {
        if (key != chordNameKey) return phrases_.getData(key, length);
        std::array<char, 16> name{};
        (wasPlayed_ ? Chord(shown_).name(9) : "Display 1").copy(name.data(), name.size() - 1);
        return answers_.copy(key, name, length);
    }

private:
    auto output() {
        return [this](MidiEvent& event) { N4MidiPart::midiIn(event); };
    }

    void takeSettings() {
        clock_.update(*stream_, 1);
        if (!takeChange()) return;
        if (const bool sequencing = stepOf(SequencerOn) > 0; std::exchange(sequencing_, sequencing) != sequencing) {
            if (playing_) stop();
            cancelChordNote();
        }
        if (playing_ && held_.count() == 0 && stepOf(Latch) == 0) stop();
        if (const int slot = stepOf(CurPhrase); std::exchange(slot_, slot) != slot && playing_) changePhrase();
    }

    void press(const MidiEvent& key) {
        held_.press(key);
        if (held_.count() == 0) return;  // off the keyboard
        velocity_ = std::max<int>(velocity_, key.data2);
        detectChord();
        if (!sequencing_)
            triggerChordNote();
        else if (!playing_)
            playFrom(0);
    }

    void releaseKey(std::uint8_t key) {
        const bool detects = stepOf(TriggerMode) > 0;
        held_.release(key);
        if (detects) detectChord();
        if (held_.count() == 0)
            lastKeyReleased();
        else if (detects && !sequencing_)
            triggerChordNote();
    }

    void lastKeyReleased() {
        velocity_ = 0;
        if (!playing_)
            cancelChordNote();
        else if (stepOf(Latch) == 0)
            stop();
    }

    void detectChord() {
        const Chord found = recognise(held_, 0, nearKeys);
        if (found) chord_ = found;
        shown_ = found;
        wasPlayed_ = true;
    }

    // Keys that come within the window only change what is to be sent at its end.
    void triggerChordNote() {
        int lowest = HeldKeys::capacity;
        for (int i = 0; i < held_.count(); ++i) lowest = std::min(lowest, held_.note(i));
        MidiEvent note = midiMessage(MidiEvent::NoteStart, lowest / 12 * 12 + chord_.root, velocity_);
        note.gain = 1;
        note.chord = chord_.type;
        if (windowLeft_ == 0)
            windowLeft_ = static_cast<int>(stepOf(Latency) * static_cast<double>(stream_->sampleRate()) / 1000);
        queue_.execute(MidiOutQueue::Clear);
        post({.kind = QueuedEvent::NoteStart, .time = windowLeft_, .event = note});
    }

    void endChordNote() {
        if (chordNote_) send(MidiEvent::NoteOff, *std::exchange(chordNote_, {}), 0);
    }

    void cancelChordNote() {
        queue_.execute(MidiOutQueue::Clear);
        endChordNote();
    }

    void playFrom(double position) {
        playing_ = cursor_.seek(phrases_[slot_], position, clock_);
        schedulePhraseEvent(0);
    }

    void changePhrase() {
        cursor_.endNotes(output());
        playFrom(cursor_.position(clock_));
    }

    void schedulePhraseEvent(int frame) {
        queue_.execute(MidiOutQueue::Clear);
        if (const auto due =
                cursor_.nextFrame(clock_, frame, swingPeriods[stepOf(SwingMode)], getParameter(SwingDepth)))
            post({.kind = QueuedEvent::Own, .time = *due});
    }

    void handleQueuedEvent(QueuedEvent& entry, int frame) override {
        if (entry.kind == QueuedEvent::NoteStart) {
            endChordNote();
            chordNote_ = entry.event.data1;
            N4MidiPart::midiIn(entry.event);
            return;
        }
        cursor_.playNext(
            clock_, [this](int note, auto start) { start(fittedTo(chord_, note)); }, output());
        schedulePhraseEvent(frame);
    }

    void stop() {
        playing_ = false;
        queue_.execute(MidiOutQueue::Clear);
        forgetNotes();
        send(MidiEvent::Controller, MidiController::AllNotesOff, 0);
    }

    void forgetNotes() {
        cursor_.forgetNotes();
        chordNote_.reset();
    }

    MidiPhrases phrases_{FirstPhrase, MidiPhrase::Notes};
    MidiPhraseCursor cursor_;
    PhraseClock clock_;
    bool sequencing_ = true, playing_ = false;
    int slot_ = 0;

    HeldKeys held_;
    int velocity_ = 0;    // the highest since all keys were up
    Chord chord_;         // the last one; it outlasts its keys
    int windowLeft_ = 0;  // frames
    std::optional<int> chordNote_;

    Relaxed<Chord> shown_;
    Relaxed<bool> wasPlayed_ = false;
    Answers answers_;
};

const RegisteredModule<ChordDetection> registered("ChordDetection", MidiModule);

}  // namespace
}  // namespace Zov::N4::chords
