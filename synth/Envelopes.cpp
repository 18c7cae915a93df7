#include "synth/Envelopes.h"

#include <algorithm>
#include <cmath>

namespace Zov::Spectral {
namespace {

constexpr float silence = 1e-4f;

// Moves towards the target and is within 1 % of the way after the time.
float approach(float level, float target, float time, float seconds) {
    return target + (level - target) * std::exp(-4.6f * seconds / std::max(time, 0.0005f));
}

// Both slopes start gently and steepen; a full slope reaches the end after the shortest time.
float slopeRise(float slope, float seconds, float& time, float longest, float shortest) {
    const float amount = std::abs(slope);
    if (amount < 0.005f) return 0;
    const float scale = longest * (1 - amount) * (1 - amount) + shortest;
    time += seconds / scale;
    return std::copysign(0.075f * (std::exp(std::min(time, 4.0f)) - 1), slope);
}

}  // namespace

void AhdsrEnvelope::start(float attackFactor) {
    stage_ = Attack;
    attackFactor_ = attackFactor;
    held_ = 0;
}

float AhdsrEnvelope::advance(const AhdsrSettings& settings, float seconds) {
    switch (stage_) {
        case Attack:
            level_ += seconds / std::max(settings.attack * attackFactor_, 0.0001f);
            if (level_ >= 1) {
                level_ = 1;
                stage_ = Hold;
            }
            break;
        case Hold:
            held_ += seconds;
            if (held_ < settings.hold) break;
            stage_ = Decay;
            [[fallthrough]];
        case Decay: level_ = approach(level_, settings.sustain, settings.decay, seconds); break;
        case Release:
            level_ = approach(level_, 0, settings.release, seconds);
            if (level_ < silence) level_ = 0;
            break;
    }
    return level_;
}

void SlopeEnvelope::start(const SlopeSettings& settings) {
    stage_ = Start;
    time_ = 0;
    level_ = settings.startLevel;
}

void SlopeEnvelope::release() {
    stage_ = Released;
    time_ = 0;
    base_ = level_;
}

float SlopeEnvelope::advance(const SlopeSettings& settings, float seconds) {
    if (stage_ == Start) {
        time_ += seconds / std::max(settings.attack, 0.0005f);
        level_ = settings.startLevel * (1 - std::min(time_, 1.0f));
        if (time_ >= 1) {
            stage_ = Held;
            time_ = 0;
        }
    } else if (stage_ == Held) {
        level_ = slopeRise(settings.slope1, seconds, time_, 21.8f, 0.073f);
    } else {
        level_ = base_ + slopeRise(settings.slope2, seconds, time_, 7.3f, 0.015f);
    }
    level_ = std::clamp(level_, -1.0f, 1.0f);
    return level_;
}

}  // namespace Zov::Spectral
