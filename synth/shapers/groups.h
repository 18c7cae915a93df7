// The groups of the shaper menu, each with a file of its own. A new shaper is a function and a table row there.
#pragma once

#include <span>

#include "synth/shapers/Shaper.h"

namespace Zov::Spectral {

std::span<const Shaper> basicShapers();
std::span<const Shaper> filteringShapers();
std::span<const Shaper> effectShapers();
std::span<const Shaper> rhythmicalShapers();
std::span<const Shaper> timeShapers();
std::span<const Shaper> toolShapers();
std::span<const Shaper> waveShapers();

}  // namespace Zov::Spectral
