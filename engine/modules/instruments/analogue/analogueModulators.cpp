#include "engine/modules/instruments/analogue/analogueModulators.h"

#include "engine/dsp/sines.h"
#include "engine/dsp/songPhase.h"

namespace Zov::N4::Analogue {
namespace {

double cyclesPerFrame(const Settings::Lfo& own, const Settings& settings) {
    if (own.synced) return settings.tempo / (1920000 * lfoNoteLength(own.rate));
    return (19.99 * own.rate * own.rate + 0.01) / settings.sampleRate;
}

}  // namespace

void Envelope::tick(const Settings::Envelope& settings) {
    switch (stage_) {
        case Attack: level_ += (1.5f - level_) * settings.attack; break;
        case Decay: level_ += (settings.sustain - level_) * settings.decay; return;
        case Release: level_ -= level_ * settings.release; return;
    }
    if (level_ <= 1) return;
    level_ = 1;
    stage_ = Decay;
}

SlopeEnvelope::SlopeEnvelope(const Settings& settings) : value_(settings.env3Start * std::abs(settings.env3Start)) {}

float SlopeEnvelope::tick(const Settings& settings) {
    if (stage_ == Start && settings.env3StartTicks == 0) stage_ = Held;
    if (stage_ == Start) {
        time_ = std::min(time_ + 1 / settings.env3StartTicks, 1.0f);
        value_ = settings.env3Start * (time_ >= 0.5f ? (1 - time_) / 3 : 1 / (10 * time_ + 1));
        if (time_ == 1) {
            stage_ = Held;
            time_ = 0;
        }
    } else if (const Settings::Slope& slope = settings.env3Slopes[stage_ == Released]; slope.direction != 0) {
        value_ = valueAtRelease_ + slope.direction * 0.075f * std::expm1(time_);
        if (time_ < 20) time_ += 1 / slope.ticks;
    } else if (stage_ == Held) {
        value_ = 0;
    }
    return value_;
}

void SlopeEnvelope::release() {
    stage_ = Released;
    time_ = 0;
    valueAtRelease_ = value_;
}

int Drift::ticksAt(float rate, float sampleRate) {
    return static_cast<int>((1 - rate) * (1 - rate) * (1 - rate) * sampleRate * (500 / 44100.0f) + 20);
}

void Drift::tick(int ticks) {
    if (countdown < 1) {
        previous = target;
        target = (parabolicSine(1000 * std::sqrt(400 - std::abs(400 - place))) + 1) / 2;
        place = std::fmod(place + 1, 800.0f);
        countdown = ticks;
    }
    countdown = std::min(countdown, ticks) - 1;  // the rate may have risen on the way
}

void SharedLfo::advance(int frames, const Settings::Lfo& own, const Settings& settings, const kxStreamInfo& stream) {
    if (own.drifts) {
        const float rate = own.rate < 0.6f ? 1.15f * own.rate : 0.69f + 0.775f * (own.rate - 0.6f);
        for (framesToTick_ -= frames; framesToTick_ < 1; framesToTick_ += settings.tickFrames)
            drift_.tick(Drift::ticksAt(rate, settings.sampleRate));
    } else if (own.synced) {
        phase_ = songStep(stream, lfoNoteLength(own.rate), frames).passed;
    } else {
        phase_ = SongStep(phase_ + frames * cyclesPerFrame(own, settings)).passed;
    }
}

void SharedLfo::locate(const Settings::Lfo& own, const Settings& settings, const kxStreamInfo& stream) {
    const double frame = stream.position() * stream.samplesPerQuarterNote();
    phase_ = phaseOf(frame * cyclesPerFrame(own, settings));
    drift_.place = 2 * phaseOf(frame / 2);
}

Lfo::Lfo(const Settings::Lfo& own, const SharedLfo& shared, const kxStreamInfo& stream, float longestFade)
    : synced_(own.synced),
      drifts_(own.drifts),
      phase_(static_cast<float>(2 * shared.phase_ - 1)),
      drift_(shared.drift_) {
    locate(own, stream);
    if (own.fade > 0.505f) {
        fade_ = 0;
        fadeStep_ = 2.5e-5f / (own.fade - 0.5f);
    } else if (own.fade < 0.495f) {
        fadeStep_ = -1 / std::max(4000 * longestFade * own.fade * own.fade, 1.0f);
    }
}

void Lfo::locate(const Settings::Lfo& own, const kxStreamInfo& stream) {
    if (!synced_) return;
    phase_ = static_cast<float>(2 * songStep(stream, own.synced ? lfoNoteLength(own.rate) : 1).passed - 1);
}

float Lfo::tick(float rate, const Settings& settings) {
    fade_ = std::clamp(fade_ + fadeStep_, 0.0f, 1.0f);
    rate = std::clamp(rate, 0.0f, 1.0f);
    if (drifts_) {
        const int ticks = Drift::ticksAt(rate, settings.sampleRate);
        drift_.tick(ticks);
        const float left = static_cast<float>(drift_.countdown) / static_cast<float>(ticks);
        return 2 * std::lerp(drift_.target, drift_.previous, left) - 1;
    }
    const float value = 4 * (1 - std::abs(phase_)) * phase_;
    // A free one runs at 0.73 of the rate that is shown.
    phase_ += synced_ ? settings.tempo / (30000 * lfoNoteLength(rate)) : 0.02901043f * rate * rate + 1.4512471e-5f;
    if (phase_ > 1) phase_ -= 2;
    return value;
}

}  // namespace Zov::N4::Analogue
