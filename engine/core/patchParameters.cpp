#include "engine/core/patchParameters.h"

#include "engine/core/ModMatrix.h"
#include "engine/core/ModulatorParams.h"
#include "engine/core/commonTypes.h"

namespace Zov::N4 {
namespace {

const kxParameterTypedB level{-100, 0};
const kxParameterTypeInt octave{-4, 8, "%+d", "oct"}, semitones{-12, 24, "%+d", "semi"}, bendRange{0, 24, "%d", "semi"};
const kxParameterTypeBiSquared cents{-100, 100, "%+.0f", "cents"};
const kxParameterTypeString mono{"Part|Poly|Mono"}, glideMode{"Part|Off|Legato|On"};
const kxParameterTypeFloat glideTime{0, 200, "%.0f", "%"};
const kxParameterTypePan pan;
const kxParameterTypeOff123 keyswitch{"-", 32};

using Lfo = ModulatorParams;
using Matrix = ModMatrix;

}  // namespace

const ParameterRecord patchParameters[PatchParameter::Count] = {
    {0, "Disabled", 0, 0, "Disabled", &onOffType, "New notes are ignored"},
    {1, "Level", 0, 1, "Level", &level},
    {2, "Pan", 0, 0.5f, "Pan", &pan},
    {3, "Octave", 0, 0.5f, "Octave", &octave},
    {4, "Semitones", 0, 0.5f, "Semitones", &semitones},
    {5, "Cents", 0, 0.5f, "Fine Tune", &cents},
    {6, "BendRangeUp", 0, 2.0f / 24, "Bend Range Up", &bendRange},
    {7, "BendRangeDown", 0, 2.0f / 24, "Bend Range Down", &bendRange},
    {8, "Mono", 0, 0, "Mono", &mono, "Overrides the parts' own setting"},
    {9, "GlideMode", 0, 0, "Glide Mode", &glideMode, "Overrides the parts' own setting"},
    {10, "GlideTime", 0, 0.5f, "Glide Time", &glideTime, "Scales the parts' glide times"},
    {11, "SendsOn", 0, 1, "Sends", &onOffType},
    {12, "OutputOn", 0, 1, "Output", &onOffType},
    {13, "Knob1", 0, 0, "Knob 1", &percentType},
    {14, "Knob2", 0, 0, "Knob 2", &percentType},
    {15, "Knob3", 0, 0, "Knob 3", &percentType},
    {16, "Knob4", 0, 0, "Knob 4", &percentType},
    {17, "Knob5", 0, 0, "Knob 5", &percentType},
    {18, "Knob6", 0, 0, "Knob 6", &percentType},
    {19, "Keyswitch", 0, 0, "Keyswitch", &keyswitch},
    {20, "ModSource1", 0, 0, "Mod 1 Source", &Matrix::sourceType},
    {21, "ModModifier1", 0, 0, "Mod 1 Modifier", &Matrix::modifierType},
    {22, "ModAmount1", 0, 0.5f, "Mod 1 Amount", &bipolarType},
    {23, "ModDest1", 0, 0, "Mod 1 Destination", &Matrix::destinationType},
    {24, "ModDepth1", 0, 0.5f, "Mod 1 Depth", &bipolarType},
    {25, "ModSource2", 0, 0, "Mod 2 Source", &Matrix::sourceType},
    {26, "ModModifier2", 0, 0, "Mod 2 Modifier", &Matrix::modifierType},
    {27, "ModAmount2", 0, 0.5f, "Mod 2 Amount", &bipolarType},
    {28, "ModDest2", 0, 0, "Mod 2 Destination", &Matrix::destinationType},
    {29, "ModDepth2", 0, 0.5f, "Mod 2 Depth", &bipolarType},
    {30, "Mod1On", 0, 1, "LFO1 On", &onOffType},
    {31, "Mod1Mode", 0, 0, "LFO1 Mode", &Lfo::modeType},
    {32, "Mod1Sync", 0, 0, "LFO1 Sync", &onOffType},
    {33, "Mod1Rate", 0, 0.5f, "LFO1 Rate", &Lfo::rateType},
    {34, "Mod1Trig", 0, 0, "LFO1 Key Trig", &Lfo::triggerType},
    {35, "Mod1Delay", 0, 0, "LFO1 Delay", &Lfo::timeType},
    {36, "Mod1Fade", 0, 0, "LFO1 Fade", &Lfo::timeType},
    {37, "Mod1RandomRate", 0, 0, "LFO1 Random Rate", &percentType},
    {38, "Mod1RandomDepth", 0, 0, "LFO1 Random Depth", &Lfo::randomDepthType},
    {39, "Mod1RandomStart", 0, 0, "LFO1 Random Start", &percentType},
    {40, "Mod2On", 0, 1, "LFO2 On", &onOffType},
    {41, "Mod2Mode", 0, 0, "LFO2 Mode", &Lfo::modeType},
    {42, "Mod2Sync", 0, 0, "LFO2 Sync", &onOffType},
    {43, "Mod2Rate", 0, 0.5f, "LFO2 Rate", &Lfo::rateType},
    {44, "Mod2Trig", 0, 0, "LFO2 Key Trig", &Lfo::triggerType},
    {45, "Mod2Delay", 0, 0, "LFO2 Delay", &Lfo::timeType},
    {46, "Mod2Fade", 0, 0, "LFO2 Fade", &Lfo::timeType},
    {47, "Mod2RandomRate", 0, 0, "LFO2 Random Rate", &percentType},
    {48, "Mod2RandomDepth", 0, 0, "LFO2 Random Depth", &Lfo::randomDepthType},
    {49, "Mod2RandomStart", 0, 0, "LFO2 Random Start", &percentType},
    {50, "Mod1Name", text, 0, "LFO1 Name"},
    {51, "Mod1Data", 0, 0},
    {52, "Mod2Name", text, 0, "LFO2 Name"},
    {53, "Mod2Data", 0, 0},
    {54, "Knob1Name", text, 0, "Knob 1 Name"},
    {55, "Knob2Name", text, 0, "Knob 2 Name"},
    {56, "Knob3Name", text, 0, "Knob 3 Name"},
    {57, "Knob4Name", text, 0, "Knob 4 Name"},
    {58, "Knob5Name", text, 0, "Knob 5 Name"},
    {59, "Knob6Name", text, 0, "Knob 6 Name"},
};

}  // namespace Zov::N4
