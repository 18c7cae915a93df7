#include "engine/modules/midi/polyPhrase/PlayedPhrase.h"

namespace Zov::N4::polyPhrase {

float Step::velocity(float own, const RepeatSettings& settings) const {
    if (repeatCount < 2) return own;
    const auto progress = [this](int count) { return static_cast<float>(count) / static_cast<float>(repeatCount - 1); };
    const auto towards = [&](float share) { return own * (1 + (share - 1) * settings.depth); };
    switch (settings.mode) {
        case RepeatSettings::AllEqual: break;
        case RepeatSettings::Decrease:  // each from the one before
            for (int i = 1; i <= repeat; ++i) own = towards(1 - progress(i));
            break;
        case RepeatSettings::Increase: return towards(progress(repeat));
        case RepeatSettings::AltOn: return repeat % 2 == 0 ? towards(0.2f) : own;
        case RepeatSettings::AltOff: return repeat % 2 == 1 ? towards(0.2f) : own;
    }
    return own;
}

PlayedPhrase::PlayedPhrase(const PolyPhrase& phrase) : loop(phrase.loop) {
    for (int place = 0; place < phrase.count(); ++place) notes.push_back({phrase.notes[place], place});
    std::ranges::stable_sort(notes, {}, &Note::start);
}

int PlayedPhrase::indexFrom(double start) const {
    return static_cast<int>(std::ranges::lower_bound(notes, start, {}, &Note::start) - notes.begin());
}

int PlayedPhrase::placeOf(float start, int pitch) const {
    for (auto note = notes.begin() + indexFrom(start); note != notes.end() && note->start == start; ++note)
        if (note->pitch == pitch) return note->place;
    return -1;
}

// Repeats stand on the lines of their grid; only the note's own start and end stay where they are.
std::optional<Step> PlayedPhrase::stepFrom(int index, double from, const RepeatSettings& settings) const {
    const Note& note = notes[index];
    const double interval = settings.interval;
    const int firstLine = static_cast<int>(note.start / interval + 0.5);
    const int count =
        note.length > interval ? std::max(static_cast<int>(note.end() / interval + 0.5) - firstLine, 1) : 1;
    const auto startOf = [&](int repeat) { return repeat == 0 ? note.start : (firstLine + repeat) * interval; };

    int repeat = std::max(static_cast<int>(from / interval) - firstLine - 1, 0);
    while (repeat < count && startOf(repeat) < from) ++repeat;
    if (repeat >= count) return {};
    const double start = startOf(repeat), end = repeat + 1 < count ? startOf(repeat + 1) : note.end();
    return Step{index, start, std::min(end, start + settings.longest), repeat, count};
}

std::optional<Step> PlayedPhrase::first(const RepeatSettings& settings) const {
    const auto step = earliest(loop.start, settings, [](double, int) { return true; });
    return step && step->start < loop.end - 0.05 ? step : std::nullopt;
}

std::optional<Step> PlayedPhrase::after(const Step& step, const RepeatSettings& settings) const {
    return earliest(step.start, settings,
                    [&step](double start, int index) { return start > step.start || index > step.index; });
}

}  // namespace Zov::N4::polyPhrase
