// Levels and widths of a surround signal, whose rear pair, centre and LFE can each be folded into the front pair.
#include "engine/core/N4Effect.h"
#include "engine/core/SurroundChannel.h"
#include "engine/core/commonTypes.h"
#include "engine/core/registry.h"

namespace Zov::N4 {
namespace {

using namespace zovPlugin;

enum { LevelL, LevelR, WidthLR, LevelLs, LevelRs, WidthLsRs, FoldRear, LevelC, FoldCentre, LevelLfe, FoldLfe, Output };

const kxParameterTypedB levelType(-100, 0);
const kxParameterTypeFloat widthType(0, 200, "%.0f", "%");
const kxParameterTypeCutBoost outputType(-20, 20);

const ParameterRecord parameters[] = {
    {LevelL, "LevelL", 0, 1, "Front Left Level", &levelType},
    {LevelR, "LevelR", 0, 1, "Front Right Level", &levelType},
    {WidthLR, "WidthLR", 0, 0.5f, "Front Width", &widthType},
    {LevelLs, "LevelLs", 0, 1, "Rear Left Level", &levelType},
    {LevelRs, "LevelRs", 0, 1, "Rear Right Level", &levelType},
    {WidthLsRs, "WidthLsRs", 0, 0.5f, "Rear Width", &widthType},
    {FoldRear, "DownmixLsRs", 0, 1, "Rear Downmix", &onOffType, "Mix Ls,Rs into L,R"},
    {LevelC, "LevelC", 0, 0.708f, "Center Level", &levelType},
    {FoldCentre, "DownmixC", 0, 1, "Center Downmix ", &onOffType, "Mix C into L,R"},
    {LevelLfe, "LevelLFE", 0, 0.316f, "LFE Level", &levelType},
    {FoldLfe, "DownmixLFE", 0, 1, "LFE Downmix", &onOffType, "Mix LFE into L,R"},
    {Output, "Output", 0, 0.5f, "Output", &outputType},
};

void amplify(float* samples, int frames, Glide& gain) {
    const float first = gain.current + gain.step, step = gain.step;
    for (int i = 0; i < frames; ++i) samples[i] *= first + step * static_cast<float>(i);
    gain.current += step * static_cast<float>(frames);
}

class SurroundDownmix final : public N4Effect {
public:
    SurroundDownmix(kxDSP* owner, kxStreamInfo* stream) : N4Effect(owner, stream, parameters) {}

private:
    struct Pair {
        explicit Pair(Glides& glides) : leftGain(glides), rightGain(glides), narrowing(glides) {}
        void process(float* left, float* right, int frames) {
            if (narrowing.current != 0 || narrowing.step != 0)
                for (int i = 0; i < frames; ++i) {
                    const float inward = (right[i] - left[i]) * narrowing.next();
                    left[i] += inward;
                    right[i] -= inward;
                }
            amplify(left, frames, leftGain);
            amplify(right, frames, rightGain);
        }
        Glide leftGain, rightGain, narrowing;  // 0.5 is mono
    };

    void update() override {
        const float output = std::pow(10.0f, realValue(Output) / 20);
        const auto gain = [&](int level) { return getParameter(level) * getParameter(level) * output; };
        front_.leftGain.target = gain(LevelL);
        front_.rightGain.target = gain(LevelR);
        front_.narrowing.target = 0.5f - getParameter(WidthLR);
        rear_.leftGain.target = gain(LevelLs);
        rear_.rightGain.target = gain(LevelRs);
        rear_.narrowing.target = 0.5f - getParameter(WidthLsRs);
        centreGain_.target = gain(LevelC);
        lfeGain_.target = gain(LevelLfe);
        folded_ = (stepOf(FoldRear) ? ProcessFlags::SurroundSides : 0) |
                  (stepOf(FoldCentre) ? ProcessFlags::Centre : 0) | (stepOf(FoldLfe) ? ProcessFlags::LowFrequency : 0);
    }

    void render(const Block& block) override {
        float* const rearLeft = block.channel(SurroundChannel::SideLeft);
        float* const rearRight = block.channel(SurroundChannel::SideRight);
        float* const centre = block.channel(SurroundChannel::Centre);
        float* const lfe = block.channel(SurroundChannel::LowFrequency);
        front_.process(block.left, block.right, block.frames);
        rear_.process(rearLeft, rearRight, block.frames);
        amplify(centre, block.frames, centreGain_);
        amplify(lfe, block.frames, lfeGain_);
        if (folded_ & ProcessFlags::SurroundSides) fold(block, rearLeft, rearRight);
        if (folded_ & ProcessFlags::Centre) fold(block, centre, centre);
        if (folded_ & ProcessFlags::LowFrequency) fold(block, lfe, lfe);
        block.flags &= ~folded_;
    }

    static void fold(const Block& block, float* toLeft, float* toRight) {
        for (int i = 0; i < block.frames; ++i) {
            block.left[i] += toLeft[i];
            block.right[i] += toRight[i];
            toLeft[i] = toRight[i] = 0;
        }
    }

    Pair front_{glides_}, rear_{glides_};
    Glide centreGain_{glides_}, lfeGain_{glides_};
    int folded_ = 0;  // as width bits
};

const RegisteredModule<SurroundDownmix> registered("SurroundDownmix", EffectModule);

}  // namespace
}  // namespace Zov::N4
