#include "engine/modules/midi/slices/SliceEditor.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "engine/patterns/groove.h"
#include "engine/patterns/randomizing.h"

namespace Zov::N4::slices {
namespace {

constexpr EventValue allValues[] = {EventValue::Level, EventValue::Decay, EventValue::Filter,
                                    EventValue::Pitch, EventValue::Pan,   EventValue::Reverse};  // as they are reset

int wholeUpTo(float value, int most) {
    return static_cast<int>(std::clamp(value, 0.0f, static_cast<float>(most)));
}

// Never on the loop's end or the pattern's, where it wouldn't be heard.
float snapped(double position, double grid, float loopEnd) {
    constexpr double slack = 1e-4;
    const double line = onGrid(position, grid);
    for (const double end : {loopEnd, longestPattern})
        if (line > end - slack && std::min(position, line) < end + slack)
            return static_cast<float>(std::floor((end - slack) / grid) * grid);
    return static_cast<float>(line);
}

void reset(SliceEvent& event, EventValue which, float defaultLevel) {
    event.set(which, SliceEvent{.level = defaultLevel}.get(which));
}

void skew(SlicePattern& pattern, const RandomizeSettings& settings, Noise& noise) {
    const std::pair<bool, EventValue> values[] = {{settings.level, EventValue::Level},
                                                  {settings.filter, EventValue::Filter},
                                                  {settings.decay, EventValue::Decay},
                                                  {settings.pitch, EventValue::Pitch},
                                                  {settings.pan, EventValue::Pan}};
    for (SliceEvent& event : pattern.events) {
        for (const auto& [isOn, which] : values) {
            const float share = isOn ? noise.bipolar() * settings.depth : 0, value = event.get(which);
            if (share != 0) event.set(which, nudged(value, share));
        }
        if (!settings.reverse) continue;
        const float draw = noise.bipolar();
        const bool reversed = draw > 1 - settings.depth;
        event.set(SliceEvent::Reversed, reversed);
        if (draw <= -0.6f) continue;
        for (SliceEvent& other : pattern.events)
            if (sharesPlaceInBar(event.position, other.position)) other.set(SliceEvent::Reversed, reversed);
    }
}

}  // namespace

PatternView viewOf(const SlicePattern& pattern, EventValue shown) {
    PatternView view{0, pattern.count(), 0, pattern.loop.end, pattern.loop.start, {}, {}, {}, {}, {}};
    for (int i = 0; i < pattern.count(); ++i) {
        const SliceEvent& event = pattern.events[i];
        view.sliceCount = std::max(view.sliceCount, event.slice + 1);
        view.positions[i] = event.position;
        view.widths[i] = 0.25f;
        view.slices[i] = event.slice;
        view.values[i] = static_cast<std::int32_t>(100 * event.get(shown));
        view.muted[i] = event.has(SliceEvent::Muted);
    }
    return view;
}

void SliceEditor::execute(const EditCommand& command, const EditSettings& settings) {
    if (!std::isfinite(command.a) || !std::isfinite(command.b)) return;
    const int slot = settings.slot, index = command.event;
    const bool isThere = variations[slot].has(index);
    switch (command.code) {
        case EditCommand::Select:
            variations.newGesture();
            grip_.reset();
            if (!isThere) break;
            selected_ = index;
            grip_ = {slot, variations[slot].events[index].position, variations[slot].events[index].slice};
            break;
        case EditCommand::Move: move(command, settings.grid); break;
        case EditCommand::Draw: draw(command, settings); break;
        case EditCommand::Add: add(command, settings); break;
        case EditCommand::Delete:
            variations.newGesture();
            if (isThere)
                variations.edit(slot,
                                [&](SlicePattern& pattern) { pattern.events.erase(pattern.events.begin() + index); });
            break;
        case EditCommand::Operate: operate(index, settings); break;
        case EditCommand::Mute:
            variations.newGesture();
            if (isThere)
                variations.edit(slot, [&](SlicePattern& pattern) { pattern.events[index].flags ^= SliceEvent::Muted; });
            break;
        case EditCommand::LoopStart:
            adjust(slot, [&](SlicePattern& pattern) { pattern.setLoopStart(command.a * longestPattern); });
            break;
        case EditCommand::LoopEnd:
            adjust(slot, [&](SlicePattern& pattern) { pattern.setLoopEnd(command.a * longestPattern); });
            break;
        case EditCommand::EndDrag: isDragging_ = false; break;
    }
}

void SliceEditor::move(const EditCommand& command, double grid) {
    if (!grip_ || !variations[grip_->slot].has(command.event)) return;
    isDragging_ = true;
    selected_ = variations.edit(grip_->slot, [&](SlicePattern& pattern) {
        SliceEvent event = pattern.events[command.event];
        event.slice = wholeUpTo(command.b, mostSlices - 1);
        event.position = std::clamp(grip_->position + command.a, 0.0f, latestPosition);
        if (!(command.flags & EditCommand::OffGrid)) event.position = snapped(event.position, grid, pattern.loop.end);
        // Who drags it to another slice doesn't mean to shift it a little as well.
        if (event.slice != grip_->slice && std::abs(event.position - grip_->position) <= std::max(grid / 2, 0.1))
            event.position = grip_->position;
        pattern.events.erase(pattern.events.begin() + command.event);
        return pattern.insert(event);
    });
}

void SliceEditor::draw(const EditCommand& command, const EditSettings& settings) {
    if (!isDragging_) {
        variations.newGesture();
        drawnSlot_ = settings.slot;
    }
    isDragging_ = true;
    const int flags = wholeUpTo(command.b, 255);
    const bool rises = command.a > std::exchange(lastDrawn_, command.a);
    const EventValue which = settings.shown;
    if (!variations[drawnSlot_].has(command.event)) return;
    variations.edit(drawnSlot_, [&](SlicePattern& pattern) {
        const float fineStep = which == EventValue::Pitch || which == EventValue::Pan ? 0.005f : 0.01f;
        const float change = flags & EditCommand::Fine
                                 ? (rises ? fineStep : -fineStep)
                                 : std::clamp(command.a, 0.0f, 1.0f) - pattern.events[command.event].get(which);
        const std::span all(pattern.events);
        for (SliceEvent& event : flags& EditCommand::AllEvents ? all : all.subspan(command.event, 1)) {
            if (flags & EditCommand::ToDefault)
                reset(event, which, settings.defaultLevel);
            else
                event.set(which, which == EventValue::Reverse ? command.a : event.get(which) + change);
        }
    });
}

void SliceEditor::add(const EditCommand& command, const EditSettings& settings) {
    variations.newGesture();
    const float loopEnd = variations[settings.slot].loop.end;
    if (command.a < 0 || command.a > loopEnd - 0.05f) return;
    const float position = snapped(command.a, settings.grid, loopEnd);
    variations.edit(settings.slot, [&](SlicePattern& pattern) {
        const auto replaced = std::ranges::find_if(pattern.events, [&](const SliceEvent& event) {
            return std::abs(event.position - position) < std::max(settings.grid / 2, 0.02);
        });
        if (replaced != pattern.events.end()) pattern.events.erase(replaced);
        pattern.insert(
            {.position = position, .slice = wholeUpTo(command.b, mostSlices - 1), .level = settings.defaultLevel});
    });
}

void SliceEditor::operate(int operation, const EditSettings& settings) {
    variations.newGesture();
    const int slot = settings.slot;
    const bool resetsOne = operation >= EditCommand::ResetLevel && operation <= EditCommand::ResetReverse;
    if (operation == EditCommand::Restore) variations.replace(slot, variations.loaded(slot));
    if (operation == EditCommand::DoubleLoop)
        variations.edit(slot, [](SlicePattern& pattern) { pattern.doubleLoop(); });
    if (operation != EditCommand::ResetAll && !resetsOne) return;
    const std::span<const EventValue> all(allValues);
    variations.edit(slot, [&](SlicePattern& pattern) {
        for (SliceEvent& event : pattern.events)
            for (const EventValue which : resetsOne ? all.subspan(operation - EditCommand::ResetLevel, 1) : all)
                reset(event, which, settings.defaultLevel);
    });
}

void SliceEditor::randomize(int slot, const RandomizeSettings& settings) {
    const Recipe recipe = std::exchange(recipe_, recipe_.next());
    const bool shuffles = settings.reorder && settings.depth > 0;
    const float strength = settings.depth * settings.depth;
    const ShuffleAmounts amounts{0.5f + 2.4999f * strength, 0.99f - 0.4f * strength, 0.99f - 0.15f * strength,
                                 0.95f - 0.3f * strength};
    const SlicePattern latest = variations[slot];
    variations.newGesture();
    variations.randomize(slot, [&](SlicePattern& pattern) {
        if (!recipe.startsAfresh() && !(shuffles && recipe.reorders())) pattern = latest;
        if (shuffles) shuffleEvents(pattern.events, pattern.loop.end, recipe, amounts, noise_);
        skew(pattern, settings, noise_);
    });
}

}  // namespace Zov::N4::slices
