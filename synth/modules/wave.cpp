#include "synth/modules/groups.h"
namespace Zov::Spectral {
std::span<const ModuleKind> waveModules() {
    return {};
}
}  // namespace Zov::Spectral
