#include "synth/modules/groups.h"

namespace Zov::Spectral {

const kxParameterTypePercent percentControl;
const kxParameterTypeBiPercent bipolarControl;

const std::vector<const ModuleKind*>& moduleKinds() {
    static const std::vector<const ModuleKind*> kinds = [] {
        std::vector<const ModuleKind*> all;
        for (const auto& group : {basicModules(), filteringModules(), effectModules(), rhythmicalModules(),
                                  timeModules(), toolModules(), waveModules()})
            for (const ModuleKind& kind : group) all.push_back(&kind);
        return all;
    }();
    return kinds;
}

const ModuleKind* findModule(std::string_view name) {
    for (const ModuleKind* kind : moduleKinds())
        if (kind->name == name) return kind;
    return nullptr;
}

}  // namespace Zov::Spectral
