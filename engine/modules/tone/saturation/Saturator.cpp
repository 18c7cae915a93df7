#include "engine/modules/tone/saturation/Saturator.h"

#include <algorithm>

namespace Zov::N4::saturation {

// All numbers are by ear.
void Saturator::setType(Type type, bool clear) {
    constexpr struct {
        float bias, dcBlocker, lowPass;  // Hz
    } voicings[None] = {{-0.2f, 300, 700}, {0, 80, 16000},      {0, 40, 16000},
                        {0, 80, 16000},    {-0.05f, 120, 8000}, {-0.2f, 300, 700}};
    type_ = type;
    bias_ = voicings[type].bias;
    gliding_ = type != BitCrush;
    dcBlocker_.tune(voicings[type].dcBlocker, sampleRate_);
    lowPass_.tune(voicings[type].lowPass, sampleRate_);
    if (!clear) return;
    dcBlocker_.clear();
    lowPass_.clear();
}

void Saturator::setDrive(float drive) {
    const float square = drive * drive;
    switch (type_) {
        case Resample: {
            const float scale = (1 - drive) / sampleRate_;  // 44 kHz, at a tenth 3.6 kHz, then nearly to a halt
            holdRate_ =
                drive > 0.1f ? std::max(4000 * scale, 0.000004f) : std::min((44000 - 400000 * drive) * scale, 1.0f);
            gains_ = {.clean = 4};
            break;
        }
        case BitCrush:
            after_ = 1050000 * square;
            before_ = -after_;
            gains_ = {.clipper = 1, .output = 10};
            break;
        case Rectify: gains_ = {.clean = 4 - 4 * drive, .rectifier = 8 * drive}; break;
        case HardClip:
            gains_ = {.clean = 4 - 4 * drive, .clipper = 500 * square * square, .filter = 1 + 0.4f * drive};
            break;
        case Distort: gains_ = {.clean = 4 - 3.5f * drive, .clipper = 100 * square, .filter = 1 + drive}; break;
        case Overdrive: gains_ = {.clean = 4 - 2.5f * drive, .clipper = 100 * square, .filter = 1 + drive}; break;
        case None: break;
    }
}

}  // namespace Zov::N4::saturation
