// Phrases of the polyphonic sequencer from images and MIDI files: read, played through, varied and written again.
#include <cstdlib>

#include "engine/modules/midi/polyPhrase/PlayedPhrase.h"
#include "engine/modules/midi/polyPhrase/PolyPhraseRandomize.h"
#include "engine/modules/midi/polyPhrase/phraseFiles.h"

using namespace Zov::N4;
using namespace Zov::N4::polyPhrase;

namespace {

void use(PolyPhrase phrase) {
    const auto again = PolyPhrase::read(phrase.image());
    if (!again || again->image() != phrase.image()) std::abort();
    if (const Image file = exportPhrase(phrase, 120); !file.empty() && !readSequenceFile(file)) std::abort();

    const PlayedPhrase played(phrase);
    const RepeatSettings repeats{.interval = 1.0 / 3};
    for (auto step = played.first(repeats); step; step = played.after(*step, repeats))
        if (!phrase.loop.contains(step->start) || step->end < step->start) std::abort();

    Noise noise;
    randomizePhrase(phrase, {1, true, true, true, true, true}, noise);
    if (PolyPhrase::read(phrase.image()).value().image() != phrase.image()) std::abort();
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    const ImageView image = std::as_bytes(std::span(data, size));
    if (const auto phrase = PolyPhrase::read(image)) use(*phrase);
    if (const auto file = readSequenceFile(image)) use(importPhrase(*file, readNoteExtras(image), 0.25));
    return 0;
}
