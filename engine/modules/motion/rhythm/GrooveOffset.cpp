#include "engine/modules/motion/rhythm/GrooveOffset.h"

#include "engine/core/N4Patch.h"
#include "engine/dsp/songPhase.h"
#include "framework/keyedData.h"

namespace Zov::N4 {

void GrooveOffset::poll(kxDSP& module) {
    if (--untilAsking_ > 0) return;
    untilAsking_ = 10;
    const N4Patch* const patch = module.patch();
    if (!patch) return;
    int length = 0;
    const void* const bytes = patch->askParentPart(&module, fourCharCode("grve"), length);
    if (const auto groove = valueOf<std::array<float, 16>>(bytes, length))
        std::ranges::transform(*groove, offsets_.begin(), [](float x) { return std::isfinite(x) ? x : 0; });
}

double GrooveOffset::at(double time, const kxStreamInfo& stream) const {
    const auto sixteenthsPerBar = static_cast<int>(std::max(1.0, std::min(stream.quarterNotesPerBar() * 4 + 0.1, 1e6)));
    const SongStep sixteenth(4 * time);
    const std::size_t i = sixteenth.inCycle(sixteenthsPerBar) % offsets_.size();
    const float from = offsets_[i], to = offsets_[(i + 1) % offsets_.size()];
    return from + (to - from) * sixteenth.passed;
}

}  // namespace Zov::N4
