#include "synth/Morph.h"

#include <algorithm>
#include <cmath>

#include "framework/realtime.h"

namespace Zov::Spectral {
namespace {

float repaired(float value, float fallback) {
    return std::isfinite(value) ? std::clamp(value, 0.0f, 1.0f) : fallback;
}

}  // namespace

const std::array<int, morphValueCount> morphParameters = [] {
    std::array<int, morphValueCount> all = {0, 0, 0,       0,      0,        0,         0,           0,           0,
                                            0, 0, DistMix, ModMix, DelayMix, ReverbMix, MasterWidth, MasterVolume};
    for (int i = 0; i < 11; ++i) all[i] = MorphSpectralStyle + i;
    for (int i = 11; i < macroCount; ++i) all[i + 6] = MorphSpectralStyle + i;  // the effects' levels stand between
    return all;
}();

// The switches stand in another order than the values.
const std::array<int, morphValueCount> morphSwitches = [] {
    std::array<int, morphValueCount> all;
    for (int i = 0; i < 11; ++i) all[i] = MorphSpectralStyleOn + i;
    for (int i = 11; i < 17; ++i) all[i] = MorphDistMixOn + i - 11;
    all[17] = MorphWave2MorphOn;
    all[18] = MorphUserAssignOn;
    return all;
}();

MorphBlock::MorphBlock() {
    std::fill(std::begin(speeds), std::end(speeds), 0.5f);
}

void MorphBlock::repair() {
    for (auto& corner : corners)
        for (float& value : corner) value = repaired(value, 0.5f);
    for (std::int32_t& mark : marks) mark = mark != 0;
    complete = std::all_of(std::begin(marks), std::end(marks), [](std::int32_t mark) { return mark != 0; });
    for (int i = 0; i < pathCapacity; ++i) {
        x[i] = repaired(x[i], 0);
        y[i] = repaired(y[i], 0);
        speeds[i] = repaired(speeds[i], 0.5f);
    }
    pointCount = std::clamp(pointCount, 0, pathCapacity);
    measure();
}

void MorphBlock::measure() {
    for (int i = 0; i < pathCapacity - 1; ++i)
        lengths[i] = i < segmentCount() ? std::hypot(x[i + 1] - x[i], y[i + 1] - y[i]) : 0;
}

std::optional<std::array<float, morphValueCount>> MorphBlock::blend(MorphPoint p) const {
    float weights[cornerCount] = {(1 - p.x) * (1 - p.y), (1 - p.x) * p.y, p.x * p.y, p.x * (1 - p.y)};
    float sum = 0;
    int marked = 0;
    for (int i = 0; i < cornerCount; ++i) {
        if (!marks[i]) weights[i] = 0;
        sum += weights[i];
        marked += marks[i] != 0;
    }
    if (sum <= 0 || (marked == 1 && sum < 1)) return {};
    std::array<float, morphValueCount> values{};
    for (int i = 0; i < cornerCount; ++i)
        for (int v = 0; v < morphValueCount; ++v) values[v] += weights[i] / sum * corners[i][v];
    return values;
}

bool MorphBlock::insertPoint(int index, MorphPoint point) {
    if (index < 0 || index > pointCount || pointCount == pathCapacity) return false;
    for (int i = pointCount; i > index; --i) {
        x[i] = x[i - 1];
        y[i] = y[i - 1];
        speeds[i] = speeds[i - 1];
    }
    ++pointCount;
    // Both halves of a divided segment keep its speed.
    speeds[index] = index > 0 && index + 1 < pointCount ? speeds[index - 1] : 0.5f;
    return movePoint(index, point);
}

bool MorphBlock::movePoint(int index, MorphPoint point) {
    if (index < 0 || index >= pointCount) return false;
    x[index] = repaired(point.x, x[index]);
    y[index] = repaired(point.y, y[index]);
    measure();
    return true;
}

bool MorphBlock::removePoint(int index) {
    if (index < 0 || index >= pointCount) return false;
    --pointCount;
    for (int i = index; i < pointCount; ++i) {
        x[i] = x[i + 1];
        y[i] = y[i + 1];
        speeds[i] = speeds[i + 1];
    }
    measure();
    return true;
}

bool MorphBlock::setSpeed(int segment, float speed) {
    if (segment < 0 || segment >= segmentCount() || !std::isfinite(speed)) return false;
    speeds[segment] = std::clamp(speed, 0.0f, 1.0f);
    return true;
}

MorphPoint MorphBlock::pointAt(int i, float share) const {
    return {x[i] + share * (x[i + 1] - x[i]), y[i] + share * (y[i + 1] - y[i])};
}

MorphPoint MorphBlock::pointOnPath(float position) const {
    const MorphSegments segments(*this);
    for (int i = 0; i < segmentCount(); ++i)
        if (position <= segments.end[i] && segments.share[i] > 0)
            return pointAt(i, std::max(0.0f, position - segments.start[i]) / segments.share[i]);
    return {x[pointCount - 1], y[pointCount - 1]};
}

MorphPoint MorphBlock::pointAbove(float place) const {
    int nearest = 0;
    for (int i = 0; i < segmentCount(); ++i) {
        const float from = std::min(x[i], x[i + 1]), to = std::max(x[i], x[i + 1]);
        if (place >= from && place <= to)
            return {place, pointAt(i, to > from ? (place - x[i]) / (x[i + 1] - x[i]) : 1).y};
    }
    for (int i = 1; i < pointCount; ++i)
        if (std::abs(x[i] - place) < std::abs(x[nearest] - place)) nearest = i;
    return {place, y[nearest]};
}

MorphSegments::MorphSegments(const MorphBlock& block) {
    float sum = 0;
    for (int i = 0; i < block.segmentCount(); ++i) {
        length[i] = block.lengths[i];
        share[i] = length[i] * std::exp2(2 - 4 * block.speeds[i]);
        sum += share[i];
    }
    float place = 0;
    for (int i = 0; i < block.segmentCount(); ++i) {
        share[i] = sum > 0 ? share[i] / sum : 1.0f / static_cast<float>(block.segmentCount());
        start[i] = place;
        place += share[i];
        end[i] = i + 1 < block.segmentCount() ? place : 1;
    }
}

float MorphTravel::advance(float share, int loop, const MorphBlock& block) {
    phase_ += share;
    const bool ended = phase_ >= 1;
    if (loop == Once) {
        phase_ = std::min(phase_, 1.0f);
    } else if (ended) {
        phase_ -= std::floor(phase_);
        back_ = !back_;
    }
    if (loop == Reverse) return 1 - phase_;
    if (loop == Bounce) return back_ ? 1 - phase_ : phase_;
    if (loop != Random) return phase_;

    // Travels one segment, then jumps to the start of another.
    const MorphSegments segments(block);
    const int count = block.segmentCount();
    int at = 0;
    while (at < count - 1 && phase_ >= segments.end[at]) ++at;
    if (ended || at != segment_) {
        segment_ = engineRand() % count;
        phase_ = segments.start[segment_];
    }
    return phase_;
}

}  // namespace Zov::Spectral
