// Minimum and maximum of a sample in blocks, for drawing it at any zoom.
#pragma once

#include "engine/content/Sample.h"
#include "framework/interfaces.h"

namespace Zov::N4 {

class WaveformOverview final : public Sample::Metadata {
public:
    static constexpr std::int32_t tag = fourCharCode("WfOv");
    static constexpr int blockFrames = 40;

    struct Range {
        std::int16_t low, high;
    };

    explicit WaveformOverview(const Sample& sample);

    // Fills each cell with the range of an equal share of the region, over all channels. Start and length are
    // fractions of the sample; full scale times gain 65536 gives 32767.
    void render(float start, float length, float gain, int cells, Range* out) const;

private:
    const Sample& sample_;
    std::vector<Range> blocks_;
};

}  // namespace Zov::N4
