// Turns and narrows a surround image: each of the five channels is spread over its neighbours, then moved around.
#include "engine/core/commonTypes.h"
#include "engine/core/registry.h"
#include "engine/modules/level/pan/PanCircle.h"

namespace Zov::N4 {
namespace {

enum { LrcMix, FrontDivergence, RearDivergence, FrontRearDivergence, CentreLevel, MasterDivergence, FirstShared };

const ParameterRecord parameters[] = {
    {LrcMix, "LRCmix", 0, 1, "LRC Mix", &percentType},
    {FrontDivergence, "FrontDivergence", 0, 1, "Front Divergence", &percentType},
    {RearDivergence, "RearDivergence", 0, 1, "Rear Divergence", &percentType},
    {FrontRearDivergence, "FrontRearDivergence", 0, 1, "Front-Rear Divergence", &percentType},
    {CentreLevel, "Center", 0, 1, "Center Level", &percentType},
    {MasterDivergence, "MasterDivergence", 0, 1, "Master Divergence", &percentType},
    {FirstShared + 0, "RearOrder", 0, 0, "Rear Channel Order", &PanCircle::rearOrderType},
    {FirstShared + 1, "LFELevel", 0, 0, "LFE Level", &PanCircle::lfeLevelType},
    {FirstShared + 2, "Rotate", 0, 0.5f, "Rotate", &bipolarType},
    {FirstShared + 3, "Auto", 0, 0, "Auto", &PanCircle::autoType},
    {FirstShared + 4, "Sync", 0, 0, "Sync", &onOffType},
    {FirstShared + 5, "Rate", 0, 0.5f, "Rate", &PanCircle::rateType},
};

// Moves two feeds toward their mean as the divergence falls from 1 to 0.
void converge(float& a, float& b, float divergence) {
    const float shared = (1 - divergence) * (a + b) / 2;
    a = divergence * a + shared;
    b = divergence * b + shared;
}

class SurroundPan final : public PanCircle {
public:
    SurroundPan(kxDSP* owner, kxStreamInfo* stream) : PanCircle(owner, stream, parameters) {}

private:
    void update() override {
        PanCircle::update();
        centreLevel_ = getParameter(CentreLevel);
        masterDivergence_ = getParameter(MasterDivergence);
        for (int input = 0; input < PlaceCount; ++input) spreads_[input] = spreadOf(input);
    }

    Ring spreadOf(int input) {
        Ring ring{};
        ring[input] = 1;

        const float narrowing = 1 - getParameter(LrcMix);
        ring[Centre] += bell(1 - 0.333332f * narrowing) * (ring[Left] + ring[Right]);  // half of each at most
        ring[Left] *= bell(narrowing);
        ring[Right] *= bell(narrowing);

        const float front = getParameter(FrontDivergence), sum = ring[Left] + ring[Centre] + ring[Right];
        for (const Place place : {Left, Centre, Right}) ring[place] = front * ring[place] + (1 - front) * sum / 3;
        converge(ring[RearLeft], ring[RearRight], getParameter(RearDivergence));
        converge(ring[Left], ring[RearLeft], getParameter(FrontRearDivergence));
        converge(ring[Right], ring[RearRight], getParameter(FrontRearDivergence));
        return ring;
    }

    Gains gainsAt(float turns) const override {
        const Ring moved = ringPan(turns);  // how much of a feed goes so many places further
        Gains gains{};
        for (int by = 0; by < PlaceCount; ++by) {
            if (moved[by] == 0) continue;
            for (int from = 0; from < PlaceCount; ++from)
                for (int input = 0; input < PlaceCount; ++input)
                    gains[input][(from + by) % PlaceCount] += moved[by] * spreads_[input][from];
        }
        for (Ring& ring : gains) {
            applyCentreLevel(ring, centreLevel_);
            applyRearOrder(ring);
            applyDivergence(ring, masterDivergence_, 0.2f);
        }
        return gains;
    }

    Gains spreads_{};  // before the rotation
    float centreLevel_ = 1, masterDivergence_ = 1;
};

const RegisteredModule<SurroundPan> registered("SurroundPan", EffectModule);

}  // namespace
}  // namespace Zov::N4
