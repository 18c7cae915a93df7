// What a hand did to a record or to its fader, over time.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>

namespace Zov::N4 {

// The head of a block from malloc; the points follow it.
struct ScratchCurve {
    struct Point {
        float time;  // beats; they rise, as a rule
        float value;
        float bend;  // of the way from the point before
    };
    using Shared = std::shared_ptr<const ScratchCurve>;
    static constexpr int maxCount = 10000;

    // The count on the first line, then a line "time, value, bend" for each point. What is missing or no usable number
    // counts as 0. Null when the count isn't within 1..maxCount.
    static Shared parse(std::string_view text);
    // Takes a block over. Null, and the block stays the caller's, when its count or one of its numbers is of no use.
    static Shared adopt(ScratchCurve* block);
    std::string text() const;

    std::span<const Point> points() const {
        return {reinterpret_cast<const Point*>(this + 1), static_cast<std::size_t>(count)};
    }

    // `segment` starts at 0 and is kept between calls, whose times rise. Nothing from the last point on.
    std::optional<double> valueAt(double time, int& segment) const {
        const auto all = points();
        if (count < 2) return {};
        while (time > all[segment + 1].time && segment < count - 2) ++segment;
        const Point &from = all[segment], &to = all[segment + 1];
        if (time >= to.time || to.time <= from.time) return {};
        const double way = (time - from.time) / (to.time - from.time);
        return from.value + way * (to.value - from.value + (1 - way) * to.bend);
    }

    std::int32_t count;
};

}  // namespace Zov::N4
