#include "engine/modules/instruments/drums/Rim.h"

namespace Zov::N4 {

void Rim::start(const DrumValues& values, const DrumStart& start) {
    using Ladder = DrumLadderFilter;
    namespace Value = RimValue;
    const float rate = start.sampleRate, hertz = values.real(Value::Freq1);
    amplitude.start(0, 1, rate);
    envelope = 1;
    slope_ = 1 / ((10 * values.squared(Value::LinDec) * values[Value::LinDec] + 0.0001f) * rate);

    phases_ = toPhases(lanes(0.75f));  // at their peaks
    cycles_ = Lanes{1, values.real(Value::Freq2), values.real(Value::Freq3)} *
              (start.pitch * hertz * (values.on(Value::Freq05) ? 0.5f : 1) / rate);
    for (int partial = 0; partial < 3; ++partial) {
        levels_[partial] = values.squared(Value::Lev1 + partial);
        decays_[partial] = start.falling(7 - 7 * values[Value::Dec1 + partial]);
    }
    frame_ = 0;
    attackFrames_ = 0.001f * values[Value::Att] * rate;
    flamFrames_ = 0.05f * values[Value::Flam] * rate;

    noise_.start(start);
    noiseHertz_ = hertz;
    noiseDepth_ = values[Value::Noise];
    drive_ = 0.25f * (10000 * values.squared(Value::Clip) * values[Value::Clip] + 1);
    previous_ = 0;
    lowPass_ = Ladder(Ladder::LowPass24, Ladder::cutoffOf(values[Value::LP], rate / 2), 0);
    highPass_ = Ladder(Ladder::HighPass, Ladder::cutoffOf(values[Value::HP], rate), 0);
    fadeIn_ = {start.rampStep(values[Value::FadeIn] < 0.001f ? 0 : 0.05f * values.squared(Value::FadeIn) + 0.0001f)};
}

// Each partial waits for its time, rises to its peak and swings from there.
float Rim::nextOfBeginning(float wobble) {
    float tone = 0;
    for (int partial = 0; partial < 3; ++partial) {
        const float age = static_cast<float>(frame_) - (partial == 0 ? flamFrames_ : 0);
        if (age >= attackFrames_) {
            tone += drumWave(phases_[partial]) * levels_[partial];
            phases_[partial] += toPhase(cycles_[partial] * wobble);
            levels_[partial] *= decays_[partial];
        } else if (age >= 0) {
            tone += attackCurve(age / attackFrames_) * levels_[partial];
        }
    }
    ++frame_;
    return tone;
}

void Rim::render(Lanes* __restrict out, int frames) {
    for (int i = 0; i < frames; ++i) {
        const float wobble = 1 + noise_.next(noiseHertz_) * noiseDepth_;
        float tone;
        if (static_cast<float>(frame_) < flamFrames_ + attackFrames_) {
            tone = nextOfBeginning(wobble);
        } else {
            tone = sumOfLanes(drumWave(phases_) * levels_);
            phases_ += toPhases(cycles_ * wobble);
            levels_ *= decays_;
            envelope = envelope - slope_ < 0.0001f ? 0 : envelope - slope_;
        }

        // Clipped at twice the rate.
        const float driven = drive_ * tone;
        lowPass_.next(limited(lanes((driven + std::exchange(previous_, driven)) / 2), 1));
        const Lanes sound = highPass_.next(lowPass_.next(limited(lanes(driven), 1)));
        out[i] += sound * (3 * fadeIn_.next() * (amplitude.level *= amplitude.decay) * envelope);
    }
}

}  // namespace Zov::N4
