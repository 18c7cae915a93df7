// A pattern of the chord sequencer: steps that say what to do with the chord, whichever it is.
#pragma once

#include <optional>

#include "engine/patterns/Image.h"
#include "engine/patterns/PhraseClock.h"

namespace Zov::N4::chords {

struct Step {
    static constexpr std::uint32_t muted = 1;  // among the flags

    float start = 0, end = 0;  // units
    std::uint8_t code = 0;     // see StepPicker
    std::uint8_t velocity = 100;
    std::uint8_t strum = 0;  // 0 upward and loose, 1 upward and even, 2 downward and even
    std::uint32_t flags = 0;

    bool isMuted() const { return flags & muted; }
    Step shiftedBy(double units) const;
};

// The five kinds of step that an editor offers: bass, middle note, top note, strum without the bass, full strum.
inline constexpr int stepClassCount = 5;
int classOfCode(int code);  // -1 for a code that is in none
std::uint8_t codeOfClass(int stepClass);

// As images hold steps: a start, and later an end of the same code.
struct ChordEvent {
    std::uint8_t status, code, velocity, strum;
    float time;
    std::uint32_t flags;
};
static_assert(sizeof(ChordEvent) == 12);

// Steps are in the order of their starts, and two of one code never overlap. Edits that don't fit change nothing.
struct ChordPattern {
    static constexpr int capacity = 256;
    static constexpr float longest = 16;      // what an editor reaches
    static constexpr float lastTime = 10000;  // what an import does
    static constexpr float shortStep = 0.03f;

    static std::optional<ChordPattern> read(ImageView image);
    Image image() const;
    // Of events in the order of time. A step lasts until the next event of its code, else to the loop's end.
    static ChordPattern ofEvents(const Loop& loop, std::span<const ChordEvent> events);

    int count() const { return static_cast<int>(steps.size()); }
    bool has(int index) const { return index >= 0 && index < count(); }

    // These answer the step's index afterwards; -1 when it is refused.
    int insertStep(float start, std::uint8_t code, std::uint8_t velocity);
    int moveStep(int index, float start, std::uint8_t code);

    void setLength(int index, float length);
    void copyToFourBars();
    std::vector<Step> copyBar(int bar) const;  // with times from the bar's start
    void pasteBar(int bar, const std::vector<Step>& copied);

    // Restores the order. Of two steps that overlap the later one goes, unless it is the favoured one, whose new index
    // is answered.
    int resolveOverlaps(int favoured = -1);

    Loop loop;
    std::vector<Step> steps = {};
};

}  // namespace Zov::N4::chords
