#include "engine/modules/midi/chords/ChordSeqRandomize.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "engine/patterns/randomizing.h"

namespace Zov::N4::chords {
namespace {

using Track = std::vector<Step>;

constexpr double straightGrids[] = {0.25, 0.25, 0.25, 0.5, 0.5, 0.75, 1, 1.5};
constexpr double tripletGrids[] = {1.0 / 6, 1.0 / 6, 1.0 / 3, 1.0 / 3, 2.0 / 3, 1};
constexpr int pickDivisors[] = {1, 2, 3, 4, 8}, strumDivisors[] = {2, 3, 4, 6, 8};

// Three tracks of single notes, one of strums, and three more of single notes that the first three borrow from. The
// first of those is played too.
constexpr int strumTrack = 3, firstDonor = 4, trackCount = 7;

int drawUpTo(int last, Noise& noise) {  // 0 and `last` are half as likely as the others
    return static_cast<int>(noise.unit() * static_cast<float>(last) + 0.5f);
}

template <typename Value>
Value drawFrom(std::span<const Value> values, Noise& noise) {
    return values[drawUpTo(static_cast<int>(values.size()) - 1, noise)];
}

// What new steps take over from the pattern.
struct Manner {
    explicit Manner(const Track& steps) {
        if (steps.empty()) return;
        int sum = 0, votes = 0;
        for (const Step& step : steps) {
            sum += step.velocity;
            const auto offGrid = [&](double grid) { return std::abs(std::remainder(step.start, grid)); };
            votes += offGrid(1.0 / 6) < offGrid(0.25) - 1e-4 ? 1 : -1;
        }
        const auto count = static_cast<int>(steps.size());
        velocity = sum / count;
        for (const Step& step : steps)
            deviation += static_cast<float>(std::abs(step.velocity - velocity)) / static_cast<float>(count);
        triplets = votes > 0;
    }

    int velocity = 100;
    float deviation = 0;
    bool triplets = false;
};

Track drawTrack(int number, const Manner& manner, Noise& noise) {
    const double grid =
        manner.triplets ? drawFrom<double>(tripletGrids, noise) : drawFrom<double>(straightGrids, noise);
    const int divisor =
        drawFrom<int>(number == strumTrack || number == firstDonor ? strumDivisors : pickDivisors, noise);
    const int phase = drawUpTo(3, noise);
    double length = grid;
    if (int halvings = drawUpTo(4, noise); noise.unit() > 0.5f)
        for (; halvings > 0 && length > 0.3; --halvings) length /= 2;

    Track track;
    for (int place = 0; (place + 1) * grid < ChordPattern::longest - 1e-6; ++place) {
        if ((place + phase) % divisor != 0) continue;
        const int stepClass = number != strumTrack ? number % firstDonor : noise.unit() > 0.5f ? 3 : 4;
        const int velocity = manner.velocity - static_cast<int>((0.25f - noise.unit() / 2) * manner.deviation);
        track.push_back({static_cast<float>(place * grid), static_cast<float>(place * grid + length - 0.0001),
                         codeOfClass(stepClass), static_cast<std::uint8_t>(std::clamp(velocity, 1, 127))});
    }
    return track;
}

void takeNearest(Step& step, const Track& donor) {
    const auto nearest =
        std::ranges::min_element(donor, {}, [&](const Step& other) { return std::abs(other.start - step.start); });
    if (nearest != donor.end()) step = *nearest;
}

void snapTrack(Track& track, const Track& donor, Noise& noise) {  // every fifth step
    const int phase = drawUpTo(5, noise);
    for (std::size_t i = 0; i < track.size(); ++i)
        if ((phase + i) % 5 == 0) takeNearest(track[i], donor);
}

void dedupeTrack(Track& track) {
    ChordPattern steps{.loop = {}, .steps = std::move(track)};
    steps.resolveOverlaps();
    track = std::move(steps.steps);
}

void mixTracks(Track& existing, const Track& drawn, float share, Noise& noise) {
    if (noise.unit() * share > 0.5f)
        existing = drawn;
    else if (share <= 0.5f)
        for (Step& step : existing)
            if (share > noise.unit()) takeNearest(step, drawn);
}

void generate(ChordPattern& pattern, float depth, Noise& noise) {
    float end = pattern.loop.end;
    if (!pattern.steps.empty()) {
        const float last = std::ranges::max(pattern.steps, {}, &Step::end).end;
        end = std::min(4 * std::floor(last / 4) + 4, ChordPattern::longest);
    }
    Track played = pattern.steps;
    std::erase_if(played, [](const Step& step) { return step.code == 0; });
    const Manner manner(played);

    std::array<Track, trackCount> drawn;
    for (int number = 0; number < trackCount; ++number) drawn[number] = drawTrack(number, manner, noise);
    for (int number = 0; number < strumTrack; ++number)
        if (noise.unit() > 0.5f) snapTrack(drawn[number], drawn[firstDonor + number], noise);

    Track result;
    for (int stepClass = 0; stepClass < stepClassCount; ++stepClass) {
        dedupeTrack(drawn[stepClass]);
        Track track = drawn[stepClass];
        if (!pattern.steps.empty() && depth < 1) {
            track = played;
            std::erase_if(track, [&](const Step& step) { return classOfCode(step.code) != stepClass; });
            mixTracks(track, drawn[stepClass], 0.4f + noise.unit() * (0.4f * depth + 0.1f), noise);
            dedupeTrack(track);
        }
        std::ranges::copy_if(track, std::back_inserter(result), [end](const Step& step) { return step.start < end; });
    }
    dedupeTrack(result);
    result.resize(std::min<std::size_t>(result.size(), ChordPattern::capacity));
    pattern.steps = std::move(result);
}

}  // namespace

void ChordSeqRandomize::apply(ChordPattern& pattern, Noise& noise) const {
    const auto depth = static_cast<float>(remotenessOf(amount));
    if (arpeggio) generate(pattern, depth, noise);
    for (Step& step : pattern.steps) {
        if (step.code == 0) continue;
        if (velocities) {
            const float change = (noise.unit() - 0.5f) * depth, velocity = step.velocity;
            step.velocity = static_cast<std::uint8_t>(
                std::max(velocity + change * (change >= 0 ? 127 - velocity : velocity), 1.0f));
        }
        if (strums && depth > 0.2f && classOfCode(step.code) >= 3)
            step.strum = static_cast<std::uint8_t>(drawUpTo(2, noise));
    }
}

}  // namespace Zov::N4::chords
