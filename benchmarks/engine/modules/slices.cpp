// The parts for slices as busy as they get: 208 slices in four bars, twelve gliding lanes, three conditions.
#include <algorithm>
#include <chrono>

#include "benchmarks/engine/modules/moduleCost.h"
#include "engine/modules/midi/automation/LanePattern.h"
#include "engine/modules/midi/slices/SliceEditor.h"
#include "framework/keyedData.h"

namespace {

using namespace Zov::N4;

slices::SlicePattern fullPattern() {
    slices::SlicePattern pattern{{0, 16}, {}};
    for (int i = 0; i < slices::mostSlices; ++i) pattern.events.push_back({static_cast<float>(i) / 13, i});
    return pattern;
}

void drawSlices(kxDSP& part) {
    const Image image = fullPattern().image();
    part.setData(29, image.data(), static_cast<int>(image.size()));
}

void drawGlides(kxDSP& part) {
    automation::LanePattern pattern;
    for (auto& lane : pattern.lanes) {
        lane.glide = 1;
        for (int step = 0; step < automation::stepCount; ++step) lane.points[step] = {1, step % 2 ? 100.0f : -100.0f};
    }
    tell(part, 40, pattern);
}

const PlayedAs sequencer("SliceSequencer", {.setUp = drawSlices, .keys = {36}});
const PlayedAs loop("RexPlayer", {.setUp = [](kxDSP& part) { tell(part, 23); }, .keys = {60}});
const PlayedAs lanes("LoopAutomator", {.setUp = drawGlides});
const PlayedAs group("FilterGroup", {.values = {{"Filtering", 1}, {"Active3", 1}}});

// The same presses several times; each counts with its best time.
const Benchmark randomizing("modules/midi/slices", [] {
    std::vector<double> best(100, 1e9);
    for (int round = 0; round < 5; ++round) {
        slices::SliceEditor editor([](int) {});
        editor.variations.load(0, fullPattern());
        for (double& time : best) {
            const auto start = std::chrono::steady_clock::now();
            editor.randomize(0, {1, true, true, true, true, true, true, true});
            time = std::min(
                time, std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - start).count());
        }
    }
    show("randomizing 208 slices, the slowest of 100", std::ranges::max(best), "ms", atMost(15));
});

}  // namespace
