// The modules for voices need something to sing.
#include "benchmarks/engine/modules/moduleCost.h"

namespace {

// It needs something to shape; the figure includes this one sine.
const PlayedAs singing("VocalSynth", {.children = "<N4Part Type='TuningReference'><On>1</On></N4Part>"});

const Benchmark choir("modules/voice/choir", [] {
    const ModuleCost cost = moduleCost("VocalDoubler", {.values = {{"VoiceNum", 1}}});
    show("VocalDoubler, 32 voices", cost.coreShare, "% of a core", atMost(1.5));
});

const Benchmark digital("modules/voice/digital", [] {
    show("Vocoder, digital", moduleCost("Vocoder", {.values = {{"Mode", 0}}}).coreShare, "% of a core");
});

}  // namespace
