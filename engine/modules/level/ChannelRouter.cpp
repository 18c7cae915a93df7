// Fills each of six outputs from an input of one's choice, or with silence.
#include <array>

#include "engine/core/N4Effect.h"
#include "engine/core/SurroundChannel.h"
#include "engine/core/registry.h"

namespace Zov::N4 {
namespace {

using namespace zovPlugin;

constexpr int channelCount = 6;

const kxParameterTypeString sourceType("Off|Left|Right|Ls|Rs|Center|LFE");

const ParameterRecord parameters[channelCount] = {
    {SurroundChannel::Left, "OutL", 0, 1 / 6.f, "Left", &sourceType},
    {SurroundChannel::Right, "OutR", 0, 2 / 6.f, "Right", &sourceType},
    {SurroundChannel::SideLeft, "OutLs", 0, 3 / 6.f, "Left Surround", &sourceType},
    {SurroundChannel::SideRight, "OutRs", 0, 4 / 6.f, "Right Surround", &sourceType},
    {SurroundChannel::Centre, "OutC", 0, 5 / 6.f, "Center", &sourceType},
    {SurroundChannel::LowFrequency, "OutLFE", 0, 1, "LFE", &sourceType},
};

// The bit that says that a channel is in use; left and right always are.
constexpr int widthBitOf[channelCount] = {
    0, 0, ProcessFlags::SurroundSides, ProcessFlags::SurroundSides, ProcessFlags::Centre, ProcessFlags::LowFrequency};

class ChannelRouter final : public N4Effect {
public:
    ChannelRouter(kxDSP* owner, kxStreamInfo* stream) : N4Effect(owner, stream, parameters) {}

private:
    void reset() override {
        tailLength_ = 0;
        for (std::vector<float>& input : inputs_) input.resize(maxBlockSize_);
    }

    void update() override {
        for (int output = 0; output < channelCount; ++output) sources_[output] = stepOf(output) - 1;
    }

    void render(const Block& block) override {
        for (int input = 0; input < channelCount; ++input)
            std::copy_n(block.channel(input), block.frames, inputs_[input].begin());
        int width = 0;
        for (int output = 0; output < channelCount; ++output) {
            const int source = sources_[output];
            if (source < 0) {
                std::fill_n(block.channel(output), block.frames, 0.0f);
                continue;
            }
            std::copy_n(inputs_[source].begin(), block.frames, block.channel(output));
            if ((block.flags & widthBitOf[source]) == widthBitOf[source]) width |= widthBitOf[output];
        }
        block.flags = (block.flags & ~widthBits) | width;
    }

    std::array<int, channelCount> sources_{};  // -1: off
    std::array<std::vector<float>, channelCount> inputs_;
};

const RegisteredModule<ChannelRouter> registered("ChannelRouter", EffectModule);

}  // namespace
}  // namespace Zov::N4
