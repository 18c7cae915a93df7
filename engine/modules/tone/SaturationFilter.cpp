// A resonant filter of two makes and 23 responses, with six kinds of saturation behind it.
#include <algorithm>
#include <cmath>

#include "engine/core/N4Effect.h"
#include "engine/core/registry.h"
#include "engine/modules/tone/saturation/Dcf.h"
#include "engine/modules/tone/saturation/Saturator.h"
#include "engine/modules/tone/saturation/Vcf.h"

namespace Zov::N4 {
namespace {

using namespace saturation;

enum { FilterType, FilterAlgorithm, DistortionMode, DistortionGain, CutoffFrequency, ResonanceFactor, OutputGain };

// clang-format off
const kxParameterTypeString responseType(
    "LP4|LP3|LP2|LP1|"
    "BP2|BP4|HP2_LP1|HP3_LP1|"
    "HP4|HP3|HP2|HP1|"
    "BR2|BR4|BR2_LP1|BR2_LP2|"
    "HP1_BR2|BP2_BR2|HP1_LP2|HP1_LP3|"
    "AP3|AP3_LP1|HP1_AP3");
constexpr Response responses[] = {
    {0, 0, 0, 0, 1},   {0, 0, 0, 1, 0},   {0, 0, 1, 0, 0},      {0, 1, 0, 0, 0},
    {0, 1, -1, 0, 0},  {0, 0, 2, -4, 2},  {0, 1, -2, 1, 0},     {0, 1, -3, 3, -1},
    {1, -4, 6, -4, 1}, {1, -3, 3, -1, 0}, {1, -2, 1, 0, 0},     {1, -1, 0, 0, 0},
    {1, -2, 2, 0, 0},  {1, -3, 5, -4, 2}, {0, 1, -2, 2, 0},     {0, 0, 1, -2, 2},
    {1, -3, 4, -2, 0}, {0, 2, -6, 8, -4}, {0, 0, 1.5, -1.5, 0}, {0, 0, 0, 2, -2},
    {1, -3, 6, -4, 0}, {0, 1, -3, 6, -4}, {1, -4, 9, -10, 4},
};
// clang-format on

const kxParameterTypeString engineType("DCF|VCF");
const kxParameterTypeString saturationType("Resample|Bit Crush|Rectify|Hard Clip|Distort|Overdrive");
const kxParameterTypeFloat driveType(0, 12, "%.1f", "dB");
const kxParameterTypeExp cutoffType(55, 20000, nullptr, "Hz"), resonanceType(0.707f, 20, "%.1f");
const kxParameterTypedB outputType(-100, 0, "%+.1f");

const ParameterRecord parameters[] = {
    {FilterType, "FilterType", 0, 0, "Filter Mode", &engineType, nullptr, 2},
    {FilterAlgorithm, "FilterAlgorithm", 0, 0, "Filter Type", &responseType, nullptr, 2},
    {DistortionMode, "DistortionMode", 0, 1, "Saturation Type", &saturationType, nullptr, 2},
    {DistortionGain, "DistortionGain", 0, 0, "Saturation Drive", &driveType},
    {CutoffFrequency, "CutoffFrequency", 0, 1, "Cutoff Frequency", &cutoffType},
    {ResonanceFactor, "ResonanceFactor", 0, 0.1f, "Resonance Factor", &resonanceType},
    {OutputGain, "OutputGain", 0, 1, "Output Gain", &outputType},
};

template <typename Filter>
struct Engine {
    explicit Engine(float sampleRate = 44100) : filter(sampleRate), saturator(sampleRate) {}
    Filter filter;
    Saturator saturator;
};

class SaturationFilter final : public N4Effect {
public:
    SaturationFilter(kxDSP* owner, kxStreamInfo* stream) : N4Effect(owner, stream, parameters) {}

private:
    // Another type of saturation comes at the bottom of a dip.
    enum class Dip { None, Down, Up };

    void reset() override {
        dcf_ = Engine<Dcf>(sampleRate_);
        vcf_ = Engine<Vcf>(sampleRate_);
        stereo_ = !stream_ || stream_->outputChannelCount() >= 2;
    }

    void update() override {
        const bool usesVcf = stepOf(FilterType) == 1;
        isNewEngine_ |= usesVcf != usesVcf_;
        usesVcf_ = usesVcf;
        wantedType_ = static_cast<Saturator::Type>(stepOf(DistortionMode));
        drive_.target = std::clamp(getParameter(DistortionGain), 0.0f, 1.0f);
        output_.target = getParameter(OutputGain);

        const float cutoff = 1.95f * std::pow(realValue(CutoffFrequency) / sampleRate_, 0.99f);
        settings_ = {responses[stepOf(FilterAlgorithm)], std::clamp(cutoff, 0.000004f, 0.99f),
                     0.8f * std::clamp(getParameter(ResonanceFactor), 0.0f, 1.0f)};
    }

    void settle() override {
        type_ = wantedType_;
        isNewEngine_ = false;
        dip_ = Dip::None;
        fade_ = 1;
        fadeStep_ = 0;
    }

    void steerDip() {
        if (dip_ == Dip::Up) {
            type_ = wantedType_;
            isNewEngine_ = false;
            fadeStep_ = (type_ == Saturator::BitCrush ? 5 : 50) / sampleRate_;
        } else if (type_ != wantedType_ || isNewEngine_) {
            dip_ = Dip::Down;
            fadeStep_ = -50 / sampleRate_;
        }
    }

    float nextGain() {  // once for each channel
        const float gain = fade_ * fade_ * output_.current;
        fade_ += fadeStep_;
        if (fade_ < 0 || fade_ > 1) {
            dip_ = fade_ < 0 ? Dip::Up : Dip::None;
            fade_ = std::clamp(fade_, 0.0f, 1.0f);
            fadeStep_ = 0;
        }
        return gain;
    }

    template <typename Filter>
    void run(Engine<Filter>& engine, const Block& block) {
        auto& [filter, saturator] = engine;
        if (saturator.type() != type_) saturator.setType(type_, Filter::clearsSaturator);
        saturator.setDrive(drive_.current);
        for (int i = 0; i < block.frames; ++i) {
            glides_.next();
            if (drive_.step != 0) saturator.setDrive(drive_.current);
            const Lanes x = Lanes{block.left[i], block.right[i]} * saturator.filterGain();
            const Lanes y = saturator.process(filter.process(x, settings_)) * Filter::outputGain;
            block.left[i] = y[0] * nextGain();
            if (stereo_) block.right[i] = y[1] * nextGain();
        }
    }

    void render(const Block& block) override {
        steerDip();
        usesVcf_ ? run(vcf_, block) : run(dcf_, block);
    }

    Glide drive_{glides_}, output_{glides_};
    FilterSettings settings_;
    Engine<Dcf> dcf_;
    Engine<Vcf> vcf_;
    bool usesVcf_ = false, isNewEngine_ = false, stereo_ = true;
    Saturator::Type type_ = Saturator::Overdrive, wantedType_ = Saturator::Overdrive;
    Dip dip_ = Dip::None;
    float fade_ = 1, fadeStep_ = 0;
};

const RegisteredModule<SaturationFilter> registered("SaturationFilter", EffectModule);

}  // namespace
}  // namespace Zov::N4
