// A mono fuzz and a stereo wah in either order. The pedal moves with the song or with the signal's level.
#include <algorithm>
#include <cmath>

#include "engine/core/N4Effect.h"
#include "engine/core/commonTypes.h"
#include "engine/core/registry.h"
#include "engine/dsp/Lanes.h"
#include "engine/dsp/SoftClipper.h"
#include "engine/dsp/StateVariable.h"
#include "engine/dsp/noteValues.h"
#include "engine/dsp/onePole.h"
#include "engine/dsp/songPhase.h"
#include "framework/keyedData.h"

namespace Zov::N4 {
namespace {

// clang-format off
enum {
    Mix, Order, Fuzz, FuzzMix, Drive, Tone, Output,
    Wah, WahMix, Pedal, MinFreq, MaxFreq, MinReso, MaxReso, FilterMode, ModMode, ModRate, ModDepth
};
// clang-format on
enum { Lowpass, Bandpass, Highpass };

const kxParameterTypeString orderType("Fuzz>Wah|Wah>Fuzz"), filterType("Lowpass|Bandpass|Highpass"), modType("LFO|Env");
const kxParameterTypeFloat driveType(0, 40, "%.0f", "dB");
const kxParameterTypeExp toneType(1000, 10000, nullptr, "Hz"), frequencyType(50, 4000, nullptr, "Hz");
const kxParameterTypedB outputType(-100, 0, "%+.1f");

const ParameterRecord parameters[] = {
    {Mix, "Mix", 0, 1, "Mix", &percentType},
    {Order, "Order", 0, 0, "Order", &orderType},
    {Fuzz, "Fuzz", 0, 0, "Fuzz", &onOffType},
    {FuzzMix, "FuzzMix", 0, 1, "Fuzz Mix", &percentType},
    {Drive, "Drive", 0, 0.5f, "Drive", &driveType},
    {Tone, "Tone", 0, 0.5f, "Tone", &toneType},
    {Output, "Output", 0, 1, "Output", &outputType},
    {Wah, "Wah", 0, 1, "Wah", &onOffType},
    {WahMix, "WahMix", 0, 1, "Wah Mix", &percentType},
    {Pedal, "Pedal", 0, 0.5f, "Pedal", &percentType},
    {MinFreq, "MinFreq", 0, 0.49f, "Min Freq", &frequencyType},
    {MaxFreq, "MaxFreq", 0, 0.85f, "Max Freq", &frequencyType},
    {MinReso, "MinReso", 0, 0.55f, "Min Reso", &percentType},
    {MaxReso, "MaxReso", 0, 0.33f, "Max Reso", &percentType},
    {FilterMode, "FilterMode", 0, 0.5f, "Filter Mode", &filterType},
    {ModMode, "ModMode", 0, 0, "Mod Mode", &modType},
    {ModRate, "ModRate", 0, 0.75f, "Rate", &lfoNoteValues.type},
    {ModDepth, "ModDepth", 0, 0.5f, "Depth", &bipolarType},
};
const ParameterRecord envelopeRate = {ModRate, "ModRate", 0, 0.75f, "Rate", &percentType};

constexpr int framesPerTick = 33;  // the pedal moves once a tick

// Of the band-pass, along the range of the frequencies. By ear.
float bandGain(float x) {
    constexpr float gains[] = {0.34f, 0.3f, 0.29f, 0.25f, 0.25f, 0.34f, 0.53f, 0.94f, 1.14f, 1.32f, 1.32f, 1.32f};
    const float place = 10 * x;
    const int below = std::clamp(static_cast<int>(place), 0, 10);
    return std::lerp(gains[below], gains[below + 1], place - static_cast<float>(below));
}

// Follows the peaks above 2 kHz at once and falls slowly.
struct Envelope {
    float peak = 0, level = 0, average = 0;

    // The quicker the setting, the less of the average is taken off: slow, only what is new moves the pedal.
    float tick(float release, float quickness) {
        if (peak < 0.001f) level *= release;
        level = level >= 10 * peak ? level * release : 10 * peak;
        average = level > average ? level + (average - level) * release : level;
        return level - average * (1 - quickness);
    }
};

class FuzzWah final : public N4Effect {
public:
    FuzzWah(kxDSP* owner, kxStreamInfo* stream) : N4Effect(owner, stream, parameters) {
        showWhileOn(ModMode, envelopeRate);
    }

    bool setData(int key, const void*, int) override {
        if (key != DataKey::FullyWet) return false;
        setParameter(ModMode, 1);
        return true;
    }

private:
    struct FuzzState {
        float lows = 0, level = 0, dc = 0;
        SoftClipper<float> clipper{0.375f};
        StateVariable<float> tone;
    };
    struct WahState {  // left and right as two lanes
        StateVariable<Lanes> filter;
        Lanes lastInput{}, lows{};
    };
    // A value at the pedal's heel and toe.
    struct Range {
        float heel = 0, toe = 0;
        float at(float pedal) const { return heel + (toe - heel) * pedal; }
    };

    void reset() override {
        fuzz_ = {};
        wah_ = {};
        detector_ = {};
        bandGain_ = bandGainStep_ = 0;
        untilTick_ = 0;
        emphasisCoefficient_ = 1250 / sampleRate_;
        levelCoefficient_ = 315 / sampleRate_;
    }

    void update() override {
        mix_.target = getParameter(Mix);
        fuzzFirst_ = stepOf(Order) == 0;

        const float drive = getParameter(Drive) * getParameter(Drive);
        fuzzOn_ = getParameter(Fuzz) >= 0.5f;
        fuzzMix_.target = fuzzOn_ ? getParameter(FuzzMix) : 0;
        drive_.target = std::exp(4.6f * drive) - 1.5f;
        bias_ = 0.25f * std::max(drive, 0.5f) - 0.25f;
        tone_.target = onePoleCoefficient(realValue(Tone) / sampleRate_);
        output_.target = getParameter(Output) * getParameter(Output);

        const auto logCoefficient = [&](int index) {  // of nearly 2 sin(pi f), and lower at the top
            const float frequency = std::min(realValue(index) / sampleRate_, 0.23f);  // stable up to there
            return std::log((6.283f - 18.849f * frequency * frequency) * frequency);
        };
        const auto damping = [&](int index) { return 0.95f * std::pow(1 - getParameter(index), 3.0f) + 0.05f; };
        wahOn_ = getParameter(Wah) >= 0.5f;
        wahMix_.target = wahOn_ ? getParameter(WahMix) : 0;
        pedal_ = getParameter(Pedal);
        frequencies_ = {getParameter(MinFreq), getParameter(MaxFreq)};
        logCoefficients_ = {logCoefficient(MinFreq), logCoefficient(MaxFreq)};
        dampings_ = {damping(MinReso), damping(MaxReso)};
        mode_ = stepOf(FilterMode);
        modeGain_ = mode_ == Bandpass ? 0.178f : 0.5f;
        lowCutCoefficient_ = (mode_ == Lowpass ? 100 : 2000) / sampleRate_;

        const float depth = getParameter(ModDepth) - 0.5f;
        depth_ = 6 * std::abs(depth) * depth;
        followsLevel_ = stepOf(ModMode) == 1;
        rate_ = getParameter(ModRate);
        release_ = std::exp(-std::exp(3 * rate_ * rate_ + 2.5f) / sampleRate_);
        smoothing_ = (followsLevel_ ? 30 * rate_ + 2 : 32) * 40 / sampleRate_;
    }

    void settle() override {
        fuzz_.level = 0;
        restPedal();
    }

    void restPedal() {
        envelope_ = {};
        coefficient_ = roughCoefficient_ = std::exp(logCoefficients_.at(pedal_));
        damping_ = dampings_.at(pedal_);
    }

    // -1..1, near a sine. It runs ahead by what the smoothing takes.
    float lfo(int frame) const {
        const double cycles = (songTime(*stream_, frame) + 0.025) * lfoNoteValues.at(rate_) + 0.3;
        const float triangle = 1 - std::abs(2 * phaseOf(cycles) - 1);
        return (6 - 4 * triangle) * triangle * triangle - 1;
    }

    void movePedal(int frame) {
        const float modulation = followsLevel_ ? envelope_.tick(release_, rate_) : lfo(frame);
        const float pedal = std::clamp(modulation * depth_ + pedal_, 0.0f, 1.0f);
        envelope_.peak = 0.000001f;
        damping_ += (dampings_.at(pedal) - damping_) * smoothing_;
        roughCoefficient_ += (std::exp(logCoefficients_.at(pedal)) - roughCoefficient_) * smoothing_;
        coefficient_ += (roughCoefficient_ - coefficient_) * smoothing_;
        bandGainStep_ = ((mode_ == Bandpass ? bandGain(frequencies_.at(pedal)) : 0) - bandGain_) * 40 / sampleRate_;
        feedThrough_ = mode_ == Bandpass ? 2 * coefficient_ * coefficient_ : mode_ == Highpass ? 0.5f : 0;
    }

    Lanes fuzz(Lanes both) {
        FuzzState& f = fuzz_;
        float x = both[0] + both[1];
        f.lows += (x - f.lows) * emphasisCoefficient_;
        x += (x - f.lows) * drive_.current;
        f.level += (std::abs(x) - f.level) * levelCoefficient_;
        f.tone.process(f.clipper.process(x / std::max(f.level, 1.0f) + bias_) - bias_, tone_.current, 1.0f);
        const float y = f.tone.low - 2.37037f * f.tone.low * f.tone.low * f.tone.low;  // flat at the clipper's level
        f.dc += (y - f.dc) * levelCoefficient_;
        return both + ((y - f.dc) * output_.current - both) * fuzzMix_.current;
    }

    Lanes wah(Lanes x, int frame) {
        if (--untilTick_ < 0) {
            untilTick_ = framesPerTick - 1;
            movePedal(frame);
        }
        WahState& w = wah_;
        bandGain_ += bandGainStep_;
        const Lanes high = w.filter.process(x + w.lastInput, coefficient_, damping_);
        w.lows += (w.filter.low - w.lows) * lowCutCoefficient_;
        const Lanes y = bandGain_ * w.filter.band + (w.lastInput - x) * feedThrough_ +
                        (mode_ == Highpass ? high : w.filter.low - w.lows) * modeGain_;
        w.lastInput = x;
        return x + (y - x) * wahMix_.current;
    }

    void render(const Block& block) override {
        const bool hasFuzz = fuzzOn_ || fuzzMix_.current > 0.000001f, hasWah = wahOn_ || wahMix_.current > 0.000001f;
        const float detectorCoefficient = std::min(14000 / sampleRate_, 1.0f);
        for (int i = 0; i < block.frames; ++i) {
            const Lanes dry = {block.left[i], block.right[i]};
            envelope_.peak = std::max(envelope_.peak, detector_.process(dry[0] + dry[1], detectorCoefficient, 1.0f));
            Lanes y = dry;
            if (hasWah && !fuzzFirst_) y = wah(y, i);
            if (hasFuzz) y = fuzz(y);
            if (hasWah && fuzzFirst_) y = wah(y, i);
            y = dry + (y - dry) * mix_.current;
            block.left[i] = y[0];
            block.right[i] = y[1];
            glides_.next();
        }
        if (!hasFuzz) fuzz_ = {};
        if (!hasWah) {
            wah_ = {};
            untilTick_ = 0;
            restPedal();
        }
    }

    Glide mix_{glides_}, fuzzMix_{glides_}, wahMix_{glides_}, drive_{glides_}, tone_{glides_}, output_{glides_};
    bool fuzzOn_ = false, wahOn_ = false, fuzzFirst_ = true;

    float bias_ = 0, emphasisCoefficient_ = 0, levelCoefficient_ = 0;
    FuzzState fuzz_;

    int mode_ = Bandpass;
    float modeGain_ = 0, lowCutCoefficient_ = 0;
    Range frequencies_, logCoefficients_, dampings_;  // frequencies_ as parameter values
    float roughCoefficient_ = 0, coefficient_ = 0, damping_ = 0, bandGain_ = 0, bandGainStep_ = 0, feedThrough_ = 0;
    WahState wah_;

    bool followsLevel_ = false;
    float pedal_ = 0, depth_ = 0, rate_ = 0, release_ = 0, smoothing_ = 0;
    int untilTick_ = 0;
    StateVariable<float> detector_;
    Envelope envelope_;
};

const RegisteredModule<FuzzWah> registered("FuzzWah", EffectModule);

}  // namespace
}  // namespace Zov::N4
