#include "engine/modules/space/reverb/ReverbTank.h"

#include <algorithm>
#include <cmath>

namespace Zov::N4 {
namespace {

// Seconds in a room of full size, by stage and branch: prime numbers of frames at 48 kHz, the longest last.
constexpr float stereoTimes[][5] = {
    {0.010145833f, 0.010604166f, 0.013729166f, 0.015395833f}, {0.014979167f, 0.015854167f, 0.020229166f, 0.022770833f},
    {0.022270832f, 0.023395833f, 0.029854167f, 0.033604167f}, {0.032645833f, 0.034520835f, 0.04402083f, 0.049604166f},
    {0.048104167f, 0.050979167f, 0.064979166f, 0.07314583f},  {0.07097916f, 0.07514583f, 0.095895834f, 0.10789583f},
};
constexpr float surroundTimes[][5] = {
    {0.009979167f, 0.010479166f, 0.013729166f, 0.015395833f, 0.015645834f},
    {0.014979167f, 0.015854167f, 0.020229166f, 0.022770833f, 0.022979166f},
    {0.022104166f, 0.023395833f, 0.029854167f, 0.033604167f, 0.03389583f},
    {0.032645833f, 0.034520835f, 0.04402083f, 0.049604166f, 0.049979165f},
    {0.048104167f, 0.050979167f, 0.064979166f, 0.07314583f, 0.073770836f},
    {0.07097916f, 0.07514583f, 0.095895834f, 0.10789583f, 0.10889583f},
};

constexpr float coefficients[] = {0.7f, 0.6f, 0.5f, 0.4f, 0.3f, 0.2f};
constexpr int tappedStage = 2;

}  // namespace

template <int channelCount>
void ReverbTank<channelCount>::prepare(float sampleRate) {
    sampleRate_ = std::max(sampleRate, 32000.0f);
    for (int i = 0; i < stageCount; ++i) {
        const int longest = 1 + static_cast<int>(sampleRate_ * std::ranges::max(surroundTimes[i]));  // of either kind
        stages_[i].four.resize(longest);
        if (hasFifth) stages_[i].fifth.resize(longest);
    }
    clear();
    fade_.prepare(sampleRate_);
}

template <int channelCount>
void ReverbTank<channelCount>::clear() {
    for (Stage& stage : stages_) {
        stage.four.clear();
        stage.fifth.clear();
    }
    four_ = {};
    fifth_ = {};
}

template <int channelCount>
void ReverbTank<channelCount>::set(const TankSettings& settings) {
    if (settings.density != density_ || settings.roomSize != roomSize_) fade_.request();
    density_ = settings.density;
    roomSize_ = settings.roomSize;

    // What a band gets beside the main weight: up to a total of 0.7, and down to none.
    const float main = settings.main;
    const auto weight = [main](float band) { return 0.7f * (band > 0.5f ? 1 - main : main) * (2 * band - 1); };
    decay_ = {bilinearOnePole(settings.lowCrossover), bilinearOnePole(settings.highCrossover), weight(settings.low),
              0.7f * main, weight(settings.high)};
    tapWeight_ = blendGain(settings.ambience);
    chainWeight_ = blendGain(1 - settings.ambience);
}

template <int channelCount>
void ReverbTank<channelCount>::applySettings() {
    fade_.markTaken();
    const float size = (0.99f * roomSize_ + 0.01f) * sampleRate_;
    for (int i = 0; i < stageCount; ++i) {
        stages_[i].coefficient = density_ * coefficients[i];
        const float* seconds = hasFifth ? surroundTimes[i] : stereoTimes[i];
        for (int& delay : stages_[i].delays) delay = 1 + static_cast<int>(size * *seconds++);
    }
}

template <int channelCount>
int ReverbTank<channelCount>::longestPath() const {
    int frames = 0;
    for (const Stage& stage : stages_) frames += stage.delays.back();
    return frames;
}

template <int channelCount>
template <typename Value>
Value ReverbTank<channelCount>::Branches<Value>::weigh(Value fedBack, const Decay& decay) {
    high = decay.highPass.highPassGain * (fedBack - last) + decay.highPass.feedback * high;
    low = decay.lowPass.lowPassGain * (fedBack + last) + decay.lowPass.feedback * low;
    last = fedBack;
    return decay.low * low + decay.main * fedBack + decay.high * high;
}

template <int channelCount>
template <typename Value>
void ReverbTank<channelCount>::Branches<Value>::flush() {
    for (Value* state : {&low, &high}) *state = (*state < 0 ? -*state : *state) < 1e-15f ? Value{} : *state;
}

template <int channelCount>
template <bool fading>
void ReverbTank<channelCount>::run(float* const* channels, int frames) {
    const Decay decay = decay_;
    const float tapWeight = tapWeight_, chainWeight = chainWeight_;
    Branches<Lanes> four = four_;
    Branches<float> fifth = fifth_;
    for (int i = 0; i < frames; ++i) {
        const float gain = fading ? fade_.nextGain() : 1;
        const auto in = [&](int branch) { return channels[branch % channelCount][i]; };
        const Lanes o = four.output;
        Lanes x = four.weigh(Lanes{o[0] - o[1], o[2] - o[3], -o[2] - o[3], o[0] + o[1]}, decay);
        x = (x + Lanes{in(0), in(1), in(2), in(3)}) * gain + 1e-18f;
        float fifthX = hasFifth ? (fifth.weigh(-o[0] - o[1], decay) + in(4)) * gain + 1e-18f : 0;

        Lanes tap{};
        float fifthTap = 0;
#pragma GCC unroll 6
        for (int index = 0; index < stageCount; ++index) {
            Stage& stage = stages_[index];
            const auto delayed = [&stage](int branch) { return stage.four[stage.delays[branch]][branch]; };
            x = allPassStage(x, stage.coefficient, Lanes{delayed(0), delayed(1), delayed(2), delayed(3)} * gain,
                             stage.four[0]);
            stage.four.advance();
            if constexpr (hasFifth) {
                fifthX = allPassStage(fifthX, stage.coefficient, stage.fifth[stage.delays[4]] * gain, stage.fifth[0]);
                stage.fifth.advance();
            }
            if (index == tappedStage) {
                tap = x;
                fifthTap = fifthX;
            }
        }

        if constexpr (hasFifth) {
            const Lanes tails = chainWeight * o + tapWeight * tap;
            for (int branch = 0; branch < 4; ++branch) channels[branch][i] = tails[branch];
            channels[4][i] = chainWeight * fifth.output + tapWeight * fifthTap;
        } else {
            channels[0][i] = chainWeight * (o[0] + o[2]) + tapWeight * (tap[0] + tap[2]);
            channels[1][i] = chainWeight * (o[1] + o[3]) + tapWeight * (tap[1] + tap[3]);
        }
        four.output = x;
        fifth.output = fifthX;
    }
    four_ = four;
    fifth_ = fifth;
    four_.flush();
    fifth_.flush();
}

template <int channelCount>
void ReverbTank<channelCount>::process(float* const* channels, int frames) {
    if (fade_.isFading())
        run<true>(channels, frames);
    else
        run<false>(channels, frames);
    if (fade_.endBlock()) applySettings();
}

template class ReverbTank<2>;
template class ReverbTank<5>;

}  // namespace Zov::N4
