// New sounds by chance, and what the macros leave behind when they are applied for good.
#include <algorithm>
#include <array>
#include <cmath>

#include "synth/ZelkDSP.h"
#include "synth/dataKeys.h"

using namespace Zov::Spectral;

namespace {

float chance() {
    return static_cast<float>(engineRand()) / 32767;
}

bool mayChange(int parameter, const ParameterRecord& record) {
    if (record.type->getStepCount() > 0 || drivesMorph(parameter)) return false;
    return parameter > BendRange && parameter != UnsyncDepth;
}

// Where chance pulls a value. Most notes start fast, end soon, keep their pitch and can be heard.
float aimOf(int parameter, const Zelk& synth, float x) {
    const int inSlots = parameter - Shaper1Main;
    if (inSlots >= 0 && inSlots < slotCount * slotStride && inSlots % slotStride == Main) {
        const Shaper* kind = synth.shaper(inSlots / slotStride);
        if (kind && kind->name == std::string_view("Gain")) return 0.4f + 0.2f * x;
        return kind && kind->group == Shaper::Filtering ? 0.3f + 0.5f * x : x;
    }
    if (isMacroOffset(parameter)) return parameter == EasyGain ? 0.5f : 0.25f + 0.5f * x;
    if (parameter >= Env1Attack && parameter <= Env3Release) {
        switch ((parameter - Env1Attack) % 5) {
            case 0: return x > 0.3f ? 0 : x;  // attack
            case 1: return 0.2f * x * x;      // hold
            case 2: return 0.2f + 0.5f * x;   // decay
            case 3: return parameter == Env1Sustain ? 0.3f + 0.7f * x : x;
            default: return 0.1f + 0.5f * x;  // release
        }
    }
    switch (parameter) {
        case PitchModDepth1: return 0.5f;
        case PitchModDepth2: return x > 0.8f ? 0.2f * x : 0;
        case FreqDistDepth:
        case FreqModDepth:
        case RealNoiseDepth: return x > 0.5f ? (2 * x - 1) * (2 * x - 1) : 0;
        case RealNoiseLevel: return 0.4f + 0.4f * x;
        case SubOsc1Level:
        case SubOsc2Level: return x > 0.6f ? x : 0;
        default: return x;
    }
}

}  // namespace

void ZelkDSP::randomize() {
    synth_->setAssigning(false);
    send(std::array<std::uint8_t, 3>{MidiEvent::Controller, MidiController::AllSoundOff, 0}.data());
    const float boldness = chance(), weight = 0.1f + 0.9f * boldness * boldness;
    std::array<float, blendedParameterCount> before;
    for (int i = 0; i < blendedParameterCount; ++i) before[i] = getParameter(firstSynthParameter + i);

    for (int i = 0; i < blendedParameterCount; ++i) {
        const int parameter = firstSynthParameter + i;
        if (!mayChange(parameter, *getParameterInfo(parameter))) continue;
        setParameter(parameter, before[i] + weight * (aimOf(parameter, *synth_, chance()) - before[i]));
    }
    Engine& engine = synth_->engine();
    engine.setPreGain(std::pow(engine.preGain(), 1 - weight));  // it was set for the gains that were there
    if (chance() < 0.5f) applyMacros();

    for (int i = 0; i < blendedParameterCount; ++i)
        if (getParameter(firstSynthParameter + i) != before[i]) reportChange(firstSynthParameter + i);
    stateChanged();
}

void ZelkDSP::applyMacros() {
    synth_->setAssigning(false);
    Engine& engine = synth_->engine();
    std::array<float, blendedParameterCount> values;
    for (int i = 0; i < blendedParameterCount; ++i) values[i] = engine.blended(firstSynthParameter + i);
    // The gain macro has no parameter to leave its work in.
    engine.setPreGain(engine.preGain() * macroGain(engine.values()));

    const auto set = [this](int parameter, float value) {
        if (getParameter(parameter) == value) return;
        setParameter(parameter, value);
        reportChange(parameter);
    };
    for (int i = 0; i < macroCount; ++i) {
        set(EasySpectralStyle + i, 0.5f);
        set(MorphSpectralStyle + i, 0.5f);
    }
    for (int i = 0; i < blendedParameterCount; ++i) {
        const int parameter = firstSynthParameter + i;
        if (isBlended(parameter)) set(parameter, values[i]);
    }
    report(kxObserver::DataChanged, ZelkRootData::MorphChanged);
    stateChanged();
}
