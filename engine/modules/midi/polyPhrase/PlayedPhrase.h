// A phrase as the audio thread plays it: in order, step after step. Repeats are worked out from the notes as they come.
#pragma once

#include <algorithm>

#include "engine/modules/midi/polyPhrase/PolyPhrase.h"

namespace Zov::N4::polyPhrase {

struct RepeatSettings {
    enum Mode { AllEqual, Decrease, Increase, AltOn, AltOff };
    static constexpr double off = 10000;

    double interval = off, longest = off;  // units
    Mode mode = AllEqual;
    float depth = 0;

    bool operator==(const RepeatSettings&) const = default;
};

// A note, or one of its repeats.
struct Step {
    int index;  // among the played notes
    double start, end;
    int repeat, repeatCount;

    float velocity(float own, const RepeatSettings& settings) const;
};

class PlayedPhrase {
public:
    struct PlacedNote : Note {
        int place;  // in the edited phrase
    };

    PlayedPhrase() { notes.reserve(PolyPhrase::capacity); }  // so that assigning to it never allocates
    explicit PlayedPhrase(const PolyPhrase& phrase);

    // Of the steps in the loop that start at `from` or later, the earliest for which accepts(start, index).
    template <typename Accepts>
    std::optional<Step> earliest(double from, const RepeatSettings& settings, Accepts accepts) const;
    // With which each pass begins: none when the first one in the loop lies in its last 0.05 units.
    std::optional<Step> first(const RepeatSettings& settings) const;
    std::optional<Step> after(const Step& step, const RepeatSettings& settings) const;  // in the same pass

    int indexFrom(double start) const;          // of the first note that starts then or later
    int placeOf(float start, int pitch) const;  // -1 when there is no such note

    Loop loop;
    std::vector<PlacedNote> notes;

private:
    // The first step of a note that starts at `from` or later.
    std::optional<Step> stepFrom(int index, double from, const RepeatSettings& settings) const;
};

template <typename Accepts>
std::optional<Step> PlayedPhrase::earliest(double from, const RepeatSettings& settings, Accepts accepts) const {
    from = std::max<double>(from, loop.start);
    std::optional<Step> best;
    double limit = loop.end;
    for (int i = settings.interval < RepeatSettings::off ? 0 : indexFrom(from);
         i < static_cast<int>(notes.size()) && notes[i].start < limit; ++i) {
        if (notes[i].end() < from) continue;
        auto step = stepFrom(i, from, settings);
        while (step && step->start < limit && !accepts(step->start, i))
            step = stepFrom(i, step->start + slack, settings);
        if (!step || step->start >= limit) continue;
        best = step;
        limit = step->start;
    }
    return best;
}

}  // namespace Zov::N4::polyPhrase
