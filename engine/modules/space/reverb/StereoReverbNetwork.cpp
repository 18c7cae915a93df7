#include "engine/modules/space/reverb/StereoReverbNetwork.h"

#include <algorithm>
#include <bit>
#include <cmath>

namespace Zov::N4 {
namespace {

constexpr int branchCount = 4;

// Seconds in a room of full size. The last row is also the length of each branch's lines.
constexpr float delayTimes[StereoReverbNetwork::stageCount][branchCount] = {
    {0.010145833f, 0.010604166f, 0.013729166f, 0.015395833f}, {0.014979167f, 0.015854167f, 0.020229166f, 0.022770833f},
    {0.022270832f, 0.023395833f, 0.029854167f, 0.033604167f}, {0.032645833f, 0.034520835f, 0.04402083f, 0.049604166f},
    {0.048104167f, 0.050979167f, 0.064979166f, 0.07314583f},  {0.07097916f, 0.07514583f, 0.095895834f, 0.10789583f},
};

constexpr float coefficients[StereoReverbNetwork::stageCount] = {0.7f, 0.6f, 0.5f, 0.4f, 0.3f, 0.2f};

}  // namespace

StereoReverbNetwork::StereoReverbNetwork() {
    setDecay(0.5f, 0.5f, 0.5f);
    setAmbience(0.5f);
    setLowCrossover(0.01f);
    setHighCrossover(0.9f);
}

void StereoReverbNetwork::prepare(float sampleRate) {
    sampleRate_ = std::max(sampleRate, 32000.0f);
    for (int i = 0; i < stageCount; ++i) {
        const float longest = *std::max_element(delayTimes[i], delayTimes[i] + branchCount);
        stages_[i].line.resize(std::bit_ceil(2 + static_cast<unsigned>(sampleRate_ * longest)));
    }
    clear();
    fade_.prepare(sampleRate_);
}

void StereoReverbNetwork::clear() {
    for (Stage& stage : stages_) std::fill(stage.line.begin(), stage.line.end(), Lanes{});
    low_.output = high_.output = fedBack_ = outputs_ = Lanes{};
}

void StereoReverbNetwork::applySettings() {
    fade_.markTaken();
    const float density = density_, size = (0.99f * roomSize_ + 0.01f) * sampleRate_;
    for (int i = 0; i < stageCount; ++i) {
        stages_[i].coefficient = density * coefficients[i];
        for (int branch = 0; branch < branchCount; ++branch) {
            const int last = 1 + static_cast<int>(sampleRate_ * delayTimes[stageCount - 1][branch]);
            stages_[i].delays[branch] = std::min(1 + static_cast<int>(size * delayTimes[i][branch]), last);
        }
    }
}

void StereoReverbNetwork::setDensity(float density) {
    if (density_ == density) return;
    density_ = density;
    fade_.request();
}

void StereoReverbNetwork::setRoomSize(float size) {
    if (roomSize_ == size) return;
    roomSize_ = size;
    fade_.request();
}

void StereoReverbNetwork::setDecay(float main, float low, float high) {
    // What a band gets beside the main weight: up to a total of 0.7, and down to none.
    const auto weight = [main](float band) { return 0.7f * (band > 0.5f ? 1 - main : main) * (2 * band - 1); };
    mainWeight_ = 0.7f * main;
    lowWeight_ = weight(low);
    highWeight_ = weight(high);
}

void StereoReverbNetwork::setAmbience(float ambience) {
    tapWeight_ = blendGain(ambience);
    chainWeight_ = blendGain(1 - ambience);
}

void StereoReverbNetwork::setLowCrossover(float frequency) {
    const BilinearOnePole filter = bilinearOnePole(frequency);
    low_.feedback = filter.feedback;
    low_.gain = filter.lowPassGain;
}

void StereoReverbNetwork::setHighCrossover(float frequency) {
    const BilinearOnePole filter = bilinearOnePole(frequency);
    high_.feedback = filter.feedback;
    high_.gain = filter.highPassGain;
}

int StereoReverbNetwork::longestPath() const {
    int frames = 0;
    for (const Stage& stage : stages_) frames += stage.delays.back();
    return frames;
}

template <bool fading>
void StereoReverbNetwork::run(float* left, float* right, int frames) {
    const float mainWeight = mainWeight_, lowWeight = lowWeight_, highWeight = highWeight_;
    const float tapWeight = tapWeight_, chainWeight = chainWeight_;
    const float lowFeedback = low_.feedback, lowGain = low_.gain;
    const float highFeedback = high_.feedback, highGain = high_.gain;
    Lanes low = low_.output, high = high_.output, fedBack = fedBack_, o = outputs_;
    unsigned position = position_;
    for (int i = 0; i < frames; ++i) {
        const float gain = fading ? fade_.nextGain() : 1;
        const Lanes s{o[0] - o[1], o[2] - o[3], -o[2] - o[3], o[0] + o[1]};
        high = highGain * (s - fedBack) + highFeedback * high;
        low = lowGain * (s + fedBack) + lowFeedback * low;
        fedBack = s;

        const Lanes feed{left[i], right[i], left[i], right[i]};
        Lanes x = lowWeight * low + mainWeight * s + highWeight * high + feed;
        if (fading) x *= gain;
        x += 1e-18f;

        Lanes tap{};
        for (int stage = 0; stage < stageCount; ++stage) {
            Stage& p = stages_[stage];
            const auto mask = static_cast<unsigned>(p.line.size() - 1);
            const auto delayed = [&](int branch) { return p.line[(position + p.delays[branch]) & mask][branch]; };
            Lanes r{delayed(0), delayed(1), delayed(2), delayed(3)};
            if (fading) r *= gain;
            const Lanes y = r - p.coefficient * x;
            p.line[position & mask] = p.coefficient * y + x;
            x = y;
            if (stage == 2) tap = x;
        }
        left[i] = chainWeight * (o[0] + o[2]) + tapWeight * (tap[0] + tap[2]);
        right[i] = tapWeight * (tap[1] + tap[3]) + chainWeight * (o[1] + o[3]);
        o = x;
        --position;
    }
    position_ = position;
    outputs_ = o;
    fedBack_ = fedBack;
    low_.output = magnitude(low) < 1e-15f ? Lanes{} : low;
    high_.output = magnitude(high) < 1e-15f ? Lanes{} : high;
}

void StereoReverbNetwork::process(float* left, float* right, int frames) {
    if (fade_.isFading())
        run<true>(left, right, frames);
    else
        run<false>(left, right, frames);
    if (fade_.endBlock()) applySettings();
}

}  // namespace Zov::N4
