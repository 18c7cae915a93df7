#include "engine/modules/instruments/synths/synthParameters.h"

#include <deque>

#include "engine/core/commonTypes.h"
#include "engine/dsp/noteValues.h"
#include "engine/modules/instruments/players/envelopes.h"

namespace Zov::N4 {
namespace {

using namespace SynthParameter;

const kxParameterTypeNote noteType;
const kxParameterTypeInt fadeType{0, 127}, velocityType{1, 126};
const kxParameterTypeInt octaveType{-4, 8, "%+d", "oct"}, semitonesType{-12, 24, "%+d", "semi"};
const kxParameterTypeString switchType{"Off|On"}, monoModeType{"Last|First|Lowest|Highest"}, keyPolyType{"Any|1|2|3|4"};
const kxParameterTypeString priorityType{"Low|Normal|High"}, glideModeType{"Off|Legato|On"};
const kxParameterTypeString filterModeType{"OFF|LP24|LP18|LP12|LP6|BP24|BP12|HP24|HP12|EQ"};
const kxParameterTypeString velocityCurveType{"Inverse|Linear|Normal|Squared|Cubed|dB"};
const kxParameterTypeOff123 maxPolyType{"Any", 256}, unisonType{"Off", 8};
const kxParameterTypeSquared unisonDetuneType{0, 100, "%.0f", "cents"}, sensitivityType{0, 96, "%.1f", "dB"};
const kxParameterTypeBiSquared centsType{-100, 100, "%+.0f", "cents"};
const kxParameterTypeFloat pitchKeytrackType{-100, 300, "%.0f", "%"}, filterKeytrackType{0, 200, "%.0f", "%"};
const kxParameterTypeExp cutoffType{20, 40000, nullptr, "Hz"}, overlapType{0.001f, 1, nullptr, "s"};
const kxParameterTypedB levelType{-100, 12, "%+.1f", "dB"}, stageLevelType{-100, 0};
const kxParameterTypePan panType;
const N4EnvelopeTime timeType{100};
const N4EnvelopeTimeSync syncedTimeType{800};

const ParameterRecord singles[] = {
    {Detune, "Detune", 0, 0.5f, "Detune", &percentType, "Oscillator detune"},
    {Shape, "Shape", 0, 0, "Shape", &percentType, "Saw to Square wave"},
    {Sub, "Sub", 0, 0, "Sub", &percentType, "Sub-oscillator mix"},
    {MidiMute, "MidiMute", 0, 0, "MIDI Mute", &onOffType, "Part receives MIDI events"},
    {KeyLow, "KeyLow", 0, 0, "Key Range Low", &noteType},
    {KeyLowFade, "KeyLowFade", 0, 0, "Key Fade Low", &fadeType},
    {KeyHigh, "KeyHigh", 0, 1, "Key Range High", &noteType},
    {KeyHighFade, "KeyHighFade", 0, 0, "Key Fade High", &fadeType},
    {VelLow, "VelLow", 0, 0, "Vel Range Low", &velocityType},
    {VelLowFade, "VelLowFade", 0, 0, "Vel Fade Low", &fadeType},
    {VelHigh, "VelHigh", 0, 1, "Vel Range High", &velocityType},
    {VelHighFade, "VelHighFade", 0, 0, "Vel Fade High", &fadeType},
    {Mono, "Mono", 0, 0, "Mono", &switchType},
    {MonoMode, "MonoMode", 0, 0, "Mono Mode", &monoModeType},
    {Legato, "Legato", 0, 0, "Legato", &switchType, "Don't retrigger voice when playing mono legato"},
    {KeyPoly, "KeyPoly", 0, 0, "Key Poly", &keyPolyType, "Limit simultaneous voices per key"},
    {MaxPoly, "MaxPoly", 0, 0, "Max Poly", &maxPolyType, "Limit total voices used by part"},
    {Priority, "Priority", 0, 0.5f, "Priority", &priorityType, "Low priority voices are stolen first"},
    {UnisonVoices, "UnisonVoices", 0, 0, "Unison Voices", &unisonType},
    {UnisonDetune, "UnisonDetune", 0, 0.5f, "Unison Detune", &unisonDetuneType},
    {UnisonPan, "UnisonPan", 0, 0.5f, "Unison Pan", &percentType},
    {DelaySync, "DelaySync", 0, 0, "Delay Sync", &onOffType, "Sync note-on delay time to tempo"},
    {Delay, "Delay", 0, 0, "Delay", &timeType, "Delay before voice starts playing"},
    {Octave, "Octave", 0, 0.5f, "Octave", &octaveType},
    {Semitones, "Semitones", 0, 0.5f, "Semitones", &semitonesType},
    {Cents, "Cents", 0, 0.5f, "Fine Tune", &centsType},
    {PitchKeytrack, "PitchKeytrack", 0, 0.5f, "Keytrack", &pitchKeytrackType},
    {PitchBend, "PitchBend", 0, 1, "Pitch Bend", &onOffType, "Receive pitch bend (range specified in patch)"},
    {GlideMode, "GlideMode", 0, 0, "Glide Mode", &glideModeType},
    {GlideTime, "GlideTime", 0, 0.25f, "Glide Time", &timeType},
    {FilterMode, "FilterMode", 0, 0, "Filter Mode", &filterModeType},
    {Cutoff, "Cutoff", 0, 1, "Cutoff", &cutoffType},
    {Resonance, "Resonance", 0, 0, "Resonance", &percentType},
    {FilterKeytrack, "FilterKeytrack", 0, 0.5f, "Filter Keytrack", &filterKeytrackType},
    {FilterRootKey, "FilterRootKey", 0, 0.475f, "Filter Keytrack Root", &noteType,
     "Pivot point for filter keytracking"},
    {FilterVelSens, "FilterVelSens", 0, 0.5f, "Filter Vel Sens", &bipolarType},
    {FilterEnvDepth, "FilterEnvDepth", 0, 0, "Filt Env Depth", &percentType},
    {FilterEnvInvert, "FilterEnvInvert", 0, 0, "Filt Env Invert", &onOffType},
    {FiltEnvOn, "FiltEnvOn", 0, 1, "Filt Env", &onOffType},
    {Level, "Level", 0, 0.5f, "Level", &levelType},
    {Pan, "Pan", 0, 0.5f, "Pan", &panType},
    {Redamper, "Redamper", 0, 0, "Re-damper", &onOffType, "Sustain pedal makes release use decay time"},
    {Overlap, "Overlap", 0, 0, "Voice Mute Fadeout", &overlapType, "Fade-out time when a voice is stolen or muted"},
    {OneShot, "OneShot", 0, 0, "One-Shot", &onOffType, "Bypass Amp Env Sustain and Release phases"},
    {OneShotAbove, "OneShotAbove", 0, 0, "One-Shot Above", &noteType, "One-shot mode works above specified key"},
    {Mod3Name, "Mod3Name", text, 0},
    {Mod3Data, "Mod3Data", 0, 0},
    {Mod4Name, "Mod4Name", text, 0},
    {Mod4Data, "Mod4Data", 0, 0},
    {FiltEnvName, "FiltEnvName", text, 0},
    {AmpEnvName, "AmpEnvName", text, 0},
};

// The rows of blocks that come several times, without what tells them apart in keys and labels.
struct Row {
    const char *key, *label;
    const kxParameterType* type;
    float defaultValue;
};
const Row envelopeRows[envelopeCount] = {
    {"InitLevel", "Init Level", &stageLevelType, 0},
    {"Attack", "Attack", &timeType, 0},
    {"AttackVel", "Attack Vel", &bipolarType, 0.5f},
    {"AttackCurve", "Attack Curve", &bipolarType, 0.25f},
    {"AttackLevel", "Attack Level", &stageLevelType, 1},
    {"Hold", "Hold", &timeType, 0},
    {"HoldVel", "Hold Vel", &bipolarType, 0.5f},
    {"HoldCurve", "Hold Curve", &bipolarType, 0},
    {"HoldLevel", "Hold Level", &stageLevelType, 1},
    {"Decay", "Decay", &timeType, 0.5f},
    {"DecayVel", "Decay Vel", &bipolarType, 0.5f},
    {"DecayCurve", "Decay Curve", &bipolarType, 0},
    {"Sustain", "Sustain Level", &stageLevelType, 0},
    {"SustainVel", "Sustain Vel", &bipolarType, 0.5f},
    {"Release", "Release", &timeType, 0.25f},
    {"ReleaseVel", "Release Vel", &bipolarType, 0.5f},
    {"ReleaseCurve", "Release Curve", &bipolarType, 0},
    {"ReleaseKey", "Release Key", &bipolarType, 0.5f},
    {"EnvKeytrack", "Keytrack", &bipolarType, 0.5f},
    {"VelSens", "Vel Sens", &sensitivityType, 1},
    {"VelCurve", "Vel Curve", &velocityCurveType, 0.4f},
    {"Sync", "Tempo Sync", &onOffType, 0},
};
const Row lfoRows[ModulatorParams::parameterCount] = {
    {"On", "On", &onOffType, 1},
    {"Mode", "Mode", &ModulatorParams::modeType, 0},
    {"Sync", "Sync", &onOffType, 0},
    {"Rate", "Rate", &ModulatorParams::rateType, 0.5f},
    {"Trig", "Key Trig", &ModulatorParams::triggerType, 0},
    {"Delay", "Delay", &ModulatorParams::timeType, 0},
    {"Fade", "Fade", &ModulatorParams::timeType, 0},
    {"RandomRate", "Random Rate", &percentType, 0},
    {"RandomDepth", "Random Depth", &ModulatorParams::randomDepthType, 0},
    {"RandomStart", "Random Start", &percentType, 0},
};

// The parameter whose value chooses this one's type; -1 for none.
int switchOf(int index) {
    if (index == Delay) return DelaySync;
    for (const int first : {FilterEnvelope, AmpEnvelope})
        if (index >= first && index < first + envelopeCount && envelopeRows[index - first].type == &timeType)
            return first + EnvelopeParams::Sync;
    for (const int first : {Lfo3, Lfo4})
        if (index == first + ModulatorParams::Rate) return first + ModulatorParams::Sync;
    if (index < Matrix || index >= ShownCount) return -1;
    const int field = (index - Matrix) % ModMatrix::fieldCount;
    return field == ModMatrix::Amount || field == ModMatrix::Depth ? index - 1 : -1;
}

// Made on first use: it reads the lists of other files.
class Records {
public:
    Records() {
        for (const ParameterRecord& record : singles) table[record.index] = record;
        addBlock(FilterEnvelope, envelopeRows, "Filt", "Filt Env ");
        addBlock(AmpEnvelope, envelopeRows, "Amp", "");
        ParameterRecord *const filter = &table[FilterEnvelope], *const amp = &table[AmpEnvelope];
        filter[EnvelopeParams::Sync].info = "Sync filter envelope times to tempo";
        amp[EnvelopeParams::Sync].info = "Sync amp envelope times to tempo";
        amp[EnvelopeParams::Sync].label = "Amp Env Tempo Sync";
        amp[EnvelopeParams::SustainLevel].defaultValue = 1;
        amp[EnvelopeParams::ReleaseTime].defaultValue = 0.158f;
        amp[EnvelopeParams::VelSens].defaultValue = 0.5f;
        addBlock(Lfo3, lfoRows, "Mod3", "LFO3 ");
        addBlock(Lfo4, lfoRows, "Mod4", "LFO4 ");

        const Row matrixRows[] = {{"Source", "Source ", &ModMatrix::sourceType, 0},
                                  {"Modifier", "Modifier ", &ModMatrix::modifierType, 0},
                                  {"Amount", "Amount ", &ModMatrix::amountType(0), 0.5f},
                                  {"Dest", "Dest ", &destinationType_, 0},
                                  {"Depth", "Depth ", &ModMatrix::depthType(0), 0.5f}};
        for (int row = 0; row < ModMatrix::rowCount; ++row)
            addBlock(Matrix + row * ModMatrix::fieldCount, matrixRows, "Mod", "", std::to_string(row + 1));

        for (int index = 0; index < ShownCount; ++index)
            if (const int chooser = switchOf(index); chooser >= 0)
                for (int step = 0; step <= table[chooser].type->getStepCount(); ++step)
                    if (const kxParameterType& type = typeAt(index, step); !find(index, type))
                        variants_[index].emplace_back(table[index]).type = &type;
    }

    const ParameterRecord* switched(int index, kxDSP& synth) const {
        const int chooser = switchOf(index);
        return chooser < 0 ? nullptr
                           : find(index, typeAt(index, table[chooser].type->stepOf(synth.getParameter(chooser))));
    }

    SynthTable table{};

private:
    void addBlock(int index, std::span<const Row> rows, const std::string& key, const std::string& label,
                  const std::string& number = "") {
        for (const Row& row : rows) {
            table[index] = {index,
                            texts_.emplace_back(key + row.key + number).c_str(),
                            0,
                            row.defaultValue,
                            texts_.emplace_back(label + row.label + number).c_str(),
                            row.type};
            ++index;
        }
    }

    // While the parameter that chooses stands at this step.
    const kxParameterType& typeAt(int index, int step) const {
        if (index >= Matrix) return getModMatrixParameterType(index - Matrix, step);
        if (step == 0) return *table[index].type;
        if (index >= Lfo3) return lfoNoteValues.type;
        return syncedTimeType;
    }
    static const kxParameterType& getModMatrixParameterType(int field, int step) {
        return field % ModMatrix::fieldCount == ModMatrix::Amount ? ModMatrix::amountType(step)
                                                                  : ModMatrix::depthType(step);
    }

    const ParameterRecord* find(int index, const kxParameterType& type) const {
        for (const ParameterRecord& record : variants_[index])
            if (record.type == &type) return &record;
        return nullptr;
    }

    const kxParameterTypeString destinationType_{(std::string(ModMatrix::destinationNames) + "|Detune").c_str()};
    std::deque<std::string> texts_;
    std::array<std::vector<ParameterRecord>, ShownCount> variants_;
};

const Records& records() {
    static const Records made;
    return made;
}

}  // namespace

SynthTable synthTable(const char* ownSlotKey, int ownSlotFlags) {
    SynthTable table = records().table;
    table[OwnSlot] = {OwnSlot, ownSlotKey, ownSlotFlags, 0};
    return table;
}

const ParameterRecord* switchedSynthRecord(int index, kxDSP& synth) {
    return records().switched(index, synth);
}

}  // namespace Zov::N4
