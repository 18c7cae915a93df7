#include "engine/content/BeatAnalysis.h"

#include <algorithm>
#include <cmath>
#include <span>

namespace Zov::N4 {
namespace {

constexpr int bandCount = 3;                                              // low, mid, high
constexpr float splits[] = {200, 2500};                                   // Hz
constexpr float blockTime = 0.003f, peakTime = 0.05f, firstTime = 0.03f;  // seconds

using Bands = std::array<float, bandCount>;  // mean power

// Cut into blocks of a few milliseconds, one after the other without gaps.
std::vector<Bands> measureBands(const Sample& sample, int blockFrames) {
    std::vector<Bands> blocks(sample.frames / blockFrames + 1);
    std::vector<float> mono(blockFrames);
    const auto coefficient = [&](float hz) { return std::exp(-6.2831853f * std::min(hz / sample.rate, 0.5f)); };
    const float keepLow = coefficient(splits[0]), keepMid = coefficient(splits[1]);
    float low = 0, mid = 0;
    for (std::size_t block = 0; block < blocks.size(); ++block) {
        const int start = static_cast<int>(block) * blockFrames, count = std::min(blockFrames, sample.frames - start);
        sumSampleBlocks(sample, start, count, mono.data());
        Bands sums{};
        for (int i = 0; i < count; ++i) {
            const float x = mono[i] + 1e-18f;  // the offset keeps silence out of the slow denormal numbers
            low = keepLow * low + (1 - keepLow) * x;
            mid = keepMid * mid + (1 - keepMid) * x;
            sums[0] += low * low;
            sums[1] += (mid - low) * (mid - low);
            sums[2] += (x - mid) * (x - mid);
        }
        for (int band = 0; band < bandCount; ++band) blocks[block][band] = sums[band] / blockFrames;
    }
    return blocks;
}

// How much louder each block is than the four before it, in natural logarithms added over the bands.
std::vector<float> computeAttacks(const std::vector<Bands>& blocks) {
    double power = 0;
    for (const Bands& block : blocks) power += block[0] + block[1] + block[2];
    const float floor = static_cast<float>(0.001 * power / blocks.size()) + 1e-20f;

    std::vector<float> attacks(blocks.size());
    for (std::size_t i = 0; i < blocks.size(); ++i)
        for (int band = 0; band < bandCount; ++band) {
            float before = 0;
            for (std::size_t j = i - std::min<std::size_t>(i, 4); j < i; ++j)
                before = std::max(before, blocks[j][band]);
            attacks[i] += std::max(0.f, std::log((blocks[i][band] + floor) / (before + floor)));
        }
    return attacks;
}

// Blocks whose attack is strong, and the strongest around.
std::vector<int> findPeaks(const std::vector<float>& attacks, int reach) {
    const float least = std::max(0.15f * *std::ranges::max_element(attacks), 0.7f);
    const int count = static_cast<int>(attacks.size());
    std::vector<int> peaks;
    for (int i = 0; i < count; ++i) {
        if (attacks[i] < least) continue;
        const auto first = attacks.begin() + std::max(i - reach, 0),
                   end = attacks.begin() + std::min(i + reach + 1, count);
        if (std::max_element(first, end) == attacks.begin() + i) peaks.push_back(i);
    }
    return peaks;
}

// Sets the frame where the attack in this block rises above what sounded before, and the zero crossing before it.
void findOnset(const Sample& sample, int block, int blockFrames, BeatAnalysis::Slice& slice) {
    const int start = std::max(block - 3, 0) * blockFrames, middle = std::max(block - 1, 0) * blockFrames - start;
    std::vector<float> mono(std::min((block + 2) * blockFrames, sample.frames) - start);
    sumSampleBlocks(sample, start, static_cast<int>(mono.size()), mono.data());
    const auto peakIn = [&](auto first, auto end) {
        float peak = 0;
        for (; first != end; ++first) peak = std::max(peak, std::abs(*first));
        return peak;
    };
    const float before = peakIn(mono.begin(), mono.begin() + middle), peak = peakIn(mono.begin() + middle, mono.end());
    const float threshold = before + 0.1f * (peak - before);
    int onset = middle;
    while (onset < static_cast<int>(mono.size()) && std::abs(mono[onset]) <= threshold) ++onset;
    if (peak <= before) onset = block * blockFrames - start;  // it sounds different, not louder

    int crossing = onset;
    const int last = std::max(onset - blockFrames, 0);
    while (crossing > last && (mono[crossing] < 0) == (mono[crossing - 1] < 0)) --crossing;
    slice.onset = start + onset;
    slice.boundary = start + (crossing > last ? crossing : onset);
}

// The audio in blocks, and what happens in each of them.
struct Course {
    explicit Course(const Sample& sample)
        : blockFrames(std::max(1, static_cast<int>(blockTime * sample.rate))),
          reach(static_cast<int>(peakTime * sample.rate) / blockFrames),
          blocks(measureBands(sample, blockFrames)),
          attacks(computeAttacks(blocks)) {}

    // Strength and class of a slice whose attack lies in this block.
    void describe(BeatAnalysis::Slice& slice, std::size_t block) const {
        Bands sums{};
        for (std::size_t i = block; i < std::min(block + reach, blocks.size()); ++i)
            for (int band = 0; band < bandCount; ++band) sums[band] += blocks[i][band];
        constexpr std::uint32_t flags[] = {BeatAnalysis::Low, BeatAnalysis::Mid, 0};
        slice.flags = flags[std::ranges::max_element(sums) - sums.begin()];
        slice.attack = attacks[block];
    }

    const int blockFrames, reach;  // frames; blocks
    const std::vector<Bands> blocks;
    const std::vector<float> attacks;
};

// How well attacks fall on the sixteenths of a beat, for any place within the beat.
std::array<float, 1024> makeGrid() {
    constexpr float weights[] = {1, 0.45f, 0.7f, 0.45f};
    std::array<float, 1024> grid;
    for (std::size_t i = 0; i < grid.size(); ++i) {
        const float sixteenth = 4 * (i + 0.5f) / grid.size(), nearest = std::round(sixteenth);
        const float distance = sixteenth - nearest;
        grid[i] = weights[static_cast<int>(nearest) % 4] * std::exp(-60 * distance * distance);
    }
    return grid;
}

float guessTempo(std::span<const BeatAnalysis::Slice> slices, int frames, float rate) {
    static const auto grid = makeGrid();
    // Over longer stretches the steps of the search would be too coarse, and few players that steady.
    while (slices.size() > 1 && slices.back().onset > 60 * rate) slices = slices.first(slices.size() - 1);

    const double usual = slices.size() > 1 ? 108 : 120;  // a single hit or note is no loop
    float tempo = 120, best = 0;
    for (int step = 0; step <= 2200; ++step) {
        const double bpm = 70 + 0.05 * step, beatsPerFrame = bpm / 60 / rate;
        float score = 0;
        for (const auto& slice : slices) {
            const double beat = slice.onset * beatsPerFrame;
            score += slice.attack * grid[static_cast<std::size_t>((beat - std::floor(beat)) * grid.size())];
        }
        // Loops last whole bars, and most of them have 85 to 170 beats a minute.
        const double length = frames * beatsPerFrame;
        double exact = bpm;
        for (const auto& [beats, factor] : {std::pair(8, 1.35f), {4, 1.3f}, {1, 1.1f}}) {
            const double whole = std::round(length / beats) * beats;
            if (whole < 1 || std::abs(length - whole) > 0.02) continue;
            score *= factor;
            exact = bpm * whole / length;  // or it would drift against the song, turn by turn
            break;
        }
        const double distance = std::log(bpm / usual) / 0.9;
        score *= static_cast<float>(std::exp(-distance * distance));
        if (score > best) {
            best = score;
            tempo = static_cast<float>(exact);
        }
    }
    return tempo;
}

std::vector<BeatAnalysis::Slice> findSlices(const Sample& sample) {
    const Course course(sample);
    std::vector<BeatAnalysis::Slice> slices;
    for (const int peak : findPeaks(course.attacks, course.reach)) {
        BeatAnalysis::Slice slice;
        findOnset(sample, peak, course.blockFrames, slice);
        course.describe(slice, peak);
        slices.push_back(slice);
    }
    if (slices.empty() || slices.front().onset >= firstTime * sample.rate) {
        BeatAnalysis::Slice slice;
        course.describe(slice, 0);
        slices.insert(slices.begin(), slice);
    }
    slices.front().boundary = slices.front().onset = 0;
    slices.push_back({.boundary = sample.frames, .onset = sample.frames});
    return slices;
}

}  // namespace

BeatAnalysis::BeatAnalysis(const Sample& sample) : Metadata(tag), tempo(sample.tempo), slices(findSlices(sample)) {
    setPositions(sample.rate);
}

BeatAnalysis::BeatAnalysis(const Sample& sample, std::vector<Slice> known)
    : Metadata(tag), tempo(sample.tempo), slices(std::move(known)) {
    const Course course(sample);
    for (Slice& slice : std::span(slices).first(sliceCount())) course.describe(slice, slice.onset / course.blockFrames);
    setPositions(sample.rate);
}

void BeatAnalysis::setPositions(float rate) {
    if (!(tempo > 0)) tempo = guessTempo(std::span(slices).first(sliceCount()), slices.back().onset, rate);
    for (const Slice& slice : slices)
        positions.push_back(slice.beat >= 0 ? slice.beat : slice.onset * tempo / 60 / rate);
}

float BeatAnalysis::findSliceStart(const Sample& sample, int start, int& turn, int fadeFrames) {
    if (start < 0 || turn > sample.frames || fadeFrames < 2 || turn - start < 3 * std::int64_t{fadeFrames}) return 0;
    const int half = fadeFrames / 2, last = turn - half - 1;
    const int first = last - std::min(static_cast<int>(0.05f * sample.rate), (last - start) / 4);
    std::vector<float> mono(last - first + 2 * half);
    sumSampleBlocks(sample, first - half, static_cast<int>(mono.size()), mono.data());

    float least = 0;
    int best = -1;
    for (int i = first; i <= last; ++i) {
        // How far the audio is from being the same when played on from here forwards and backwards.
        const float* const x = &mono[i - first + half];
        float difference = 0;
        for (int k = 0; k < half; ++k) difference += std::abs(x[k] - x[-1 - k]);
        if (best >= 0 && difference >= least) continue;
        least = difference;
        best = i;
    }
    turn = best + half;
    return std::min(0.2f * sample.rate / static_cast<float>(turn - start), 0.35f);
}

}  // namespace Zov::N4
