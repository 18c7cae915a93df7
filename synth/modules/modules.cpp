#include "synth/modules/module.h"

namespace Zov::Spectral {

const kxParameterTypePercent percentControl;
const kxParameterTypeBiPercent bipolarControl;

const std::vector<const ModuleKind*>& moduleKinds() {
    static const std::vector<const ModuleKind*> kinds;
    return kinds;
}

const ModuleKind* findModule(std::string_view name) {
    for (const ModuleKind* kind : moduleKinds())
        if (kind->name == name) return kind;
    return nullptr;
}

}  // namespace Zov::Spectral
