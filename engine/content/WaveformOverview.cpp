#include "engine/content/WaveformOverview.h"

#include <algorithm>
#include <cmath>

namespace Zov::N4 {
namespace {

using Range = WaveformOverview::Range;

std::int16_t toInt16(float value) {
    return static_cast<std::int16_t>(std::lrint(std::clamp(value, -32768.f, 32767.f)));
}

template <typename Value>
Range rangeOf(const Value* values, std::int64_t count) {
    // Eight side by side, so that the compiler can use vectors.
    Value low[8], high[8];
    std::fill_n(low, 8, *values);
    std::fill_n(high, 8, *values);
    std::int64_t i = 0;
    for (; i + 8 <= count; i += 8)
        for (int lane = 0; lane < 8; ++lane) {
            low[lane] = std::min(low[lane], values[i + lane]);
            high[lane] = std::max(high[lane], values[i + lane]);
        }
    for (; i < count; ++i) {
        low[0] = std::min(low[0], values[i]);
        high[0] = std::max(high[0], values[i]);
    }
    const float scale = std::is_same_v<Value, float> ? 32767.f : 1.f;
    return {toInt16(*std::min_element(low, low + 8) * scale), toInt16(*std::max_element(high, high + 8) * scale)};
}

Range rangeOfFrames(const Sample& sample, int start, int end) {
    const std::int64_t first = std::int64_t{start} * sample.channels,
                       count = std::int64_t{end - start} * sample.channels;
    return sample.floats() ? rangeOf(sample.floats() + first, count) : rangeOf(sample.ints() + first, count);
}

}  // namespace

WaveformOverview::WaveformOverview(const Sample& sample) : Metadata(tag), sample_(sample) {
    blocks_.reserve(sample.frames / blockFrames + 1);
    for (int start = 0; start < sample.frames; start += blockFrames)
        blocks_.push_back(rangeOfFrames(sample, start, start + std::min(blockFrames, sample.frames - start)));
}

void WaveformOverview::render(float start, float length, float gain, int cells, Range* out) const {
    const auto fraction = [](float x) { return x > 0 ? std::min(x, 1.f) : 0.f; };  // also for what isn't a number
    const double from = fraction(start), share = std::min<double>(fraction(length), 1 - from) / cells;
    const bool useBlocks = share * sample_.frames >= blockFrames;
    const int count = useBlocks ? static_cast<int>(blocks_.size()) : sample_.frames;
    const double units = useBlocks ? static_cast<double>(sample_.frames) / blockFrames : sample_.frames;

    for (int cell = 0; cell < cells; ++cell) {
        const int first = std::min(static_cast<int>((from + cell * share) * units), count - 1);
        const int end = std::clamp(static_cast<int>((from + (cell + 1) * share) * units), first + 1, count);
        Range range{};
        if (useBlocks) {
            range = blocks_[first];
            for (int i = first + 1; i < end; ++i) {
                range.low = std::min(range.low, blocks_[i].low);
                range.high = std::max(range.high, blocks_[i].high);
            }
        } else {
            range = rangeOfFrames(sample_, first, end);
        }
        out[cell] = {toInt16(range.low * gain / 65536), toInt16(range.high * gain / 65536)};
    }
}

}  // namespace Zov::N4
