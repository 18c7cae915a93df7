// Tells the chord from the keys that are held, and bends one of twelve MIDI files to it; or plays a single note that
// carries the chord's type to instruments that know chords.
#include <algorithm>
#include <utility>

#include "engine/core/commonTypes.h"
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
const ParameterRecord parameters[] = {
    {TriggerMode,      "TriggerMode",  0, 0, "Trigger Mode",     &triggerType},
    {Latency,          "Latency",      0, 0, "Trigger Window",   &windowType},
    {SequencerOn,      "SequencerOn",  0, 1, "Sequencer On/Off", &onOffType},
    {CurPhrase,        "CurPhrase",    0, 0, "Current Phrase",   &phraseType},
    {Latch,            "Latch",        0, 0, "Trigger Window",   &onOffType},
    {SwingDepth,       "SwingDepth",   0, 0, "Swing",            &percentType},
    {SwingMode,        "SwingMode",    0, 0, "Swing Mode",       &swingModeType},
    {FirstPhrase,      "Phrase1",      0, 0, "Phrase 1"},
    {FirstPhrase + 1,  "Phrase2",      0, 0, "Phrase 2"},
    {FirstPhrase + 2,  "Phrase3",      0, 0, "Phrase 3"},
    {FirstPhrase + 3,  "Phrase4",      0, 0, "Phrase 4"},
    {FirstPhrase + 4,  "Phrase5",      0, 0, "Phrase 5"},
    {FirstPhrase + 5,  "Phrase6",      0, 0, "Phrase 6"},
    {FirstPhrase + 6,  "Phrase7",      0, 0, "Phrase 7"},
    {FirstPhrase + 7,  "Phrase8",      0, 0, "Phrase 8"},
    {FirstPhrase + 8,  "Phrase9",      0, 0, "Phrase 9"},
    {FirstPhrase + 9,  "Phrase10",     0, 0, "Phrase 10"},
    {FirstPhrase + 10, "Phrase11",     0, 0, "Phrase 11"},
    {FirstPhrase + 11, "Phrase12",     0, 0, "Phrase 12"},
    {FirstName,        "PhraseName1",  0, 0, "PhraseName 1"},
    {FirstName + 1,    "PhraseName2",  0, 0, "PhraseName 2"},
    {FirstName + 2,    "PhraseName3",  0, 0, "PhraseName 3"},
    {FirstName + 3,    "PhraseName4",  0, 0, "PhraseName 4"},
    {FirstName + 4,    "PhraseName5",  0, 0, "PhraseName 5"},
    {FirstName + 5,    "PhraseName6",  0, 0, "PhraseName 6"},
    {FirstName + 6,    "PhraseName7",  0, 0, "PhraseName 7"},
    {FirstName + 7,    "PhraseName8",  0, 0, "PhraseName 8"},
    {FirstName + 8,    "PhraseName9",  0, 0, "PhraseName 9"},
    {FirstName + 9,    "PhraseName10", 0, 0, "PhraseName 10"},
    {FirstName + 10,   "PhraseName11", 0, 0, "PhraseName 11"},
    {FirstName + 11,   "PhraseName12", 0, 0, "PhraseName 12"},
};
// clang-format on

constexpr int nearKeys = 2;  // semitones

class ChordDetection final : public N4MidiPartArp {
public:
    ChordDetection(kxDSP* owner, kxStreamInfo* stream) : N4MidiPartArp(owner, stream) {
        setParameterTable(parameters, FirstPhrase, ParameterCount);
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
        if (std::exchange(sequencing_, stepOf(SequencerOn) > 0) != sequencing_) {
            if (playing_) stop();
            cancelChordNote();
        }
        if (playing_ && held_.count() == 0 && stepOf(Latch) == 0) stop();
        if (std::exchange(slot_, stepOf(CurPhrase)) != slot_ && playing_) changePhrase();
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
