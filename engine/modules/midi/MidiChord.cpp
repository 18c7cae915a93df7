// Makes a chord of up to six voices of every key. They all keep the key's number, so its one note-off ends them.
#include <algorithm>

#include "engine/core/N4MidiPart.h"
#include "engine/core/commonTypes.h"
#include "engine/core/registry.h"

namespace Zov::N4 {
namespace {

enum { On, Semi, Cent, Vel, PerVoice, ParameterCount = 6 * PerVoice };

const kxParameterTypeInt semitoneType{-24, 48, "%+d"};
const kxParameterTypeFloat centType{-100, 100, "%+.0f"};
const kxParameterTypeInt velocityType{-64, 128, "%+d"};

// clang-format off
const ParameterRecord parameters[] = {
    {0,  "On1",   0, 1,     "Note 1",       &onOffType},
    {1,  "Semi1", 0, 0.5f,  "Note 1 Semi",  &semitoneType},
    {2,  "Cent1", 0, 0.5f,  "Note 1 Cents", &centType},
    {3,  "Vel1",  0, 0.5f,  "Note 1 Vel",   &velocityType},
    {4,  "On2",   0, 1,     "Note 2",       &onOffType},
    {5,  "Semi2", 0, 0.56f, "Note 2 Semi",  &semitoneType},
    {6,  "Cent2", 0, 0.5f,  "Note 2 Cents", &centType},
    {7,  "Vel2",  0, 0.5f,  "Note 2 Vel",   &velocityType},
    {8,  "On3",   0, 1,     "Note 3",       &onOffType},
    {9,  "Semi3", 0, 0.65f, "Note 3 Semi",  &semitoneType},
    {10, "Cent3", 0, 0.5f,  "Note 3 Cents", &centType},
    {11, "Vel3",  0, 0.5f,  "Note 3 Vel",   &velocityType},
    {12, "On4",   0, 0,     "Note 4",       &onOffType},
    {13, "Semi4", 0, 0.5f,  "Note 4 Semi",  &semitoneType},
    {14, "Cent4", 0, 0.5f,  "Note 4 Cents", &centType},
    {15, "Vel4",  0, 0.5f,  "Note 4 Vel",   &velocityType},
    {16, "On5",   0, 0,     "Note 5",       &onOffType},
    {17, "Semi5", 0, 0.5f,  "Note 5 Semi",  &semitoneType},
    {18, "Cent5", 0, 0.5f,  "Note 5 Cents", &centType},
    {19, "Vel5",  0, 0.5f,  "Note 5 Vel",   &velocityType},
    {20, "On6",   0, 0,     "Note 6",       &onOffType},
    {21, "Semi6", 0, 0.5f,  "Note 6 Semi",  &semitoneType},
    {22, "Cent6", 0, 0.5f,  "Note 6 Cents", &centType},
    {23, "Vel6",  0, 0.5f,  "Note 6 Vel",   &velocityType},
};
// clang-format on

class MidiChord final : public N4MidiPart {
public:
    MidiChord(kxDSP* owner, kxStreamInfo* stream) : N4MidiPart(owner, stream) {
        setParameterTable(parameters, ParameterCount, ParameterCount);
    }

    bool prepare(kxStreamInfo* stream) override {
        applyParameters();
        return N4MidiPart::prepare(stream);
    }

    bool midiIn(MidiEvent& event) override {
        if (event.status != MidiEvent::NoteStart) return N4MidiPart::midiIn(event);
        for (int voice = 0; voice < ParameterCount; voice += PerVoice) {
            if (stepOf(voice + On) == 0) continue;
            MidiEvent note = event;
            note.transposition += stepOf(voice + Semi);
            note.finePitch += 2 * getParameter(voice + Cent) - 1;
            note.data2 = static_cast<std::uint8_t>(std::clamp(event.data2 + stepOf(voice + Vel), 1, 127));
            N4MidiPart::midiIn(note);
        }
        return true;
    }
};

const RegisteredModule<MidiChord> registered("MidiChord", MidiModule);

}  // namespace
}  // namespace Zov::N4
