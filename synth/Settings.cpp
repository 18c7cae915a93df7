#include "synth/Settings.h"

#include <cmath>

namespace Zov::Spectral {
namespace {

float realOf(int parameter, float x) {
    return parameterRecords()[parameter].type->realValue(x);
}
int stepOf(int parameter, float x) {
    return parameterRecords()[parameter].type->stepOf(x);
}
float signedOf(float x) {
    return 2 * x - 1;
}

}  // namespace

void Settings::applySlot(int slot, int offset, float x) {
    SlotSettings& s = shapers[slot];
    const int parameter = slotParameter(slot, offset);
    if (offset == Main)
        s.main = x;
    else if (offset < ModSrc1)
        s.adjust[offset - Adjust1] = x;
    else if (offset < ModDepth1)
        s.source[offset - ModSrc1] = stepOf(parameter, x);
    else
        s.depth[offset - ModDepth1] = signedOf(x);
}

void Settings::applyLfo(int lfo, int offset, float x) {
    LfoSettings& l = lfos[lfo];
    const int first = ModLfoMode + 4 * lfo;
    switch (offset) {
        case 0: l.mode = stepOf(first, x); break;
        case 1: l.sync = stepOf(first + 1, x); break;
        case 2:
            l.freeRate = lfoRateFree.realValue(x);
            l.tempoRate = 1 / noteLengths[lfoRateSynced.stepOf(x)];
            break;
        default: {
            // Right of the centre up to 15 s fade-in, left of it from 7 s fade-out down to nothing.
            l.fadeIn = x > 0.505f ? 29 * (x - 0.5f) : 0;
            l.fadeOut = x < 0.495f ? 0.01f + 29 * x * x : 0;
        }
    }
}

void Settings::apply(int parameter, float x) {
    if (parameter >= Shaper1Main && parameter < Shaper1On)
        return applySlot((parameter - Shaper1Main) / slotStride, (parameter - Shaper1Main) % slotStride, x);
    if (parameter >= Shaper1On && parameter < Shaper1On + slotCount) {
        shapers[parameter - Shaper1On].on = x >= 0.5f;
        return;
    }
    if (parameter >= ModLfoMode && parameter <= ModLfo3Fade)
        return applyLfo((parameter - ModLfoMode) / 4, (parameter - ModLfoMode) % 4, x);
    if (parameter >= Env1Attack && parameter <= Env3Release) {
        AhdsrSettings& e = envelopes[(parameter - Env1Attack) / 5];
        float* const fields[] = {&e.attack, &e.hold, &e.decay, &e.sustain, &e.release};
        const int field = (parameter - Env1Attack) % 5;
        *fields[field] = field == 3 ? x : realOf(parameter, x);
        return;
    }
    if (parameter >= DoubleWaveLevel1 && parameter <= DoubleWaveEndPos2) {
        WaveSettings::File& f = waves.files[(parameter - DoubleWaveLevel1) / 6];
        float* const fields[] = {&f.level, &f.shift, &f.speed, &f.acceleration, &f.start, &f.end};
        *fields[(parameter - DoubleWaveLevel1) % 6] = x;
        return;
    }
    if (parameter >= Wave2ModSrc1 && parameter < AutoMorphTimeMode) {
        const int i = (parameter - Wave2ModSrc1) % 4;
        if (parameter < Wave2ModDst1)
            waveSource[i] = stepOf(parameter, x);
        else if (parameter < Wave2ModDepth1)
            waveAim[i] = stepOf(parameter, x);
        else
            waveDepth[i] = signedOf(x);
        return;
    }
    const float d = signedOf(x);
    switch (parameter) {
        case MasterTune: tuneCents = realOf(parameter, x); break;
        case Polyphony: polyphony = stepOf(parameter, x); break;
        case NumSine: partials = 16 << stepOf(parameter, x); break;
        case GlideTime: glideSeconds = realOf(parameter, x); break;
        case BendRange: bendRange = stepOf(parameter, x); break;
        case OctaveShift: octave = stepOf(parameter, x); break;
        case Tuning: tuning = stepOf(parameter, x); break;
        case FreqDistType: distortion = stepOf(parameter, x); break;
        case FreqDistDepth: distortionDepth = x; break;
        case FreqDistStart: distortionStart = x; break;
        case FreqDistRand: detunePartials = x >= 0.5f; break;
        case FreqModDepth: driftDepth = x; break;
        case FreqModSpeed: driftSpeed = x; break;
        case FreqModStart: driftStart = x; break;
        case FreqDistModSrc1:
        case FreqDistModSrc2:
        case FreqDistModSrc3: frequencySource[parameter - FreqDistModSrc1] = stepOf(parameter, x); break;
        case FreqDistModDepth1:
        case FreqDistModDepth2:
        case FreqDistModDepth3: frequencyDepth[parameter - FreqDistModDepth1] = d; break;
        case FreqEnvDest:
        case FreqLFODest:
        case FreqCtrlDest: frequencyAim[parameter - FreqEnvDest] = stepOf(parameter, x); break;
        case PitchModSrc1: pitchEnvelope = stepOf(parameter, x); break;
        case PitchModSrc2: pitchLfo = stepOf(parameter, x); break;
        case PitchModDepth1: pitchEnvelopeSemitones = 24 * d * std::abs(d); break;
        case PitchModDepth2: pitchLfoSemitones = 12 * x * x; break;
        case Velo2Attack1:
        case Velo2Attack2:
        case Velo2Attack3: velocityToAttack[parameter - Velo2Attack1] = x; break;
        case Env4StartLevel: slope.startLevel = d; break;
        case Env4AttackTime: slope.attack = 3.63f * x * x; break;
        case Env4Slope1: slope.slope1 = d; break;
        case Env4Slope2: slope.slope2 = d; break;
        case SubOsc1Level:
        case SubOsc2Level: subLevel[parameter - SubOsc1Level] = x * x; break;
        case PartialSync: phases = stepOf(parameter, x); break;
        case UnsyncDepth: phaseSpread = x; break;
        case RealNoiseDepth: noise = x; break;
        case RealNoiseDamping: noiseDamping = x; break;
        case RealNoiseLevel: noiseLevel = x * x / 0.36f; break;
        case RealNoiseThreshhold: noiseThreshold = x; break;
        case RealNoiseLowCut: noiseLowCut = x; break;
        case RealNoiseXMod: noiseXMod = x; break;
        case RealNoiseEnvSrc:
        case RealNoiseLFOSrc:
        case RealNoiseCtrlSrc: noiseSource[parameter - RealNoiseEnvSrc] = stepOf(parameter, x); break;
        case RealNoiseEnvDepth:
        case RealNoiseLFODepth:
        case RealNoiseCtrlDepth: noiseDepth[parameter - RealNoiseEnvDepth] = d; break;
        case WaveSubType: waves.bands = stepOf(parameter, x); break;
        case DoubleWaveDepth: waves.depth = x; break;
        case DoubleWaveMorph: waves.morph = x; break;
        case DoubleWaveVoiceMode: waves.startMode = stepOf(parameter, x); break;
        case DoubleWaveMode: waves.sides = x >= 0.5f; break;
        case DoubleWaveAlgo: waves.formants = x >= 0.5f; break;
        case DoubleWaveFundManual: waves.manualFundamental = x >= 0.5f; break;
        case DoubleWaveFund: waves.fundamental = x; break;
        case DoubleWaveSmooth: waves.smooth = x; break;
        case DoubleWaveWidth: waves.width = x; break;
        case Eco: eco = x >= 0.5f; break;
        default: break;
    }
}

void GlidingSettings::set(int parameter, float value, bool atOnce) {
    aims_[parameter] = value;
    if (atOnce) {
        values_[parameter] = value;
        settings_.apply(parameter, value);
    } else if (!moves_[parameter]) {
        moves_[parameter] = true;
        moving_[movingCount_++] = static_cast<std::int16_t>(parameter);
    }
}

void GlidingSettings::advance(float share) {
    int left = 0;
    for (int i = 0; i < movingCount_; ++i) {
        const int parameter = moving_[i];
        float& value = values_[parameter];
        const float way = aims_[parameter] - value;
        moves_[parameter] = std::abs(way) > 1e-4f;
        value = moves_[parameter] ? value + way * share : aims_[parameter];
        settings_.apply(parameter, value);
        if (moves_[parameter]) moving_[left++] = moving_[i];
    }
    movingCount_ = left;
}

}  // namespace Zov::Spectral
