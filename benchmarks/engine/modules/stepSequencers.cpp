// The step sequencers as busy as they get: eight lanes of chords, ten pads on every step, a phrase of 32 notes.
#include "benchmarks/engine/modules/moduleCost.h"
#include "engine/modules/midi/drumSteps/DrumPattern.h"
#include "engine/modules/midi/pianoRoll/MonoPianoRollPhrase.h"
#include "engine/modules/midi/stepLanes/StepPattern.h"
#include "framework/keyedData.h"

namespace {

using namespace Zov::N4;

void load(kxDSP& part, int key, const Image& image) {
    part.setData(key, image.data(), static_cast<int>(image.size()));
}

void drawChords(kxDSP& part) {
    stepLanes::StepPattern pattern;
    for (int lane = 0; lane < stepLanes::laneCount; ++lane) {
        pattern.lanes[lane] = {.active = 1};
        pattern.lanes[lane].steps.fill({.on = 1, .offset = lane, .chord = 1 + lane});
    }
    tell(part, 26, pattern);
}

void drawAllPads(kxDSP& part) {
    drumSteps::DrumPattern pattern;
    for (auto& row : pattern.rows) {
        row.active = 1;
        row.steps.fill({.on = 1});
    }
    load(part, 33, pattern.image());
}

void drawSixteenths(kxDSP& part) {
    pianoRoll::Phrase phrase;
    for (int i = 0; i < 32; ++i) phrase.notes.push_back({.start = 0.25f * static_cast<float>(i), .pitch = i % 12});
    load(part, 27, phrase.image());
}

const PlayedAs lanes("MonoStepSequencer", {.setUp = drawChords, .keys = {36}});
const PlayedAs pads("SimpleDrumSequencer", {.setUp = drawAllPads, .keys = {60}});
const PlayedAs phrase("MonoPianoRoll", {.setUp = drawSixteenths, .keys = {36}});

}  // namespace
