// Plays its children with the keyboard mirrored: note 0 becomes 127.
#include "engine/core/N4MidiPart.h"
#include "engine/core/registry.h"

namespace Zov::N4 {
namespace {

class TestArp final : public N4MidiPart {
public:
    using N4MidiPart::N4MidiPart;

    bool midiIn(MidiEvent& event) override {
        MidiEvent mirrored = event;
        if (startsNote(event) || endsNote(event)) mirrored.data1 = static_cast<std::uint8_t>(127 - event.data1);
        N4MidiPart::midiIn(mirrored);
        return true;
    }
};

const RegisteredModule<TestArp> registered("TestArp", MidiModule);

}  // namespace
}  // namespace Zov::N4
