#include "engine/content/PitchAnalysis.h"

#include <algorithm>
#include <cmath>

#include "engine/content/PitchCorrelator.h"

namespace Zov::N4 {
namespace {

constexpr float lowest = 50, highest = 4000;  // Hz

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

PitchAnalysis::PitchAnalysis(const Sample& sample) : Metadata(tag) {
    const float rate = sample.rate;
    const int step = std::max(1, static_cast<int>(rate / 7200));
    const int lags = static_cast<int>(rate / (lowest * step));
    const int taps = std::max(85, lags);
    const std::vector<float> signal = decimate(sample, step, taps + lags);
    const int last = static_cast<int>(signal.size()) - taps - lags;

    PitchCorrelator correlator;
    correlator.setup(taps, lags);
    entries_.resize(sample.frames / entryFrames + 1);
    float period = rate / 200;
    for (std::size_t i = 0; i < entries_.size(); ++i) {
        const int centre = static_cast<int>(static_cast<std::int64_t>(i) * entryFrames / step);
        const int start = std::clamp(centre - (taps + lags) / 2 + lags / 4, 0, last);
        float confidence;
        const float found = correlator.evaluate(signal.data() + start, lags, confidence) * step;
        const bool voiced = confidence > 0.5f;
        if (voiced) period = std::clamp(found, rate / highest, rate / lowest);
        entries_[i] = {period, voiced ? confidence : -std::max(confidence, 1e-6f)};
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
    if (entry->confidence < 0) return entry->period;
    const auto share = static_cast<float>(position - std::floor(position));
    return entry[0].period + share * (entry[1].period - entry[0].period);
}

}  // namespace Zov::N4
