#include "engine/modules/motion/rhythm/GrooveOffset.h"

#include <algorithm>
#include <cmath>

#include "engine/core/N4Patch.h"
#include "engine/patterns/sequencerKeys.h"
#include "framework/keyedData.h"

namespace Zov::N4 {

void GrooveOffset::poll(kxDSP& module) {
    if (--untilAsking_ > 0) return;
    untilAsking_ = 10;
    const N4Patch* const patch = module.patch();
    if (!patch) return;
    int length = 0;
    const void* const bytes = patch->askParentPart(&module, SequencerKey::Groove, length);
    if (const auto groove = valueOf<GrooveTable>(bytes, length))
        std::ranges::transform(*groove, offsets_.begin(), [](float x) { return std::isfinite(x) ? x : 0; });
}

double GrooveOffset::at(double time, const kxStreamInfo& stream) const {
    return tableOffset(offsets_.data(), time, std::max(0.25, stream.quarterNotesPerBar()));
}

}  // namespace Zov::N4
