#include "engine/modules/instruments/players/SampleReader.h"

#include <algorithm>
#include <cassert>
#include <cmath>

namespace Zov::N4 {

void SampleReader::setSource(const Sample& sample, int firstFrame, int frames, int loopLength) {
    assert(firstFrame >= 0 && frames >= 0 && firstFrame + std::int64_t{frames} <= sample.frames);
    const std::int64_t first = std::int64_t{firstFrame} * sample.channels;
    floatData_ = sample.floats() ? sample.floats() + first : nullptr;
    shortData_ = sample.ints() ? sample.ints() + first : nullptr;
    channels_ = sample.channels;
    scale_ = floatData_ ? 0.5f : 0x1p-16f;
    setRegion(frames, loopLength);
}

void SampleReader::setRegion(int frames, int loopLength) {
    end_ = frames;
    loopLength_ = std::clamp(loopLength, 0, std::max(frames, 0));
}

void SampleReader::place(HeadName head, double frame) {
    heads[head].position = static_cast<std::int64_t>(std::clamp(frame, 0.0, 2147483647.0) * 0x1p32);
}

void SampleReader::setWindow(float constant, float linear, float square, float cube) {
    constant_ = scale_ * constant;
    linear_ = scale_ * linear;
    square_ = scale_ * square;
    cube_ = scale_ * cube;
}

// A forward head needs a frame behind its own, a backward one a frame before it.
bool SampleReader::headsOutside() const {
    const auto outside = [&](const Head& head, bool backwards) {
        return backwards ? head.position <= 0 || head.position > lastPosition() : head.position >= lastPosition();
    };
    return outside(heads[A1], backwardsA) || outside(heads[A2], backwardsA) || outside(heads[B1], backwardsB) ||
           outside(heads[B2], backwardsB);
}

// For a head that has reached the end: false when there is no loop.
bool SampleReader::wrapHead(std::int64_t& position, bool backwards) const {
    if (loopLength_ == 0) return false;
    const std::int64_t length = std::int64_t{loopLength_} << 32;
    while (backwards && position <= 0) position += length;
    while (!backwards && position >= lastPosition()) position -= length;
    position = std::clamp<std::int64_t>(position, 0, lastPosition() - 1);
    return true;
}

void SampleReader::swapPairs(float phaseAdvance) {
    heads[A1] = heads[B1];
    heads[A2] = heads[B2];
    backwardsA = backwardsB;
    crossfadePhase -= phaseAdvance + 1;
}

int SampleReader::render(float* left, float* right, int frames, float rate) {
    if (ended || headsOutside()) {
        ended = true;
        return 0;
    }
    const double speed = rate > 0 ? std::min(rate, 4096.f) : 0;  // 0 also for what isn't a number
    return floatData_ ? choose(floatData_, left, right, frames, speed) : choose(shortData_, left, right, frames, speed);
}

template <typename Value>
int SampleReader::choose(const Value* data, float* left, float* right, int frames, double rate) {
    const int headCount = heads[A2].gain != 0 || heads[B2].gain != 0 ? 4 : crossfadeIncrement != 0 ? 2 : 1;
    if (channels_ == 2) {
        if (headCount == 4) return run<4, true>(data, left, right, frames, rate);
        if (headCount == 2) return run<2, true>(data, left, right, frames, rate);
        return run<1, true>(data, left, right, frames, rate);
    }
    if (headCount == 4) return run<4, false>(data, left, right, frames, rate);
    if (headCount == 2) return run<2, false>(data, left, right, frames, rate);
    return run<1, false>(data, left, right, frames, rate);
}

template <int headCount, bool isStereo, typename Value>
int SampleReader::run(const Value* data, float* left, float* right, int frames, double rate) {
    constexpr HeadName used[] = {A1, headCount == 2 ? B1 : A2, B1, B2};
    // Each frame is the sum of two taps half a step apart: a mild low-pass for reading faster than 1.
    const auto halfStep = static_cast<std::int64_t>(rate * 0x1p31);
    std::int64_t positions[headCount], steps[headCount];
    float gains[headCount];
    for (int i = 0; i < headCount; ++i) {
        positions[i] = heads[used[i]].position;
        gains[i] = heads[used[i]].gain;
        steps[i] = (used[i] == A1 || used[i] == A2 ? backwardsA : backwardsB) ? -halfStep : halfStep;
    }
    const auto keepPositions = [&] {
        for (int i = 0; i < headCount; ++i) heads[used[i]].position = positions[i];
    };
    // So many frames have room before a head can reach the end.
    const auto framesToEnd = [&] {
        std::int64_t room = std::int64_t{1} << 62;
        for (int i = 0; i < headCount; ++i)
            room = std::min(room, steps[i] < 0 ? positions[i] - 1 : lastPosition() - 1 - positions[i]);
        return halfStep == 0 ? frames : std::max<std::int64_t>(room, 0) / (2 * halfStep);
    };

    // Above 1 a crossfade would be over before its first frame, again and again.
    const float phaseAdvance = std::min(crossfadeIncrement * static_cast<float>(rate), 0.999f);
    float phase = std::max(crossfadePhase, -0.5f - phaseAdvance);
    const int stride = isStereo ? 2 : channels_;
    int done = 0;
    for (std::int64_t unchecked = framesToEnd(); done < frames; ++done) {
        float incoming = 0, outgoing = scale_;
        if constexpr (headCount > 1) {
            phase += phaseAdvance;
            if (phase >= 0.5f) {
                keepPositions();
                crossfadePhase = phase;
                swapPairs(phaseAdvance);
                return done;
            }
            const float squared = phase * phase;
            const float even = square_ * squared + constant_, odd = phase * (cube_ * squared + linear_);
            incoming = even + odd;
            outgoing = even - odd;
        }
        const bool mayEnd = unchecked-- <= 0;
        float sumLeft = 0, sumRight = 0;
        for (int i = 0; i < headCount; ++i) {
            float valueLeft = 0, valueRight = 0;
            for (int tap = 0; tap < 2; ++tap) {
                positions[i] += steps[i];
                if (mayEnd && (steps[i] < 0 ? positions[i] <= 0 : positions[i] >= lastPosition()) &&
                    !wrapHead(positions[i], steps[i] < 0)) {
                    keepPositions();
                    crossfadePhase = phase;
                    ended = true;
                    return done;
                }
                const Value* const frame = data + (positions[i] >> 32) * stride;
                const float share = static_cast<float>(positions[i] & 0xFFFFFFFF) * 0x1p-32f;
                valueLeft += frame[0] + share * (frame[stride] - frame[0]);
                if (isStereo) valueRight += frame[1] + share * (frame[stride + 1] - frame[1]);
            }
            const float weight = gains[i] * (headCount > 1 && used[i] >= B1 ? incoming : outgoing);
            sumLeft += valueLeft * weight;
            if (isStereo) sumRight += valueRight * weight;
        }
        if (mayEnd) unchecked = framesToEnd();
        left[done] = sumLeft;
        if (isStereo) right[done] = sumRight;
    }
    keepPositions();
    if (headCount > 1) crossfadePhase = phase;
    return done;
}

}  // namespace Zov::N4
