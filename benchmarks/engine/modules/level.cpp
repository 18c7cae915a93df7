// Those that are silent as they come are switched on.
#include "benchmarks/engine/modules/moduleCost.h"

namespace {

const PlayedAs metronome("Metronome", {.values = {{"On", 1}}});
const PlayedAs tuningReference("TuningReference", {.values = {{"On", 1}}});

}  // namespace
