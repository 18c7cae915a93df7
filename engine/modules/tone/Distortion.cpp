// Waveshaper: a tilt filter, drive, a soft clipper with a fold behind it, and a high cut.
#include <array>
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
const kxParameterTypeBiPercent preShapeType;
const kxParameterTypeSquared driveType(0, 60, "%.0f", "dB");
const kxParameterTypeFloat headroomType(-20, 0, "%.1f", "dB FS");
const kxParameterTypeExp highCutType(1000, 20000, nullptr, "Hz");

const ParameterRecord parameters[] = {
    {Mode, "Mode", 0, 0, "Mode", &modeType, nullptr, 2},
    {PreShape, "PreShape", 0, 0.5f, "Pre-Shape", &preShapeType},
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
    Distortion(kxDSP* owner, kxStreamInfo* stream) : N4Effect(owner, stream) {
        setParameterTable(parameters, ParameterCount, ParameterCount);
    }

    bool prepare(kxStreamInfo* stream) override {
        N4Effect::prepare(stream);
        paths_ = Paths();
        applyParameters();
        for (Glide* glide : glides_) glide->settle();
        takeChange();
        isFirstBlock_ = true;
        return true;
    }

    void setParameter(int index, float x) override {
        kxDSP::setParameter(index, x);
        switch (index) {
            case Mode: foldAmount_.target = 220 * x; break;
            case PreShape: preShape_.target = x; break;
            case Drive:
            case Headroom:
            case Output: {
                // In decibels: the drive less the threshold, and the threshold again behind the clipper.
                const float drive = getParameter(Drive), output = getParameter(Output);
                const float threshold = 2.3f * (getParameter(Headroom) - 1);
                gain_.target = std::exp(6.9f * drive * drive - threshold);
                outputGain_.target = std::exp(threshold) * 2 * output * output + 0.00001f;
                break;
            }
            case Bias: bias_.target = 0.00000001f - clipLevel * x; break;
            case HighCut: {
                const float coefficient = onePoleCoefficient(highCutType.realValue(x) / sampleRate_);
                // The top quarter turns the low-pass into a slight lift of the highs.
                highCut_.target = x > 0.75f ? coefficient + (x - 0.75f) * 4 * (1.5f - coefficient) : coefficient;
                break;
            }
            case Stereo: stereo_ = x >= 0.5f; break;
            case Mix: mix_.target = x * x; break;
        }
        changed();
    }

    void process(float* const* in, float* const* out, int frames, int& flags, int offset) override {
        if (isChanged()) tailRemaining_ = tailLength_;
        if (isResting(frames, flags)) return;
        if (isFirstBlock_) startWithoutStep();
        if (std::abs(gain_.current - gain_.target) < 0.001f * gain_.target) gain_.settle();
        const bool gliding = startGlides(glides_);

        const bool stereo = stereo_;
        const float tiltCoefficient = onePoleCoefficient(600 / sampleRate_), slewScale = sampleRate_ * 0.00013f;
        const float slewCoefficient = 300 / sampleRate_, dcCoefficient = 100 / sampleRate_;
        Paths p = paths_;
        for (int i = offset; i < offset + frames; ++i) {
            if (gliding)
                for (Glide* glide : glides_) glide->next();
            const float left = in[0][i], right = in[1][i];
            const Lanes x = stereo ? Lanes{left, right, 0, 0} : Lanes{(left + right) * 0.5f, 0, 0, 0};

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

            out[0][i] = left + (p.highCut[0] - left) * mix_.current;
            out[1][i] = right + (p.highCut[stereo ? 1 : 0] - right) * mix_.current;
        }
        if (!stereo) p.restRight(bias_.target, paths_.clipper);
        paths_ = p;
    }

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

    void startWithoutStep() {
        isFirstBlock_ = false;
        bias_.settle();
        paths_.clipper.seed(bias_.current);
        paths_.dc = lanes(fold(bias_.current, foldAmount_.current));
    }

    Glide mix_, preShape_, bias_, gain_, foldAmount_, outputGain_, highCut_;
    const std::array<Glide*, 7> glides_{&mix_, &preShape_, &bias_, &gain_, &foldAmount_, &outputGain_, &highCut_};
    Relaxed<bool> stereo_ = false;
    bool isFirstBlock_ = true;
    Paths paths_;
};

const RegisteredModule<Distortion> registered("Distortion", EffectModule);

}  // namespace
}  // namespace Zov::N4
