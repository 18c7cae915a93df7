// The groups of the module menu, each with a file of its own. A new module is a function and a table row there.
#pragma once

#include <span>

#include "synth/modules/module.h"

namespace Zov::Spectral {

std::span<const ModuleKind> basicModules();
std::span<const ModuleKind> filteringModules();
std::span<const ModuleKind> effectModules();
std::span<const ModuleKind> rhythmicalModules();
std::span<const ModuleKind> timeModules();
std::span<const ModuleKind> toolModules();
std::span<const ModuleKind> waveModules();

}  // namespace Zov::Spectral
