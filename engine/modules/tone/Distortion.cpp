// Waveshaper: a tilt filter, drive, a soft clipper with a fold behind it, and a high cut.
#include <algorithm>
#include <cmath>

#include "engine/core/N4Effect.h"
#include "engine/core/commonTypes.h"
#include "engine/core/registry.h"
#include "engine/dsp/SoftClipper.h"
#include "engine/dsp/onePole.h"

namespace Zov::N4 {
namespace {

enum { Mode, PreShape, Drive, Headroom, Bias, HighCut, Output, Stereo, Mix, ParameterCount };

const kxParameterTypeString modeType("Hard|Soft|Wrap");
const kxParameterTypeSquared driveType(0, 60, "%.0f", "dB");
const kxParameterTypeFloat headroomType(-20, 0, "%.1f", "dB FS");
const kxParameterTypeExp highCutType(1000, 20000, nullptr, "Hz");

const ParameterRecord parameters[] = {
    {Mode, "Mode", 0, 0, "Mode", &modeType, nullptr, 2},
    {PreShape, "PreShape", 0, 0.5f, "Pre-Shape", &bipolarType},
    {Drive, "Drive", 0, 0.5f, "Drive", &driveType},
    {Headroom, "Headroom", 0, 0.5f, "Threshold", &headroomType},
    {Bias, "Bias", 0, 0, "Edge", &percentType, "Adjust dc bias for asymetric clipping"},
    {HighCut, "HighCut", 0, 1, "High Cut", &highCutType},
    {Output, "Output", 0, 1, "Output", &percentType},
    {Stereo, "Stereo", 0, 0, "Stereo", &onOffType},
    {Mix, "Mix", 0, 1, "Mix", &percentType},
};

constexpr float clipLevel = 0.25f;

// Bends the clipped signal back, down to a full fold at the highest amounts.
template <typename Value>
Value fold(Value y, float amount) {
    y = y + (0.5f * y * y - 0.1f) * y * y * y * amount;
    return y + 0.006f * y * amount;
}

class Distortion final : public N4Effect {
public:
    Distortion(kxDSP* owner, kxStreamInfo* stream) : N4Effect(owner, stream, parameters) {}

private:
    // Left and right as two lanes. Without Stereo the left one carries the sum for both outputs.
    struct Paths {
        Lanes tilt1{}, tilt2{}, slew{}, last{}, dc{}, highCut{};
        SoftClipper<Lanes> clipper{clipLevel};

        void restRight(float bias, const SoftClipper<Lanes>& clipperBefore) {
            for (Lanes* state : {&tilt1, &tilt2, &slew, &last, &highCut}) (*state)[1] = 0;
            dc[1] = bias;
            clipper.copyLane(1, clipperBefore);
        }
    };

    void reset() override { paths_ = Paths(); }

    void update() override {
        foldAmount_.target = 220 * getParameter(Mode);
        preShape_.target = getParameter(PreShape);
        bias_.target = 0.00000001f - clipLevel * getParameter(Bias);
        stereo_ = getParameter(Stereo) >= 0.5f;
        mix_.target = getParameter(Mix) * getParameter(Mix);

        // In decibels: the drive less the threshold, and the threshold again behind the clipper.
        const float drive = getParameter(Drive), output = getParameter(Output);
        const float threshold = 2.3f * (getParameter(Headroom) - 1);
        gain_.target = std::exp(6.9f * drive * drive - threshold);
        outputGain_.target = std::exp(threshold) * 2 * output * output + 0.00001f;

        // The top quarter turns the low-pass into a slight lift of the highs.
        const float coefficient = onePoleCoefficient(realValue(HighCut) / sampleRate_);
        const float lift = std::max(getParameter(HighCut) - 0.75f, 0.0f) * 4;
        highCut_.target = coefficient + lift * (1.5f - coefficient);
    }

    // Where silence leaves them at this bias, so that the next sound starts without a step.
    void settle() override {
        paths_.clipper = Paths().clipper;
        paths_.clipper.seed(bias_.current);
        paths_.dc = lanes(fold(bias_.current, foldAmount_.current));
    }

    void render(const Block& block) override {
        if (std::abs(gain_.current - gain_.target) < 0.001f * gain_.target) gain_.settle();
        const float tiltCoefficient = onePoleCoefficient(600 / sampleRate_), slewScale = sampleRate_ * 0.00013f;
        const float slewCoefficient = 300 / sampleRate_, dcCoefficient = 100 / sampleRate_;
        Paths p = paths_;
        for (int i = 0; i < block.frames; ++i) {
            glides_.next();
            const float left = block.left[i], right = block.right[i];
            const Lanes x = stereo_ ? Lanes{left, right, 0, 0} : Lanes{(left + right) * 0.5f, 0, 0, 0};

            const Lanes n = x - p.tilt1 + 0.00000001f;
            p.tilt1 += (n - p.tilt2) * tiltCoefficient;
            p.tilt2 += tiltCoefficient * p.tilt1;
            const Lanes tilted = (p.tilt1 + p.tilt2 - n) * preShape_.current - 0.5f * p.tilt2 + n;
            Lanes y = tilted * gain_.current + bias_.current;

            // Turning steep signals down keeps the clipper's aliasing low.
            p.slew += (magnitude(y - p.last) * slewScale + 0.5f - p.slew) * slewCoefficient;
            p.last = y;
            y /= p.slew > 1 ? p.slew : lanes(1);

            y = fold(p.clipper.process(y), foldAmount_.current);
            p.dc += (y - p.dc) * dcCoefficient;
            p.highCut += ((y - p.dc) * outputGain_.current - p.highCut) * highCut_.current;

            block.left[i] = left + (p.highCut[0] - left) * mix_.current;
            block.right[i] = right + (p.highCut[stereo_ ? 1 : 0] - right) * mix_.current;
        }
        if (!stereo_) p.restRight(bias_.target, paths_.clipper);
        paths_ = p;
    }

    Glide mix_{glides_}, preShape_{glides_}, bias_{glides_}, foldAmount_{glides_};
    Glide gain_{glides_}, outputGain_{glides_}, highCut_{glides_};
    bool stereo_ = false;
    Paths paths_;
};

const RegisteredModule<Distortion> registered("Distortion", EffectModule);

}  // namespace
}  // namespace Zov::N4
