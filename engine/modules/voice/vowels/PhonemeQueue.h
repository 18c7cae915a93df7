// Words as a text tells them, and their way into time: stops, lead-ins and glides as a mouth would make them.
#pragma once

#include <array>
#include <optional>
#include <string_view>
#include <vector>

#include "engine/modules/voice/vowels/phonemes.h"

namespace Zov::N4 {

struct PhonemeStep {
    int delay = 0;  // after the step before: ms in a sequence, frames in the queue
    int glide = 0;  // about the ms in which the mouth gets there
    int phoneme = stopPhoneme;
};
using PhonemeSequence = std::vector<PhonemeStep>;

PhonemeSequence defaultSequence();  // "la"
// Triples of phoneme, glide and the ms until the next: "l 10 80 ah 25 0". Any text is one; what the last triple leaves
// out comes from the default.
PhonemeSequence parseSequence(std::string_view text);

// Belongs to the audio thread.
class PhonemeQueue {
public:
    void reset(float sampleRate);

    // A consonant is held for `stopMs`, or without one for its own time.
    void add(PhonemeStep step, std::optional<int> stopMs);
    void clear() { count_ = 0; }
    bool isEmpty() const { return count_ == 0; }

    std::optional<PhonemeStep> takeDue();
    int advance(int frames);  // by so many frames, or fewer when a step comes due before; answers how many

private:
    void push(int delayMs, int glide, int phoneme);

    std::array<PhonemeStep, 256> steps_;  // enough for the longest sequence; what doesn't fit is dropped
    std::size_t first_ = 0, count_ = 0;
    int lastPhoneme_ = stopPhoneme;
    double sampleRate_ = 0;
};

}  // namespace Zov::N4
