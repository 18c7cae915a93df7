// Every module's cost, folder by folder, and what families of them may take together.
#include <algorithm>
#include <cmath>
#include <set>

#include "benchmarks/engine/modules/moduleCost.h"
#include "engine/core/registry.h"

using namespace Zov::N4;

namespace {

struct Family {
    std::string folder, name;
    std::vector<std::string> types;
    double together;        // at most, in percent of a core
    double each = 0;        // 0: no limit of its own
    bool inCycles = false;  // a frame, in place of percent
};

// clang-format off
const Family families[] = {
    {"space", "reverbs and delays",
     {"SurroundReverb", "EconomyReverb", "SpringReverb", "NonLinearReverb", "Delay", "DynamicDelay", "FinalDelay",
      "MultiTapDelay", "MultiTapSurround", "FilterTapDelay", "DiffuserDelay", "DiffusorDelayMKII", "TapeDelay"}, 2, 0.5},
    {"motion", "modulation and rhythm",
     {"VintageChorus", "VintageFlanger", "VintageTremolo", "Flanger", "Phaser", "MultiChorus", "Ensemble",
      "RotarySpeaker", "ConvolutionLeslie", "FrequencyShifter", "Spectral", "GrainCloud", "TranceGate", "BeatCutter",
      "Slicer", "Stutter", "HalfTime"}, 1.6, 0.35},
    {"tone", "stereo drives, filters, equalisers",
     {"VintageFilter", "TubeDrive", "DiodeClip", "FuzzWah", "AmpSimulator", "Decimator", "Enhancer", "ParametricEQ",
      "ThreeBandEQ", "GraphicEQ", "KillEQ", "SaturationFilter"}, 1.4},
    {"tone", "ParametricEQ", {"ParametricEQ"}, 0.06},
    {"level", "dynamics, surround, utilities",
     {"SurroundPan", "StereoSurroundPan", "SurroundDownmix", "ChannelRouter", "StereoPanTrim", "StereoWidth",
      "AudioRecorder", "Metronome", "TuningReference", "Gate", "DeEsser", "Transient", "Pumper", "Vinyl", "Compressor",
      "Dyn3Compressor", "Maximizer", "SafetyLimiter", "ChordDisplay", "SurroundTester", "AudioInput", "Oscilloscope"}, 0.8},
    {"voice", "effects for voices",
     {"MIDIVocoder", "TalkBox", "VocalSynth", "Harmonizer", "VocalDoubler", "AutoTune", "VocalHarmonizer",
      "PitchShifter", "PitchDetector", "Vocoder"}, 1.5},
    {"midi", "step sequencers",
     {"MonoStepSequencer", "SimpleDrumSequencer", "MonoPianoRoll", "KillerMasterGroove"}, 0.05},
    {"midi", "phrase players", {"PolyPhraseSeq", "PhrasePlayer", "DrumPlayer"}, 0.05},
    {"midi", "chords and note tools",
     {"MidiChord", "Thru", "ControllerToNote", "PolyArp", "LegatoIntervalControl", "ChordProcessor", "ChordDetection",
      "MidiTransformer", "TuningScales", "AlternationControl", "SympatheticResonance", "Arpeggiator"}, 0.05},
    {"midi", "slices and groups",
     {"SliceSequencer", "RexPlayer", "TestArp", "LoopAutomator", "FilterGroup", "SustainResonance"}, 0.05},
    {"instruments", "synthesizers and sampler",
     {"Sampler", "SuperAnalog", "AnaloguePoly", "ElectricPianoModel", "VintageBassline", "BasslineMKII", "VocalCords"}, 6},
    {"instruments", "DrumSynth", {"DrumSynth"}, 1400, 0, true},
    {"instruments", "small instruments",
     {"Scratcher", "AudioInputSynth", "TestSynth", "TonewheelOrgan", "PhysicalModel", "FMSynth"}, 900, 0, true},
    {"product", "the product's five effects", {"Distortion", "Chorus", "VintagePhaser", "OstralDelay", "StereoReverb"}, 1},
};
// clang-format on

// A family that lacks a member doesn't reach its goal.
void showFamily(const Family& family) {
    double sum = 0, dearest = 0;
    for (const std::string& type : family.types) {
        const double cost = !findModuleType(type) ? NAN
                            : family.inCycles     ? moduleCost(type).cycles
                                                  : moduleCost(type).coreShare;
        sum += cost;
        dearest = std::isnan(sum) ? sum : std::max(dearest, cost);
    }
    const std::string unit = family.inCycles ? "clock cycles a frame" : "% of a core";
    show(family.name + (family.types.size() > 1 ? ", together" : ""), sum, unit, atMost(family.together));
    if (family.each > 0) show(family.name + ", the dearest", dearest, unit, atMost(family.each));
}

void showFolder(const std::string& folder) {
    std::set<std::string> types;
    for (const ModuleType& type : moduleTypes())
        if (type.folder == folder) types.insert(type.name);
    double sum = 0;
    for (const std::string& type : types) {
        const ModuleCost& cost = moduleCost(type);
        show("  " + type + (cost.sounded || folder == "midi" ? "" : " (silent)"), cost.cycles, "clock cycles a frame");
        sum += cost.coreShare;
    }
    if (!types.empty()) show("all of " + folder, sum, "% of a core");
    for (const Family& family : families)
        if (family.folder == folder) showFamily(family);
}

Benchmark benchmarkOf(const std::string& folder) {
    return {"modules/" + folder, [folder] { showFolder(folder); }};
}

const Benchmark folders[] = {benchmarkOf("space"),       benchmarkOf("motion"), benchmarkOf("tone"),
                             benchmarkOf("level"),       benchmarkOf("voice"),  benchmarkOf("midi"),
                             benchmarkOf("instruments"), benchmarkOf("product")};

}  // namespace
