// The readers and editors of the slice sequencer, the loop player and the loop automator, each on the same bytes.
// Whatever they make has to come back unchanged from its own image.
#include <algorithm>
#include <cstdlib>

#include "engine/modules/midi/automation/LaneEditor.h"
#include "engine/modules/midi/slices/RexPattern.h"
#include "engine/modules/midi/slices/SliceEditor.h"
#include "engine/modules/midi/slices/sliceFiles.h"

using namespace Zov::N4;
using namespace Zov::N4::slices;

namespace {

template <typename Pattern>
void requireStable(const Pattern& pattern) {
    const auto again = Pattern::read(pattern.image());
    if (!again || !std::ranges::equal(again->image(), pattern.image())) std::abort();
}

void useVariation(const SlicePattern& pattern, ImageView commands) {
    requireStable(pattern);
    const Image file = exportPattern(pattern, {}, 120);
    if (!file.empty() && !readSequenceFile(file)) std::abort();
    SliceEditor editor([](int) {});
    editor.variations.load(0, pattern);
    for (int press = 0; press < 4; ++press) editor.randomize(0, {1, true, true, true, true, true, true, true});
    for (EditCommand command; takeFrom(commands, command);) editor.execute(command, {0, 1.0 / 3, EventValue::Pan, 1});
    requireStable(editor.variations[0]);
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    const ImageView bytes = std::as_bytes(std::span(data, size));
    useVariation(SlicePattern::read(bytes).value_or(SlicePattern{{}, {{}, {1, 1}, {3, 2}}}), bytes);
    if (const auto file = readSequenceFile(bytes)) {
        SliceTags tags{};
        readTags(*file, tags);
        useVariation(SliceImport{readNoteExtras(bytes)}.read(*file, 3, &tags), {});
    }
    if (auto pattern = RexPattern::read(bytes)) {
        Noise noise;
        shuffleEvents(pattern->events, pattern->loopEnd, {9}, {1.5f, 0.9f, 0.9f, 0.8f}, noise);
        requireStable(*pattern);
    }

    automation::LaneEditor lanes;
    lanes.load(automation::LanePattern::read(bytes).value_or(automation::LanePattern()));
    ImageView commands = bytes;
    for (automation::LaneCommand command; takeFrom(commands, command);) lanes.execute(command, command.row);
    requireStable(lanes.pattern());
    for (const auto& lane : lanes.pattern().lanes) displayOf(lane);
    lanes.selectionRects();
    return 0;
}
