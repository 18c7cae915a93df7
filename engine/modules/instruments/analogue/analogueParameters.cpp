#include "engine/modules/instruments/analogue/analogueParameters.h"

#include <algorithm>

#include "engine/core/commonTypes.h"

namespace Zov::N4::Analogue {
namespace {

const kxParameterTypeInt voicesType{1, 7, "%d", "voices"}, phaseType{0, 360, "%d", "deg"};
const kxParameterTypeSquared detuneType{0, 1, "%.2f", "Semi"}, hertzType{0.01f, 20, "%.2f", "Hz"};
const kxParameterTypeExp glideType{0.01f, 2, nullptr, "s"};
const kxParameterTypeWarpedExp timeType{0.001f, 100, nullptr, "s"};
const kxParameterTypeBiSquared fineType{-12, 12, "%.3f"};
const kxParameterTypeFloat wideType{-70, 70, "%.2f", "semi"}, slopeType{0, 24, "%.0f", "dB/oct"};
const kxParameterTypeOstralWave shape1Type{"Tri"}, shape2Type{"Noise"};
const kxParameterTypedB levelType{-100, 12, "%+.1f", "dB"};

const kxParameterTypeString range1Type{"Wide|32'|16'|8'|4'|2'"}, range2Type{"Lo|32'|16'|8'|4'|2'"};
const kxParameterTypeString quadType{"Single|Quad"}, lfoModeType{"Free|Sync|Drift"};
const kxParameterTypeString env3DestinationType{
    "Off|Pitch|Osc 2 Pitch|LFO 1 Rate|LFO 2 Rate|Osc1 Quad Det.|Osc 1 Shape|Osc 2 Shape|Osc 1 Vol|Osc 2 Vol|Ring Vol"};
const kxParameterTypeString lfo1DestinationType{"Off|Pitch|Filter|Level|Pan"}, sourceType{"Env 1|Env 2|Osc 1|Osc 2"};
const kxParameterTypeString destinationType{"Pitch|Osc 1 Shape|Osc 2 Shape|Osc 1 Pitch|Osc 2 Pitch|LPF|Quad Detune"};
const kxParameterTypeString noteType{
    "8/4|6/4|5/4|4/4|7/8|3/4|5/8|2/4|1/4D|1/2T|1/4|1/8D|1/4T|1/8|1/16D|1/8T|1/16|1/32D|1/16T|1/32"};
constexpr float noteLengths[] = {8, 6,     5,       4,    3.5f,   3,       2.5f,  2,       1.5f,    4.f / 3,
                                 1, 0.75f, 2.f / 3, 0.5f, 0.375f, 1.f / 3, 0.25f, 0.1875f, 1.f / 6, 0.125f};

// How a macro bends a value. `push` is -1..1: the macro's distance from its middle, times its say in this value.

float scale(float x, float push) {  // towards 1, or towards 0
    return x + push * (push >= 0 ? 1 - x : x);
}
float scaleKeepingZero(float x, float push) {
    return x < 0.001f ? x : scale(x, push);
}
float bipolar(float x, float push) {  // towards the nearer end, or towards the centre
    if (push < 0) return x + push * (x - 0.5f);
    return x + push * (x >= 0.5f ? 1 - x : -x);
}
float bipolarKeepingCentre(float x, float push, float amount) {  // the way to the centre is always the whole one
    return x > 0.49f && x < 0.51f ? x : bipolar(x, push < 0 ? push : push * amount);
}
float nearCentre(float x, float push) {  // small detunings, but no intervals
    return x >= 0.4f && x <= 0.6f ? x + push * (x - 0.5f) : x;
}

}  // namespace

const ParameterRecord parameters[ParameterCount] = {
    {Complexity, "EASY_COMPLEXITY", 0, 0.5f, "Complexity", &bipolarType},
    {Tone, "EASY_TONE", 0, 0.5f, "Tone", &bipolarType},
    {Punch, "EASY_PUNCH", 0, 0.5f, "Punch", &bipolarType},
    {Length, "EASY_LENGTH", 0, 0.5f, "Length", &bipolarType},
    {Fatness, "EASY_FAT", 0, 0.5f, "Fatness", &bipolarType},
    {Contour, "EASY_CONTOUR", 0, 0.5f, "Contour", &bipolarType},
    {Modulation, "EASY_MOD", 0, 0.5f, "Modulation", &bipolarType},
    {Emphasis, "EASY_EMPH", 0, 0.5f, "Emphasis", &bipolarType},
    {Polyphony, "Polyphony", 0, 1, "Polyphony", &voicesType},
    {Doubling, "Doubling", 0, 1, "Doubling", &onOffType},
    {DoublingDetune, "DoublingDetune", 0, 0.4f, "Doubling Detune", &detuneType},
    {GlideTime, "GlideTime", 0, 0.1f, "Glide Time", &glideType},
    {Osc1Range, "Osc1Range", 0, 0.6f, "Osc 1 Range", &range1Type},
    {Osc1Fine, "Osc1Fine", 0, 0.5f, "Osc 1 Fine", &fineType},
    {Osc1Shape, "Osc1Shape", 0, 0.334f, "Osc 1 Shape", &shape1Type},
    {Osc1EnvShape, "Osc1EnvShape", 0, 0.5f, "Osc 1 Env Shape", &bipolarType},
    {Osc1Quad, "Osc1Quad", 0, 0, "Osc 1 Quad", &quadType},
    {Osc1QuadDetune, "Osc1QuadDetune", 0, 0.25f, "Osc 1 Quad Detune", &percentType},
    {Osc2Range, "Osc2Range", 0, 0.6f, "Osc 2 Range", &range2Type},
    {Osc2Fine, "Osc2Fine", 0, 0.5f, "Osc 2 Fine", &fineType},
    {Osc2Shape, "Osc2Shape", 0, 0.334f, "Osc 2 Shape", &shape2Type},
    {Osc2EnvShape, "Osc2EnvShape", 0, 0.5f, "Osc 2 Env Shape", &bipolarType},
    {Osc2Quad, "Osc2Quad", 0, 0, "Osc 2 Quad", &quadType},
    {Osc2QuadDetune, "Osc2QuadDetune", 0, 0.125f, "Osc 2 Quad Detune", &percentType},
    {Osc2Sync, "Osc2Sync", 0, 0, "Osc 2 Sync", &onOffType},
    {Osc2Phase, "Osc2Phase", 0, 0, "Osc 2 Phase", &phaseType},
    {MixOsc1, "MixOsc1", 0, 1, "Osc 1 Mix", &percentType},
    {MixOsc2, "MixOsc2", 0, 1, "Osc 2 Mix", &percentType},
    {MixRing, "MixRing", 0, 0, "Ring Mod Mix", &percentType},
    {MixDrive, "MixDrive", 0, 0, "Mixer Drive", &percentType},
    {LpfCutoff, "LpfCutoff", 0, 1, "LPF Cutoff", &percentType},
    {LpfReso, "LpfReso", 0, 0, "LPF Reso", &percentType},
    {LpfSlope, "LpfSlope", 0, 1, "LPF Slope", &slopeType},
    {LpfDrive, "LpfDrive", 0, 0, "LPF Saturation", &percentType},
    {LpfEnv, "LpfEnv", 0, 0.5f, "LPF Env", &bipolarType},
    {LpfKey, "LpfKey", 0, 1, "LPF Keytrack", &percentType},
    {Env1Att, "Env1Att", 0, 0, "Env 1 Attack", &timeType},
    {Env1Dec, "Env1Dec", 0, 0.5f, "Env 1 Decay", &timeType},
    {Env1Sus, "Env1Sus", 0, 0, "Env 1 Sustain", &percentType},
    {Env1Rel, "Env1Rel", 0, 0.25f, "Env 1 Release", &timeType},
    {Env2Att, "Env2Att", 0, 0, "Env 2 Attack", &timeType},
    {Env2Dec, "Env2Dec", 0, 0.5f, "Env 2 Decay", &timeType},
    {Env2Sus, "Env2Sus", 0, 1, "Env 2 Sustain", &percentType},
    {Env2Rel, "Env2Rel", 0, 0, "Env 2 Release", &timeType},
    {Env3StartLevel, "Env3StartLevel", 0, 0.5f, "Env 3 Start Level", &bipolarType},
    {Env3AttackTime, "Env3AttackTime", 0, 0, "Env 3 Start Time", &percentType},
    {Env3Slope1, "Env3Slope1", 0, 0.5f, "Env 3 Slope 1", &bipolarType},
    {Env3Slope2, "Env3Slope2", 0, 0.5f, "Env 3 Slope 2", &bipolarType},
    {Env3Dest, "Env3Dest", 0, 0, "Env 3 Destination", &env3DestinationType},
    {Lfo1Dest, "LFO1Dest", 0, 0.333f, "LFO 1 Dest", &lfo1DestinationType},
    {Lfo1Depth, "LFO1Depth", 0, 0, "LFO 1 Depth", &percentType},
    {Mod1Source, "Mod1Source", 0, 0, "Mod 1 Source", &sourceType},
    {Mod1Depth, "Mod1Depth", 0, 0.5f, "Mod 1 Depth", &bipolarType},
    {Mod1Dest, "Mod1Dest", 0, 0, "Mod 1 Dest", &destinationType},
    {Mod2Depth, "Mod2Depth", 0, 0, "LFO 2 Depth", &percentType},
    {Mod2Dest, "Mod2Dest", 0, 1, "LFO 2 Dest", &destinationType},
    {Lfo1DepthFade, "LFO1DepthFade", 0, 0.5f, "LFO 1 Depth Fade", &bipolarType},
    {Lfo2DepthFade, "LFO2DepthFade", 0, 0.5f, "LFO 2 Depth Fade", &bipolarType},
    {Lfo1Mode, "ModLfoMode", 0, 0, "LFO 1 Mode", &lfoModeType},
    {Lfo2Mode, "ModLfo2Mode", 0, 0, "LFO 2 Mode", &lfoModeType},
    {Lfo1Rate, "ModLfoRate", 0, 0.524f, "LFO 1 Rate", &noteType},
    {Lfo2Rate, "ModLfo2Rate", 0, 0.524f, "LFO  2 Rate", &noteType},
    {AmpShape, "AmpShape", 0, 0, "Amp Shape", &percentType},
    {AmpLevel, "AmpLevel", 0, 0.5f, "Amp Level", &levelType},
    {Width, "Width", 0, 0.7f, "Stereo Width", &percentType},
    {Velo2Amp, "Velo2Amp", 0, 0, "Velo 2 Amp", &percentType},
    {Velo2Hpf, "Velo2Hpf", 0, 0, "Velo 2 HPF", &percentType},
    {Velo2Lpf, "Velo2Lpf", 0, 0, "Velo 2 LPF", &percentType},
};

namespace {

ParameterRecord shownAs(int index, const kxParameterType& type) {
    ParameterRecord record = parameters[index];
    record.type = &type;
    return record;
}
const ParameterRecord wideFine = shownAs(Osc1Fine, wideType), lowFine = shownAs(Osc2Fine, hertzType);
const ParameterRecord freeRates[] = {shownAs(Lfo1Rate, hertzType), shownAs(Lfo2Rate, hertzType)};

}  // namespace

float lfoNoteLength(float rate) {
    return noteLengths[noteType.stepOf(rate)];
}

const ParameterRecord* shownRecord(int index, kxDSP& module) {
    if (index < 0 || index >= ParameterCount) return nullptr;
    if (index == Osc1Fine && range1Type.stepOf(module.getParameter(Osc1Range)) == 0) return &wideFine;
    if (index == Osc2Fine && range2Type.stepOf(module.getParameter(Osc2Range)) == 0) return &lowFine;
    if (index == Lfo1Rate || index == Lfo2Rate) {
        const float mode = module.getParameter(Lfo1Mode + index - Lfo1Rate);
        if (mode <= 0.2f || mode >= 0.8f) return &freeRates[index - Lfo1Rate];
    }
    return &parameters[index];
}

Values effectiveValues(const Values& stored) {
    Values x = stored;
    const auto push = [&](int macro) { return 2 * stored[macro] - 1; };

    for (const int i : {Osc1Fine, Osc2Fine}) x[i] = nearCentre(x[i], push(Complexity));
    for (const int i : {Osc1QuadDetune, Osc2QuadDetune}) x[i] = bipolar(x[i], push(Complexity));
    // Less complexity doesn't take away the only thing that sounds.
    if (stored[MixOsc1] > 0.1f) x[MixOsc2] = scaleKeepingZero(x[MixOsc2], push(Complexity));
    if (stored[MixOsc1] + stored[MixOsc2] > 0.2f) x[MixRing] = scaleKeepingZero(x[MixRing], push(Complexity));

    x[LpfReso] = scale(x[LpfReso], push(Emphasis));
    for (const int i : {MixOsc1, MixOsc2}) x[i] = scale(x[i], -0.3f * std::max(push(Emphasis), 0.0f));

    // The cutoff takes back what Contour adds while the envelope sustains.
    x[LpfEnv] = bipolarKeepingCentre(x[LpfEnv], push(Contour), 1);
    const float contourShift = x[LpfEnv] - stored[LpfEnv];
    x[LpfCutoff] = std::clamp(scale(x[LpfCutoff], push(Tone)) - stored[Env1Sus] * contourShift, 0.0f, 1.0f);

    for (const int i : {Env1Att, Env2Att}) x[i] = scale(x[i], 0.75f * push(Punch));
    for (const int i : {Env1Dec, Env2Dec}) x[i] = scale(x[i], 0.5f * push(Length));
    for (const int i : {Env1Rel, Env2Rel}) x[i] = scale(x[i], 0.75f * push(Length));
    x[Env2Sus] = scale(x[Env2Sus], std::min(push(Length), 0.0f));

    for (const int i : {MixDrive, LpfDrive}) x[i] = scale(x[i], push(Fatness));
    const float fat = stored[Fatness];  // adds to the amplifier's shape only on its last fifth
    x[AmpShape] = scale(x[AmpShape], fat > 0.8f ? 2.5f * (fat - 0.8f) : std::min(fat - 0.5f, 0.0f));

    x[Env3StartLevel] = bipolarKeepingCentre(x[Env3StartLevel], push(Modulation), 1);
    for (const int i : {Env3Slope1, Env3Slope2}) x[i] = bipolarKeepingCentre(x[i], push(Modulation), 0.2f);
    x[Mod1Depth] = bipolarKeepingCentre(x[Mod1Depth], push(Modulation), 0.5f);
    for (const int i : {Lfo1Depth, Mod2Depth}) x[i] = scale(x[i], push(Modulation));
    return x;
}

namespace {

struct Dependency {
    Parameter cause;
    std::vector<Parameter> dependents;
    bool needsChange = false;
};
const Dependency dependencies[] = {
    {Complexity, {Osc1QuadDetune, Osc2QuadDetune, Osc1Fine, Osc2Fine, MixOsc2, MixRing}},
    {Tone, {LpfCutoff}},
    {Punch, {Env1Att, Env2Att}},
    {Length, {Env1Dec, Env2Dec, Env1Rel, Env2Rel, Env2Sus}},
    {Fatness, {MixDrive, LpfDrive, AmpShape}},
    {Contour, {LpfEnv, LpfCutoff}},
    {Modulation, {Mod1Depth, Mod2Depth, Env3Slope1, Env3Slope2, Env3StartLevel, Lfo1Depth}},
    {Emphasis, {LpfReso, MixOsc1, MixOsc2}},
    {Osc1Range, {Osc1Fine}},
    {Osc2Range, {Osc2Fine}},
    {MixOsc1, {Complexity}, true},
    {MixOsc2, {Complexity}, true},
    {LpfEnv, {LpfCutoff}, true},
    {Env1Sus, {LpfCutoff}, true},
    {Mod1Dest, {Mod1Depth}},
    {Mod2Dest, {Mod2Depth}},
    {Lfo1Mode, {Lfo1Rate}},
    {Lfo2Mode, {Lfo2Rate}},
};

}  // namespace

std::span<const Parameter> dependentsOf(int index, bool valueChanged) {
    for (const Dependency& dependency : dependencies)
        if (dependency.cause == index && (valueChanged || !dependency.needsChange)) return dependency.dependents;
    return {};
}

}  // namespace Zov::N4::Analogue
