#include "engine/modules/instruments/scratch/ScratchCurve.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>

#include "framework/text.h"

namespace Zov::N4 {
namespace {

// Far beyond any gesture, and far below where sums and products would overflow.
bool isUsable(double number) {
    return std::abs(number) <= 1e6;
}

float takeNumber(std::string_view& text) {
    const std::size_t length = std::min({text.find_first_of(",\n"), text.size(), std::size_t{31}});
    const double number = parseNumber(text.substr(0, length)).value_or(0);
    text.remove_prefix(std::min(text.find_first_not_of("\n ,\t", length), text.size()));
    return isUsable(number) ? static_cast<float>(number) : 0;
}

std::string shortText(float number) {
    std::string text = formatNumber("%.4f", number);
    for (int dropped = 0; dropped < 3 && text.ends_with('0'); ++dropped) text.pop_back();
    return text;
}

}  // namespace

ScratchCurve::Shared ScratchCurve::parse(std::string_view text) {
    const long count = std::lround(takeNumber(text));
    if (count < 1 || count > maxCount) return nullptr;
    auto* const block = static_cast<ScratchCurve*>(std::malloc(sizeof(ScratchCurve) + count * sizeof(Point)));
    if (!block) return nullptr;
    block->count = static_cast<std::int32_t>(count);
    for (Point& point : std::span(reinterpret_cast<Point*>(block + 1), count))
        point = {takeNumber(text), takeNumber(text), takeNumber(text)};
    return adopt(block);
}

ScratchCurve::Shared ScratchCurve::adopt(ScratchCurve* block) {
    if (!block || block->count < 1 || block->count > maxCount) return nullptr;
    for (const Point& point : block->points())
        if (!isUsable(point.time) || !isUsable(point.value) || !isUsable(point.bend)) return nullptr;
    return {block, [](ScratchCurve* unused) { std::free(unused); }};
}

std::string ScratchCurve::text() const {
    std::string all = std::to_string(count) + "\n";
    for (const Point& point : points())
        all += shortText(point.time) + ", " + shortText(point.value) + ", " + shortText(point.bend) + "\r\n";
    all.resize(all.size() - 2);
    return all;
}

}  // namespace Zov::N4
