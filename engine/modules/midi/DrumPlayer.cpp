// Twelve MIDI files on the keys of one octave, each looping from the moment of its key. Other keys pass.
#include <bitset>

#include "engine/core/commonTypes.h"
#include "engine/core/registry.h"
#include "engine/modules/midi/filePlayers/FilePlayer.h"

namespace Zov::N4 {
namespace {

enum { Latch, TriggerOctave, SwingDepth, SwingMode, FirstPhrase, FirstName = FirstPhrase + patternSlots };

const kxParameterTypeString octaveType{"C-2|C-1|C0|C1|C2|C3|C4|C5|6|C7"};

// clang-format off
const ParameterRecord parameters[] = {
    {Latch,            "Latch",         0, 1,    "Latch On/Off",   &onOffType},
    {TriggerOctave,    "TriggerOctave", 0, 0.3f, "Trigger Octave", &octaveType},
    {SwingDepth,       "SwingDepth",    0, 0,    "Swing",          &percentType},
    {SwingMode,        "SwingMode",     0, 0,    "Swing Mode",     &swingModeType},
    {FirstPhrase,      "Phrase1",       0, 0,    "Phrase 1"},
    {FirstPhrase + 1,  "Phrase2",       0, 0,    "Phrase 2"},
    {FirstPhrase + 2,  "Phrase3",       0, 0,    "Phrase 3"},
    {FirstPhrase + 3,  "Phrase4",       0, 0,    "Phrase 4"},
    {FirstPhrase + 4,  "Phrase5",       0, 0,    "Phrase 5"},
    {FirstPhrase + 5,  "Phrase6",       0, 0,    "Phrase 6"},
    {FirstPhrase + 6,  "Phrase7",       0, 0,    "Phrase 7"},
    {FirstPhrase + 7,  "Phrase8",       0, 0,    "Phrase 8"},
    {FirstPhrase + 8,  "Phrase9",       0, 0,    "Phrase 9"},
    {FirstPhrase + 9,  "Phrase10",      0, 0,    "Phrase 10"},
    {FirstPhrase + 10, "Phrase11",      0, 0,    "Phrase 11"},
    {FirstPhrase + 11, "Phrase12",      0, 0,    "Phrase 12"},
    {FirstName,        "PhraseName1",   0, 0,    "PhraseName 1"},
    {FirstName + 1,    "PhraseName2",   0, 0,    "PhraseName 2"},
    {FirstName + 2,    "PhraseName3",   0, 0,    "PhraseName 3"},
    {FirstName + 3,    "PhraseName4",   0, 0,    "PhraseName 4"},
    {FirstName + 4,    "PhraseName5",   0, 0,    "PhraseName 5"},
    {FirstName + 5,    "PhraseName6",   0, 0,    "PhraseName 6"},
    {FirstName + 6,    "PhraseName7",   0, 0,    "PhraseName 7"},
    {FirstName + 7,    "PhraseName8",   0, 0,    "PhraseName 8"},
    {FirstName + 8,    "PhraseName9",   0, 0,    "PhraseName 9"},
    {FirstName + 9,    "PhraseName10",  0, 0,    "PhraseName 10"},
    {FirstName + 10,   "PhraseName11",  0, 0,    "PhraseName 11"},
    {FirstName + 11,   "PhraseName12",  0, 0,    "PhraseName 12"},
};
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
