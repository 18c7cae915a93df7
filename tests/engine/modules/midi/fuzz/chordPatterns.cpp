// The readers of the chord sequencer. What they take has to come back unchanged from its own image, also after edits.
#include <cstdlib>

#include "engine/modules/midi/chords/ChordSeqRandomize.h"
#include "engine/modules/midi/chords/chordFiles.h"

using namespace Zov::N4;
using namespace Zov::N4::chords;

namespace {

void requireStable(const ChordPattern& pattern) {
    const auto again = ChordPattern::read(pattern.image());
    if (!again || again->image() != pattern.image()) std::abort();
}

void use(const ChordPattern& pattern) {
    requireStable(pattern);
    const Image file = exportPattern(pattern, {{36, 43, 0, 52, 60}, 0, {100, 0.2f, 500}, 2, 120, 48000});
    if (!file.empty() && !readSequenceFile(file)) std::abort();

    ChordPattern edited = pattern;
    edited.pasteBar(1, edited.copyBar(0));
    edited.setLength(edited.moveStep(0, 1, 14), 2);
    requireStable(edited);
    edited.copyToFourBars();
    requireStable(edited);

    Noise noise;
    edited = pattern;
    ChordSeqRandomize{0.5f, true, true, true}.apply(edited, noise);
    requireStable(edited);
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    const ImageView bytes = std::as_bytes(std::span(data, size));
    if (const auto pattern = ChordPattern::read(bytes)) use(*pattern);
    if (const auto file = readSequenceFile(bytes)) use(importPattern(*file, 3));
    return 0;
}
