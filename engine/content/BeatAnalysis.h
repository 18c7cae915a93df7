// Attacks, slices and tempo of a sample.
#pragma once

#include "engine/content/Sample.h"
#include "framework/interfaces.h"

namespace Zov::N4 {

class BeatAnalysis final : public Sample::Metadata {
public:
    static constexpr std::int32_t tag = fourCharCode("B3ta");

    // Fifteen four-byte values, as players address them.
    struct Slice {
        float beat = -1;            // position in beats, negative when only the frame is known
        std::int32_t boundary = 0;  // zero crossing just before the onset: where playing starts
        std::int32_t onset = 0;     // frame
        float attack = 0;           // strength, comparable within one sample
        std::int32_t unused[10] = {};
        std::uint32_t flags = 0;  // Low, Mid or neither: high
    };
    enum Flags : std::uint32_t { Low = 1, Mid = 2 };

    explicit BeatAnalysis(const Sample& sample);
    // With the slices that a loop file brings along, the last one closing the list.
    BeatAnalysis(const Sample& sample, std::vector<Slice> known);

    float tempo;                // beats per minute, always above 0
    std::vector<Slice> slices;  // at least one, from frame 0, and a last record at the end of the sample
    int sliceCount() const { return static_cast<int>(slices.size()) - 1; }
    std::vector<float> positions;  // of all records, in beats

    // Finds where a slice that starts at frame `start` can turn back to prolong its tail without a click, shortly
    // before the first guess `turn`, which it moves there. Answers the tail's share of the slice; 0 when it is too
    // short for fades of fadeFrames.
    static float findSliceStart(const Sample& sample, int start, int& turn, int fadeFrames);

private:
    void setPositions(float rate);
};
static_assert(sizeof(BeatAnalysis::Slice) == 15 * 4);

}  // namespace Zov::N4
