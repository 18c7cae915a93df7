// The phrase players with all that they can hold, and what an editor waits for.
#include "benchmarks/engine/modules/moduleCost.h"
#include "engine/core/registry.h"
#include "engine/modules/midi/polyPhrase/PolyPhrase.h"
#include "engine/patterns/patternModels.h"
#include "engine/patterns/sequenceFile.h"

using namespace Zov::N4;
using polyPhrase::PolyPhrase;

namespace {

void setImage(kxDSP& part, int key, const Image& image) {
    part.setData(key, image.data(), static_cast<int>(image.size()));
}

// 1,024 notes in four bars, in chords of that size.
Image fullPhrase(int chordSize, float length) {
    PolyPhrase phrase{{0, 16}};
    for (int i = 0; i < PolyPhrase::capacity; ++i)
        phrase.notes.push_back({static_cast<float>(i - i % chordSize) / 64, length, i * 7 % 80});
    return phrase.image();
}

// A bar of sixteenths in each slot.
void loadFiles(kxDSP& part) {
    for (int slot = 0; slot < 12; ++slot) {
        MidiFileWriter writer = beginSequenceFile("Sixteenths", 120);
        for (int i = 0; i < 16; ++i) {
            writer.writeEvent(MidiEvent::NoteOn, 36 + slot, 100);
            writer.advance(0.125);
            writer.writeEvent(MidiEvent::NoteOff, 36 + slot, 0);
            writer.advance(0.125);
        }
        setImage(part, part.getParameterCount(false) + slot, finishSequenceFile(writer));
    }
}

const PlayedAs sequencer("PolyPhraseSeq",
                         {.setUp = [](kxDSP& part) { setImage(part, 19, fullPhrase(4, 0.25f)); }, .keys = {36, 62}});
const PlayedAs phrasePlayer("PhrasePlayer", {.setUp = loadFiles});
const PlayedAs drumPlayer("DrumPlayer", {.setUp = loadFiles, .keys = {36, 37, 38, 39, 40, 41, 42, 43, 44, 45, 46, 47}});

const Benchmark edits("modules/midi/phrase edits", [] {
    kxStreamInfo stream;
    const std::unique_ptr<kxDSP> part(findModuleType("PolyPhraseSeq")->create(nullptr, &stream));
    int length = 0;
    auto& model = *static_cast<AbstractPatternDataModel*>(const_cast<void*>(part->getData(80, length)));
    auto& dice = dynamic_cast<RandomizableSequencerDataModel&>(model);
    part->setParameter(13, 1);  // RandDepth

    double edit = 0, randomize = 0;
    for (const auto& [chordSize, noteLength] : {std::pair{1, 0.01f}, {4, 0.25f}, {4, 1.2f}, {64, 1}}) {
        setImage(*part, 19, fullPhrase(chordSize, noteLength));
        randomize = std::max(randomize, secondsPerCall([&] { dice.randomize(); }));
        setImage(*part, 19, fullPhrase(chordSize, noteLength));
        int calls = 0;
        edit = std::max(edit, secondsPerCall([&] {
                            model.setCellLength(0, 0, 0.25f + 0.01f * static_cast<float>(++calls % 2));
                            model.cellCount(0);
                        }));
    }
    show("an edit of 1,024 notes", 1000 * edit, "ms", atMost(3));
    show("randomizing 1,024 notes", 1000 * randomize, "ms", atMost(15));
});

}  // namespace
