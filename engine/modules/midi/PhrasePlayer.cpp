// Plays one of twelve MIDI files in a loop, once for each key that is held: key 36 plays it as it is written.
#include <algorithm>

#include "engine/core/commonTypes.h"
#include "engine/core/expandedTable.h"
#include "engine/core/registry.h"
#include "engine/modules/midi/filePlayers/FilePlayer.h"
#include "engine/patterns/HeldKeys.h"

namespace Zov::N4 {
namespace {

enum { Latch, CurPhrase, Polyphonic, SwingDepth, SwingMode, FirstPhrase, FirstName = FirstPhrase + patternSlots };

const kxParameterTypeInt phraseType{0, 12};  // the last is an empty one

// clang-format off
const auto parameters = expandedTable(FirstName + patternSlots, {
    {Latch,            "Latch",        0, 0, "Latch On/Off",      &onOffType},
    {CurPhrase,        "CurPhrase",    0, 0, "Current Phrase",    &phraseType},
    {Polyphonic,       "Polyphonic",   0, 1, "Polyphonic On/Off", &onOffType},
    {SwingDepth,       "SwingDepth",   0, 0, "Swing",             &percentType},
    {SwingMode,        "SwingMode",    0, 0, "Swing Mode",        &swingModeType},
    {FirstPhrase,      "Phrase%",      0, 0, "Phrase %"},
    {FirstName,        "PhraseName%",  0, 0, "PhraseName %"},
});
// clang-format on

constexpr int untransposedKey = 36;
constexpr double chordSpread = 0.05;  // quarter notes into a pass within which a key starts it anew

class PhrasePlayer final : public FilePlayer {
public:
    PhrasePlayer(kxDSP* owner, kxStreamInfo* stream)
        : FilePlayer(owner, stream, parameters, FirstPhrase,
                     MidiPhrase::Notes | MidiPhrase::Controllers | MidiPhrase::Bends, 1) {}

    bool midiIn(MidiEvent& event) override {
        if ((event.status & 0xF0) == MidiEvent::PitchState) bend_ = event;
        return FilePlayer::midiIn(event);
    }

private:
    bool keyDown(const MidiEvent& key) override {
        held_.press(key);
        if (!switchedOn(Polyphonic)) voices_.clear();
        if (held_.contains(HeldKeys::noteOf(key))) voices_.add(HeldKeys::noteOf(key));
        takeOver();
        if (!isPlaying(0) || position(0) < chordSpread) start(0, slot_, 0);
        return true;
    }

    bool keyUp(const MidiEvent& key) override {
        held_.release(key.data1, [this](int note) {
            if (latch_) return;
            voices_.remove(note);
            endNotesOf(0, note);
        });
        if (!latch_ && held_.count() == 0) {
            voices_.clear();
            if (isPlaying(0)) stop();
        }
        takeOver();
        return true;
    }

    // Without a voice the keys that are still held have one.
    void takeOver() {
        if (voices_.count() > 0) return;
        for (int i = switchedOn(Polyphonic) ? 0 : std::max(held_.count() - 1, 0); i < held_.count(); ++i)
            voices_.add(held_.note(i));
    }

    void forgetKeys() override {
        held_.clear();
        voices_.clear();
    }

    void settingsChanged() override {
        if (std::exchange(latch_, switchedOn(Latch)) && !latch_) {
            voices_.clear();
            takeOver();
            if (isPlaying(0) && held_.count() == 0) stop();
        }
        const int slot = stepOf(CurPhrase);
        if (std::exchange(slot_, slot) != slot && isPlaying(0)) start(0, slot, position(0));
    }

    void playNext(MidiPhraseCursor& cursor) override {
        const auto voice = [this](int note, auto start) {
            for (int i = 0; i < voices_.count(); ++i) start(note + voices_.note(i) - untransposedKey, voices_.note(i));
        };
        cursor.playNext(clock(), voice, [this](MidiEvent& event) {
            if (event.status == MidiEvent::PitchState)
                sendBend(event.pitch);
            else
                N4MidiPart::midiIn(event);
        });
    }

    void ranEmpty() override { stop(); }

    void stop() override {
        FilePlayer::stop();
        sendBend(0);
    }

    void sendBend(float own) {
        MidiEvent sum = bend_;
        sum.pitch = std::clamp(sum.pitch + own, -1.0f, 1.0f);
        N4MidiPart::midiIn(sum);
    }

    HeldKeys held_;
    HeldNotes voices_;  // the keys that the phrase is played for; Latch keeps them
    MidiEvent bend_ = midiMessage(MidiEvent::PitchState, 2, 2);  // the last that came in
    bool latch_ = false;
    int slot_ = 0;
};

const RegisteredModule<PhrasePlayer> registered("PhrasePlayer", GroupModule);

}  // namespace
}  // namespace Zov::N4
