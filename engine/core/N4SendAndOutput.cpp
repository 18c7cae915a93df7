#include "engine/core/N4SendAndOutput.h"

#include <algorithm>
#include <utility>

#include "engine/core/OutputBuses.h"

#include "engine/dsp/Glide.h"

namespace Zov::N4 {

const kxParameterTypeString N4SendAndOutput::busType{
    "Patch|Out 1|Out 2|Out 3|Out 4|Out 5|Out 6|Out 7|Out 8|Out 9|Out 10|Out 11|Out 12|Out 13|Out 14|Out 15|Out 16"
    "|Out 17|Out 18|Out 19|Out 20|Out 21|Out 22|Out 23|Out 24|Out 25|Out 26|Out 27|Out 28|Out 29|Out 30|Out 31|Out 32"};

void N4SendAndOutput::prepare(kxStreamInfo* stream) {
    if (stream) step_ = controlStep(*stream);
    update();
    std::copy(targets_.begin(), targets_.end(), gains_.begin());
    heard_.reset();
}

void N4SendAndOutput::setParameter(int index, float value) {
    if (index < 0 || index >= ParameterCount) return;
    values_[index] = value;
    update();
}

void N4SendAndOutput::placeInGroup() {
    if (isInGroup_) return;
    isInGroup_ = true;
    prepare(nullptr);
}

void N4SendAndOutput::update() {
    const float level = values_[Level], pan = values_[Pan];
    const float balance[] = {std::min(1.0f, 2 - 2 * pan), std::min(1.0f, 2 * pan)};
    const PatchState state = patch_ ? patch_->state : PatchState();
    const bool feedsGroup = isInGroup_ && busType.stepOf(values_[Bus]) == 0;  // whose output applies the patch's level
    const float mainGain = feedsGroup ? 1 : static_cast<float>(state.mainGain);
    float sends = 0;
    for (int i = FirstSend; i < ParameterCount; i += 3)
        if (values_[i] >= 0.5f) sends += values_[i + 2] * (values_[i + 1] >= 0.5f ? 1.0f : level);
    for (int side = 0; side < 2; ++side) {
        targets_[OutputLeft + side] = state.outputOn >= 0.5f ? level * balance[side] * mainGain : 0.0f;
        targets_[SendLeft + side] = state.sendsOn >= 0.5f ? sends * balance[side] * state.sendGain : 0.0f;
    }
}

bool N4SendAndOutput::mix(const float* const* buffers, float* const* out, int frames, int offset, int channels,
                          float heard) {
    const float heardBefore = std::exchange(heard_, heard).value_or(heard);
    bool reachedOut = false;
    std::array<float, GainCount> steps;
    for (int i = 0; i < GainCount; ++i) steps[i] = (targets_[i] - gains_[i]) * step_;
    if (channels > 0 && patch_) {
        // Nothing takes the sends out of the patch on its own, so they are heard in the main outputs.
        const int bus = busType.stepOf(values_[Bus]) - 1;
        for (const int first : {OutputLeft, SendLeft}) {
            float* const* const to =
                first == OutputLeft && bus < 0 ? out : patch_->outputs->select(first == OutputLeft ? bus : 0, channels);
            const bool isOut = to[0] == out[0];
            float gain[2], step[2];
            for (int side = 0; side < 2; ++side) {
                gain[side] = gains_[first + side];
                step[side] = steps[first + side];
                if (isOut) continue;
                step[side] = step[side] * heard + gain[side] * (heard - heardBefore) / static_cast<float>(frames);
                gain[side] *= heardBefore;
            }
            if (gain[0] == 0 && gain[1] == 0 && step[0] == 0 && step[1] == 0) continue;
            reachedOut |= isOut;
            for (int channel = 0; channel < channels; ++channel) {
                const bool middle = channel == SurroundChannel::Centre || channel == SurroundChannel::LowFrequency;
                const int side = channel % 2;
                const float start = middle ? (gain[0] + gain[1]) / 2 : gain[side];
                const float slope = middle ? (step[0] + step[1]) / 2 : step[side];
                const float* const in = buffers[channel] + offset;
                float* const sum = to[channel] + offset;
                for (int i = 0; i < frames; ++i) sum[i] += in[i] * (start + slope * static_cast<float>(i + 1));
            }
        }
    }
    for (int i = 0; i < GainCount; ++i) {
        gains_[i] += steps[i] * static_cast<float>(frames);
        if (std::abs(targets_[i] - gains_[i]) < 1e-6f) gains_[i] = targets_[i];
    }
    return reachedOut;
}

}  // namespace Zov::N4
