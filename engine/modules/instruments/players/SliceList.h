// The slices of a sample, and everything that can be done to them: each operation answers a new list.
#pragma once

#include <span>

#include "engine/content/content.h"
#include "engine/patterns/MidiFile.h"

namespace Zov::N4 {

// Editors read it as it stands.
struct Slice {
    float position = 0;                        // beats from the start of the list
    std::int32_t cue = 0, start = 0, end = 0;  // frames: where it was found, and what is played
    std::int32_t rev = 0;                      // frame where a lengthened slice turns back
    float tail = 0;                            // length of what is then played backwards, as a share of the slice
    std::int32_t tag = 0;                      // 0 low, 1 mid, 2 high
    std::uint8_t mute = 0, reserved = 0;
    float pitch = 0.5f, cutoff = 1, reso = 0, decay = 1, lev = 0.5f, pan = 0.5f;
    Sample* content = nullptr;
};

struct SliceList : content::RetireNode {
    // From the beat analysis, which is made if need be.
    explicit SliceList(content::Ref<N4ContentItem> sample);
    // Other slices, the last one closing the list, of the same sample or another one. Brings them into the bounds that
    // voices rely on: positions never fall, 0 <= start < end <= frames, start <= rev <= end.
    SliceList(const SliceList& other, std::vector<Slice> changed, content::Ref<N4ContentItem> sample = nullptr);

    int count() const { return static_cast<int>(slices.size()) - 1; }
    float length() const { return slices.back().position; }  // beats

    content::Ref<N4ContentItem> item;
    Sample* sample;
    float tempo;     // that the analysis found
    int fadeFrames;  // where a slice turns back, about a millisecond
    std::vector<Slice> slices;
};

constexpr int mostSlices = 1000;

// The text form: version, number and length, then a line for each slice.
std::string writeSlices(const SliceList& list);
std::unique_ptr<SliceList> readSlices(const SliceList& list, std::string_view text);

// Null when nothing can be changed there. Places are shares 0..1 of the list's length.
std::unique_ptr<SliceList> splitSlice(const SliceList& list, double place);
std::unique_ptr<SliceList> deleteSlice(const SliceList& list, double place, int& index);
std::unique_ptr<SliceList> cropSlices(const SliceList& list, double from, double to);
// Gives the slices at the same position the settings of `changed`.
std::unique_ptr<SliceList> replaceSlice(const SliceList& list, int index, Slice changed);
std::unique_ptr<SliceList> stretchSlices(const SliceList& list, float factor);
// Finds anew where a slice turns back.
std::unique_ptr<SliceList> refitTail(const SliceList& list, int index);

// Each slice as a note from 48 on, after controller 119 with its class. Notes go on in the next channel after 127.
std::string exportSlices(const SliceList& list, int lastNote);

// Minimum and maximum of the waveform in each cell, along the time axis of the list.
struct SliceView {
    double start = 0, length = 1;  // shares of the list's length
    float gain = 65536;
};
void drawSlices(const SliceList& list, const SliceView& view, std::span<std::uint32_t> cells);

}  // namespace Zov::N4
