// What the tests of reverbs and delays ask of a sound.
#pragma once

#include <gtest/gtest.h>

#include <cmath>
#include <utility>
#include <vector>

#include "tests/engine/modules/rig/SetModule.h"
#include "tests/support/signals.h"

// Sets them and lets the module come to rest, so that nothing fades in.
inline void setAndRest(RunningModule& module, const Settings& settings) {
    setAll(module, settings);
    module.ringOut(48000);
}

// Where the signal rises above the threshold.
inline std::vector<int> echoFrames(const std::vector<float>& signal, float threshold = 0.05f) {
    std::vector<int> frames;
    for (int i = 0; i < std::ssize(signal); ++i)
        if (std::abs(signal[i]) > threshold && (i == 0 || std::abs(signal[i - 1]) <= threshold)) frames.push_back(i);
    return frames;
}

struct Echo {
    int frame;
    float value;
};
inline void expectEchoes(const std::vector<float>& signal, const std::vector<Echo>& echoes, float threshold = 0.05f) {
    std::vector<int> frames;
    for (const Echo& echo : echoes) frames.push_back(echo.frame);
    EXPECT_EQ(echoFrames(signal, threshold), frames);
    for (const Echo& echo : echoes) EXPECT_NEAR(signal[echo.frame], echo.value, 0.002f) << "at " << echo.frame;
}

inline StereoSignal leftImpulse(int frames) {
    return {impulse(frames)[0], silence(frames)[1]};
}

inline double levelAt(const std::vector<float>& signal, double from, double to, double sampleRate = 48000) {  // seconds
    return levelDb(std::span(signal).subspan(std::lround(from * sampleRate), std::lround((to - from) * sampleRate)));
}

// Of what rings on now, in dB, at 48 kHz.
inline double decayPerSecond(RunningModule& module) {
    const StereoSignal tail = module.render(96000);
    return levelAt(tail[0], 0.5, 1) - levelAt(tail[0], 1.5, 2);
}
