#include "engine/modules/midi/slices/sliceFiles.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "engine/modules/midi/slices/sliceParts.h"

namespace Zov::N4::slices {
namespace {

constexpr double roomForSlice = 0.1;  // units: one that begins nearer to the loop's end is left out

bool isTag(const MidiFileEvent& event) {
    return (event.status & 0xF0) == MidiEvent::Controller && event.data1 == MidiController::SliceTag;
}

bool isHeard(const SlicePattern& pattern, const SliceEvent& event) {
    return !event.has(SliceEvent::Muted) && pattern.loop.contains(event.position);
}

// Whole bars; half a unit over a bar line doesn't count.
float loopEndAfter(double time, double barLength) {
    const double bars = std::floor(time / barLength) + (std::fmod(time, barLength) > 0.5);
    return bars < 1 ? 4 : static_cast<float>(std::min<double>(bars * barLength, longestPattern));
}

void restore(SliceEvent& event, const NoteExtras& extras) {
    event.pitch = extras.pitch;
    event.decay = extras.decay;
    event.filter = extras.filter;
    event.pan = extras.pan;
    event.set(SliceEvent::Reversed, extras.reverse > 0);
}

}  // namespace

std::optional<SlicePattern> patternOfLoop(const BeatAnalysis& beats, SliceTags& tags) {
    if (beats.sliceCount() > mostSlices) return {};
    float last = 0;
    for (int i = 0; i < beats.sliceCount(); ++i)
        if (beats.positions[i] <= longestPattern) last = beats.positions[i];
    SlicePattern pattern{{0, loopEndAfter(last, 4)}, {}};
    for (int i = 0; i < beats.sliceCount(); ++i) {
        if (!(beats.positions[i] + roomForSlice < pattern.loop.end)) continue;
        const auto tag = static_cast<std::int32_t>(beats.slices[i].flags);
        tags[pattern.count()] = static_cast<std::uint8_t>(tag);
        pattern.insert({.position = beats.positions[i], .slice = pattern.count(), .tag = tag});
    }
    return pattern;
}

SlicePattern SliceImport::read(const MidiFileReader& file, double barLength, SliceTags* tags) {
    const std::vector<NoteExtras> kept = std::exchange(extras, {});
    std::vector<double> times;
    std::size_t notes = 0;
    for (const MidiFileEvent& event : file.tracks[0]) {
        if (isNoteOn(event) || isNoteOff(event)) times.push_back(event.time);
        notes += isNoteOn(event);
    }
    if (times.empty()) return {};
    const bool restores = notes == kept.size(), hasTwoChannels = tags || file.sequenceName == ownSequenceName;
    const double origin = restores ? 0 : times.front() - std::fmod(times.front(), barLength);

    SlicePattern pattern{{0, loopEndAfter(times.back() - origin, barLength)}, {}};
    std::size_t nextExtras = 0;
    for (const MidiFileEvent& event : file.tracks[0]) {
        const double time = event.time - origin;
        if (isTag(event) && time + 0.05 < pattern.loop.end) tag = event.data2;
        if (!isNoteOn(event)) continue;
        const int channel = hasTwoChannels ? event.status & 0x0F : 0;
        SliceEvent slice{.position = static_cast<float>(time),
                         .slice = 128 * channel + event.data1 - firstSliceNote,
                         .tag = tag,
                         .level = static_cast<float>(event.data2) / 127};
        if (restores) restore(slice, kept[nextExtras++]);
        if (slice.slice < 0 || channel > 1 || time + roomForSlice >= pattern.loop.end) continue;
        if (!pattern.events.empty() && time - pattern.events.back().position <= 0.02) continue;  // one of a chord
        if (const int index = pattern.insert(slice); index >= 0 && tags)
            (*tags)[index] = static_cast<std::uint8_t>(tag);
    }
    return pattern;
}

void readTags(const MidiFileReader& file, SliceTags& tags) {
    std::size_t slice = 0;
    for (const MidiFileEvent& event : file.tracks[0])
        if (isTag(event) && slice < tags.size()) tags[slice++] = event.data2;
}

Image exportPattern(const SlicePattern& pattern, const SliceTags& tags, double tempo) {
    const SliceEvent* last = nullptr;
    for (const SliceEvent& event : pattern.events)
        if (isHeard(pattern, event)) last = &event;
    if (!last) return {};
    MidiFileWriter writer = beginSequenceFile("SliceSequencer exported MIDI", tempo);
    double written = 0;
    const auto goTo = [&](double time) {
        writer.advance(std::max(time - written, 0.0));
        written = std::max(time, written);
    };
    for (int i = 0; i < pattern.count(); ++i) {
        const SliceEvent& event = pattern.events[i];
        if (!isHeard(pattern, event)) continue;
        const int channel = (firstSliceNote + event.slice) / 128, note = (firstSliceNote + event.slice) % 128;
        goTo(event.position);
        writer.writeEvent(MidiEvent::Controller + channel, MidiController::SliceTag,
                          tags[event.slice] < 128 ? tags[event.slice] : 0);
        writer.writeEvent(MidiEvent::NoteOn + channel, note, std::max(event.velocity(), 1));
        const float end = &event == last ? longestPattern : pattern.events[i + 1].position;
        goTo(std::min(end, pattern.loop.end - 0.01f));
        writer.writeEvent(MidiEvent::NoteOff + channel, note, 0);
    }
    return finishSequenceFile(writer);
}

std::vector<NoteExtras> extrasOf(const SlicePattern& pattern, double editGrid) {
    std::vector<NoteExtras> extras;
    for (const SliceEvent& event : pattern.events)
        if (isHeard(pattern, event))
            extras.push_back({.pitch = event.pitch,
                              .decay = event.decay,
                              .filter = event.filter,
                              .pan = event.pan,
                              .reverse = event.get(EventValue::Reverse),
                              .grid = static_cast<float>(editGrid)});
    return extras;
}

}  // namespace Zov::N4::slices
