#include "engine/modules/voice/pitch/WanderingTap.h"

#include <algorithm>

#include "engine/dsp/sines.h"

namespace Zov::N4 {
namespace {

constexpr float deviationSeconds = 0.4f, delaySeconds = 0.2f;  // between two draws
constexpr int mostPeriods = 5;                                 // of one jump

// Counts up; true each time it passes `every`.
bool passes(int& frames, float every) {
    frames += WanderingTap::interval;
    if (frames <= static_cast<int>(every)) return false;
    frames -= static_cast<int>(every);
    return true;
}

}  // namespace

void WanderingTap::Settings::setSampleRate(float rate) {
    sampleRate = rate;
    fadeLength = 0.058f * rate;
}

void WanderingTap::restart(bool sharp, const Settings& settings) {
    *this = {};
    sharp_ = sharp;
    wantedDeviation_ = sharp ? settings.upRange : settings.downRange;
    wantedDelay_ = settings.timing;
    sinceDeviation_ = static_cast<int>(deviationSeconds * settings.sampleRate);
    sinceDelay_ = static_cast<int>(delaySeconds * settings.sampleRate);
}

void WanderingTap::wander(const Settings& settings, Noise& noise) {
    if (passes(sinceDeviation_, deviationSeconds * settings.sampleRate)) {
        const float range = sharp_ ? settings.upRange : settings.downRange;
        const float drawn = noise.unit() * (1 + settings.steadiness) * range;
        wantedDeviation_ += (drawn - wantedDeviation_) * (range == 0 ? 1 : 1 - 0.9f * settings.steadiness);
    }
    deviation_ +=
        (wantedDeviation_ - deviation_) * (deviation_ == 0 ? 1 : interval / (0.04f * settings.sampleRate - 1));
    if (passes(sinceDelay_, delaySeconds * settings.sampleRate))
        wantedDelay_ = (0.99f * noise.unit() + 0.01f) * settings.timing;
}

void WanderingTap::steer(const Settings& settings, const CrossingPeriod& crossings, Noise& noise) {
    delay_ -= interval * deviation_;
    nextDelay_ -= interval * deviation_;
    fade_ += interval * fadeStep_;
    if (fadeStep_ > 0 && (fade_ >= 1 || delay_ > settings.sampleRate - 1)) {
        delay_ = nextDelay_;
        fade_ = fadeStep_ = 0;
    }
    wander(settings, noise);
    if (fadeStep_ == 0) considerJump(crossings.period(), crossings.sinceCrossing(), settings);
    for (double* delay : {&delay_, &nextDelay_})  // nothing can be read before it has come
        *delay = std::max<double>(*delay, std::max(interval * deviation_, 0.0f));
}

void WanderingTap::render(const SoundRing& history, int passed, int frames, float* out) const {
    const SoundRing::Time start = history.now() - static_cast<SoundRing::Time>(passed + frames);
    const MovingRead old(history, start, delay_, deviation_);
    if (fadeStep_ == 0) {
        for (int i = 0; i < frames; i += 4) storeLanes(out + i, old.fourFrom(passed + i));
        return;
    }
    const MovingRead next(history, start, nextDelay_, deviation_);
    Lanes fade = fade_ + (Lanes{1, 2, 3, 4} + static_cast<float>(passed)) * fadeStep_;
    for (int i = 0; i < frames; i += 4, fade += 4 * fadeStep_) {
        const Lanes from = old.fourFrom(passed + i), share = limited(fade, 0, 1);
        storeLanes(out + i, from + (next.fourFrom(passed + i) - from) * smoothStep(share));
    }
}

void WanderingTap::considerJump(float period, float sinceCrossing, const Settings& settings) {
    // Whole steps towards the present, while the place lies beyond a limit.
    const auto nearer = [this](float step, float limit) {
        double place = delay_ - step;
        for (int steps = 1; steps < mostPeriods && place >= limit; ++steps) place -= step;
        return place;
    };
    if (delay_ < wantedDelay_ || (deviation_ > 0 && delay_ < (deviation_ + 0.01f) * settings.fadeLength)) {
        jumpToPast(period, settings);
    } else if (sharp_) {  // it comes nearer by itself, and only needs help when it lags
        const float step = std::max(sinceCrossing, period);
        const float limit = wantedDelay_ + std::max(step, 0.01f * settings.sampleRate);
        if (delay_ > limit) startFade(nearer(step, limit), settings.fadeLength);
    } else {
        const double place = nearer(period, wantedDelay_);
        startFade(place > 0 ? place : 0.002f * settings.sampleRate, settings.fadeLength);
    }
}

// The fade must end before the old place reaches the present, and leave the new one room for another.
void WanderingTap::jumpToPast(float period, const Settings& settings) {
    double place = delay_ + period;
    for (int steps = 1; steps < mostPeriods && place < wantedDelay_; ++steps) place += period;
    const bool hurried = deviation_ > 0 && delay_ < deviation_ * settings.fadeLength;
    const double length = hurried ? 0.9 * delay_ / deviation_ : settings.fadeLength;
    while (place < 2 * length * deviation_) place += period;
    startFade(std::min<double>(place, settings.sampleRate - 1), length);
}

void WanderingTap::startFade(double place, double length) {
    nextDelay_ = place;
    fadeStep_ = static_cast<float>(1 / std::max(length, 1.0));
}

}  // namespace Zov::N4
