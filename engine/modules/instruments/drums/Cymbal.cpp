#include "engine/modules/instruments/drums/Cymbal.h"

namespace Zov::N4 {

void Cymbal::start(const DrumValues& values, const DrumStart& start) {
    using Ladder = DrumLadderFilter;
    namespace Value = CymbalValue;
    const float rate = start.sampleRate;
    const int slope = values.step(Value::ClipLPMode);
    const bool decaysLinearly = slope == 3;
    amplitude.start(0.5f * values[Value::Hold], start.falling(5.5f - 5.5f * values[Value::Decay]), rate);
    linearDecay_ = decaysLinearly ? 1 / ((values[Value::Decay] + 0.01f) * rate) : 0;
    holdDecay = start.falling(4.4f - 4.4f * values[Value::HoldDecay]);
    releaseFactor = std::exp(-20.594007f / rate);

    const auto& waves = start.waves->cymbals;
    wave_ = &waves[std::min<std::size_t>(values.step(Value::Sample), waves.size() - 1)];
    cursor_.start(*wave_, 0);
    const float tune = values[Value::Tune], width = values[Value::Width];
    step_ = 44100 * (tune > 0.5f ? 2 * tune : tune + 0.5f) / rate;
    ownShare_ = width < 0.01f ? Lanes{1, 0} : lanes((1 + width) / 2);  // without width both sides are the left
    otherShare_ = 1 - ownShare_;

    path_ = static_cast<int>(2.9f * values[Value::Clip]);
    const float high = values[Value::FilterFreq], highResonance = values[Value::FilterReso];
    const float low = values[Value::ClipLPFreq], lowResonance = values[Value::ClipLPReso];
    hasHighPass_ = high > 0 && path_ != Swing;
    highPasses_[0] = highPasses_[1] = Ladder(Ladder::HighPass, Ladder::cutoffOf(1.1f * high, rate), highResonance);
    clipFilter_ = Ladder(decaysLinearly ? Ladder::LowPass24 : static_cast<Ladder::Tap>(slope),
                         Ladder::cutoffOf(low, rate / 2), lowResonance);
    previous_ = Lanes{};
    swingOffset_ = values[Value::Release];
    swingFilters_[0] = DrumBiquad::lowPass((10000 * low + 5000) / rate, lowResonance);
    swingFilters_[1] = high > 0 ? DrumBiquad::highPass(10000 * high / rate, highResonance) : DrumBiquad();
    swingFilters_[2] =
        high > 0 && slope != Ladder::LowPass12 ? DrumBiquad::firstOrderHighPass(10000 * high / rate) : DrumBiquad();

    fadeIn_ = {start.rampStep(0.001f * values.real(Value::FadeIn))};
    spike_ = Spike(values.squared(Value::Spike), start.falling(8.16f - 5.526f * values[Value::SpikeDec]));
    gain_ = 4 * values.squared(Value::LevelTweak) * 16 * values.squared(Value::Level) * spike_.compensation;
}

inline Lanes Cymbal::read() {
    if (cursor_.finished()) return Lanes{};
    const Lanes frame = cursor_.stereo(*wave_);
    cursor_.advance(step_);
    return frame * ownShare_ + __builtin_shufflevector(frame, frame, 2, 3, 0, 1) * otherShare_;
}

// The wave only opens and shuts a gate, twice in each frame.
inline Lanes Cymbal::clip(Lanes in, float level) {
    const Lanes open = lanes(level), shut{};
    clipFilter_.next(std::exchange(previous_, in) + in > 0 ? open : shut);
    return clipFilter_.next(in > 0 ? open : shut);
}

// Between 0 and twice the offset.
inline Lanes Cymbal::swing(Lanes in, float level) {
    const float offset = swingOffset_;
    const Lanes shifted = 2.5f * in - offset, square = shifted * shifted + (offset * offset + 1e-20f);
    const Lanes bent = (shifted * offset / Lanes{std::sqrt(square[0]), std::sqrt(square[1]), 1, 1} + offset) * level;
    DrumBiquad::Pair sound{bent[0], bent[1]};
    for (DrumBiquad& filter : swingFilters_) sound = filter.next(sound);
    return Lanes{static_cast<float>(sound[0]), static_cast<float>(sound[1])};
}

void Cymbal::render(Lanes* __restrict out, int frames) {
    for (int i = 0; i < frames; ++i) {
        const Lanes in = read();
        const float level = fadeIn_.next() * amplitude.level;
        Lanes sound = path_ == Normal ? in * level : path_ == Clip ? clip(in, level) : swing(in, level);
        if (hasHighPass_) sound = highPasses_[1].next(highPasses_[0].next(sound));
        out[i] += sound * (spike_.next() * gain_);

        if (amplitude.holds() || fadeIn_.level < 1)
            amplitude.level *= holdDecay;
        else
            amplitude.level = std::max(amplitude.level * amplitude.decay - linearDecay_, 0.0f);
    }
}

}  // namespace Zov::N4
