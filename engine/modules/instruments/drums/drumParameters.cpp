#include "engine/modules/instruments/drums/drumParameters.h"

#include <cassert>
#include <deque>
#include <span>

#include "engine/core/commonTypes.h"

namespace Zov::N4 {
namespace {

using namespace DrumParameter;

const kxParameterTypeString categoryType{"Kick|Snare|Clap|Hi-Hat|Ride|Crash|Tom|Percussion"};
const kxParameterTypeString modelTypes[] = {
    kxParameterTypeString{"Hybrid|Trancy|Eightish|Ninish|Hard 1|Hard 2|Clipped|Driven 8|Realish A|Realish B"},
    kxParameterTypeString{"Eightish|Ninish|Realish|Ringy|Comp A|Comp B|Bandpass"},
    kxParameterTypeString{"Noisy|Clappy|Clicky"},
    kxParameterTypeString{"Eightish|Noisy|Ninish|Ninish 2|Electric|Complex|Bandpass"},
    kxParameterTypeString{"Ninish|Eightish|Complex|Bandpass"},
    kxParameterTypeString{"Eightish|Ninish|Noisy|Complex|Bandpass"},
    kxParameterTypeString{"Ninish|Realish|Eightish|Pitchy"},
    kxParameterTypeString{
        "Rim-9|Stick-8|Rim|Cowbell|Clave-8|Conga-8|Conga|Bongo|Tambourine|Shaker|Darbuka|Timpani|Tabla|FM-Synth"},
};
const kxParameterTypeString targetType{"None|Param 1|Param 2|Param 3|Param 4|Param 5|Param 6|Param 7|Param 8"};
const kxParameterTypeString voicingType{"80old|808|909|90old"}, spectrumType{"Kettle|Conga"};
const kxParameterTypeString noiseSetType{"Noise|OH909|RD909|4|5|6"}, grainModeType{"Count|Env-Rand|Env"};
const kxParameterTypeString layoutType{"24LH R:L|24LH R:H|6L24H R:H|CLAP MD|2BP Mix|BP Mix"};
const kxParameterTypeString sampleType{"808-1|808-2|808-3|808-4|808-5|909-CL|909-CR|8|9|10|11|12|13|14|15|"};
const kxParameterTypeString pathType{"Normal|Clip|Swing"}, clipFilterType{"24|18|12|LIN-DEC"};
const kxParameterTypeGlide glideType;
const kxParameterTypedB levelType{-100, 12};
const kxParameterTypeFloat upTo10ms{0, 10, "%.1f", "ms"}, upTo50ms{0, 50, "%.1f", "ms"},
    upTo100ms{0, 100, "%.0f", "ms"};
const kxParameterTypeFloat upTo200ms{0, 200, "%.0f", "ms"}, upTo500ms{0, 500, "%.0f", "ms"},
    upTo5000us{0, 5000, "%.0f", "us"};
const kxParameterTypeFloat kickPitchType{30, 80, "%.1f", "Hz"}, rimPitchType{100, 4000, "%.0f", "Hz"},
    rimRatioType{1, 20, "%.2f"};
const kxParameterTypeFloat membranePitchType{30, 1000, "%.1f", "Hz"}, tenfoldPitchType{300, 10000, "%.0f", "Hz"};
const kxParameterTypeExp startPitchType{80, 14000, "%.0f", "Hz"}, modulatorType{0.125f, 100, "%.3f", "*Freq"};
const kxParameterTypeExp grainRateType{2, 1000, "%.1f", "Hz"}, fadeInType{0.1f, 500, "%.1f", "ms"};

struct Row {
    const char* name;  // the key, after its block's prefix
    float defaultValue;
    const kxParameterType* type = &percentType;
    const char* label = nullptr;  // the key, unless told
};

// clang-format off
const Row shownRows[] = {
    {"Instrument", 0, &categoryType}, {"Model", 0, &modelTypes[0]}, {"Volume", 0.7f}, {"Velo", 1},
    {"Velo2", 0.5f, &bipolarType}, {"Velo2Target", 0, &targetType}, {"Oneshot", 1, &onOffType},
    {"GlideTime", 0.3f, &glideType},
    {"Macro1", 0.5f}, {"Macro2", 0.5f}, {"Macro3", 0.5f}, {"Macro4", 0.5f},
    {"Macro5", 0.5f}, {"Macro6", 0.5f}, {"Macro7", 0.5f}, {"Macro8", 0.5f},
};

const Row kickRows[] = {
    {"On",               1,     &onOffType,      "Kick On"},
    {"Level",            0.7f,  &levelType,      "Kick Level"},
    {"Hold",             0.25f, &upTo500ms,      "Kick Hold"},
    {"Decay",            0.5f,  &percentType,    "Kick Decay"},
    {"Click",            0},
    {"Freq",             0.3f,  &kickPitchType,  "Kick Freq"},
    {"StartFreq",        1,     &startPitchType, "Kick Start Pitch"},
    {"PitchSpeed",       0.5f,  &percentType,    "Kick Pitch Speed"},
    {"PitchSpeedTweak",  1},
    {"Attack",           0.6f,  &percentType,    "Kick Attach"},
    {"Punch",            0.7f,  &percentType,    "Kick Punch"},
    {"Rumble",           0,     &percentType,    "Kick Rumble"},
    {"Dist",             0,     &percentType,    "Kick Dist"},
    {"DistType",         0,     &onOffType,      "Kick Dist Alt"},
    {"Harm",             0,     &percentType,    "Kick Harm"},
    {"HarmTrack",        0,     &onOffType,      "Kick Harm Track"},
    {"HarmDecay",        0.3f,  &percentType,    "Kick Harm Decay"},
    {"ClickNoizLev",     0.5f,  &percentType,    "Kick Click-Noize Level"},  // these six are only stored
    {"ClickNoizStyle",   1,     &percentType,    "Kick Click-Noize Style"},
    {"ClickNoizFilt",    0.9f,  &percentType,    "Kick Click-Noize Colour"},
    {"ClickNoizDec",     0.2f,  &percentType,    "Kick Click-Noize Decay"},
    {"ClickNoizFiltDec", 0.5f,  &percentType,    "Kick Click-Noize Filter Decay"},
    {"ClickNoizPitch",   0.5f,  &percentType,    "Kick Click-Noize Tune"},
    {"Harm05", 0}, {"RumbleFadeIn", 0, &upTo100ms}, {"StartDec", 0, &upTo50ms}, {"Reserved4", 0.5f}, {"Reserved5", 1},
};

const Row membraneRows[] = {
    {"On", 0, &onOffType}, {"Level", 0.5f}, {"Freq", 0.1f, &membranePitchType}, {"FreqX10", 0, &onOffType},
    {"Decay", 0.45f}, {"Release", 0.5f}, {"Attack", 0.5f, &upTo10ms}, {"Spike", 0}, {"SpikeDecay", 0.2f},
    {"HarmLevel", 0.8f}, {"HarmDamp", 0.7f}, {"HarmHigh", 0.7f}, {"HarmWidth", 0.5f}, {"Spectrum", 0, &spectrumType},
    {"HarmonizeSpeed", 0}, {"Pitch", 0.15f}, {"PitchDecay", 0.3f},
    {"FM", 0}, {"FMModFreq", 0.2f, &modulatorType}, {"FMModShape", 0}, {"FMDecay", 1},
    {"FMModPitchTrack", 0, &onOffType},
    {"FM2", 0}, {"FM2ModFreq", 0.2f, &modulatorType}, {"FM2ModShape", 0}, {"FM2Decay", 1},
    {"FM2ModPitchTrack", 0, &onOffType}, {"FM2ToFM1", 0, &onOffType},
    {"Dist", 0}, {"DistDecay", 1}, {"Hold", 0, &upTo500ms},
    {"Reserved2", 0}, {"Reserved3", 0}, {"Reserved4", 0.5f}, {"Reserved5", 1},
};

const Row grainRows[] = {
    {"On", 0, &onOffType}, {"Level", 0.5f, &levelType}, {"Width", 1},
    {"Hold", 0.25f, &upTo500ms}, {"Decay", 0.5f}, {"Release", 0.5f},
    {"MidFreq", 0.5f}, {"BandWidth", 1}, {"FilterReso", 0}, {"FilterDecay", 0.5f}, {"FilterEnvDepth", 0},
    {"GrainSmooth", 0}, {"GrainDecay", 0.5f}, {"GrainSpeed", 1, &grainRateType}, {"GrainSpeedVari", 0.5f},
    {"GrainSpeedEnvDepth", 0}, {"GrainSpeedDecay", 0.5f},
    {"Density", 1}, {"DensityEnvDepth", 0}, {"DensityDecay", 0.75f},
    {"Tune", 0.5f, &bipolarType}, {"AntiBoost", 0}, {"Unused", 0.3f}, {"Spike", 0.5f}, {"SpikeLen", 0.5f},
    {"Spektrum", 0, &noiseSetType}, {"Start", 0, &upTo200ms}, {"Bandpass", 0, &layoutType}, {"TweakVol", 0.5f},
    {"GrainMode", 1, &grainModeType},
};

const Row cymbalRows[] = {
    {"On", 0, &onOffType}, {"Sample", 0, &sampleType}, {"Tune", 0.5f, &bipolarType}, {"Level", 0.5f, &levelType},
    {"FadeIn", 0, &fadeInType}, {"Spike", 0}, {"SpikeDec", 0.5f},
    {"Hold", 0.5f, &upTo500ms}, {"Decay", 0.5f}, {"HoldDecay", 0.5f}, {"Release", 0.5f},
    {"Width", 1}, {"FilterFreq", 0}, {"FilterReso", 0}, {"LevelTweak", 0.5f},
    {"Clip", 0, &pathType}, {"ClipLPFreq", 0}, {"ClipLPMode", 1, &clipFilterType}, {"ClipLPReso", 1},
};

const Row rimRows[] = {
    {"On", 0, &onOffType},
    {"Freq1", 0.0305f, &rimPitchType}, {"Freq2", 0.067f, &rimRatioType}, {"Freq3", 0.1865f, &rimRatioType}, {"Att", 0},
    {"Lev1", 0.51f}, {"Lev2", 0.56f}, {"Lev3", 0.7f}, {"Dec1", 0.375f}, {"Dec2", 0.345f}, {"Dec3", 0.115f},
    {"Clip", 0.185f}, {"LP", 0.67f}, {"LinDec", 0.215f}, {"HP", 0.5f}, {"Noise", 0}, {"FadeIn", 0}, {"Flam", 0},
    {"Freq05", 0, &onOffType}, {"Reserved5", 1}, {"Reserved6", 0.5f}, {"Reserved7", 0.5f},
};

const Row nineKickRows[] = {
    {"On", 1, &onOffType}, {"Level", 0.7f, &levelType}, {"BodyLevel", 0.7f}, {"Hold", 0.25f, &upTo500ms},
    {"Decay", 0.5f}, {"Freq", 0.3f, &kickPitchType}, {"PostSatSoft", 0.1f},
    {"StartFreq", 1, &startPitchType}, {"PitchSpeed", 0.5f}, {"PitchSpeedTweak", 1},
    {"HiLev", 0.6f}, {"MidLev", 0.7f}, {"Sat", 0.5f}, {"SatShape", 0.5f},
    {"NoiseLev", 0.5f}, {"NoiseLP", 0.5f}, {"NoiseReso", 0.2f}, {"PostSat", 0}, {"NoiseDec", 0.5f},
    {"NoiseAtt", 0.4f, &upTo5000us}, {"PulseLev", 0.5f}, {"PulseDec", 0.5f}, {"AttackFromStartFreq", 0},
    {"StartPhase", 0}, {"Alpha", 0.5f}, {"AlphaDec", 1}, {"NineMode", 1, &voicingType}, {"PostSatUnbalanced", 0},
};

// A block's place in this list is the group number in its records' flags.
const struct {
    int first;
    const char* prefix;
    std::span<const Row> rows;
} groups[] = {
    {0, "", shownRows},
    {K, "K", kickRows},
    {MKt, "MKt", membraneRows},   {MGn, "MGn", grainRows},
    {MKt2, "MKt2", membraneRows}, {MGn2, "MGn2", grainRows},
    {MSm1, "MSm1", cymbalRows},   {MSm2, "MSm2", cymbalRows}, {MSm3, "MSm3", cymbalRows},
    {MRm, "MRm", rimRows},
    {MK9, "MK9", nineKickRows},
};
// clang-format on

struct Table {
    Table() {
        for (int group = 0; group < std::ssize(groups); ++group) {
            assert(std::ssize(records) == groups[group].first);
            for (const Row& row : groups[group].rows) {
                const char* const key = keys.emplace_back(std::string(groups[group].prefix) + row.name).c_str();
                records.push_back({static_cast<int>(records.size()), key, group, row.defaultValue,
                                   row.label ? row.label : key, row.type});
            }
        }
        records[MKt + MembraneValue::HarmDamp].label = "MKtHarmDecay";
        records[MKt + MembraneValue::HarmonizeSpeed].label = "Harmonize Speed";
        records[MKt2 + MembraneValue::HarmDamp].label = "MKt2HarmDecay";
        records[MSm3 + CymbalValue::ClipLPReso].label = "MSm31ClipLPReso";

        for (const kxParameterType& type : modelTypes) models.emplace_back(records[Model]).type = &type;
        for (const int block : {MKt, MKt2})
            tenfold.emplace_back(records[block + MembraneValue::Freq]).type = &tenfoldPitchType;
    }
    std::deque<std::string> keys;
    std::vector<ParameterRecord> records, models, tenfold;
};
const Table table;

}  // namespace

const ParameterRecord* drumParameters() {
    return table.records.data();
}

const ParameterRecord& drumModelRecord(int category) {
    return table.models[category];
}

const ParameterRecord& tenfoldFrequencyRecord(int block) {
    return table.tenfold[block == MKt2];
}

}  // namespace Zov::N4
