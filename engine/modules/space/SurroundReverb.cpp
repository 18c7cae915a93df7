// Reverb for five channels, each with its own early reflections and tail. The low-frequency channel passes.
#include <algorithm>
#include <cmath>

#include "engine/core/SurroundChannel.h"
#include "engine/core/registry.h"
#include "engine/modules/space/reverb/RoomReverb.h"

namespace Zov::N4 {
namespace {

using namespace RoomParameter;

const kxParameterTypeString roomType(
    "Off|Booth|Club|Room|Small Chamber|Medium Chamber|Large Chamber|Small Studio|Large Studio|Scoring Stage|"
    "Philharmonic|Concert Hall|Large Church|Opera|Stage|Small Church");

const Table parameters = table(roomType, 0);
constexpr int shownCount = 8;

enum { Left, Right, Centre, SideLeft, SideRight };  // order of the work channels; the bus has the centre last

class SurroundReverb final : public RoomReverb<5> {
public:
    SurroundReverb(kxDSP* owner, kxStreamInfo* stream)
        : RoomReverb(owner, stream, parameters, shownCount, surroundRooms()) {}

private:
    static Channels inWorkOrder(const Block& block) {
        return {block.left, block.right, block.channel(SurroundChannel::Centre),
                block.channel(SurroundChannel::SideLeft), block.channel(SurroundChannel::SideRight)};
    }

    void update() override {
        RoomReverb::update();
        // Wider than the input a channel hears its two neighbours, narrower it hears all.
        const float width = 2 * getParameter(InWidth) - 1;
        direct_ = 1 - std::abs(width);
        neighbour_ = std::max(width, 0.0f) / 2;
        common_ = std::max(-width, 0.0f) * 0.2f;
        cornerGain_ = 1.4125f - 0.7046f * getParameter(OutWidth);  // +3 dB to -3 dB
    }

    void render(const Block& block) override {
        block.flags |= widthFlags(5);
        RoomReverb::render(block);
    }

    void feed(const Block& block, const Channels& work) override {
        const Channels bus = inWorkOrder(block);
        for (int i = 0; i < block.frames; ++i) {
            const float left = bus[Left][i], right = bus[Right][i], centre = bus[Centre][i];
            const float sideLeft = bus[SideLeft][i], sideRight = bus[SideRight][i];
            const float common = common_ * (left + right + centre + sideLeft + sideRight);
            const auto spread = [&](float own, float neighbours) {
                return direct_ * own + neighbour_ * neighbours + common;
            };
            const float heard[] = {spread(left, sideLeft + centre), spread(right, sideRight + centre),
                                   spread(centre, left + right), spread(sideLeft, left + sideRight),
                                   spread(sideRight, right + sideLeft)};
            const float all = heard[Left] + heard[Right] + heard[Centre] + heard[SideLeft] + heard[SideRight];
#pragma GCC unroll 5
            for (int channel = 0; channel < 5; ++channel) work[channel][i] = 0.5f * (heard[channel] + all);
        }
    }

    // The width works on the four corners: between left and right, then between front and back.
    void mix(const Block& block, const Channels& work) override {
        const Channels bus = inWorkOrder(block);
        const Width width = outWidth_;
        for (int i = 0; i < block.frames; ++i) {
            const float left = width(work[Left][i], work[Right][i]), right = width(work[Right][i], work[Left][i]);
            const float sideLeft = width(work[SideLeft][i], work[SideRight][i]);
            const float sideRight = width(work[SideRight][i], work[SideLeft][i]);
            const float dry = dry_.current, wet = wet_.current, cornerWet = cornerGain_ * wet;
            bus[Left][i] = dry * bus[Left][i] + cornerWet * width(left, sideLeft);
            bus[Right][i] = dry * bus[Right][i] + cornerWet * width(right, sideRight);
            bus[SideLeft][i] = dry * bus[SideLeft][i] + cornerWet * width(sideLeft, left);
            bus[SideRight][i] = dry * bus[SideRight][i] + cornerWet * width(sideRight, right);
            bus[Centre][i] = dry * bus[Centre][i] + wet * work[Centre][i];
            dry_.next();
            wet_.next();
        }
    }

    float direct_ = 1, neighbour_ = 0, common_ = 0, cornerGain_ = 1;
};

const RegisteredModule<SurroundReverb> registered("SurroundReverb", EffectModule);

}  // namespace
}  // namespace Zov::N4
