#include "engine/modules/midi/slices/RexPattern.h"

#include <algorithm>
#include <cmath>

#include "framework/MidiEvent.h"

namespace Zov::N4::slices {
namespace {

constexpr float shortestLoop = 0.25f, longestLoop = 65536;  // units

struct ImageHead {
    std::int32_t count;
    float loopEnd;
};

struct ImageEvent {
    std::uint8_t kind = MidiEvent::NoteStart, note = 0, velocity = 100, zero = 0;
    std::int32_t transposition = 0;
    float pitch = 0, gain = 1;
    std::int32_t unused = 0, slice = 0;
    float position = 0;
    std::int32_t flags = 0;  // 1: muted
};
static_assert(sizeof(ImageEvent) == 32);

}  // namespace

std::optional<RexPattern> RexPattern::ofLoop(std::span<const float> positions) {
    const int count = static_cast<int>(positions.size()) - 1;
    if (count < 1 || count > capacity) return {};
    RexPattern pattern;
    for (int i = 0; i < count; ++i) pattern.events.push_back({positions[i], i, i});
    const float end = positions.back();
    if (end >= shortestLoop) pattern.loopEnd = std::fmod(end, 4.0f) > 0.1f ? 4 * std::ceil(end / 4) : end;
    return read(pattern.image());
}

std::optional<RexPattern> RexPattern::read(ImageView image) {
    ImageHead head;
    if (!takeFrom(image, head) || head.count < 0 || image.size() > capacity * sizeof(ImageEvent)) return {};
    RexPattern pattern;
    if (head.loopEnd >= shortestLoop && head.loopEnd <= longestLoop)
        pattern.loopEnd = head.loopEnd;
    else if (head.count > 0)
        return {};
    for (ImageEvent event; pattern.count() < head.count;) {
        if (!takeFrom(image, event) || !std::isfinite(event.position)) return {};
        pattern.events.push_back({std::clamp(event.position, 0.0f, longestLoop),
                                  std::clamp(event.note - firstKey, 0, capacity - 1), event.slice,
                                  (event.flags & 1) != 0});
    }
    std::ranges::stable_sort(pattern.events, {}, &RexEvent::position);
    return pattern;
}

Image RexPattern::image() const {
    Image image;
    appendTo(image, ImageHead{count(), loopEnd});
    for (const RexEvent& event : events)
        appendTo(image, ImageEvent{.note = static_cast<std::uint8_t>(firstKey + event.slice),
                                   .slice = event.ownSlice,
                                   .position = event.position,
                                   .flags = event.muted});
    return image;
}

int RexPattern::countBefore(double end) const {
    return static_cast<int>(
        std::ranges::count_if(events, [end](const RexEvent& event) { return event.position + 0.05 <= end; }));
}

}  // namespace Zov::N4::slices
