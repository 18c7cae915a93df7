#include "engine/modules/motion/VintageTremolo.h"

#include "engine/core/commonTypes.h"
#include "engine/core/registry.h"
#include "engine/dsp/noteValues.h"
#include "engine/dsp/songPhase.h"

namespace Zov::N4 {
namespace {

const kxParameterTypeExp rateType(0.25f, 13, "%.2f", "Hz");
const kxParameterTypeString shapeType("Sine|Square");
const kxParameterTypeFloat phaseType(-180, 180, "%+.0f", "deg");
const kxParameterTypeString modeType("Trem|Pan");

const ParameterRecord parameters[] = {
    {VintageTremolo::Depth, "Depth", 0, 0.75f, "Depth", &percentType},
    {VintageTremolo::Sync, "Sync", 0, 0, "Sync", &onOffType},
    {VintageTremolo::Rate, "Rate", 0, 0.78f, "Rate", &rateType},
    {VintageTremolo::Shape, "Shape", 0, 1, "Shape", &shapeType},
    {VintageTremolo::SyncPhase, "SyncPhase", 0, 0.5f, "Sync Phase", &phaseType},
    {VintageTremolo::Mode, "Mode", 0, 0, "Mode", &modeType},
};
const ParameterRecord syncedRate{VintageTremolo::Rate, "Rate", 0, 0.78f, "Rate", &lfoNoteValues.type};

double wrapped(double phase) {
    return phase > 1 ? phase - 1 : phase;
}

const RegisteredModule<VintageTremolo> registered("VintageTremolo", EffectModule);

}  // namespace

VintageTremolo::VintageTremolo(kxDSP* owner, kxStreamInfo* stream) : N4Effect(owner, stream, parameters) {
    showWhileOn(Sync, syncedRate);
}

void VintageTremolo::reset() {
    phase_ = 0;
    gains_[0] = gains_[1] = 1;
}

void VintageTremolo::update() {
    const float depth = getParameter(Depth), rate = getParameter(Rate);
    const bool pans = stepOf(Mode);
    synced_ = stepOf(Sync);
    square_ = stepOf(Shape);
    phaseStep_ = synced_ ? lfoNoteValues.at(rate) * stream_->quarterNotesPerSample() : realValue(Rate) / sampleRate_;
    rightOffset_ = pans ? 0.5 : 0;
    sineDepth_.target = 1.3f * depth;

    // By ear. Panning, the edges get steeper with the rate.
    const auto coefficient = [&](float perSecond) { return -std::expm1(-perSecond / sampleRate_); };
    low_ = std::max(1 - depth * depth, 1e-8f);
    duty_ = pans ? 0.15f * rate * rate + 0.57f : 0.58f;
    rise_ = coefficient(pans ? std::exp(1.6f * rate + 3.6f) : 60.3f);
    fall_ = coefficient(pans ? std::exp(2 * rate + 2.8f) : 16.4f);
}

void VintageTremolo::rest(int frames) {
    phase_ = SongStep(phase_ + frames * phaseStep_).passed;
    gains_[0] = gains_[1] = 1;
}

void VintageTremolo::render(const Block& block) {
    if (synced_) {
        // A little late, or rounding would decide about an edge that falls exactly on a frame.
        const double shift = 0.5 - getParameter(SyncPhase) - 1e-9;
        phase_ = SongStep(songTime(*stream_) * lfoNoteValues.at(getParameter(Rate)) + shift).passed;
    }
    float left = gains_[0], right = gains_[1];
    const auto lamp = [&](float& gain, double phase) {
        gain += phase >= duty_ ? (low_ - gain) * fall_ : (1 - gain) * rise_;
        return gain * gain;
    };
    const auto wave = [&](float& gain, double phase) {
        const auto x = static_cast<float>(2 * phase - 1);
        const float dip = x - x * x * x + 0.3849f;  // the cubic's lowest value is lifted to 0
        return gain += (1 - dip * sineDepth_.current - gain) * 0.003f;
    };
    for (int i = 0; i < block.frames; ++i) {
        glides_.next();
        phase_ = wrapped(phase_ + phaseStep_);
        const double rightPhase = wrapped(phase_ + rightOffset_);
        block.left[i] *= square_ ? lamp(left, phase_) : wave(left, phase_);
        block.right[i] *= square_ ? lamp(right, rightPhase) : wave(right, rightPhase);
    }
    gains_[0] = left;
    gains_[1] = right;
    listenToTail(block);
}

}  // namespace Zov::N4
