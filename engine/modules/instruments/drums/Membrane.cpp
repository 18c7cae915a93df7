#include "engine/modules/instruments/drums/Membrane.h"

#include "engine/dsp/onePole.h"

namespace Zov::N4 {
namespace {

using namespace MembraneValue;

constexpr struct {
    float start[6], harmonic[6];
} spectra[] = {
    {{1, 1.5f, 2, 2.44f, 2.9f, 3.35f}, {1, 1.5f, 2, 2.5f, 3, 3.5f}},                   // kettle
    {{1, 1.62555f, 2.42291f, 3.2511f, 4.27753f, 6.72687f}, {1, 1.5f, 2.5f, 3, 4, 6}},  // conga
};
constexpr float rightDetunes[] = {0, 0.02f, -0.02f, 0.02f, -0.03f, 0.01f};
constexpr float tooLittle = 0.01f;  // a width, level or amount below it counts as none

}  // namespace

void Membrane::start(const DrumValues& values, const DrumStart& start) {
    const float rate = start.sampleRate;
    amplitude.start(0.5f * values[Hold], start.decaying(4.95f - 4.4f * values[Decay]), rate);
    releaseFactor = start.falling(4.95f - 3.85f * values[Release]);
    startPartials(values, start);
    stretch_ = 1;
    stretchKept_ = values[HarmonizeSpeed] < 0.01f ? 1 : start.gliding(1 - values[HarmonizeSpeed]);
    const float hertz = start.pitch * values.real(Freq);
    baseCycles_ = hertz / rate;
    excessCycles_ = baseCycles_ * 7 * values[Pitch];
    excessKept_ = start.gliding(0.65f * values[PitchDecay]);

    const float depthRate = std::min(rate, 48000.0f);  // at higher rates it sounds as at 48 kHz
    const auto modulator = [&](int amount) {
        const int shift = amount - FM;
        return Modulator{0,
                         values.real(FMModFreq + shift),
                         values[FMModShape + shift],
                         0.000007f * depthRate * 16 * values.squared(amount),
                         start.decaying(5.5f - 5.5f * values[FMDecay + shift]),
                         values.on(FMModPitchTrack + shift)};
    };
    first_ = modulator(FM);
    second_ = modulator(FM2);
    isModulated_ = 4 * std::max(values[FM], values[FM2]) >= tooLittle;
    isSeries_ = values.on(FM2ToFM1);
    random_ = Noise(start.random.next());
    noise_ = 0;
    noiseShare_ = onePoleCoefficient(std::min(hertz * second_.ratio, 22000.0f) / rate);

    drive_ = 2 * values[Dist];
    driveDecay_ = start.decaying(5.5f - 5.5f * values[DistDecay]);
    isDriven_ = drive_ >= tooLittle;

    // The last tenth of Attack adds a fade.
    const bool fades = values[Attack] >= 0.90001f;
    frame_ = 0;
    attackFrames_ = 0.001f * (fades ? 0.9f : values[Attack]) * rate;
    fadeIn_ = {start.rampStep(fades ? (values[Attack] - 0.9f) * 0.5f : 0)};
    spike_ = N4::Spike(values.squared(MembraneValue::Spike), start.gliding(0.6f * values[SpikeDecay]));
    gain_ = 0.5f * values.squared(Level) * spike_.compensation;
}

void Membrane::startPartials(const DrumValues& values, const DrumStart& start) {
    const auto& spectrum = spectra[values.step(Spectrum)];
    const float width = values[HarmWidth], level = values.squared(HarmLevel), tilt = 1 - values.squared(HarmHigh) / 2;
    const float decay = start.decaying(5.5f - 3.3f * values[HarmDamp]);
    groupCount_ = 1 + (width >= tooLittle) + (level >= tooLittle);

    constexpr int partials[] = {0, 1, 2, 3, 4, 5, 4, 5, 0, 1, 2, 3};
    for (int place = 0; place < std::ssize(partials); ++place) {
        Partials& group = groups_[place / 4];
        const int lane = place % 4, partial = partials[place];
        const bool isRight = place >= 6, isHeard = groupCount_ > (isRight ? 2 : 1);
        const float detune = isRight ? 1 + rightDetunes[partial] * width : 1;
        const float upperLevel = level * std::pow(tilt, static_cast<float>(partial)) * (isRight ? decay : 1);
        group.phases[lane] = partial == 0 ? toPhase(0.75f) : 0;  // the fundamental starts at its peak
        group.levels[lane] = partial == 0 ? 1 : isHeard ? upperLevel : 0;
        group.decays[lane] = partial == 0 ? 1 : decay;
        group.harmonicRatios[lane] = spectrum.harmonic[partial] * detune;
        group.stretches[lane] = (spectrum.start[partial] - spectrum.harmonic[partial]) * detune;
    }
}

// The factor for the frequencies of all partials.
inline float Membrane::modulate(float cycles) {
    noise_ += (random_.bipolar() - noise_) * noiseShare_;
    const float secondSine = drumWave(second_.phase);
    const float second = (secondSine + (noise_ - secondSine) * second_.shape) * second_.depth;
    second_.phase += toPhase((second_.tracksPitch ? cycles : baseCycles_) * second_.ratio);

    const float sine = drumWave(first_.phase);
    const float first = sine * (1 + (sine * sine - 1) * first_.shape) * first_.depth;
    first_.phase += toPhase((first_.tracksPitch ? cycles : baseCycles_) * first_.ratio * (isSeries_ ? 1 + second : 1));

    first_.depth *= first_.decay;
    second_.depth *= second_.decay;
    return 1 + first + (isSeries_ ? 0 : second);
}

void Membrane::render(Lanes* __restrict out, int frames) {
    int i = 0;
    for (; i < frames && static_cast<float>(frame_) < attackFrames_; ++i) {
        const float rise = attackCurve(static_cast<float>(frame_++) / attackFrames_);
        out[i] += amplitude.next() * rise * (1 + spike_.excess) * fadeIn_.next() * gain_;
    }
    for (; i < frames; ++i) {
        float cycles = baseCycles_ + excessCycles_;
        if (isModulated_) cycles *= modulate(cycles);
        const auto play = [&](Partials& group) {
            const Lanes waves = drumWave(group.phases);
            group.phases += toPhases((group.harmonicRatios + group.stretches * stretch_) * cycles);
            return (isDriven_ ? driveShape(waves, drive_) : waves) *
                   std::exchange(group.levels, group.levels * group.decays);
        };
        const Lanes low = play(groups_[0]), high = groupCount_ > 1 ? play(groups_[1]) : Lanes{};
        const float left = sumOfLanes(low) + (high[0] + high[1]);
        const float right = groupCount_ > 2 ? sumOfLanes(play(groups_[2])) + (high[2] + high[3]) : left;
        out[i] += Lanes{left, right} * (amplitude.next() * spike_.next() * fadeIn_.next() * gain_);

        stretch_ *= stretchKept_;
        excessCycles_ *= excessKept_;
        drive_ *= driveDecay_;
    }
}

void Membrane::simplify() {
    if (groups_[0].levels[1] <= 0.0001f) {  // the loudest of the upper partials
        groups_[0].levels = Lanes{1};
        groupCount_ = 1;
    }
    if (std::max(first_.depth, second_.depth) < 0.00001f) isModulated_ = false;
    if (drive_ < 0.00001f) isDriven_ = false;
}

}  // namespace Zov::N4
