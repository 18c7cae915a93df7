// Twelve MIDI files on the keys of one octave, each looping from the moment of its key. Other keys pass.
#include <bitset>

#include "engine/core/commonTypes.h"
#include "engine/core/expandedTable.h"
#include "engine/core/registry.h"
#include "engine/modules/midi/filePlayers/FilePlayer.h"

namespace Zov::N4 {
namespace {

enum { Latch, TriggerOctave, SwingDepth, SwingMode, FirstPhrase, FirstName = FirstPhrase + patternSlots };

const kxParameterTypeString octaveType{"C-2|C-1|C0|C1|C2|C3|C4|C5|6|C7"};

// clang-format off
const auto parameters = expandedTable(FirstName + patternSlots, {
    {Latch,            "Latch",         0, 1,    "Latch On/Off",   &onOffType},
    {TriggerOctave,    "TriggerOctave", 0, 0.3f, "Trigger Octave", &octaveType},
    {SwingDepth,       "SwingDepth",    0, 0,    "Swing",          &percentType},
    {SwingMode,        "SwingMode",     0, 0,    "Swing Mode",     &swingModeType},
    {FirstPhrase,      "Phrase%",       0, 0,    "Phrase %"},
    {FirstName,        "PhraseName%",   0, 0,    "PhraseName %"},
});
// clang-format on

class DrumPlayer final : public FilePlayer {
public:
    DrumPlayer(kxDSP* owner, kxStreamInfo* stream)
        : FilePlayer(owner, stream, parameters, FirstPhrase, MidiPhrase::Notes, patternSlots) {}

private:
    bool isPad(const MidiEvent& key) const { return key.data1 / 12 == stepOf(TriggerOctave); }

    bool keyDown(const MidiEvent& key) override {
        if (!isPad(key)) return false;
        held_.set(key.data1);
        if (const int pad = key.data1 % 12; !isPlaying(pad)) start(pad, pad, 0);
        return true;
    }

    bool keyUp(const MidiEvent& key) override {
        if (!held_[key.data1]) return isPad(key);
        held_.reset(key.data1);
        if (!switchedOn(Latch)) end(key.data1 % 12);
        stopUnlessHeld();
        return true;
    }

    void forgetKeys() override { held_.reset(); }
    void settingsChanged() override { stopUnlessHeld(); }

    // Pads that were latched go on for as long as any key is down.
    void stopUnlessHeld() {
        if (isAnyPlaying() && held_.none() && !switchedOn(Latch)) stop();
    }

    void playNext(MidiPhraseCursor& cursor) override {
        cursor.playNext(
            clock(), [](int note, auto start) { start(note); }, toChildren());
    }

    std::bitset<256> held_;
};

const RegisteredModule<DrumPlayer> registered("DrumPlayer", GroupModule);

}  // namespace
}  // namespace Zov::N4
