// The readers of the piano roll, the step and drum sequencers and the master groove, each on the same bytes. What they
// take has to come back unchanged from its own image.
#include <cmath>
#include <cstdlib>

#include "engine/modules/midi/drumSteps/DrumPattern.h"
#include "engine/modules/midi/masterGroove/GrooveHelper.h"
#include "engine/modules/midi/pianoRoll/phraseFiles.h"
#include "engine/modules/midi/pianoRoll/phraseGenerator.h"
#include "engine/modules/midi/stepLanes/stepDisplay.h"

using namespace Zov::N4;

namespace {

template <typename Pattern>
void requireStable(const Pattern& pattern) {
    const auto again = Pattern::read(pattern.image());
    if (!again || again->image() != pattern.image()) std::abort();
}

void usePhrase(pianoRoll::Phrase phrase) {
    requireStable(phrase);
    const Image file = pianoRoll::exportPhrase(phrase, 120);
    if (!file.empty() && !readSequenceFile(file)) std::abort();
    Noise noise;
    pianoRoll::randomizePhrase(phrase, {0.5f, true, true, true, true, true, true}, 1.0 / 3, noise);
    requireStable(phrase);
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    const ImageView bytes = std::as_bytes(std::span(data, size));
    if (const auto phrase = pianoRoll::Phrase::read(bytes)) usePhrase(*phrase);
    if (const auto file = readSequenceFile(bytes))
        usePhrase(pianoRoll::importPhrase(*file, readNoteExtras(bytes), 0.25, 3));
    if (const auto pattern = drumSteps::DrumPattern::read(bytes)) requireStable(*pattern);
    if (stepLanes::StepPattern pattern; pattern.read(bytes))
        if (stepLanes::buildDisplayList(pattern, {0, 0}).back().left != stepLanes::DisplayElement::End) std::abort();
    if (GrooveHelper groove; groove.update(bytes))
        for (const float offset : groove.offsets().value_or(GrooveTable{}))
            if (!(std::abs(offset) < 0.24f)) std::abort();
    return 0;
}
