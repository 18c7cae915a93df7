// Works on each of a thousand bands by itself: keeps a range of them, gates and limits them, drops some at random,
// keeps the harmonics of a note, and turns their phases apart for width.
#include <numbers>

#include "engine/core/commonTypes.h"
#include "engine/core/registry.h"
#include "engine/dsp/Noise.h"
#include "engine/dsp/songPhase.h"
#include "engine/modules/motion/spectral/OverlapFFT.h"
#include "framework/keyedData.h"

namespace Zov::N4 {
namespace {

enum {
    MinFreq,
    MaxFreq,
    MinLev,
    MaxLev,
    Attack,
    Release,
    Dissolve,
    Sync,
    Rate,
    Stereo,
    StereoLP,
    Harm,
    HarmOn,
    Mix,
    Gain
};

const kxParameterTypeExp frequencyType(20, 20000, nullptr, "Hz");
const kxParameterTypeFloat levelType(-100, 0, "%.1f", "dB");
const kxParameterTypeExp timeType(0.01f, 10, nullptr, "s");
const kxParameterTypeFloat gainType(-24, 24, "%.1f", "dB");
const kxParameterTypeString noteType("Bar|1/2|1/2T|1/4|1/4T|1/8|1/8T|1/16|1/16T|1/32|1/32T");
constexpr double noteLengths[] = {4, 2, 4. / 3, 1, 2. / 3, 1. / 2, 1. / 3, 1. / 4, 1. / 6, 1. / 8, 1. / 12};

const ParameterRecord parameters[] = {
    {MinFreq, "MinFreq", 0, 0, "Min Freq", &frequencyType},
    {MaxFreq, "MaxFreq", 0, 1, "Max Freq", &frequencyType},
    {MinLev, "MinLev", 0, 0, "Min Level", &levelType},
    {MaxLev, "MaxLev", 0, 1, "Max Level", &levelType},
    {Attack, "Attack", 0, 0, "Attack", &timeType},
    {Release, "Release", 0, 0, "Release", &timeType},
    {Dissolve, "Dissolve", 0, 0, "Dissolve", &percentType},
    {Sync, "Sync", 0, 0, "Sync", &onOffType},
    {Rate, "Rate", 0, 0, "Rate", &timeType},
    {Stereo, "Stereo", 0, 0, "Stereo", &percentType},
    {StereoLP, "StereoLP", 0, 0, "Stereo LowPass", &frequencyType},
    {Harm, "Harm", 0, 0, "Harmonize", &percentType},
    {HarmOn, "HarmOn", 0, 0, "HarmonizeOn", &onOffType},
    {Mix, "Mix", 0, 1, "Mix", &percentType},
    {Gain, "Gain", 0, 0.5f, "Gain", &gainType},
};
const ParameterRecord syncedRate{Rate, "Rate", 0, 0, "Rate", &noteType};

constexpr std::int32_t latency = OverlapFFT::size;
constexpr int binCount = OverlapFFT::size / 2;
constexpr float shut = 1e-8f;  // the gain of a band that is gated or dropped

class Spectral final : public N4Effect {
public:
    Spectral(kxDSP* owner, kxStreamInfo* stream) : N4Effect(owner, stream, parameters) {
        showWhileOn(Sync, syncedRate);
    }

    const void* getData(int key, int& length) override {
        return key == DataKey::Latency ? answer(latency, length) : N4Effect::getData(key, length);
    }

    bool midiIn(MidiEvent& event) override {
        if ((event.status & 0xF0) == MidiEvent::NoteOn && startsNote(event))
            noteHz_ = 27.5f * std::exp2(static_cast<float>(event.data1 - 21) / 12);
        return false;
    }

private:
    void reset() override {
        transform_.reset();
        dry_.resize(latency);
        setLongestPath(2 * latency);
        gains_.fill(bothSides(1));
        dropped_.fill(StereoFrame{});
        patternAge_[0] = patternAge_[1] = 0;
        noise_.restart();
        noteHz_ = 220;
    }

    void update() override {
        const auto halfBins = [&](int index) {
            return static_cast<int>(realValue(index) * 2 * OverlapFFT::size / sampleRate_ + 0.5f);
        };
        const auto power = [&](int index) {
            return getParameter(index) < 0.01f ? 0 : std::exp(23 * (getParameter(index) - 1));  // 100 dB
        };
        lowest_ = halfBins(MinFreq);
        highest_ = halfBins(MaxFreq);
        gate_ = power(MinLev);
        limit_ = power(MaxLev);
        attack_ = std::exp(-4.6f * getParameter(Attack));  // 1 down to 0.01
        release_ = std::exp(-4.6f * getParameter(Release));

        dropShare_ = getParameter(Dissolve) < 0.01f ? 0 : 1 - std::exp(-6.9f * getParameter(Dissolve));
        synced_ = stepOf(Sync);
        noteLength_ = noteLengths[noteType.stepOf(getParameter(Rate))];
        patternStep_ = synced_ ? OverlapFFT::hop * stream_->quarterNotesPerSample() / noteLength_
                               : std::exp(-6.76 * getParameter(Rate));

        const float loose = 1 - getParameter(Harm);
        harmonizes_ = switchedOn(HarmOn);
        tolerance_ = getParameter(Harm) < 0.01f ? 1000 : 0.99f * loose * loose + 0.01f;

        firstTurned_ = halfBins(StereoLP) / 2 + 1;
        if (const float amount = getParameter(Stereo); amount != turnAmount_) makeTurns(amount);

        const float gain = getParameter(Gain);  // close to 24 dB either way
        gain_.target = gain >= 0.5f ? 1 + 60 * (gain - 0.5f) * (gain - 0.5f) : 0.0625f + 3.9375f * gain * gain;
        mix_.target = getParameter(Mix) * getParameter(Mix);
    }

    // Each band and side has an angle of its own, the same in every instance. Half of a band is turned by it and half
    // stays, which combs the sides apart.
    void makeTurns(float amount) {
        turnAmount_ = amount;
        std::uint16_t state = 1234;
        const auto nextAngle = [&] {
            state = static_cast<std::uint16_t>(state * 13709 + 13849);
            return amount * std::numbers::pi_v<float> * (state / 32768.0f - 1);
        };
        for (OverlapFFT::Bin& turn : turns_) {
            const float left = nextAngle(), right = nextAngle();
            turn = {0.5f * StereoFrame{1 + std::cos(left), 1 + std::cos(right)},
                    0.5f * StereoFrame{std::sin(left), std::sin(right)}};
            nextAngle(), nextAngle();
        }
    }

    void render(const Block& block) override {
        for (int i = 0; i < block.frames; ++i) {
            glides_.next();
            dry_.push(frameAt(block, i));
            const StereoFrame wet = transform_.process(dry_[0], [&](OverlapFFT::Spectrum& spectrum) {
                dissolve(i);
                weigh(spectrum);
                if (harmonizes_) harmonize(spectrum);
                if (turnAmount_ > 0) turn(spectrum);
            });
            setFrame(block, i, (1 - mix_.current) * dry_[latency] + 0.5f * gain_.current * mix_.current * wet);
        }
    }

    // The left side's patterns keep to the song; the right one counts by itself.
    void dissolve(int frame) {
        if (synced_) patternAge_[0] = songStep(*stream_, noteLength_, frame).passed;
        for (int side = 0; side < 2; ++side) {
            double& age = patternAge_[side];
            age += patternStep_;
            if (age <= 1) continue;
            age = std::min(age - 1, 1.0);
            for (StereoFrame& dropped : dropped_) dropped[side] = dropShare_ > 0 && noise_.unit() < dropShare_;
        }
    }

    void weigh(OverlapFFT::Spectrum& spectrum) {
        const StereoFrame attack = bothSides(attack_), release = bothSides(release_);
        for (int k = 0; k < binCount; ++k) {
            auto& [real, imaginary] = spectrum[k];
            const bool isAbove = 2 * k >= lowest_, isBelow = 2 * k <= highest_;
            if (lowest_ <= highest_ ? !isAbove || !isBelow : !isAbove && !isBelow) {
                real = imaginary = StereoFrame{};
                continue;
            }
            const StereoFrame power = real * real + imaginary * imaginary;
            StereoFrame target = power > limit_ ? limit_ / power : bothSides(1);
            target = power < gate_ ? bothSides(shut) : target;
            target = dropped_[k] > 0 ? bothSides(shut) : target;
            StereoFrame& gain = gains_[k];
            gain += (target - gain) * (target > gain ? attack : release);
            real *= gain;
            imaginary *= gain;
        }
    }

    // The tolerance counts octaves below the note, and distances between two harmonics above it.
    void harmonize(OverlapFFT::Spectrum& spectrum) const {
        const float lowest = std::exp2(-tolerance_), spacing = sampleRate_ / OverlapFFT::size / noteHz_;
        for (int k = 0; k < binCount; ++k) {
            const float harmonic = static_cast<float>(k) * spacing;
            const auto nearest = static_cast<float>(static_cast<int>(harmonic + 0.5f));
            if (harmonic < 1 ? harmonic <= lowest : std::abs(harmonic - nearest) > tolerance_)
                spectrum[k] = OverlapFFT::Bin{};
        }
    }

    void turn(OverlapFFT::Spectrum& spectrum) const {
        for (int k = firstTurned_; k < binCount; ++k) {
            const OverlapFFT::Bin bin = spectrum[k], by = turns_[k];
            spectrum[k] = {bin.real * by.real - bin.imaginary * by.imaginary,
                           bin.real * by.imaginary + bin.imaginary * by.real};
        }
    }

    Glide mix_{glides_}, gain_{glides_};
    int lowest_ = 0, highest_ = 0;  // in halves of a bin; crossed, they remove what lies between them
    float gate_ = 0, limit_ = 1;    // powers
    float attack_ = 1, release_ = 1, dropShare_ = 0;
    bool synced_ = false, harmonizes_ = false;
    double noteLength_ = 1;                        // quarter notes
    double patternAge_[2] = {}, patternStep_ = 0;  // a new pattern is drawn at 1; the step is that of a window
    float tolerance_ = 0, noteHz_ = 220;
    float turnAmount_ = 0;
    int firstTurned_ = 1;
    Noise noise_;
    std::array<StereoFrame, binCount> gains_, dropped_;  // dropped: 1 or 0
    OverlapFFT::Spectrum turns_;
    OverlapFFT transform_;
    DelayRingOf<StereoFrame> dry_;
};

const RegisteredModule<Spectral> registered("Spectral", EffectModule);

}  // namespace
}  // namespace Zov::N4
