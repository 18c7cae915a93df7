#include "engine/modules/instruments/players/envelopes.h"

#include <algorithm>
#include <cmath>

namespace Zov::N4 {

EnvelopeParams::EnvelopeParams() {
    stages_[Attack].curve = 0.5f;
    stages_[Attack].level = 1.0f;
    stages_[Hold].level = 1.0f;
    stages_[Decay].time = 0.5f;
    stages_[Decay].level = 0.5f;
    stages_[Release].time = 0.1f;
    stages_[QuickRelease].time = 0.05f;
    setStage(0.5f, VelSens);
    version_ = 0;
}

void EnvelopeParams::setStage(float x, int setting) {
    const float amount = 1 - 2 * x;
    switch (setting) {
        case InitLevel: initLevel_ = x * x; break;
        case AttackTime: stages_[Attack].time = x; break;
        case AttackVel: stages_[Attack].velocity = amount; break;
        case AttackCurve: stages_[Attack].curve = x; break;
        case AttackLevel: stages_[Attack].level = x * x; break;
        case HoldTime: stages_[Hold].time = x; break;
        case HoldVel: stages_[Hold].velocity = amount; break;
        case HoldCurve: stages_[Hold].curve = x; break;
        case HoldLevel: stages_[Hold].level = x * x; break;
        case DecayTime: stages_[Decay].time = x; break;
        case DecayVel: stages_[Decay].velocity = amount; break;
        case DecayCurve: stages_[Decay].curve = x; break;
        case SustainLevel: sustain_ = x; break;
        case SustainVel: sustainVel_ = amount; break;
        case ReleaseTime: stages_[Release].time = x; break;
        case ReleaseVel: stages_[Release].velocity = amount; break;
        case ReleaseCurve: stages_[Release].curve = x; break;
        case ReleaseKey: releaseKey_ = amount; break;
        case EnvKeytrack: envKeytrack_ = amount; break;
        case VelSens:
            velSens_ = -11.0524f * x * x;
            velSensFactor_ = std::exp(velSens_);
            break;
        case VelCurve: velCurve_ = static_cast<int>(5.9f * x); break;
        case Sync: sync_ = x >= 0.5f; break;
        case Overlap: stages_[QuickRelease].time = 0.5f * x; break;
        default: break;
    }
    version_ = version_ + 1;
}

float envelopeSeconds(float x) {
    x = std::clamp(x, 0.f, 1.f);
    const float y = x - 0.5f;
    return x >= 0.5f ? 100 * std::exp((y * 12.42068f + 3) * y - 4.60517f) : 4 * x * x;
}

float EnvelopeParams::stageTicks(float x) const {
    return envelopeSeconds(x) * controlRate_;
}

float EnvelopeState::start(const EnvelopeParams& params, float velocity, float key) {
    params_ = &params;
    version_ = params.version_;
    velocityOffset_ = velocity - 1;
    const float curves[] = {1 - velocity * velocity, velocity, velocity * (velocity + 1) / 2, velocity * velocity,
                            velocity * velocity * velocity};
    const int curve = params.velCurve_;
    if (curve >= 0 && curve < 5)
        velocityGain_ = curves[curve] + (1 - curves[curve]) * params.velSensFactor_;
    else
        velocityGain_ = std::exp((1 - velocity) * params.velSens_);
    key_ = key;
    timeFactor_ = std::exp(key * params.envKeytrack_);
    oneShot = false;
    target_ = params.initLevel_ * velocityGain_;
    enterStage(EnvelopeParams::Attack);
    return output();
}

float EnvelopeState::stageLength(int stage) const {
    const auto& record = params_->stages_[stage];
    const float x = velocityOffset_ * record.velocity + record.time + stageOffset[stage];
    return params_->stageTicks(x) * timeFactor_ * (params_->sync_ ? float{params_->syncScale_} : 1.f);
}

float EnvelopeState::stageTarget(int stage) const {
    if (stage < EnvelopeParams::Decay) return params_->stages_[stage].level * velocityGain_;
    const float level = std::clamp(velocityOffset_ * params_->sustainVel_ + params_->sustain_, 0.f, 1.f);
    return level * level * velocityGain_;
}

// Progress falls from 1 to 0 in so many ticks, along a line or an exponential.
void EnvelopeState::setCurve(int stage, float length) {
    const float shape = (0.5f - params_->stages_[stage].curve) * 2;
    if (std::abs(shape) <= 0.05f) {
        factor_ = 1;
        step_ = -1 / length;
        return;
    }
    const float bend = -9.2103405f * shape;
    factor_ = std::exp(bend / length);
    step_ = (factor_ - 1) / (std::exp(-bend) - 1);
}

void EnvelopeState::enterStage(int stage) {
    using Params = EnvelopeParams;
    if (stage == Params::Hold) {
        const auto& hold = params_->stages_[Params::Hold];
        if (velocityOffset_ * hold.velocity + hold.time + stageOffset[Params::Hold] <= 0) stage = Params::Decay;
    }
    if (stage == Params::Sustain && (oneShot || target_ <= 0)) stage = Params::Release;
    stage_ = stage;

    if (stage >= Params::Attack && stage <= Params::Decay) {
        float before = target_;
        target_ = stageTarget(stage);
        float length = stageLength(stage);
        if (length < 1) {
            if (stage == Params::Attack) before += (target_ - before) * (1 - length) * (1 - length);
            length = 0.999f;  // over after one tick
        }
        span_ = before - target_;
        progress_ = 1;
        setCurve(stage, length);
        return;
    }
    if (stage == Params::Release || stage == Params::QuickRelease) {
        const float from = std::max(progress_, 0.f) * span_ + target_;
        if (from > 0) {
            span_ = from;
            target_ = 0;
            progress_ = 1;
            timeFactor_ = std::exp(params_->releaseKey_ * key_);
            setCurve(stage, std::max(stageLength(stage), 1.f));
            return;
        }
    }
    if (stage != Params::Sustain) {
        stage_ = done;
        target_ = 0;
    }
    span_ = 0;
    progress_ = 1;
    factor_ = 1;
    step_ = 0;
}

void EnvelopeState::glideTo(float target) {
    if (target == target_) return;
    span_ = span_ * progress_ + target_ - target;
    progress_ = 1;
    target_ = target;
}

void EnvelopeState::update() {
    using Params = EnvelopeParams;
    if (!params_ || version_ == params_->version_) return;
    version_ = params_->version_;
    if (stage_ == Params::Hold || stage_ == Params::Decay) glideTo(stageTarget(stage_));
    if (stage_ == Params::Sustain) {
        const float target = stageTarget(Params::Decay);
        if (target == target_) return;
        glideTo(target);
        stage_ = Params::Decay;
    }
    if (stage_ <= Params::Release) setCurve(stage_, std::max(stageLength(stage_), 1.f));
}

void EnvelopeState::release(bool killed) {
    stageOffset[EnvelopeParams::QuickRelease] = 0;
    if (killed)
        enterStage(EnvelopeParams::QuickRelease);
    else if (!oneShot)
        enterStage(EnvelopeParams::Release);
}

}  // namespace Zov::N4
