#include "benchmarks/engine/modules/moduleCost.h"

namespace {

const PlayedAs switchedOn("HalfTime", {.values = {{"On", 1}}});

}  // namespace
