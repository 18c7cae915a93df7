#include "engine/modules/midi/chords/StepPicker.h"

#include <algorithm>
#include <utility>

namespace Zov::N4::chords {
namespace {

// clang-format off
// Four that only move the pointer, from low to high, and two that play: the places that each takes in turn, by the
// number of notes.
enum { Bass, Low, Middle, High, PlayedMiddle, PlayedHigh, SequenceCount };
constexpr std::uint8_t sequences[voiceCount][SequenceCount][4] = {
    {{0, 0, 0, 0}, {0, 0, 0, 0}, {0, 0, 0, 0}, {0, 0, 0, 0}, {0, 0, 0, 0}, {0, 0, 0, 0}},
    {{0, 0, 0, 0}, {1, 1, 1, 1}, {1, 1, 1, 1}, {1, 1, 1, 1}, {1, 1, 1, 1}, {1, 1, 1, 1}},
    {{0, 0, 0, 0}, {1, 1, 1, 1}, {1, 1, 1, 1}, {2, 2, 2, 2}, {1, 1, 1, 1}, {2, 2, 2, 2}},
    {{0, 0, 0, 0}, {1, 1, 1, 1}, {1, 2, 1, 2}, {3, 3, 3, 3}, {1, 2, 1, 2}, {3, 3, 3, 3}},
    {{0, 0, 0, 0}, {1, 1, 1, 1}, {1, 2, 1, 2}, {3, 4, 3, 4}, {1, 2, 1, 2}, {3, 4, 3, 4}},
    {{0, 1, 0, 1}, {1, 1, 1, 1}, {2, 3, 2, 3}, {4, 5, 4, 5}, {1, 2, 3, 2}, {4, 5, 4, 5}},
    {{0, 1, 0, 1}, {1, 1, 1, 1}, {2, 3, 4, 3}, {5, 6, 5, 6}, {1, 2, 3, 2}, {4, 5, 6, 5}},
};
constexpr int counterOfSequence[SequenceCount] = {0, 0, 1, 2, 1, 2};
// clang-format on

}  // namespace

int Touch::velocityOf(const Step& step, Noise& noise) const {
    constexpr int neutralKey = 90;  // leaves a step's velocity as it is
    const auto played = static_cast<float>(std::min(127, step.velocity * keyVelocity / neutralKey));
    return std::clamp(static_cast<int>((1 - humanize) * played + humanize * noise.unit() * 127), 1, 127);
}

void StepPicker::alternate(int sequence, int count) {
    int& turn = turns_[counterOfSequence[sequence]];
    pointer_ = sequences[count - 1][sequence][std::exchange(turn, (turn + 1) % 4)];
}

void StepPicker::movePointer(int code, int count, Noise& noise) {
    const int top = count - 1, aboveBass = std::min(1, top);
    const auto round = [&](int by) { return (pointer_ + by + 2 * count) % count; };
    const auto drawn = [&](int choices) {
        return static_cast<int>(noise.unit() * (static_cast<float>(choices) - 0.1f));
    };
    pointer_ %= count;  // it may come from a larger chord
    // clang-format off
    switch (code) {
        case 10: case 11: alternate(PlayedMiddle, count); break;
        case 12: case 13: alternate(PlayedHigh, count); break;
        case 36: pointer_ = 0; break;
        case 37: pointer_ = aboveBass; break;
        case 38: pointer_ = top; break;
        case 39: pointer_ = std::max(top - 1, 0); break;
        case 40: case 41: pointer_ = round(code - 39); break;
        case 42: case 43: pointer_ = round(41 - code); break;
        case 44: case 45: pointer_ = std::max(round(code - 43), aboveBass); break;  // the same four without the bass
        case 46: case 47: pointer_ = round(45 - code) > 0 ? round(45 - code) : top; break;
        case 48: case 49: case 50: case 51: alternate(Bass + code - 48, count); break;
        case 52: pointer_ = drawn(count); break;
        case 53: pointer_ = aboveBass + drawn(top); break;
        case 58:
            if (pointer_ == (falls_ ? 0 : top)) falls_ = !falls_;
            pointer_ = std::clamp(pointer_ + (falls_ ? -1 : 1), 0, top);
            break;
        default: break;
    }
    // clang-format on
}

StepPicker::Places StepPicker::placesOf(const Step& step, int count) const {
    const int code = step.code, top = count - 1, aboveBass = std::min(1, top);
    const auto from = [count](int first) {
        Places places;
        for (int place = first; place < count; ++place) places.push_back(place);
        return places;
    };
    const auto pointerAnd = [this](int other) {
        return other == pointer_ ? Places{pointer_} : Places{pointer_, other};
    };

    if (strums(code)) {
        Places places = from(code < 8 ? 1 : 0);
        if (step.strum >= 2) std::reverse(places.begin(), places.end());
        return places;
    }
    if (code >= 84 && code <= 94) return code - 84 < count ? Places{code - 84} : Places{};
    if ((code >= 10 && code <= 13) || (code >= 96 && code <= 101)) return {pointer_};
    // clang-format off
    switch (code) {
        case 8: case 9: return {0};
        case 60: case 61: return {pointer_};
        case 62: case 63: return pointerAnd((pointer_ + 1) % count);
        case 64: case 65: return pointerAnd((pointer_ + 2) % count);
        case 66: case 67: return pointerAnd(std::max((pointer_ + 1) % count, aboveBass));
        case 68: case 69: return pointerAnd(std::max((pointer_ + 2) % count, aboveBass));
        case 70: case 71: return pointerAnd(0);
        case 72: case 73: return pointerAnd(top);
        case 74: return from(0);
        case 75: return from(aboveBass);
        default: return {};
    }
    // clang-format on
}

StepPicker::Picks StepPicker::play(const Step& step, const Voicing& voicing, int root, const Touch& touch,
                                   Noise& noise) {
    Voicing notes{};
    const auto count = static_cast<int>(std::ranges::remove_copy(voicing, notes.begin(), 0).out - notes.begin());
    if (count == 0) return {};
    movePointer(step.code, count, noise);

    Picks picks;
    int loose = 0;
    bool reachedRoot = false;
    for (const int place : placesOf(step, count)) {
        int delay = 0;
        if (strums(step.code) && step.strum > 0) {
            delay = static_cast<int>(static_cast<double>(picks.size()) * touch.strumFrames);
        } else if (strums(step.code)) {  // the lowest root is on the beat, whatever lies below it
            if (notes[place] % 12 == root && !std::exchange(reachedRoot, true)) loose = 0;
            delay = loose;
            loose += static_cast<int>(0.5 * noise.unit() * touch.strumFrames);
        }
        picks.push_back({notes[place], delay});
    }
    return picks;
}

}  // namespace Zov::N4::chords
