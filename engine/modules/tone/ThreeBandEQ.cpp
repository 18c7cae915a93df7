// A light equaliser: low shelf, bell and high shelf.
#include <algorithm>
#include <array>
#include <cmath>

#include "engine/core/N4Effect.h"
#include "engine/core/registry.h"
#include "engine/dsp/Lanes.h"
#include "engine/dsp/StateVariable.h"
#include "framework/keyedData.h"
#include "framework/moduleParameterTypes.h"

namespace Zov::N4 {
namespace {

enum { LowGain, LowFreq, MidGain, MidFreq, MidQ, HighGain, HighFreq, Output };

enum Key {
    CurveLength = 9,  // int32; the curve has one point less
    Curve = 10,       // floats: dB from 20 Hz to 20 kHz in equal ratios
    Markers = 11,     // six int32: the first and last point that the low, mid and high frequency can have
};

const kxParameterTypeCutBoost gainType(-15, 15), outputType(-20, 20);
const kxParameterTypeExp lowType(20, 1000, nullptr, "Hz"), midType(40, 16000, nullptr, "Hz");
const kxParameterTypeExp highType(2000, 20000, nullptr, "Hz");
const kxParameterTypeQ qType;

const ParameterRecord parameters[] = {
    {LowGain, "LowGain", 0, 0.5f, "Low Gain", &gainType},
    {LowFreq, "LowFreq", 0, 0.5f, "Low Freq", &lowType},
    {MidGain, "MidGain", 0, 0.5f, "Mid Gain", &gainType},
    {MidFreq, "MidFreq", 0, 0.5f, "Mid Freq", &midType},
    {MidQ, "MidQ", 0, 0.5f, "Mid Q", &qType},
    {HighGain, "HighGain", 0, 0.5f, "High Gain", &gainType},
    {HighFreq, "HighFreq", 0, 0.5f, "High Freq", &highType},
    {Output, "Output", 0, 0.5f, "Output", &outputType},
};

// The root of a band's gain of -15 to 15 dB.
float rootOfGain(float x) {
    return std::exp(1.725f * (x - 0.5f));
}

// What a band adds to the signal. Half, since its filter takes the sum of two samples.
float amountOf(float x) {
    return (rootOfGain(x) * rootOfGain(x) - 1) / 2;
}

bool isAudible(float amount) {
    return std::abs(amount) > 0.01f;
}

// From 0 over 1 at the corner to 2, within a third of the display to either side.
float drawnShelf(int pointsIntoShelf, float points) {
    const float near = std::max(1 - 3 * static_cast<float>(std::abs(pointsIntoShelf)) / points, 0.0f);
    return pointsIntoShelf > 0 ? 2 - near * near : near * near;
}

class ThreeBandEQ final : public N4Effect {
public:
    ThreeBandEQ(kxDSP* owner, kxStreamInfo* stream) : N4Effect(owner, stream, parameters) {}

    bool setData(int key, const void* bytes, int length) override {
        const int points = valueOf<std::int32_t>(bytes, length).value_or(0);
        if (key != CurveLength || points < 2 || points > longestCurve) return false;
        curveLength_ = points;
        return true;
    }

    const void* getData(int key, int& length) override {
        const auto at = [&](double share) { return static_cast<std::int32_t>((curveLength_ - 1) * share + 0.5); };
        switch (key) {
            case CurveLength: return answer(curveLength_, length);
            case Curve: return answers_.copy(key, drawCurve(), length);
            case Markers:
                return answers_.copy(key, std::array{at(0), at(0.5663), at(0.1), at(0.9677), at(0.6667), at(1)},
                                     length);
            default: return noAnswer(length);
        }
    }

private:
    static constexpr int longestCurve = 512;

    // Left and right as two lanes.
    struct Filters {
        StateVariable<Lanes> bell;
        Lanes lastInput{}, lastMid{}, low{}, belowHigh{};
    };

    // By eye, not from the filters.
    std::vector<float> drawCurve() {
        std::vector<float> curve(curveLength_ - 1);
        const auto points = static_cast<float>(curve.size());
        const float mid = isAudible(amountOf(getParameter(MidGain))) ? realValue(MidGain) : 0;
        const float midPoint = (0.867f * getParameter(MidFreq) + 0.1f) * points;
        const float sharpness = std::exp(6 * getParameter(MidQ) - 9);
        const int lowPoint = static_cast<int>((0.5663f * getParameter(LowFreq) + 0.1f) * points);
        const int highPoint = static_cast<int>((0.3333f * getParameter(HighFreq) + 0.5667f) * points);
        for (int i = 0; i < std::ssize(curve); ++i) {
            const float distance = static_cast<float>(i) - midPoint;
            curve[i] = mid / (sharpness * distance * distance + 1) +
                       realValue(LowGain) / 2 * drawnShelf(lowPoint - i, points) +
                       realValue(HighGain) / 2 * drawnShelf(i - highPoint, points);
        }
        return curve;
    }

    void reset() override { filters_ = {}; }

    // The shelves' corners move with their gains, so that a cut mirrors a boost. Fitted.
    void update() override {
        lowAmount_.target = amountOf(getParameter(LowGain));
        lowCoefficient_.target =
            std::min(13 * realValue(LowFreq) / sampleRate_ / rootOfGain(getParameter(LowGain)), 1.5f);

        const float damping = (1.75f - 1.7f * getParameter(MidQ)) * (getParameter(MidGain) < 0.5f ? 2 : 1);
        midAmount_.target = amountOf(getParameter(MidGain));
        midDamping_.target = damping;
        midCoefficient_.target = stateVariableCoefficient(realValue(MidFreq) / sampleRate_, damping);

        const float frequency = std::min(realValue(HighFreq) / sampleRate_, 0.785f);  // the top of the parabola
        const float corner = (3.14f - 2 * frequency) * frequency, root = rootOfGain(getParameter(HighGain));
        highAmount_.target = amountOf(getParameter(HighGain));
        highCoefficient_.target = std::min((0.7f * corner * (1 - root) + root) * corner, 1.0f);

        output_.target = std::exp(4.6052f * getParameter(Output) - 2.3026f);
    }

    // Coefficient and damping are stable together at both ends of a glide, but not on the straight way between them.
    float dampingOnTheWay() const {
        const float room = 1.98f - midCoefficient_.current;
        return std::min(midDamping_.current, room + room * room * room * (0.15f * room * room + 0.3f));
    }

    void render(const Block& block) override {
        const bool gliding = glides_.isMoving(), hasBell = gliding || isAudible(midAmount_.current);
        Filters f = filters_;
        if (!hasBell) f.bell = {};
        for (int i = 0; i < block.frames; ++i) {
            const Lanes x = {block.left[i], block.right[i]};
            if (hasBell) {
                const float damping = gliding ? dampingOnTheWay() : midDamping_.current;
                f.bell.process((x + f.lastInput) * (midAmount_.current * damping), midCoefficient_.current, damping);
            }
            const Lanes mid = x + f.bell.band, sum = mid + f.lastMid;
            f.lastInput = x;
            f.lastMid = mid;
            f.low += (sum * lowAmount_.current - f.low) * lowCoefficient_.current;
            f.belowHigh += (sum - f.belowHigh) * highCoefficient_.current;
            const Lanes y = ((2 * mid - f.belowHigh) * highAmount_.current + f.low + mid) * output_.current;
            block.left[i] = y[0];
            block.right[i] = y[1];
            glides_.next();
        }
        filters_ = f;
    }

    Glide lowAmount_{glides_}, lowCoefficient_{glides_}, highAmount_{glides_}, highCoefficient_{glides_};
    Glide midAmount_{glides_}, midCoefficient_{glides_}, midDamping_{glides_}, output_{glides_};
    Filters filters_;
    std::int32_t curveLength_ = longestCurve;
    Answers answers_;
};

const RegisteredModule<ThreeBandEQ> registered("ThreeBandEQ", EffectModule);

}  // namespace
}  // namespace Zov::N4
