#include "engine/modules/instruments/players/PlayerSettings.h"

#include <algorithm>
#include <cmath>

#include "engine/modules/instruments/players/playerFilter.h"

namespace Zov::N4 {

void PlayerSettings::prepare(const kxStreamInfo& stream) {
    const float rate = stream.sampleRate();
    left.resize(stream.maxBlockSize());
    right.resize(stream.maxBlockSize());
    inverseRate = 1 / rate;
    for (EnvelopeParams* envelope : {&filterEnv, &ampEnv}) envelope->setControlRate(rate / 32);
    filterEnv.setStage(0.4f, EnvelopeParams::VelCurve);
    ampEnv.setStage(0.6f, EnvelopeParams::VelCurve);
    ampEnv.setStage(0.1f, EnvelopeParams::Overlap);
    bend_ = 0.0f;
}

void PlayerSettings::setFilter(int parameter, float x) {
    const float centred = x - 0.5f;
    switch (parameter) {
        case FiltOn: filterOn = x >= 0.5f; break;
        case FiltMode: filterMode = static_cast<int>(3 * x + 0.5f); break;
        case Cutoff: cutoffTarget_ = std::log(inverseRate * 125.66371f) + 7.6009f * x; break;
        case Reso: resonance_ = x; break;
        case FiltAttack: filterEnv.setStage(x, EnvelopeParams::AttackTime); break;
        case FiltHold: filterEnv.setStage(0.35356f * x, EnvelopeParams::HoldTime); break;
        case FiltDecay: filterEnv.setStage(x, EnvelopeParams::DecayTime); break;
        case FiltSustain: filterEnv.setStage(x, EnvelopeParams::SustainLevel); break;
        case FiltRelease: filterEnv.setStage(x, EnvelopeParams::ReleaseTime); break;
        case FiltEnvDepth: filterEnvDepth = 24.15f * centred * std::abs(centred) + 6.9f * centred; break;
        case FiltEnvVel: filterEnv.setStage(x, EnvelopeParams::VelSens); break;
        default: break;
    }
    damping = PlayerFilter::dampingOf(resonance_, filterMode);
}

void PlayerSettings::setAmplitude(int parameter, float x) {
    switch (parameter) {
        case Attack: ampEnv.setStage(x, EnvelopeParams::AttackTime); break;
        case Hold: ampEnv.setStage(0.35356f * x, EnvelopeParams::HoldTime); break;
        case Decay:
            decay = x;
            ampEnv.setStage(x, EnvelopeParams::DecayTime);
            break;
        case Sustain: ampEnv.setStage(x, EnvelopeParams::SustainLevel); break;
        case Release: ampEnv.setStage(x, EnvelopeParams::ReleaseTime); break;
        case VelSens: ampEnv.setStage(x, EnvelopeParams::VelSens); break;
        default: break;
    }
}

void PlayerSettings::setPitch(float semitones, float bendRange) {
    semis_ = semitones;
    bendRange_ = bendRange;
    updatePitch();
}

void PlayerSettings::setBend(const MidiEvent& event) {
    bend_ = event.pitch;
    extraSemis_ = event.finePitch;
    updatePitch();
}

void PlayerSettings::resetBend() {
    bend_ = 0.0f;
    updatePitch();
}

void PlayerSettings::glideCutoff(int frames) {
    const float reach = static_cast<float>(frames) * 32 * inverseRate;
    cutoff += std::clamp(cutoffTarget_ - cutoff, -reach, reach);
}

}  // namespace Zov::N4
