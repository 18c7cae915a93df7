// Places a stereo pair among five speakers; what the other channels carry passes.
#include "engine/core/commonTypes.h"
#include "engine/core/registry.h"
#include "engine/modules/level/pan/PanCircle.h"

namespace Zov::N4 {
namespace {

enum { InputWidth, LeftRight, FrontRear, CentreLevel, Divergence, FirstShared };

const ParameterRecord parameters[] = {
    {InputWidth, "InputWidth", 0, 0.5f, "Input Width", &percentType},
    {LeftRight, "LeftRight", 0, 0.5f, "Left to Right Position", &bipolarType},
    {FrontRear, "FrontRear", 0, 0.5f, "Front to Rear Position", &bipolarType},
    {CentreLevel, "Center", 0, 1, "Center Level", &percentType},
    {Divergence, "Divergence", 0, 1, "Divergence", &percentType},
    {FirstShared + 0, "RearOrder", 0, 0, "Rear Channel Order", &PanCircle::rearOrderType},
    {FirstShared + 1, "LFELevel", 0, 0, "LFE Level", &PanCircle::lfeLevelType},
    {FirstShared + 2, "Rotate", 0, 0.5f, "Rotate", &bipolarType},
    {FirstShared + 3, "Auto", 0, 0, "Auto", &PanCircle::autoType},
    {FirstShared + 4, "Sync", 0, 0, "Sync", &onOffType},
    {FirstShared + 5, "Rate", 0, 0.5f, "Rate", &PanCircle::rateType},
};

// From 0 to 1, and most of the way near the end.
float lateRise(float x) {
    return (std::exp(6.2166061f * x) - 1) / 500;  // ln 501
}

class StereoSurroundPan final : public PanCircle {
public:
    StereoSurroundPan(kxDSP* owner, kxStreamInfo* stream) : PanCircle(owner, stream, parameters) {}

private:
    void update() override {
        PanCircle::update();
        centreLevel_ = getParameter(CentreLevel);
        divergence_ = getParameter(Divergence);

        const float width = getParameter(InputWidth), position = 2 * getParameter(LeftRight) - 1;
        const float narrowing = (1 - std::min(width + std::abs(position), 1.0f)) / 2;
        leftInward_ = std::min(narrowing + std::max(position, 0.0f), 1.0f);
        rightInward_ = std::min(narrowing + std::max(-position, 0.0f), 1.0f);

        // By ear: two sides that share speakers add up, so each gets down to half as they meet.
        const float inward = leftInward_ + rightInward_;
        const float apart = 0.5f + 0.5f * lateRise(std::max(1 - inward, 0.0f));
        const float open = lateRise(2 - 2 * std::clamp(inward, 0.5f, 1.0f)), wide = lateRise(width);
        const float frontLevel = std::clamp((1 + wide) * (1 + open) / 8 + apart / 2, 0.5f, 1.0f);
        const float front = getParameter(FrontRear);
        frontGain_ = frontLevel * bell(1 - front);
        rearGain_ = apart * bell(front);
    }

    Gains gainsAt(float turns) const override {
        Gains gains{};
        gains[Left] = place(turns + 0.4f * leftInward_, turns - 0.2f - 0.2f * leftInward_);
        gains[Right] = place(turns + 0.4f - 0.4f * rightInward_, turns + 0.6f + 0.2f * rightInward_);
        for (const Place passing : {Centre, RearRight, RearLeft}) gains[passing][passing] = 1;
        return gains;
    }

    // A side is heard from two points, given in turns from the left speaker.
    Ring place(float front, float rear) const {
        Ring ring = ringPan(front, frontGain_);
        const Ring behind = ringPan(rear, rearGain_);
        for (int i = 0; i < PlaceCount; ++i) ring[i] += behind[i];
        applyCentreLevel(ring, centreLevel_);
        applyRearOrder(ring);
        applyDivergence(ring, divergence_, 0.5f);
        return ring;
    }

    float leftInward_ = 0, rightInward_ = 0;  // share of the way to the other side's speaker
    float frontGain_ = 0, rearGain_ = 0, centreLevel_ = 1, divergence_ = 1;
};

const RegisteredModule<StereoSurroundPan> registered("StereoSurroundPan", EffectModule);

}  // namespace
}  // namespace Zov::N4
