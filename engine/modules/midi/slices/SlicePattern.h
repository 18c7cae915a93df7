// One variation of the slice sequencer: which slice comes when, in order of time.
#pragma once

#include <array>
#include <cstdint>
#include <optional>

#include "engine/patterns/Image.h"
#include "engine/patterns/PhraseClock.h"

namespace Zov::N4::slices {

inline constexpr int mostSlices = 208;  // of a loop, and events of a pattern
inline constexpr float longestPattern = 16, latestPosition = 15.95f, shortestLoop = 0.25f;  // units

using SliceTags = std::array<std::uint8_t, mostSlices>;

// What an editor shows and draws of each event.
enum class EventValue { Level, Pitch, Filter, Decay, Pan, Reverse };

// As it stands in an image.
struct SliceEvent {
    enum Flag : std::int32_t { Muted = 1, Reversed = 4 };

    float position = 0;  // units
    std::int32_t slice = 0, tag = 0, flags = 0;
    float level = 0.78f;
    float pitch = 0;  // -1..1: two octaves down to two up
    float pan = 0;    // -1..1
    float filter = 1, decay = 1;
    std::int32_t reserved[3] = {};

    bool has(Flag flag) const { return flags & flag; }
    void set(Flag flag, bool on) { flags = on ? flags | flag : flags & ~flag; }
    float get(EventValue which) const;  // 0..1
    void set(EventValue which, float value);
    int velocity(int full = 127) const { return static_cast<int>(level * static_cast<float>(full) + 0.001f); }
};
static_assert(sizeof(SliceEvent) == 48);

struct SlicePattern {
    Loop loop;
    std::vector<SliceEvent> events;

    // Nothing for an image whose count or length can't be. Values are brought into their ranges; a loop that can't be
    // becomes 0..4.
    static std::optional<SlicePattern> read(ImageView image);
    Image image() const;

    int count() const { return static_cast<int>(events.size()); }
    bool has(int index) const { return index >= 0 && index < count(); }
    int insert(const SliceEvent& event);  // behind those of the same time; its index, or -1 when there is no room

    // Both keep the shortest loop.
    void setLoopStart(float start);
    void setLoopEnd(float end);
    void doubleLoop();  // where there is room

    // The loop that it plays was cut anew.
    void sliceAdded(int slice, float position);
    void sliceDeleted(int slice);
    void sliceMoved(int slice, float position);

private:
    bool isStraight() const;  // every slice once, in their order
};

}  // namespace Zov::N4::slices
