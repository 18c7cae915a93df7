#include "engine/modules/voice/pitch/PeriodFinder.h"

#include <algorithm>
#include <cmath>

#include "engine/dsp/Lanes.h"
#include "engine/dsp/onePole.h"

namespace Zov::N4 {

const kxParameterTypeString voiceRangeType("Very Low|Low|Mid|High|Very High");

namespace {

constexpr struct {
    float low, high;  // Hz
} voiceRanges[] = {{55, 300}, {72, 400}, {108, 600}, {144, 800}, {205, 1100}};

// For decimated lags and window widths above a share of the sample rate.
constexpr struct {
    float divisor;
    int stride, coarseStep;
} sparseness[] = {{480, 12, 8}, {640, 9, 6}, {960, 6, 4}, {1920, 3, 2}, {3200, 2, 2}};

Lanes differences(const float* sound, int lag) {
    return loadLanes(sound) - loadLanes(sound + lag);
}

// The sum of `count` terms, which fourFrom(i) gives four at a time.
template <typename Terms>
float sumOver(int count, Terms fourFrom) {
    Lanes sums = {};
    int i = 0;
    for (; i + 4 <= count; i += 4) sums += fourFrom(i);
    return sumOfLanes(sums + (Lanes{0, 1, 2, 3} < static_cast<float>(count - i) ? fourFrom(i) : lanes(0)));
}

// A period does. The crest of a tone below the range doesn't, though its two halves look alike.
bool swingsBothWays(const float* sound, int count) {
    const float sum = sumOver(count, [&](int i) { return loadLanes(sound + i); });
    const float magnitudes = sumOver(count, [&](int i) { return magnitude(loadLanes(sound + i)); });
    return std::abs(sum) < 0.5f * magnitudes;
}

int bestLagAround(const float* sound, int lag, int reach) {
    int best = lag;
    float least = INFINITY;
    for (int tried = lag - reach; tried <= lag + reach; ++tried)
        if (const float sum = sumOver(lag, [&](int i) { return magnitude(differences(sound + i, tried)); });
            sum < least) {
            least = sum;
            best = tried;
        }
    return best;
}

// Squared differences have a parabola around their least, where absolute ones have a corner. The highest
// overtones would bend it, and are smoothed away.
float exactLag(const float* sound, int lag) {
    const auto squares = [&](int tried) {
        return sumOver(lag, [&](int i) {
            const Lanes smoothed = differences(sound + i, tried) + 2 * differences(sound + i + 1, tried) +
                                   differences(sound + i + 2, tried);
            return smoothed * smoothed;
        });
    };
    const float before = squares(lag - 1), at = squares(lag), after = squares(lag + 1);
    const float curvature = before - 2 * at + after;
    if (!(curvature > 0 && curvature < INFINITY)) return static_cast<float>(lag);  // infinite for absurdly loud input
    return static_cast<float>(lag) + std::clamp(0.5f * (before - after) / curvature, -1.f, 1.f);
}

// How much of a sound isn't the same again after a lag, which may have a fraction.
float changesOver(const float* sound, int count, float lag) {
    const int whole = static_cast<int>(lag);
    const float fraction = lag - static_cast<float>(whole);
    return sumOver(count, [&](int i) {
        const Lanes before = differences(sound + i, whole), after = differences(sound + i, whole + 1);
        return magnitude(before + (after - before) * fraction);
    });
}

}  // namespace

void PeriodFinder::Input::reset(float sampleRate) {
    const int length = static_cast<int>(sampleRate / 8), longestRead = length / 3;
    full_.resize(length, longestRead);
    decimated_.resize(length / decimation, longestRead / decimation);
    highPassCoefficient_ = onePoleCoefficient(25 / sampleRate);
    lowPassCoefficient_ = onePoleCoefficient(4800 / sampleRate);
    lows_[0] = lows_[1] = sum_ = smoothed_[0] = smoothed_[1] = 0;
}

void PeriodFinder::Input::push(const float* left, const float* right, int frames) {
    float firstLow = lows_[0], secondLow = lows_[1], sum = sum_;
    for (int i = 0; i < frames; ++i) {
        float x = 0.5f * (left[i] + right[i]);
        x -= firstLow += (x - firstLow) * highPassCoefficient_;
        x -= secondLow += (x - secondLow) * highPassCoefficient_;
        full_.push(x);
        sum += x;
        if (now() % decimation != 0) continue;
        const float mean = sum / decimation;
        sum = 0;
        smoothed_[0] += ((std::abs(mean) < 1e-8f ? 0 : mean) - smoothed_[0]) * lowPassCoefficient_;
        smoothed_[1] += (smoothed_[0] - smoothed_[1]) * lowPassCoefficient_;
        decimated_.push(smoothed_[1]);
    }
    lows_[0] = firstLow;
    lows_[1] = secondLow;
    sum_ = sum;
}

void PeriodFinder::reset(float sampleRate) {
    sampleRate_ = sampleRate;
    range_ = -1;
    strides_.assign(static_cast<std::size_t>(sampleRate / voiceRanges[0].low / decimation) + 1, 1);
    for (std::size_t lag = 0; lag < strides_.size(); ++lag)
        for (const auto& entry : sparseness)
            if (lag > static_cast<std::size_t>(sampleRate / entry.divisor))
                strides_[lag] = static_cast<std::uint8_t>(std::max<int>(strides_[lag], entry.stride));
}

void PeriodFinder::setRange(int range) {
    if (range == range_) return;
    range_ = range;
    const auto [low, high] = voiceRanges[range];
    constexpr float semitone = 1.06f;  // above the range, for the vibrato of its highest note
    constexpr float shortestLag = 4;   // leaves room for its neighbours at the lowest sample rates
    limits_ = {std::max(sampleRate_ / (semitone * high) / decimation, shortestLag), sampleRate_ / low / decimation};
    window_ = limits_;
    span_ = static_cast<int>(2 * sampleRate_ / low) + 10;
}

void PeriodFinder::follow(float period) {
    const float lag = period / decimation;
    const Lags goal = period > 0 ? Lags{0.67f * lag, 1.5f * lag} : limits_;
    window_.shortest = std::max(window_.shortest + 0.02f * (goal.shortest - window_.shortest), limits_.shortest);
    window_.longest = std::min(window_.longest + 0.02f * (goal.longest - window_.longest), limits_.longest);
}

float PeriodFinder::score(const float* sound, int lag) const {
    float distances = 0, magnitudes = 0, count = 0;
    for (int i = 0, stride = strides_[lag]; i < lag; i += stride) {
        distances += std::abs(sound[i] - sound[i + lag]);
        magnitudes += std::abs(sound[i]) + std::abs(sound[i + lag]);
        ++count;
    }
    constexpr float audible = 0.00005f;
    return magnitudes > 2 * audible * count ? 1 - distances / magnitudes : 0;
}

PeriodFinder::Match PeriodFinder::bestMatch(const float* sound, float hint, float leastScore) const {
    const bool hinted = hint >= window_.shortest && hint <= window_.longest;
    const auto weighed = [&](int lag) {
        if (!hinted) return score(sound, lag);
        const float ratio = static_cast<float>(lag) / hint;
        return score(sound, lag) / std::min(1.5f, std::sqrt(std::max(ratio, 1 / ratio)));
    };
    const int first = static_cast<int>(window_.shortest), last = static_cast<int>(window_.longest);
    int step = 2;
    for (const auto& entry : sparseness)
        if (last - first > static_cast<int>(sampleRate_ / entry.divisor)) step = std::max(step, entry.coarseStep);

    Match best;
    const auto lookAround = [&](int lag, int reach) {
        for (int tried = std::max(lag - reach, first); tried <= std::min(lag + reach, last); ++tried)
            if (const float found = weighed(tried); found > std::max(best.score, leastScore)) best = {tried, found};
    };
    // The peak of a low voice is narrower than the steps, and would now and then be missed.
    if (hinted) lookAround(static_cast<int>(hint + 0.5f), 1);
    float before = weighed(std::max(first - step, 1)), at = weighed(first);
    for (int lag = first; lag + step <= last; lag += step) {
        const float after = weighed(lag + step);
        if (at > leastScore && at > before && at >= after) lookAround(lag, step - 1);
        before = at;
        at = after;
    }
    return best;
}

// Several periods match as well as one. The hint has no say here, or an octave that was wrong once would stay wrong.
PeriodFinder::Match PeriodFinder::shortestRepeat(const float* sound, Match best) const {
    const float whole = score(sound, best.lag);
    for (const int parts : {5, 4, 3, 2}) {
        const float part = static_cast<float>(best.lag) / static_cast<float>(parts);
        if (part <= limits_.shortest) continue;
        Match match;
        for (int lag = static_cast<int>(part + 0.5f) - 1, last = lag + 2; lag <= last; ++lag)
            if (const float found = score(sound, lag); found > match.score) match = {lag, found};
        // Below the window it takes more: that is a leap of the voice, or only a strong overtone.
        if (match.score > (part > window_.shortest ? 0.8f : 0.9f) * whole && swingsBothWays(sound, match.lag))
            return match;
    }
    return best;
}

// Several periods of a tone above the range repeat within it, and would pass for a lower voice. Such a tone changes
// hardly more over one of them than over all, where a voice with a strong overtone does. A rough sound may be a voice.
bool PeriodFinder::isAboveRange(const float* frames, float period) const {
    const int count = static_cast<int>(period);
    const float magnitudes = sumOver(count, [&](int i) { return magnitude(loadLanes(frames + i)); });
    const float changes = changesOver(frames, count, period);
    if (changes > magnitudes) return false;  // noise, which would have to be compared over every part
    const float most = std::min(changes + 0.1f * magnitudes, 0.4f * magnitudes);
    const float longest = decimation * limits_.shortest, shortest = sampleRate_ / 5000;  // no instrument plays higher
    for (float parts = std::ceil(period / longest); period / parts > shortest; ++parts)
        if (const float part = period / parts;
            swingsBothWays(frames, static_cast<int>(part)) && changesOver(frames, count, part) < most)
            return true;
    return false;
}

PeriodFinder::Result PeriodFinder::find(const Input& input, Time from, const Search& search) const {
    const float* const sound = input.decimated(from);
    Match match = bestMatch(sound, search.hint / decimation, search.leastScore);
    if (match.lag == 0 || !swingsBothWays(sound, match.lag)) return {};
    match = shortestRepeat(sound, match);
    const float lag = static_cast<float>(match.lag);
    if (lag >= 0.9f * window_.longest) return {};

    const float* const frames = input.frames(from);
    const float period = search.refine ? exactLag(frames, bestLagAround(frames, decimation * match.lag, decimation))
                                       : decimation * exactLag(sound, match.lag);
    if (isAboveRange(frames, period)) return {};
    const float place = std::max(lag - window_.shortest, 0.0f) / (window_.longest - window_.shortest);
    return {period, match.score, match.score * (1 + place)};
}

}  // namespace Zov::N4
