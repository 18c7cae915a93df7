// The chord parts with something to play: a strum and a picked note on every sixteenth, a phrase of 32 notes.
#include "benchmarks/engine/modules/moduleCost.h"
#include "engine/modules/midi/chords/ChordPattern.h"
#include "engine/patterns/sequenceFile.h"

namespace {

using namespace Zov::N4;

void drawStrums(kxDSP& part) {
    chords::ChordPattern pattern;
    for (int i = 0; i < 16; ++i)
        for (const std::uint8_t code : {10, 14}) pattern.insertStep(0.25f * static_cast<float>(i), code, 100);
    const Image image = pattern.image();
    part.setData(22, image.data(), static_cast<int>(image.size()));
}

void loadPhrase(kxDSP& part) {
    MidiFileWriter writer = beginSequenceFile("Sixteenths", 120);
    for (int i = 0; i < 64; ++i) {
        writer.writeEvent(i % 2 ? MidiEvent::NoteOff : MidiEvent::NoteOn, 60 + i / 2 % 12, 100);
        writer.advance(0.125);
    }
    const Image file = finishSequenceFile(writer);
    part.setData(7, file.data(), static_cast<int>(file.size()));
}

const PlayedAs strums("ChordProcessor", {.setUp = drawStrums, .keys = {60, 64, 67}});
const PlayedAs phrase("ChordDetection", {.setUp = loadPhrase, .keys = {60, 64, 67}});

}  // namespace
