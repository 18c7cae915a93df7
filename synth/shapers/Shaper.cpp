#include "synth/shapers/groups.h"

namespace Zov::Spectral {

const kxParameterTypePercent percentControl;
const kxParameterTypeBiPercent bipolarControl;

const std::vector<const Shaper*>& allShapers() {
    static const std::vector<const Shaper*> kinds = [] {
        std::vector<const Shaper*> all;
        for (const auto& group : {basicShapers(), filteringShapers(), effectShapers(), rhythmicalShapers(),
                                  timeShapers(), toolShapers(), waveShapers()})
            for (const Shaper& kind : group) all.push_back(&kind);
        return all;
    }();
    return kinds;
}

const Shaper* findShaper(std::string_view name) {
    for (const Shaper* kind : allShapers())
        if (kind->name == name) return kind;
    return nullptr;
}

}  // namespace Zov::Spectral
