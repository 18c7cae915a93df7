// Stereo reverb: early reflections of a room and a dense tail, blended and mixed with the input.
#include "engine/core/registry.h"
#include "engine/modules/space/reverb/RoomReverb.h"
#include "engine/modules/space/reverb/SendMix.h"
#include "framework/keyedData.h"

namespace Zov::N4 {
namespace {

using namespace RoomParameter;

const kxParameterTypeString roomType(
    "Off|Booth|Club|Room|Small Chamber|Medium Chamber|Large Chamber|Small Studio|Large Studio|Scoring Stage|"
    "Philharmonic|Concert Hall|Church|Opera House|Vintage 1|Vintage 2");

const Table parameters = table(roomType, 2);

constexpr int clearKey = 18;

class StereoReverb final : public RoomReverb<2> {
public:
    StereoReverb(kxDSP* owner, kxStreamInfo* stream)
        : RoomReverb(owner, stream, parameters, ParameterCount, stereoRooms()) {}

    const ParameterRecord* getParameterInfo(int index) override {
        return sendMix_.inPlaceOf(N4Effect::getParameterInfo(index));
    }

    bool setData(int key, const void*, int) override {
        switch (key) {
            case clearKey: clearPending_ = true; return true;
            case DataKey::FullyWet: return sendMix_.makeFullyWet(*this);
            default: return false;
        }
    }

private:
    void update() override {
        RoomReverb::update();
        inWidth_ = Width(getParameter(InWidth));
    }

    void feed(const Block& block, const Channels& work) override {
        if (clearPending_ && clearPending_.exchange(false)) clear();
        const Width width = inWidth_;
        for (int i = 0; i < block.frames; ++i) {
            work[0][i] = width(block.left[i], block.right[i]);
            work[1][i] = width(block.right[i], block.left[i]);
        }
    }

    void mix(const Block& block, const Channels& work) override {
        const Width width = outWidth_;
        for (int i = 0; i < block.frames; ++i) {
            const float dry = dry_.next(), wet = wet_.next(), left = work[0][i], right = work[1][i];
            block.left[i] = dry * block.left[i] + wet * width(left, right);
            block.right[i] = dry * block.right[i] + wet * width(right, left);
        }
    }

    Width inWidth_;
    SendMix sendMix_{parameters[Mix]};
    std::atomic<bool> clearPending_{false};
};

const RegisteredModule<StereoReverb> registered("StereoReverb", EffectModule);

}  // namespace
}  // namespace Zov::N4
