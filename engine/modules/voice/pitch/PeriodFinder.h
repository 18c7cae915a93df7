// Finds the period of a voice by comparing each stretch of it with the next: roughly at a quarter of the sample rate,
// then to a small fraction of a frame.
#pragma once

#include <cstdint>
#include <vector>

#include "engine/modules/voice/pitch/SoundRing.h"
#include "framework/kxParameterType.h"

namespace Zov::N4 {

extern const kxParameterTypeString voiceRangeType;

class PeriodFinder {
public:
    static constexpr int decimation = 4;
    using Time = SoundRing::Time;

    // The last eighth of a second, without its lowest lows. One input serves any number of finders.
    class Input {
    public:
        void reset(float sampleRate);
        void push(const float* left, const float* right, int frames);

        Time now() const { return full_.now(); }
        // The sound from a time on, in one piece of up to two of the longest periods.
        const float* frames(Time from) const { return full_.from(from); }
        const float* decimated(Time from) const { return decimated_.from(from / decimation); }

    private:
        SoundRing full_, decimated_;
        float highPassCoefficient_ = 0, lowPassCoefficient_ = 0;
        float lows_[2] = {}, sum_ = 0, smoothed_[2] = {};
    };

    struct Search {
        float hint;        // the period in frames that is expected, or 0
        float leastScore;  // of a peak that is worth a closer look
        bool refine;       // at the full rate
    };
    struct Result {
        float period = 0;      // frames; 0 when there is none
        float score = 0;       // 1 for a sound that repeats exactly, some 0.3 for noise
        float confidence = 0;  // the score, up to doubled towards the long end of the window
    };

    void reset(float sampleRate);
    void setRange(int range);  // a place in voiceRangeType

    // A search reads up to span() frames that follow `from`; they must all have come.
    Result find(const Input& input, Time from, const Search& search) const;
    int span() const { return span_; }

    // After each search: the window closes in on a period, or with 0 opens towards the whole range.
    void follow(float period);
    float middlePeriod() const { return decimation * (window_.shortest + window_.longest) / 2; }

private:
    struct Lags {
        float shortest = 0, longest = 0;  // decimated samples
    };
    struct Match {
        int lag = 0;
        float score = 0;
    };

    float score(const float* sound, int lag) const;
    Match bestMatch(const float* sound, float hint, float leastScore) const;
    Match shortestRepeat(const float* sound, Match best) const;
    bool isAboveRange(const float* frames, float period) const;

    float sampleRate_ = 0;
    int range_ = -1, span_ = 0;
    Lags limits_, window_;
    std::vector<std::uint8_t> strides_;  // by lag: long lags are judged by every so many samples
};

}  // namespace Zov::N4
