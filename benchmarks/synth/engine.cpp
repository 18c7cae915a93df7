// What the spectral engine costs, and how exact its sines are.
#include "synth/Engine.h"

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

// Eight voices of 512 partials each, low enough that all of them are heard.
void measure(const std::string& name, const std::vector<const char*>& shapers, int voices, double goal,
             float sampleRate = rate, int lowestNote = 24) {
    const auto engine = std::make_unique<Engine>();
    engine->prepare(sampleRate);
    engine->setParameter(NumSine, 1);
    engine->setParameter(Env1Sustain, 1);
    for (int slot = 0; slot < static_cast<int>(shapers.size()); ++slot) {
        const Shaper* kind = findShaper(shapers[slot]);
        engine->setShaper(slot, kind);
        for (int i = 0; i < 5; ++i) engine->setParameter(slotParameter(slot, i), kind->controls[i].initial);
    }
    for (int i = 0; i < voices; ++i) engine->noteOn({lowestNote + i, 1});
    std::vector<float> left(blockFrames), right(blockFrames);
    const double seconds =
        secondsPerCall([&] { engine->render(left.data(), right.data(), blockFrames, 0, 1 / 22050.0); });
    show(name, coreShare(seconds, blockFrames, sampleRate), "% of a core", atMost(goal));
}

const Benchmark voices("voices", [] {
    const std::vector<const char*> three = {"Odd/Even", "Band EQ", "Detuned"};
    const std::vector<const char*> ten = {"Odd/Even", "Sync",   "Comb Filter", "Band EQ", "Brenn",
                                          "Detuned",  "Phaser", "Tail",        "Noise",   "Stereo"};
    measure("8 voices of 512 partials, 3 shapers", three, 8, 2.2);
    measure("8 voices of 512 partials, 10 shapers", ten, 8, 3.5);
    measure("8 voices from C2 at 96 kHz, 10 shapers", ten, 8, 3.5, 96000, 36);
    measure("8 voices of 512 partials at 96 kHz, 10 shapers", ten, 8, 3.5, 96000);  // needs AVX-512
    measure("no voice", three, 0, 0.1);
});

}  // namespace
