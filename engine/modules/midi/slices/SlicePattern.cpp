#include "engine/modules/midi/slices/SlicePattern.h"

#include <algorithm>
#include <cmath>

namespace Zov::N4::slices {
namespace {

constexpr float earliestLoopStart = 0.1f;  // but for 0

struct ImageHead {
    std::int32_t count;
    float loopEnd;
};

void sortByTime(SlicePattern& pattern) {
    std::ranges::stable_sort(pattern.events, {}, &SliceEvent::position);
}

SliceEvent checked(SliceEvent event) {
    const auto limit = [&](float SliceEvent::*field, float low) {
        event.*field = std::isfinite(event.*field) ? std::clamp(event.*field, low, 1.0f) : SliceEvent().*field;
    };
    for (const auto field : {&SliceEvent::level, &SliceEvent::filter, &SliceEvent::decay}) limit(field, 0);
    for (const auto field : {&SliceEvent::pitch, &SliceEvent::pan}) limit(field, -1);
    event.position = event.position >= longestPattern ? latestPosition : event.position > 0 ? event.position : 0;
    event.slice = std::clamp(event.slice, 0, mostSlices - 1);
    return event;
}

}  // namespace

float SliceEvent::get(EventValue which) const {
    switch (which) {
        case EventValue::Level: return level;
        case EventValue::Pitch: return (pitch + 1) / 2;
        case EventValue::Filter: return filter;
        case EventValue::Decay: return decay;
        case EventValue::Pan: return (pan + 1) / 2;
        case EventValue::Reverse: break;
    }
    return has(Reversed) ? 1 : 0;
}

void SliceEvent::set(EventValue which, float value) {
    value = std::clamp(value, 0.0f, 1.0f);
    switch (which) {
        case EventValue::Level: level = value; break;
        case EventValue::Pitch: pitch = 2 * value - 1; break;
        case EventValue::Filter: filter = value; break;
        case EventValue::Decay: decay = value; break;
        case EventValue::Pan: pan = 2 * value - 1; break;
        case EventValue::Reverse: set(Reversed, value > 0.5f); break;
    }
}

std::optional<SlicePattern> SlicePattern::read(ImageView image) {
    ImageHead head;
    if (!takeFrom(image, head) || head.count < 0 || head.count > mostSlices ||
        image.size() > mostSlices * sizeof(SliceEvent) + sizeof(float))
        return {};
    SlicePattern pattern;
    for (SliceEvent event; pattern.count() < head.count; pattern.events.push_back(checked(event)))
        if (!takeFrom(image, event)) return {};
    sortByTime(pattern);

    float start = 0;  // older images end without it
    if (image.size() == sizeof start) takeFrom(image, start);
    if (!(start >= earliestLoopStart && start <= longestPattern)) start = 0;
    if (head.loopEnd <= longestPattern && head.loopEnd - start >= shortestLoop - 0.001f)
        pattern.loop = {start, head.loopEnd};
    return pattern;
}

Image SlicePattern::image() const {
    Image image;
    appendTo(image, ImageHead{count(), loop.end});
    for (const SliceEvent& event : events) appendTo(image, event);
    appendTo(image, loop.start);
    return image;
}

int SlicePattern::insert(const SliceEvent& event) {
    if (count() == mostSlices) return -1;
    const auto later = std::ranges::upper_bound(events, event.position, {}, &SliceEvent::position);
    const auto inserted = events.insert(later, checked(event));
    return static_cast<int>(inserted - events.begin());
}

void SlicePattern::setLoopStart(float start) {
    start = std::min(start, loop.end - shortestLoop);
    loop.start = start < earliestLoopStart ? 0 : start;
}

void SlicePattern::setLoopEnd(float end) {
    loop.end = std::min(std::max(end, loop.start + shortestLoop), longestPattern);
}

void SlicePattern::doubleLoop() {
    const float length = loop.end - loop.start, end = loop.end + length;
    if (events.empty() || count() > mostSlices / 2 || end < 4 || end > longestPattern) return;
    std::erase_if(events, [this](const SliceEvent& event) { return event.position > loop.end - 0.05f; });
    for (SliceEvent copy : std::vector(events)) {
        if (copy.position < loop.start - 0.01f) continue;
        copy.position += length;
        events.push_back(copy);
    }
    loop.end = end;
}

bool SlicePattern::isStraight() const {
    for (int i = 0; i < count(); ++i)
        if (events[i].slice != i) return false;
    return !events.empty();
}

void SlicePattern::sliceAdded(int slice, float position) {
    const bool takesIt = isStraight() && slice <= count() && position >= 0 && position < longestPattern;
    for (SliceEvent& event : events) event.slice += event.slice >= slice;
    if (takesIt) insert({.position = position, .slice = slice});
    std::erase_if(events, [](const SliceEvent& event) { return event.slice >= mostSlices; });
}

void SlicePattern::sliceDeleted(int slice) {
    std::erase_if(events, [slice](const SliceEvent& event) { return event.slice == slice; });
    for (SliceEvent& event : events) event.slice -= event.slice > slice;
}

void SlicePattern::sliceMoved(int slice, float position) {
    if (!isStraight() || !has(slice) || !(std::abs(events[slice].position - position) < 0.25f)) return;
    events[slice].position = position;
    events[slice] = checked(events[slice]);
    sortByTime(*this);
}

}  // namespace Zov::N4::slices
