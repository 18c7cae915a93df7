// Echoes that smear: four all-passes lie in the line, and the two sides read it a little apart. A change of time fades
// to the dry sound and starts with an empty line. The second version adds a free time, a low cut, pan and width.
#include <algorithm>
#include <array>
#include <cmath>

#include "engine/core/N4Effect.h"
#include "engine/core/commonTypes.h"
#include "engine/core/registry.h"
#include "engine/dsp/DelayRing.h"
#include "engine/dsp/noteValues.h"
#include "engine/modules/space/lines/CutFilters.h"

namespace Zov::N4 {
namespace {

namespace First {
enum { Mix, Delay, Fdbk, HiDamp, Diffusion };
}
namespace Second {
enum { Mix, Sync, Delay, Fdbk, HiDamp, LoCut, Pan, Width, Diffusion };
}

constexpr float notesPerBeat[] = {16,        8, 6,     5.3333335f, 4,    3,      2.6666667f, 2,    1.5f,
                                  1.333333f, 1, 0.75f, 0.666667f,  0.5f, 0.375f, 0.333333f,  0.25f};
const NoteValues notes{
    kxParameterTypeString("1/64|1/32|1/16T|1/32D|1/16|1/8T|1/16D|1/8|1/4T|1/8D|1/4|1/2T|1/4D|2/4|4/4T|3/4|4/4"),
    notesPerBeat};
const kxParameterTypeSquared freeType(1, 1000, "%.0f", "ms");

const ParameterRecord firstParameters[] = {
    {First::Mix, "Mix", 0, 0.4f, "Mix", &percentType},
    {First::Delay, "Delay", 0, 0.4f, "Delay", &notes.type},
    {First::Fdbk, "Fdbk", 0, 0.5f, "Feedback", &percentType},
    {First::HiDamp, "HiDamp", 0, 0.35f, "High Damp", &percentType},
    {First::Diffusion, "Diffusion", 0, 0.4f, "Diffusion", &percentType},
};
const ParameterRecord secondParameters[] = {
    {Second::Mix, "Mix", 0, 0.4f, "Mix", &percentType},
    {Second::Sync, "Sync", 0, 1, "Sync", &onOffType},
    {Second::Delay, "Delay", 0, 0.4f, "Delay", &notes.type},
    {Second::Fdbk, "Fdbk", 0, 0.5f, "Feedback", &percentType},
    {Second::HiDamp, "HiDamp", 0, 0.35f, "High Damp", &percentType},
    {Second::LoCut, "LoCut", 0, 0, "Low Cut", &lowCutType},
    {Second::Pan, "Pan", 0, 0.5f, "Pan", &bipolarType},
    {Second::Width, "Width", 0, 1, "Width", &percentType},
    {Second::Diffusion, "Diffusion", 0, 0.4f, "Diffusion", &percentType},
};
const ParameterRecord freeDelay{Second::Delay, "Delay", 0, 0.4f, "Delay", &freeType};

struct Taps {
    bool operator==(const Taps&) const = default;
    int late = 0, early = 0;  // frames
    float diffusion = 0;
};

template <bool isSecond>
class Diffuser final : public N4Effect {
public:
    Diffuser(kxDSP* owner, kxStreamInfo* stream)
        : N4Effect(owner, stream, isSecond ? std::span<const ParameterRecord>(secondParameters) : firstParameters) {}

    const ParameterRecord* getParameterInfo(int index) override {
        return index == Second::Delay && !isSynced() ? &freeDelay : N4Effect::getParameterInfo(index);
    }

    bool prepare(kxStreamInfo* stream) override {
        N4Effect::prepare(stream);
        if (stream) line_.resize(longest() + framesOf(0.04f));  // the echoes outlast a bypass
        return true;
    }

    void setParameter(int index, float x) override {
        N4Effect::setParameter(index, x);
        if (isSecond && index == Second::Sync) reportAgain(Second::Delay);
    }

private:
    enum class Fade { None, Out, In };

    bool isSynced() { return !isSecond || getParameter(Second::Sync) >= 0.5f; }
    float value(int inFirst, int inSecond) { return getParameter(isSecond ? inSecond : inFirst); }
    int longest() const { return (framesOf(1.51f) - 1) * 2 / 3; }  // a little over a second

    void reset() override { damped_ = lateBass_ = earlyBass_ = 0; }

    void update() override {
        const float time = value(First::Delay, Second::Delay), diffusion = value(First::Diffusion, Second::Diffusion);
        const float wanted = isSynced() ? static_cast<float>(stream_->samplesPerQuarterNote()) / notes.at(time)
                                        : freeType.realValue(time) * sampleRate_ * 0.001f;
        const int delay = static_cast<int>(fittedLength(wanted, longest()));
        const int spread = static_cast<int>(diffusion * diffusion * sampleRate_ * 0.04f);
        target_ = {delay + spread, delay > spread ? delay - spread : delay, diffusion * diffusion};
        setLongestPath(target_.late);

        const float mix = value(First::Mix, Second::Mix), highs = value(First::HiDamp, Second::HiDamp);
        wet_ = 2 * mix - mix * mix;
        dry_ = 1 - mix * mix;
        feedback_ = 0.995f * value(First::Fdbk, Second::Fdbk);
        damping_ = highs >= 0.98f ? 1 : 1 - std::exp(-(5000 + 95000 * highs * highs * highs) / sampleRate_);

        if (!isSecond) return;
        lowCut_ = lowCutCoefficient(getParameter(Second::LoCut), sampleRate_);
        leftGain_ = std::min(2 - 2 * getParameter(Second::Pan), 1.0f);
        rightGain_ = std::min(2 * getParameter(Second::Pan), 1.0f);
        width_ = getParameter(Second::Width);
    }

    void settle() override {
        if (used_ != target_) takeTaps();
        fade_ = Fade::None;
        bypass_ = 0;
    }

    void takeTaps() {
        line_.clear();
        used_ = target_;
        constexpr float stageLengths[] = {0.3747f, 0.2823f, 0.7309f, 1};  // of the longest
        const float length = static_cast<float>(used_.early) * 0.4f * used_.diffusion;
        for (int i = 0; i < 4; ++i) places_[i + 1] = places_[i] + static_cast<int>(stageLengths[i] * length) + 1;
    }

    void moveFade() {
        if (fade_ == Fade::Out && (bypass_ += controlStep_) > 0.999f) {
            takeTaps();
            bypass_ = 1;
            fade_ = Fade::In;
        } else if (fade_ == Fade::In && (bypass_ -= controlStep_) < 0.001f) {
            bypass_ = 0;
            fade_ = used_ == target_ ? Fade::None : Fade::Out;
        }
    }

    void render(const Block& block) override {
        if (stream_->outputChannelCount() < 2) return;
        if (fade_ == Fade::None && used_ != target_) fade_ = Fade::Out;
        for (int i = 0; i < block.frames; ++i) {
            const float late = line_[used_.late], early = line_[used_.early];
            float left = late, right = early;
            if constexpr (isSecond) {  // it has the sides the other way round
                const float cutLate = late - (lateBass_ += (late - lateBass_) * lowCut_);
                const float cutEarly = early - (earlyBass_ += (early - earlyBass_) * lowCut_);
                const float middle = (cutLate + cutEarly) * 0.5f, side = (cutEarly - cutLate) * width_ * 0.5f;
                left = (middle + side) * leftGain_;
                right = (middle - side) * rightGain_;
            }
            const float inLeft = block.left[i], inRight = block.right[i], share = 1 - bypass_;
            block.left[i] = share * (wet_ * left + dry_ * inLeft) + bypass_ * inLeft;
            block.right[i] = share * (wet_ * right + dry_ * inRight) + bypass_ * inRight;

            damped_ += (0.5f * (inLeft + inRight) + feedback_ * late + 1e-8f - damped_) * damping_;
            float x = damped_ * share;
#pragma GCC unroll 4
            for (int stage = 0; stage < 4; ++stage)
                x = allPassStage(x, 0.5f, line_, places_[stage], places_[stage + 1]);
            line_[places_.back()] = x;
            line_.advance();
            if (fade_ != Fade::None) moveFade();
        }
        listenToTail(block);
    }

    float wet_ = 0, dry_ = 1, feedback_ = 0, damping_ = 1, damped_ = 0;
    float lowCut_ = 0, lateBass_ = 0, earlyBass_ = 0, leftGain_ = 1, rightGain_ = 1, width_ = 1;
    Taps used_, target_;
    Fade fade_ = Fade::None;
    float bypass_ = 0;  // how far the fade has gone to the dry sound
    DelayRing line_;    // begins with the all-passes, each from one place to the next
    std::array<int, 5> places_{};
};

const RegisteredModule<Diffuser<false>> first("DiffuserDelay", EffectModule);
const RegisteredModule<Diffuser<true>> second("DiffusorDelayMKII", EffectModule);

}  // namespace
}  // namespace Zov::N4
