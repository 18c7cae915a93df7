// What the spectral engine costs, and how exact its sines are.
#include "synth/Engine.h"

#include <algorithm>
#include <cmath>
#include <memory>
#include <numbers>

#include "benchmarks/bench.h"
#include "synth/PartialBank.h"

namespace {

using namespace Zov::Spectral;

constexpr int blockFrames = 512;
constexpr float rate = 44100;

const Benchmark bank("partials", [] {
    const auto partials = std::make_unique<PartialBank>();
    PartialBank::Array ratios{}, soft, loud;
    for (int i = 0; i < PartialBank::harmonics; ++i) ratios[i] = static_cast<float>(i + 1);
    ratios[PartialBank::subharmonic(0)] = 0.5f;
    ratios[PartialBank::subharmonic(1)] = 0.25f;
    soft.fill(0.001f);
    loud.fill(0.002f);
    partials->setFrequencies(ratios, 40 / rate);

    // One control tick: new levels, then two runs.
    alignas(32) float left[PartialBank::runFrames] = {}, right[PartialBank::runFrames] = {};
    bool turn = false;
    const double seconds = secondsPerCall([&] {
        turn = !turn;
        partials->setLevels(turn ? loud : soft, turn ? soft : loud, 2);
        partials->render(left, right);
        partials->render(left, right);
    });
    constexpr double partialSamples = 514.0 * 2 * PartialBank::runFrames;
    show("partials, stereo, gliding levels", seconds * peakMultiplyAdds() / partialSamples, "multiply-adds each",
         atMost(5.5));
});

const Benchmark precision("precision", [] {
    PartialBank::Array ratios, levels{};
    ratios.fill(1);
    levels[0] = 1;
    double worst = 0;
    for (const double frequency : {0.0005, 0.01, 0.1, 0.2499, 0.2501, 0.44}) {  // turns a frame
        const auto partials = std::make_unique<PartialBank>();
        partials->setFrequencies(ratios, frequency);
        for (int frame = 0; frame < static_cast<int>(rate);) {
            float left[PartialBank::runFrames] = {}, right[PartialBank::runFrames] = {};
            const bool fadesIn = frame == 0;
            partials->setLevels(levels, levels, 1);
            partials->render(left, right);
            for (const float value : left) {
                const double exact = std::sin(2 * std::numbers::pi * std::fmod(frequency * frame++, 1.0));
                if (!fadesIn) worst = std::max(worst, std::abs(value - exact));
            }
        }
    }
    show("worst error of a partial within a second", 20 * std::log10(worst), "dB", atMost(-100));
});

struct Load {
    const char* name;
    std::vector<const char*> shapers;
    int voices;
    float sampleRate;
    double goal;
    double share = 100;
};

// Voices of 512 partials each, low enough that all of them are heard.
double coreShareOf(const Load& load) {
    const auto engine = std::make_unique<Engine>();
    engine->prepare(load.sampleRate);
    engine->setParameter(NumSine, 1);
    engine->setParameter(Env1Sustain, 1);
    for (int slot = 0; slot < static_cast<int>(load.shapers.size()); ++slot) {
        const Shaper* kind = findShaper(load.shapers[slot]);
        engine->setShaper(slot, kind);
        for (int i = 0; i < 5; ++i) engine->setParameter(slotParameter(slot, i), kind->controls[i].initial);
    }
    for (int i = 0; i < load.voices; ++i) engine->noteOn({24 + i, 1});
    std::vector<float> left(blockFrames), right(blockFrames);
    const double seconds =
        secondsPerCall([&] { engine->render(left.data(), right.data(), blockFrames, 0, 1 / 22050.0); });
    return coreShare(seconds, blockFrames, load.sampleRate);
}

const Benchmark voices("voices", [] {
    const std::vector<const char*> three = {"Odd/Even", "Band EQ", "Detuned"};
    const std::vector<const char*> ten = {"Odd/Even", "Sync",   "Comb Filter", "Band EQ", "Brenn",
                                          "Detuned",  "Phaser", "Tail",        "Noise",   "Stereo"};
    Load loads[] = {
        {"8 voices of 512 partials, 3 shapers", three, 8, rate, 2.2},
        {"8 voices of 512 partials, 10 shapers", ten, 8, rate, 3.5},
        {"8 voices of 512 partials at 96 kHz, 3 shapers", three, 8, 96000, 2.2},
        {"8 voices of 512 partials at 96 kHz, 10 shapers", ten, 8, 96000, 3.5},
        {"no voice", three, 0, rate, 0.1},
    };
    // In turns: whoever shares the core can slow it down by half for seconds, which is longer than a measurement.
    for (int round = 0; round < 8; ++round)
        for (Load& load : loads) load.share = std::min(load.share, coreShareOf(load));
    for (const Load& load : loads) show(load.name, load.share, "% of a core", atMost(load.goal));
});

}  // namespace
