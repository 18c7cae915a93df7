#include "engine/modules/instruments/players/SliceList.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstring>

#include "engine/content/BeatAnalysis.h"
#include "engine/content/WaveformOverview.h"
#include "framework/MidiEvent.h"
#include "framework/text.h"

namespace Zov::N4 {
namespace {

// The strongest attacks when there are more than a list may hold; the first slice always stays.
std::vector<int> chooseSlices(const BeatAnalysis& beats) {
    std::vector<int> chosen(beats.sliceCount());
    for (int i = 0; i < beats.sliceCount(); ++i) chosen[i] = i;
    if (beats.sliceCount() <= mostSlices) return chosen;
    std::nth_element(chosen.begin() + 1, chosen.begin() + mostSlices, chosen.end(),
                     [&](int a, int b) { return beats.slices[a].attack > beats.slices[b].attack; });
    chosen.resize(mostSlices);
    std::ranges::sort(chosen);
    return chosen;
}

float finite(float value, float low, float high, float otherwise) {
    return std::isfinite(value) ? std::clamp(value, low, high) : otherwise;
}

void bound(std::vector<Slice>& slices, Sample* sample) {
    float before = 0;
    for (Slice& slice : slices) {
        slice.position = before = std::max(finite(slice.position, 0, 1e6f, before), before);
        slice.tail = finite(slice.tail, 0, 0.35f, 0);
        slice.tag = std::clamp(slice.tag, 0, 2);
        slice.pitch = finite(slice.pitch, 0, 1, 0.5f);
        slice.cutoff = finite(slice.cutoff, 0, 2, 1);
        slice.reso = finite(slice.reso, 0, 1, 0);
        slice.decay = finite(slice.decay, 0, 2, 1);
        slice.lev = finite(slice.lev, 0, 1, 0.5f);
        slice.pan = finite(slice.pan, 0, 1, 0.5f);
        slice.reserved = 0;
        slice.content = sample;
        if (&slice == &slices.back()) break;
        slice.cue = std::clamp(slice.cue, 0, sample->frames);
        slice.start = std::clamp(slice.start, 0, sample->frames - 1);
        slice.end = std::clamp(slice.end, slice.start + 1, sample->frames);
        slice.rev = std::clamp(slice.rev, slice.start, slice.end);
    }
    slices.back().cue = slices.back().start = slices.back().end = sample->frames;
}

int fadeFramesOf(const Sample& sample) {
    return std::max(4, 2 * static_cast<int>(sample.rate * 0.0005f));
}

void fitTail(Slice& slice, int guess, int fadeFrames) {
    slice.rev = guess;
    slice.tail = BeatAnalysis::findSliceStart(*slice.content, slice.start, slice.rev, fadeFrames);
}

}  // namespace

SliceList::SliceList(content::Ref<N4ContentItem> loaded)
    : item(std::move(loaded)), sample(item->sample()), fadeFrames(fadeFramesOf(*sample)) {
    const BeatAnalysis& beats = sample->analysis<BeatAnalysis>();
    tempo = beats.tempo;
    std::vector<int> chosen = chooseSlices(beats);
    chosen.push_back(beats.sliceCount());
    for (std::size_t i = 0; i + 1 < chosen.size(); ++i) {
        const BeatAnalysis::Slice &found = beats.slices[chosen[i]], &next = beats.slices[chosen[i + 1]];
        Slice slice{
            .position = beats.positions[chosen[i]], .cue = found.onset, .start = found.onset, .end = next.onset};
        slice.tag = found.flags & BeatAnalysis::Mid ? 1 : found.flags & BeatAnalysis::Low ? 0 : 2;
        slice.content = sample;
        fitTail(slice, next.boundary, fadeFrames);
        slices.push_back(slice);
    }
    slices.push_back({.position = beats.positions.back()});
    bound(slices, sample);
}

SliceList::SliceList(const SliceList& other, std::vector<Slice> changed, content::Ref<N4ContentItem> next)
    : item(next ? std::move(next) : content::share(other.item)),
      sample(item->sample()),
      tempo(other.tempo),
      fadeFrames(fadeFramesOf(*sample)),
      slices(std::move(changed)) {
    bound(slices, sample);
}

// Text.

std::string writeSlices(const SliceList& list) {
    // Single precision on both ways brings the same numbers back at every save.
    const auto millionths = [](float beats) { return static_cast<long long>(beats * 1000000.f); };
    char line[200];
    formatString(line, sizeof line, "v30 %d slices %lld uBeats: uBeat cue start end rev tail tag lev mute path",
                 list.count(), millionths(list.length()));
    std::string text = line;
    for (const Slice& slice : std::span(list.slices).first(list.count())) {
        formatString(line, sizeof line, "\r\n%8lld %6d %6d %6d %6d %d %d %d %d\t", millionths(slice.position),
                     slice.cue, slice.start, slice.end, slice.rev, static_cast<int>(slice.tail * 1000), slice.tag,
                     static_cast<int>(slice.lev * 1000), slice.mute ? 1 : 0);
        text += line;
        text += list.item->path();
    }
    return text;
}

namespace {

// Takes the next whole number off the text; false, and 0, when something else stands there.
bool takeNumber(std::string_view& text, auto& number) {
    text.remove_prefix(std::min(text.find_first_not_of(" \t"), text.size()));
    const auto result = std::from_chars(text.data(), text.data() + text.size(), number);
    if (result.ec != std::errc()) {
        number = 0;
        return false;
    }
    text.remove_prefix(result.ptr - text.data());
    return true;
}

}  // namespace

std::unique_ptr<SliceList> readSlices(const SliceList& list, std::string_view text) {
    if (text.size() < 8) return nullptr;
    std::string_view head = text.substr(1);
    int version, count;
    long long length, position;  // millionths of a beat
    if (!takeNumber(head, version) || !takeNumber(head, count)) return nullptr;
    if (version < 30 || version > 39 || count < 1 || count > mostSlices) return nullptr;
    head.remove_prefix(std::min(head.find_first_not_of(' '), head.size()));
    head.remove_prefix(std::min(head.find(' '), head.size()));  // the word "slices"
    if (!takeNumber(head, length)) length = 8000000;

    const auto isControl = [](char c) { return static_cast<unsigned char>(c) < 0x20; };
    const auto skipLine = [&] { text.remove_prefix(std::ranges::find_if(text, isControl) - text.begin()); };
    skipLine();
    std::vector<Slice> slices(count + 1);
    for (Slice& slice : std::span(slices).first(count)) {
        while (!text.empty() && text[0] > 0 && text[0] <= 0x20) text.remove_prefix(1);
        int tail, lev, mute;
        takeNumber(text, position);
        for (int* number : {&slice.cue, &slice.start, &slice.end, &slice.rev, &tail, &slice.tag, &lev, &mute})
            takeNumber(text, *number);
        slice.position = static_cast<float>(position) * 0.000001f;
        slice.tail = static_cast<float>(tail) * 0.001f;
        slice.lev = static_cast<float>(lev) * 0.001f;
        slice.mute = mute != 0;
        // The path, which isn't needed: a list belongs to one sample.
        const std::size_t tab = text.find('\t');
        text.remove_prefix(tab == text.npos ? text.size() : tab + 1);
        skipLine();
    }
    slices.back().position = static_cast<float>(length) * 0.000001f;
    return std::make_unique<SliceList>(list, std::move(slices));
}

// Edits.

// The frame that a slice plays at a beat. Its neighbours don't tell: they may be gone, or lie anywhere in the sample.
static int frameAt(const SliceList& list, int index, double beat) {
    const Slice& slice = list.slices[index];
    const double length = list.slices[index + 1].position - slice.position;
    const double way = length > 0 ? std::clamp((beat - slice.position) / length, 0.0, 1.0) : 0;
    return slice.start + static_cast<int>((slice.end - slice.start) * way);
}

std::unique_ptr<SliceList> splitSlice(const SliceList& list, double place) {
    const auto& old = list.slices;
    const double beat = list.length() * place;
    if (list.count() >= mostSlices || !(beat < list.length() && beat > old[0].position)) return nullptr;
    std::vector<Slice> slices = old;
    const auto next = std::ranges::find_if(slices, [&](const Slice& slice) { return slice.position >= beat; });
    const int index = static_cast<int>(next - slices.begin()) - 1;
    Slice added = slices[index];
    added.position = static_cast<float>(beat);
    added.cue = added.start = frameAt(list, index, beat);
    slices[index].end = slices[index].rev = added.start;
    slices.insert(next, added);
    return refitTail({list, std::move(slices)}, index);
}

std::unique_ptr<SliceList> deleteSlice(const SliceList& list, double place, int& index) {
    const double beat = list.length() * place;
    if (list.count() < 1 || !(beat < list.length())) return nullptr;
    std::vector<Slice> slices = list.slices;
    index = 0;
    while (index + 1 < list.count() && beat > slices[index + 1].position) ++index;
    if (index > 0) {  // its sound joins the slice before
        slices[index - 1].end = slices[index].end;
        slices[index - 1].rev = slices[index].rev;
    }
    slices.erase(slices.begin() + index);
    return std::make_unique<SliceList>(list, std::move(slices));
}

std::unique_ptr<SliceList> cropSlices(const SliceList& list, double from, double to) {
    const double length = list.length();
    if (list.count() < 1 || !(length > 0) || !(from >= 0 && from < to && to <= 1)) return nullptr;
    const double start = length * from, end = length * to, margin = 0.005 * list.sample->rate / list.sample->frames;
    int first = 0, last = list.count() - 1;
    while (first <= last && list.slices[first + 1].position <= start + margin) ++first;
    while (first <= last && list.slices[last].position >= end - margin) --last;
    if (first > last) return nullptr;
    std::vector<Slice> slices(&list.slices[first], &list.slices[last] + 1);
    // A later one stays behind the gap that a deleted slice has left.
    if (slices.front().position < start + margin) slices.front().position = static_cast<float>(start);
    slices.front().cue = slices.front().start = frameAt(list, first, start);
    slices.back().end = frameAt(list, last, end);
    slices.push_back({.position = static_cast<float>(end)});
    for (Slice& slice : slices) slice.position -= static_cast<float>(start);
    return refitTail({list, std::move(slices)}, last - first);
}

std::unique_ptr<SliceList> replaceSlice(const SliceList& list, int index, Slice changed) {
    if (index < 0 || index >= list.count()) return nullptr;
    const Slice& old = list.slices[index];
    changed.position = old.position;
    changed.cue = old.cue;
    changed.start = old.start;
    std::vector<Slice> slices = list.slices;
    for (Slice& slice : std::span(slices).first(list.count()))
        if (std::abs(slice.position - changed.position) < 0.001f) slice = changed;
    return std::make_unique<SliceList>(list, std::move(slices));
}

std::unique_ptr<SliceList> stretchSlices(const SliceList& list, float factor) {
    std::vector<Slice> slices = list.slices;
    for (Slice& slice : slices) slice.position *= factor;
    return std::make_unique<SliceList>(list, std::move(slices));
}

std::unique_ptr<SliceList> refitTail(const SliceList& list, int index) {
    std::vector<Slice> slices = list.slices;
    if (index >= 0 && index < list.count()) fitTail(slices[index], slices[index].end, list.fadeFrames);
    return std::make_unique<SliceList>(list, std::move(slices));
}

// MIDI.

std::string exportSlices(const SliceList& list, int lastNote) {
    if (list.count() < 1) return {};
    const auto* beats = static_cast<const BeatAnalysis*>(list.sample->find(BeatAnalysis::tag));
    const int found = beats ? beats->sliceCount() : 0;
    MidiFileWriter writer(std::max(2048, 128 + 16 * list.count()));
    writer.begin("Slice Sequence", nullptr);
    for (int i = 0, record = 0; i < list.count(); ++i) {
        const Slice& slice = list.slices[i];
        const int note = 48 + i, channel = note / 128;
        while (record < found && beats->slices[record].onset < slice.start) ++record;
        int flags = 0;
        if (record < found && beats->slices[record].onset == slice.start)
            flags = beats->slices[record].flags ? static_cast<int>(beats->slices[record].flags) : -1;
        int value = 0;
        if (flags >= 0) {
            if (slice.tag == 0) value = (flags & 3) == 1 ? flags : 1;
            if (slice.tag == 1) value = flags & 2 ? flags : 2;
            if (slice.tag == 2) value = flags & 3 ? 4 : flags;
        }
        writer.writeEvent(MidiEvent::Controller + channel, MidiController::SliceTag, value);
        writer.writeEvent(MidiEvent::NoteOn + channel, note % 128, 100);
        if (note == lastNote) {
            writer.advance(list.length() - slice.position);
            break;
        }
        writer.advance(list.slices[i + 1].position - slice.position);
        writer.writeEvent(MidiEvent::NoteOn + channel, note % 128, 0);
    }
    return std::string(writer.finish());
}

// Drawing.

void drawSlices(const SliceList& list, const SliceView& view, std::span<std::uint32_t> cells) {
    std::ranges::fill(cells, 0);
    const double length = list.length(), start = view.start, end = view.start + view.length;
    if (!(length > 0) || !(end > start)) return;
    const WaveformOverview& overview = list.sample->analysis<WaveformOverview>();
    const auto cellAt = [&](double place) {
        return static_cast<int>(std::clamp((place - start) / (end - start), 0.0, 1.0) *
                                static_cast<double>(cells.size()));
    };
    for (int i = 0; i < list.count(); ++i) {
        const Slice& slice = list.slices[i];
        const double from = slice.position / length, to = list.slices[i + 1].position / length;
        if (from >= end || to <= start) continue;
        // The part of the sound that is in view.
        const double first = static_cast<double>(slice.start) / list.sample->frames;
        const double share = static_cast<double>(slice.end - slice.start) / list.sample->frames / (to - from);
        const double soundStart = first + std::max(start - from, 0.0) * share;
        const double soundEnd = first + (std::min(end, to) - from) * share;
        const int firstCell = cellAt(from), endCell = cellAt(to);
        if (soundStart >= soundEnd || firstCell >= endCell) continue;
        static_assert(sizeof(WaveformOverview::Range) == sizeof(std::uint32_t));
        std::vector<WaveformOverview::Range> ranges(endCell - firstCell);
        overview.render(static_cast<float>(soundStart), static_cast<float>(soundEnd - soundStart), view.gain,
                        endCell - firstCell, ranges.data());
        std::memcpy(&cells[firstCell], ranges.data(), ranges.size() * sizeof ranges[0]);
    }
}

}  // namespace Zov::N4
