// Lopsided saturation between a shelf that lifts the highs and one that takes them back.
#include <cmath>

#include "engine/core/N4Effect.h"
#include "engine/core/commonTypes.h"
#include "engine/core/registry.h"
#include "engine/dsp/Lanes.h"
#include "engine/dsp/onePole.h"

namespace Zov::N4 {
namespace {

enum { Drive, Headroom, Saturation, Output };

const kxParameterTypeFloat headroomType(-30, 0, "%+.1f", "dB");
const kxParameterTypeCutBoost outputType(-20, 20);

const ParameterRecord parameters[] = {
    {Drive, "Drive", 0, 0, "Drive", &percentType},
    {Headroom, "Headroom", 0, 0.5f, "Headroom", &headroomType},
    {Saturation, "Saturation", 0, 0.5f, "Saturation", &percentType},
    {Output, "Output", 0, 0.5f, "Output", &outputType},
};

constexpr float bias = -0.22f;

// Near a quarter of a sine, flat at 2.
Lanes saturated(Lanes x) {
    x = limited(x, 2);
    return x + x * x * x * (0.002914f * x * x - 0.1025f);
}

class TubeDrive final : public N4Effect {
public:
    TubeDrive(kxDSP* owner, kxStreamInfo* stream) : N4Effect(owner, stream, parameters) {}

private:
    // Left and right as two lanes.
    struct Filters {
        Lanes lowsBefore{}, dc{}, lowsAfter{};
    };

    void reset() override { filters_ = {}; }
    void settle() override { filters_.dc = saturated(lanes(bias)); }  // the next sound starts without a step

    void update() override {
        // By ear: the level stays while drive and headroom change.
        constexpr float leastDrive = 0.072f;
        const float x = getParameter(Drive), drive = x * x * x + 0.5f * x + leastDrive;
        const float headroom = getParameter(Headroom), headroomGain = 24 * std::exp(2 - 4 * headroom);
        const float makeUp = drive >= 0.1f ? 0.5f - std::log10(drive) : 0.15f / drive;
        drive_.target = (2 * (drive - leastDrive) * headroom + leastDrive) * headroomGain;
        output_.target = std::exp((getParameter(Output) - 0.5f) * 4.6f) * 6.66667f / headroomGain * makeUp;

        // From 20 kHz down to 250 Hz. The polynomial fits the pole that undoes the first shelf.
        const float c = onePoleCoefficient(std::exp(9.9f - 4.38f * getParameter(Saturation)) / sampleRate_);
        emphasis_.target = c;
        deEmphasis_.target = c * ((((c - 0.862f) * c + 0.4452f) * c + 0.1599f) * c + 0.25f);
    }

    void render(const Block& block) override {
        const float dcCoefficient = 250 / sampleRate_;
        Filters f = filters_;
        for (int i = 0; i < block.frames; ++i) {
            const Lanes x = {block.left[i], block.right[i]};
            f.lowsBefore += (x - f.lowsBefore) * emphasis_.current;
            Lanes y = saturated(((x - f.lowsBefore) * 3 + x) * drive_.current + bias);
            f.dc += (y - f.dc) * dcCoefficient;
            y = (y - f.dc) * output_.current;
            f.lowsAfter += (y - f.lowsAfter) * deEmphasis_.current;
            y -= (y - f.lowsAfter) * 0.75f;
            block.left[i] = y[0];
            block.right[i] = y[1];
            glides_.next();
        }
        filters_ = f;
    }

    Glide drive_{glides_}, output_{glides_}, emphasis_{glides_}, deEmphasis_{glides_};
    Filters filters_;
};

const RegisteredModule<TubeDrive> registered("TubeDrive", EffectModule);

}  // namespace
}  // namespace Zov::N4
