#include "engine/content/PitchAnalysis.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "engine/content/PitchCorrelator.h"

namespace Zov::N4 {
namespace {

constexpr float lowest = 25, highest = 5000;  // Hz

// Every `step`th value behind two one-pole low-passes, with zeros up to at least `least` values.
std::vector<float> decimate(const Sample& sample, int step, int least) {
    std::vector<float> out(std::max(sample.frames / step + 1, least)), mono(4096 / step * step);
    const int blockFrames = static_cast<int>(mono.size());
    const float keep = static_cast<float>(std::exp(-2.0 / step)), pass = 1 - keep;
    float first = 0, second = 0;
    int index = 0;
    for (int start = 0; start < sample.frames; start += blockFrames) {
        const int count = std::min(blockFrames, sample.frames - start);
        sumSampleBlocks(sample, start, count, mono.data());
        for (int i = 0; i < count; ++i) {
            first =
                keep * first + pass * mono[i] + 1e-18f;  // the offset keeps silence out of the slow denormal numbers
            second = keep * second + pass * first;
            if (i % step == 0) out[index++] = second;
        }
    }
    return out;
}

}  // namespace

// The same search goes through the sound at up to three rates. The middle one reaches down to 50 Hz. It takes the
// lowest notes for higher ones, and the highest, whose periods fall between its values, for lower ones.
PitchAnalysis::PitchAnalysis(const Sample& sample) : Metadata(tag) {
    const float rate = sample.rate;
    const int step = std::max(1, static_cast<int>(rate / 7200));
    const int lags = static_cast<int>(rate / static_cast<float>(50 * step));
    const int taps = std::max(85, lags), length = taps + lags;
    const int fineStep = std::max(1, step / 6);   // frames to a value of the highest rate, which is about 44.1 kHz
    const auto reach = static_cast<float>(lags);  // the longest period, in values of any of the three
    const std::vector<float> middle = decimate(sample, step, 2 * length + 4);
    const int middleSize = sample.frames / step + 1;  // without the zeros that follow a short sound
    std::vector<float> low(middle.size() / 2 - 2), high(length * fineStep);
    // Smoothed: a bright sound would fit itself better after two periods wherever only these fall on a value.
    for (std::size_t i = 0; i < low.size(); ++i) low[i] = std::accumulate(&middle[2 * i], &middle[2 * i] + 6, 0.0f);

    PitchCorrelator correlator;
    correlator.setup(taps, lags);
    const auto startAround = [&](int centre, int size) {
        return std::clamp(centre - length / 2 + lags / 4, 0, std::max(size - length, 0));
    };
    const auto search = [&](const float* signal, int framesPerValue) {
        Entry found;
        found.period = correlator.evaluate(signal, lags, found.confidence) * static_cast<float>(framesPerValue);
        return found;
    };
    const auto isVoiced = [](const Entry& found) { return found.confidence > 0.5f; };

    entries_.resize(sample.frames / entryFrames + 1);
    float period = rate / 200;  // until one is found
    for (std::size_t i = 0; i < entries_.size(); ++i) {
        const int frame = static_cast<int>(i) * entryFrames;
        Entry found = search(&middle[startAround(frame / step, middleSize)], step);
        // The highest rate counts well within its reach, the lowest from where the middle one's ends.
        if (isVoiced(found) && found.period < 0.7f * reach * static_cast<float>(fineStep)) {
            const int start = startAround(frame / fineStep, sample.frames / fineStep) * fineStep;
            sumSampleBlocks(sample, start, std::min(length * fineStep, sample.frames - start), high.data());
            for (int value = 0; value < length; ++value) {
                const float* const first = &high[value * fineStep];
                high[value] = std::accumulate(first, first + fineStep, 0.0f);
            }
            const Entry higher = search(high.data(), fineStep);
            // Where both find the same period, the middle rate is the steadier: it hears less noise. A strong overtone
            // isn't the note: after its period the sound repeats itself less exactly.
            const float periods = found.period / higher.period;  // that the middle rate took for one
            if (isVoiced(higher) && periods > 1.5f && std::abs(periods - std::round(periods)) < 0.2f &&
                higher.confidence > 0.96f * correlator.correlationAt(found.period / static_cast<float>(fineStep)))
                found = higher;
        } else {
            const Entry lower = search(&low[startAround(frame / (2 * step), static_cast<int>(low.size()))], 2 * step);
            const bool isNote = lower.confidence > 0.9f;  // chords repeat themselves as slowly, but less exactly
            if (isNote && lower.period > 0.8f * reach * static_cast<float>(step)) found = lower;
        }
        if (isVoiced(found)) period = std::clamp(found.period, rate / highest, rate / lowest);
        entries_[i] = {period, isVoiced(found) ? found.confidence : -std::max(found.confidence, 1e-6f)};
    }
    entries_.push_back(entries_.back());
}

PitchAnalysis::PitchAnalysis(std::vector<Entry> stored) : Metadata(tag), entries_(std::move(stored)) {
    entries_.push_back(entries_.back());
}

bool PitchAnalysis::valid(std::span<const Entry> entries, int frames, float rate) {
    return entries.size() == static_cast<std::size_t>(frames / entryFrames + 1) &&
           std::ranges::all_of(entries, [&](const Entry& entry) {
               return entry.period >= rate / highest && entry.period <= rate / lowest &&
                      std::isfinite(entry.confidence);
           });
}

float PitchAnalysis::pitchAt(double frame) const {
    const double position = frame / entryFrames;
    if (!(position >= 0 && position < static_cast<double>(entries_.size() - 1))) return entries_[0].period;
    const Entry* entry = &entries_[static_cast<std::size_t>(position)];
    const float change = entry[1].period - entry[0].period;
    // Halfway to another note or octave lies no period of the sound.
    if (entry->confidence < 0 || std::abs(change) > 0.2f * entry->period) return entry->period;
    return entry->period + static_cast<float>(position - std::floor(position)) * change;
}

}  // namespace Zov::N4
