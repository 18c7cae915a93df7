#include "engine/modules/midi/chords/ChordPattern.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "framework/MidiEvent.h"

namespace Zov::N4::chords {
namespace {

constexpr float slack = 0.0001f;  // times that are as near count as one
constexpr float gap = 0.001f;     // that an edited step leaves before the next
constexpr int barLength = 4;

struct Head {
    std::int32_t count;
    Loop loop;
};

bool isTime(float time) {
    return time >= 0 && time <= ChordPattern::lastTime;
}

bool liesInBar(const Step& step, int bar) {
    return std::floor(step.start / barLength) == static_cast<float>(bar);
}

std::optional<float> nextStart(const std::vector<Step>& steps, float after, int code) {
    const auto next =
        std::ranges::find_if(steps, [&](const Step& step) { return step.code == code && step.start > after; });
    return next == steps.end() ? std::nullopt : std::optional(next->start);
}

// For edits that add many steps: `changed` takes the pattern's place if it fits.
void replaceIfItFits(ChordPattern& pattern, ChordPattern changed) {
    changed.resolveOverlaps();
    for (Step& step : changed.steps)
        if (step.start < ChordPattern::longest && step.end > ChordPattern::longest)
            step.end = std::max(step.start, ChordPattern::longest - slack);
    if (changed.count() <= ChordPattern::capacity) pattern = std::move(changed);
}

}  // namespace

Step Step::shiftedBy(double units) const {
    Step shifted = *this;
    shifted.start = static_cast<float>(start + units);
    shifted.end = std::min(static_cast<float>(end + units), ChordPattern::lastTime);
    return shifted;
}

int classOfCode(int code) {
    return code < 8 ? 3 : code < 14 ? (code - 8) / 2 : code < 23 ? 4 : -1;
}

std::uint8_t codeOfClass(int stepClass) {
    constexpr std::uint8_t codes[stepClassCount] = {8, 10, 12, 5, 14};
    return codes[stepClass >= 0 && stepClass < stepClassCount ? stepClass : 0];
}

std::optional<ChordPattern> ChordPattern::read(ImageView image) {
    Head head;
    if (!takeFrom(image, head) || head.count < 0 || head.count > 2 * capacity) return {};
    if (!isTime(head.loop.start) || !isTime(head.loop.end)) return {};
    std::vector<ChordEvent> events(head.count);
    for (ChordEvent& event : events)
        if (!takeFrom(image, event) || !isTime(event.time)) return {};
    if (!std::ranges::is_sorted(events, {}, &ChordEvent::time)) return {};
    return ofEvents(head.loop.length() >= 1 ? head.loop : Loop(), events);
}

ChordPattern ChordPattern::ofEvents(const Loop& loop, std::span<const ChordEvent> events) {
    ChordPattern pattern{loop};
    for (auto event = events.begin(); event != events.end() && pattern.count() < capacity; ++event) {
        if (event->status != MidiEvent::NoteOn) continue;
        const auto next = std::find_if(event + 1, events.end(), [&](const ChordEvent& other) {
            return other.code == event->code &&
                   (other.status == MidiEvent::NoteOn || other.status == MidiEvent::NoteOff);
        });
        const bool hasEnd = next != events.end();
        if (hasEnd && next->status == MidiEvent::NoteOn && next->time - event->time <= slack) continue;  // a twin
        pattern.steps.push_back({event->time, hasEnd ? next->time : std::max(event->time, loop.end), event->code,
                                 event->velocity, event->strum, event->flags});
    }
    return pattern;
}

Image ChordPattern::image() const {
    std::vector<ChordEvent> events;
    for (const Step& step : steps) {
        events.push_back({MidiEvent::NoteOn, step.code, step.velocity, step.strum, step.start, step.flags});
        events.push_back({MidiEvent::NoteOff, step.code, 0, 0, step.end, step.flags & Step::muted});
    }
    std::ranges::stable_sort(events, {}, &ChordEvent::time);
    Image bytes;
    appendTo(bytes, Head{2 * count(), loop});
    for (const ChordEvent& event : events) appendTo(bytes, event);
    return bytes;
}

int ChordPattern::resolveOverlaps(int favoured) {
    const std::optional<Step> kept = has(favoured) ? std::optional(steps[favoured]) : std::nullopt;
    if (kept) {
        std::erase_if(steps, [&](const Step& step) {
            return step.code == kept->code && std::abs(step.start - kept->start) <= slack;
        });
        for (Step& step : steps)
            if (step.code == kept->code && step.start < kept->start && step.end > kept->start)
                step.end = std::max(step.start, kept->start - slack);
        steps.push_back(*kept);
    }
    std::ranges::stable_sort(steps, {}, &Step::start);

    std::vector<Step> apart;
    std::array<std::optional<int>, 256> lastOfCode;
    favoured = -1;
    for (const Step& step : steps) {
        if (const auto last = lastOfCode[step.code]) {
            Step& before = apart[*last];
            if (step.start - before.start <= slack || before.end - step.start > slack) continue;
            before.end = std::min(before.end, step.start);  // they only touch
        }
        lastOfCode[step.code] = static_cast<int>(apart.size());
        if (kept && step.code == kept->code && step.start == kept->start) favoured = *lastOfCode[step.code];
        apart.push_back(step);
    }
    steps = std::move(apart);
    return favoured;
}

int ChordPattern::insertStep(float start, std::uint8_t code, std::uint8_t velocity) {
    const auto covers = [&](const Step& step) {
        return step.code == code && start > step.start - 0.05f && start < step.end - 0.01f;
    };
    if (!(start >= 0 && start < longest) || count() == capacity || std::ranges::any_of(steps, covers)) return -1;
    const float end = std::min(start + 0.25f, nextStart(steps, start, code).value_or(lastTime)) - gap;
    steps.push_back({start, std::max(end, start), code, velocity});
    return resolveOverlaps(count() - 1);
}

int ChordPattern::moveStep(int index, float start, std::uint8_t code) {
    if (!has(index) || !std::isfinite(start)) return -1;
    Step& step = steps[index];
    start = std::clamp(start, 0.0f, std::max(longest, step.start));
    step = step.shiftedBy(static_cast<double>(start) - step.start);
    step.start = start;
    step.end = std::max(step.end, start);
    step.code = code;
    return resolveOverlaps(index);
}

void ChordPattern::setLength(int index, float length) {
    if (!has(index) || !std::isfinite(length)) return;
    Step& step = steps[index];
    const float limit =
        nextStart(steps, step.start, step.code).value_or(std::clamp(step.start + shortStep + gap, longest, lastTime));
    step.end = std::max(std::min(step.start + std::max(length - gap, shortStep), limit - gap), step.start);
}

void ChordPattern::copyToFourBars() {
    if (loop.length() < 1) return;
    ChordPattern repeated{{0, longest}};
    const int passes = 1 - static_cast<int>(0.01 - longest / loop.length());
    for (int pass = 0; pass < passes; ++pass)
        for (const Step& step : steps)
            if (const Step copy = step.shiftedBy(pass * loop.length() - loop.start);
                loop.contains(step.start) && copy.start < longest)
                repeated.steps.push_back(copy);
    replaceIfItFits(*this, std::move(repeated));
}

std::vector<Step> ChordPattern::copyBar(int bar) const {
    std::vector<Step> copied;
    for (const Step& step : steps)
        if (liesInBar(step, bar)) copied.push_back(step.shiftedBy(-barLength * bar));
    return copied;
}

void ChordPattern::pasteBar(int bar, const std::vector<Step>& copied) {
    if (copied.empty() || bar < 0 || bar >= static_cast<int>(longest) / barLength) return;
    ChordPattern pasted = *this;
    std::erase_if(pasted.steps, [bar](const Step& step) { return liesInBar(step, bar); });
    for (const Step& step : copied) pasted.steps.push_back(step.shiftedBy(barLength * bar));
    replaceIfItFits(*this, std::move(pasted));
}

}  // namespace Zov::N4::chords
