// How a part's sound leaves it: level, pan, one of the patch's outputs and four sends.
#pragma once

#include <array>
#include <optional>

#include "engine/core/N4PatchContext.h"

namespace Zov::N4 {

class N4SendAndOutput {
public:
    static constexpr int sendCount = 4;
    enum Parameter : int { Level, Pan, Bus, FirstSend, ParameterCount = FirstSend + 3 * sendCount };
    static const kxParameterTypeString busType;  // the patch itself, then its 32 outputs

    explicit N4SendAndOutput(N4PatchContext* patch) : patch_(patch) { update(); }

    void prepare(kxStreamInfo* stream);  // gains jump to where they are going
    // Level is a linear gain, the rest normalised: pan, output, then for each send whether it is on, whether it is
    // taken before the level, and its own level.
    void setParameter(int index, float value);
    void update();  // after a change of the patch's state
    // Below another part with such an output, for good. The first call comes before the part is heard.
    void placeInGroup();
    // Adds the channels to the output and the sends; without channels only the ramps go on. "Patch" means `out`, the
    // buffers that the part's process() got. The patch fades those itself when the part is muted; all others get the
    // share `heard` by the end of the block. True when something was added to `out`. Audio thread.
    bool mix(const float* const* buffers, float* const* out, int frames, int offset, int channels, float heard = 1);

private:
    enum Gain : int { OutputLeft, OutputRight, SendLeft, SendRight, GainCount };

    N4PatchContext* patch_;
    float step_ = 32 / 44100.f;
    bool isInGroup_ = false;
    std::array<Relaxed<float>, ParameterCount> values_{1.0f, 0.5f};
    std::array<Relaxed<float>, GainCount> targets_;
    std::array<float, GainCount> gains_{};
    std::optional<float> heard_;  // at the end of the last block
};

}  // namespace Zov::N4
