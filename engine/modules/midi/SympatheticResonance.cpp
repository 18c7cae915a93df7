// Plays what the strings of held keys add to a new note: the harmonic that they share with it. The note itself isn't
// passed on, so this part stands beside the one that plays it.
#include "engine/core/HeldNotes.h"
#include "engine/core/N4MidiPart.h"
#include "engine/core/registry.h"

namespace Zov::N4 {
namespace {

enum { Minus24, Minus19, Minus12, Minus7, Minus5, Dummy, Plus5, Plus7, Plus12, Plus19, ParameterCount };

const kxParameterTypedB levelType{-100, 0, "%+.1f"};

// clang-format off
const ParameterRecord parameters[] = {
    {Minus24, "Minus24", 0, 0.7f,  "-24",   &levelType},
    {Minus19, "Minus19", 0, 0.82f, "-19",   &levelType},
    {Minus12, "Minus12", 0, 1,     "-12",   &levelType},
    {Minus7,  "Minus7",  0, 0.57f, "-7",    &levelType},
    {Minus5,  "Minus5",  0, 0.41f, "-5",    &levelType},
    {Dummy,   "Dummy",   0, 0,     "Dummy", &levelType},
    {Plus5,   "Plus5",   0, 0.41f, "+5",    &levelType},
    {Plus7,   "Plus7",   0, 0.57f, "+7",    &levelType},
    {Plus12,  "Plus12",  0, 1,     "+12",   &levelType},
    {Plus19,  "Plus19",  0, 0.82f, "+19",   &levelType},
};

constexpr struct {
    int level;            // its parameter
    int interval;         // from the held note to the played one
    int harmonic;         // semitones above the held note
    int lowest, highest;  // held notes that answer
} resonances[] = {
    {Minus24, -24, 0,  0,  74},
    {Minus19, -19, 0,  0,  74},
    {Minus12, -12, 0,  0,  90},
    {Minus7,  -7,  12, 0,  81},
    {Minus5,  -5,  19, 0,  81},
    {Plus5,   5,   24, 21, 69},
    {Plus7,   7,   19, 21, 69},
    {Plus12,  12,  12, 21, 90},
    {Plus19,  19,  19, 21, 69},
};
// clang-format on

class SympatheticResonance final : public N4MidiPart {
public:
    SympatheticResonance(kxDSP* owner, kxStreamInfo* stream) : N4MidiPart(owner, stream) {
        setParameterTable(parameters, ParameterCount, ParameterCount);
    }

    bool prepare(kxStreamInfo* stream) override {
        held_.clear();
        return N4MidiPart::prepare(stream);
    }

    bool midiIn(MidiEvent& event) override {
        if (startsNote(event)) {
            for (int i = 0; i < held_.count(); ++i) resonate(held_.note(i), event);
            held_.add(event.data1);
            return true;
        }
        if (endsNote(event)) held_.remove(event.data1);
        if (endsAll(event)) held_.clear();
        N4MidiPart::midiIn(event);
        return true;
    }

private:
    void resonate(int held, const MidiEvent& played) {
        for (const auto& [level, interval, harmonic, lowest, highest] : resonances) {
            if (played.data1 - held != interval || held < lowest || held > highest) continue;
            MidiEvent string = midiMessage(MidiEvent::NoteStart, held, played.data2);  // the held key's release ends it
            string.transposition = harmonic;
            string.gain = getParameter(level) * getParameter(level);
            N4MidiPart::midiIn(string);
        }
    }

    HeldNotes held_;
};

const RegisteredModule<SympatheticResonance> registered("SympatheticResonance", GroupModule);

}  // namespace
}  // namespace Zov::N4
