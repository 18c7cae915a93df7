#include "synth/parameters.h"

#include <deque>
#include <string>

#include "framework/moduleParameterTypes.h"
#include "synth/frequencies.h"

namespace Zov::Spectral {
namespace {

const kxParameterTypePercent percent;
const kxParameterTypeBiPercent bipolar;
const kxParameterTypeOnOff onOff;

const kxParameterTypeFloat tune{-100, 100, "%+.1f", "cents"};
const kxParameterTypeLfoRate chorusRate{0.01f, 10};
const kxParameterTypedB volume{-100, 6};
const kxParameterTypeFloat width{0, 200, "%.0f", "%"};
const kxParameterTypeSquared drive{0, 60, "%.1f", "dB"};
const kxParameterTypeExp highCut{1000, 20000, nullptr, "Hz"};
const kxParameterTypeInt voices{1, mostVoices - 1, "%d", "voices"};
const kxParameterTypeExp glide{0.01f, 2, "%.2f", "s"};
const kxParameterTypeInt bend{0, 24, "%d", "semi"};
const kxParameterTypeInt octave{-3, 6, "%+d", "oct"};
const kxParameterTypeSquared partialSpeed{0.05f, 20, "%.2f", "Hz"};
const kxParameterTypeWarpedExp seconds{0.001f, 100, nullptr, "s"};
const kxParameterTypeSquared lfoRate{0.01f, 20, "%.2f", "Hz"};
const kxParameterTypeExp pathRate{0.01f, 10, "%.2f", "Hz"};

const ParameterInfoDelayTime delayTime;
const kxParameterTypeW2RevT reverbTime;

const kxParameterTypeString modKinds{"Chorus|Phaser 1|Phaser 2"};
const kxParameterTypeString distModes{"Hard|Soft|Wrap"};
const kxParameterTypeString reverbs{"Hall|Stadium|Room|Abstract"};
const kxParameterTypeString partialCounts{"16|32|64|128|256|512"};
const kxParameterTypeString distortions{distortionNames().c_str()};
const kxParameterTypeString envelopes{"Off|Env 1|Env 2|Env 3|Env 4"};
const kxParameterTypeString lfos{"Off|LFO 1|LFO 2|LFO 3|LFO 1+|LFO 2+|LFO 3+"};  // + swings from 0 to 1
const kxParameterTypeString controllers{"Off|Velocity|Wheel|Touch|Key|Expr."};
const kxParameterTypeString lfoShapes{"Sine|Triangle|Saw Up|Saw Dn|Square|S&H|Drift"};
const kxParameterTypeString lfoSyncs{"Free|Note|Tempo"};
const kxParameterTypeString lengths{
    "8/4|6/4|5/4|4/4|7/8|3/4|5/8|2/4|1/4D|1/2T|1/4|1/8D|1/4T|1/8|1/16D|1/8T|1/16|1/32D|1/16T|1/32"};
const kxParameterTypeString morphLoops{"Forward|Reverse|Bounce|Once|Rand."};
const kxParameterTypeString pathLengths{"16 Bars|8 Bars|4 Bars|2 Bars|1 Bar|1/2|1/4|1/8"};
const kxParameterTypeString phases{"Synced|Rand.|Free"};
const kxParameterTypeString frequencyAims{"Dist|D Start|Mod|M Spd"};
const kxParameterTypeString tunings{"Tempered|C|C#|D|D#|E|F|F#|G|G#|A|A#|B"};
const kxParameterTypeString bands{"16 Bands|32 Bands|64 Bands|128 Bands|Full"};
const kxParameterTypeString waveStarts{"Restart|Continue|Shared"};
const kxParameterTypeString waveModes{"Morph|Left/Right"};
const kxParameterTypeString waveReadings{"Harmonic|Formant"};
const kxParameterTypeString fundamentals{"Auto|Manual"};
const kxParameterTypeString grids{"Off|32|24|16|8|6"};
const kxParameterTypeString retriggers{"Off|1st Note|Each"};
const kxParameterTypeString switches{"Off|On"};
const kxParameterTypeString waveAims{
    "Morph|Depth|Level 1|Level 2|Shift 1|Shift 2|Spd 1|Spd 2|Start 1|Start 2|Smooth|Width"};
const kxParameterTypeString timeModes{"Path|X-Axis"};

constexpr int noLearn = 3;
constexpr const char* sourceKinds[] = {"Env", "LFO", "Ctrl"};

class Table {
public:
    // Presets and hosts know a parameter by its key; the player by its label, which follows the editor's captions.
    void add(int index, std::string key, std::string label, const kxParameterType& type, float initial,
             const char* info, int style = 0) {
        records.push_back({index, keep(std::move(key)), 0, initial, keep(std::move(label)), &type, info, style});
    }

    std::vector<ParameterRecord> records;

private:
    const char* keep(std::string text) { return texts_.emplace_back(std::move(text)).c_str(); }

    std::deque<std::string> texts_;
};

void addEffects(Table& t) {
    t.add(MasterTune, "MasterTune", "Master Tune", tune, 0.5f, "Tunes the whole instrument");
    t.add(ModRate, "ModRate", "Mod Rate", chorusRate, 0.5f, "Speed of chorus or phaser");
    t.add(ModMix, "ModMix", "Mod Mix", percent, 0.5f, "Share of chorus or phaser");
    t.add(ModDepth, "ModDepth", "Mod Depth", percent, 0.5f, "Depth of chorus or phaser");
    t.add(MasterVolume, "MasterVolume", "Master Volume", volume, 0.70794576f, "Output volume");
    t.add(MasterWidth, "MasterWidth", "Master Width", width, 0.5f, "Stereo width of the output");
    t.add(DistOn, "DistOn", "Dist On", onOff, 0, "Distortion on or off");
    t.add(ModOn, "ModOn", "Mod On", onOff, 0, "Chorus or phaser on or off");
    t.add(ModType, "ModType", "Mod Mode", modKinds, 0, "Chorus or one of two phasers");
    t.add(DelayOn, "DelayOn", "Delay On", onOff, 0, "Delay on or off");
    t.add(ReverbOn, "ReverbOn", "Reverb On", onOff, 1, "Reverb on or off");
    t.add(MuteFX, "MuteFX", "Mute FX", onOff, 0, "Bypasses all effects");
    t.add(DistMode, "DistMode", "Dist Mode", distModes, 0, "Character of the distortion");
    t.add(DistDrive, "DistDrive", "Dist Drive", drive, 0.5f, "How hard the distortion is driven");
    t.add(DistHighCut, "DistHighCut", "Dist High Cut", highCut, 1, "Highs that the distortion leaves");
    t.add(DistMix, "DistMix", "Dist Mix", percent, 0.5f, "Share of the distortion");
    t.add(DelayStereo, "DelayStereo", "Delay Stereo", onOff, 1, "Echoes alternate between left and right");
    t.add(DelaySync, "DelaySync", "Delay Sync", onOff, 1, "Echoes follow the song's tempo");
    t.add(DelayTime, "DelayTime", "Delay Time", delayTime, 0.44f, "Time between echoes");
    t.add(DelayFeedback, "DelayFeedback", "Delay Feedback", percent, 0.4f, "How long the echoes go on");
    t.add(DelayLowCut, "DelayLowCut", "Delay Low Cut", percent, 0.1f, "Takes lows from the echoes");
    t.add(DelayHighCut, "DelayHighCut", "Delay High Cut", percent, 0.7f, "Highs that remain in the echoes");
    t.add(DelayMix, "DelayMix", "Delay Mix", percent, 0.3f, "Share of the delay");
    t.add(ReverbMode, "ReverbMode", "Reverb Preset", reverbs, 0, "Kind of room");
    t.add(ReverbTime, "ReverbTime", "Reverb Time", reverbTime, 0.5f, "How long the room sounds");
    t.add(ReverbMix, "ReverbMix", "Reverb Mix", percent, 0.25f, "Share of the reverb");
    t.add(ReverbHighCut, "ReverbHighCut", "Reverb High Cut", highCut, 0.75f, "Highs that the room leaves");
}

void addVoice(Table& t) {
    t.add(Polyphony, "Polyphony", "Polyphony", voices, 1, "Notes that sound together; 1 plays legato with glide",
          noLearn);
    t.add(NumSine, "NumSine", "Partials Per Voice", partialCounts, 1, "Most partials that one voice may use", noLearn);
    t.add(GlideTime, "GlideTime", "Glide Time", glide, 0.1f, "Time to slide to the next note when polyphony is 1");
    t.add(BendRange, "BendRange", "Pitch Bend Range", bend, 2.0f / 24, "Reach of the pitch wheel");
    t.add(FreqDistType, "FreqDistType", "Spectral Dist Type", distortions, 0,
          "How the partials leave their harmonic places");
    t.add(FreqDistDepth, "FreqDistDepth", "Spectral Dist Depth", percent, 0, "How far the partials leave their places");
    t.add(FreqDistStart, "FreqDistStart", "Spectral Dist Start", percent, 0, "First partial that is moved");
    t.add(FreqDistModSrc1, "FreqDistModSrc1", "Spectral Env Source", envelopes, 0,
          "Envelope that acts on the partials' frequencies");
    t.add(FreqDistModSrc2, "FreqDistModSrc2", "Spectral LFO Source", lfos, 0,
          "LFO that acts on the partials' frequencies");
    t.add(FreqDistModSrc3, "FreqDistModSrc3", "Spectral Ctrl Source", controllers, 0,
          "Controller that acts on the partials' frequencies");
    for (int i = 0; i < 3; ++i)
        t.add(FreqDistModDepth1 + i, "FreqDistModDepth" + std::to_string(i + 1),
              std::string("Spectral ") + sourceKinds[i] + "-Mod", bipolar, 0.5f,
              "Amount and direction of the modulation");
    t.add(FreqModDepth, "FreqModDepth", "Spectral Mod Depth", percent, 0, "How far each partial drifts by itself");
    t.add(FreqModSpeed, "FreqModSpeed", "Spectral Mod Speed", partialSpeed, 0.3f, "Average speed of the drift");
    t.add(FreqModStart, "FreqModStart", "Spectral Mod Start", percent, 0, "First partial that drifts");
    t.add(PitchModSrc1, "PitchModSrc1", "Pitch Env", envelopes, 0, "Envelope that bends the pitch");
    t.add(PitchModSrc2, "PitchModSrc2", "Pitch LFO", lfos, 0, "LFO that bends the pitch");
    t.add(PitchModDepth1, "PitchModDepth1", "Pitch Env Depth", bipolar, 0.5f, "How far the envelope bends the pitch");
    t.add(PitchModDepth2, "PitchModDepth2", "Pitch LFO Depth", percent, 0, "How far the LFO bends the pitch");
    for (int i = 0; i < 3; ++i)
        t.add(Velo2Attack1 + i, "Velo2Attack" + std::to_string(i + 1),
              "Env " + std::to_string(i + 1) + " Velo to Attack", percent, 0, "Hard notes start faster");
}

void addModulators(Table& t) {
    for (int i = 0; i < 3; ++i) {
        const std::string name = "Env" + std::to_string(i + 1), label = "Env " + std::to_string(i + 1);
        const int first = Env1Attack + 5 * i;
        t.add(first, name + "Attack", label + " Attack", seconds, 0, "Time to the top");
        t.add(first + 1, name + "Hold", label + " Hold", seconds, 0, "Time at the top");
        t.add(first + 2, name + "Decay", label + " Decay", seconds, 0.5f, "Time to fall to the sustain level");
        t.add(first + 3, name + "Sustain", label + " Sustain", percent, 0.7f, "Level while the key is held");
        t.add(first + 4, name + "Release", label + " Release", seconds, 0.25f, "Time to fall to zero after the key");
    }
    t.add(Env4StartLevel, "Env4StartLevel", "Env 4 Start Level", bipolar, 0.5f, "Level at the start of the note");
    t.add(Env4AttackTime, "Env4AttackTime", "Env 4 Attack", percent, 0, "Time from the start level to the middle");
    t.add(Env4Slope1, "Env4Slope1", "Env 4 Slope 1", bipolar, 0.5f, "Rise or fall while the key is held");
    t.add(Env4Slope2, "Env4Slope2", "Env 4 Slope 2", bipolar, 0.5f, "Rise or fall after the key");
    for (int i = 0; i < 3; ++i) {
        const std::string name = i ? "ModLfo" + std::to_string(i + 1) : "ModLfo",
                          label = "LFO " + std::to_string(i + 1);
        const int first = ModLfoMode + 4 * i;
        t.add(first, name + "Mode", label + " Mode", lfoShapes, 0, "Shape of the LFO");
        t.add(first + 1, name + "Sync", label + " Sync", lfoSyncs, 0,
              "Runs on, starts with each note or follows the song");
        t.add(first + 2, name + "Rate", label + " Rate", lfoRate, 0.5f, "Speed of the LFO");
        t.add(first + 3, name + "Fade", label + " Fade", bipolar, 0.5f, "Right: fades in; left: fades out");
    }
}

struct Name {
    const char *key, *label;
};
constexpr Name macroNames[macroCount] = {
    {"SpectralStyle", "Character"}, {"Complexity", "Complexity"}, {"Tone", "Tone"},
    {"Emphasis", "Emphasis"},       {"Contour", "Contour"},       {"Punch", "Punch"},
    {"Length", "Length"},           {"Time", "Time FX"},          {"Modulation", "Modulation Depth"},
    {"Speed", "Modulation Speed"},  {"Gain", "Pre Gain"},         {"Wave2Morph", "Wave Morph"},
    {"UserAssign", "User"}};

void addMacros(Table& t, int first, const std::string& keyStart, const std::string& labelEnd, const char* info) {
    for (int i = 0; i < macroCount; ++i)
        t.add(first + i, keyStart + macroNames[i].key, macroNames[i].label + labelEnd, bipolar, 0.5f, info);
}

void addNoiseStart(Table& t) {
    t.add(RealNoiseDepth, "RealNoiseDepth", "Sine/Noise", percent, 0, "From sines to noise of the same colour");
    t.add(RealNoiseDamping, "RealNoiseDamping", "Noise Damping", percent, 0, "Takes highs from the noise");
    t.add(RealNoiseLevel, "RealNoiseLevel", "Noise Level", percent, 0.6f, "Volume of the noise");
}

void addSlots(Table& t) {
    for (int slot = 0; slot < slotCount; ++slot) {
        const std::string name = "Shaper" + std::to_string(slot + 1), label = "Slot " + std::to_string(slot + 1);
        const int first = slotParameter(slot, Main);
        t.add(first + Main, name + "Main", label + " Main", percent, 0.5f, "Main control of the module");
        for (int i = 0; i < 4; ++i)
            t.add(first + Adjust1 + i, name + "Adjust" + std::to_string(i + 1),
                  label + " Control " + std::to_string(i + 1), percent, 0, "Control of the module");
        const kxParameterType* sources[] = {&envelopes, &lfos, &controllers};
        for (int i = 0; i < 3; ++i)
            t.add(first + ModSrc1 + i, name + "ModSrc" + std::to_string(i + 1),
                  label + " " + sourceKinds[i] + " Source", *sources[i], 0, "What moves the module's main control");
        for (int i = 0; i < 3; ++i)
            t.add(first + ModDepth1 + i, name + "ModDepth" + std::to_string(i + 1),
                  label + " " + sourceKinds[i] + "-Mod", bipolar, 0.5f, "How far it moves the main control");
    }
    for (int slot = 0; slot < slotCount; ++slot)
        t.add(Shaper1On + slot, "Shaper" + std::to_string(slot + 1) + "On", "Slot " + std::to_string(slot + 1) + " On",
              onOff, 1, "Module on or off");
}

void addMorphDrive(Table& t) {
    t.add(MorphStatePath, "MorphStatePath", "Morph Path", percent, 0, "Position on the morph path");
    t.add(MorphStateX, "MorphStateX", "Morph X", percent, 0, "Position between the morph states, left to right");
    t.add(MorphStateY, "MorphStateY", "Morph Y", percent, 0, "Position between the morph states, bottom to top");
    t.add(AutoMorphOn, "AutoMorphOn", "Auto-Morph", onOff, 0, "Travels along the morph path by itself");
    t.add(AutoMorphMode, "AutoMorphMode", "Auto-Morph Loop", morphLoops, 0, "Direction of the travel");
    t.add(AutoMorphSpeed, "AutoMorphSpeed", "Auto-Morph Speed", pathRate, 0.4f, "Speed of the travel");
    t.add(AutoMorphSync, "AutoMorphSync", "Auto-Morph Sync", onOff, 0, "The travel follows the song's tempo");
}

void addVoiceEnd(Table& t) {
    t.add(SubOsc1Level, "SubOsc1Level", "Sub -1 Octave", percent, 0, "Level of a sine one octave down");
    t.add(SubOsc2Level, "SubOsc2Level", "Sub -2 Octaves", percent, 0, "Level of a sine two octaves down");
    t.add(PartialSync, "PartialSync", "Partials Synced", phases, 0,
          "Phases at the start of a note: equal, random or running on");
    t.add(UnsyncDepth, "UnsyncDepth", "Partials Unsync", percent, 1,
          "How far the phases differ when they aren't synced");
    t.add(OctaveShift, "OctaveShift", "Octave", octave, 0.5f, "Moves the keyboard by octaves");
    t.add(ModWheelToMorph, "ModWheelToMorph", "Path to Mod-Wheel", onOff, 0,
          "The modulation wheel moves along the morph path");
    t.add(RealNoiseXMod, "RealNoiseXMod", "Noise Amp-Mod", percent, 0, "The fundamental modulates the noise's level");
    t.add(RealNoiseThreshhold, "RealNoiseThreshhold", "Noise Threshold", percent, 0,
          "Only bands above this level become noise");
    t.add(RealNoiseLowCut, "RealNoiseLowCut", "Noise Low Cut", percent, 0, "Takes lows from the noise");
    t.add(RealNoiseEnvSrc, "RealNoiseEnvSrc", "Noise Env Source", envelopes, 0,
          "Envelope that acts on the share of noise");
    t.add(RealNoiseLFOSrc, "RealNoiseLFOSrc", "Noise LFO Source", lfos, 0, "LFO that acts on the share of noise");
    t.add(RealNoiseCtrlSrc, "RealNoiseCtrlSrc", "Noise Ctrl Source", controllers, 0,
          "Controller that acts on the share of noise");
    t.add(RealNoiseEnvDepth, "RealNoiseEnvDepth", "Noise Env-Mod", bipolar, 0.5f,
          "Amount and direction of the envelope");
    t.add(RealNoiseLFODepth, "RealNoiseLFODepth", "Noise LFO-Mod", bipolar, 0.5f, "Amount and direction of the LFO");
    t.add(RealNoiseCtrlDepth, "RealNoiseCtrlDepth", "Noise Ctrl-Mod", bipolar, 0.5f,
          "Amount and direction of the controller");
    t.add(FreqEnvDest, "FreqEnvDest", "Spectral Env Target", frequencyAims, 0, "What the envelope moves");
    t.add(FreqLFODest, "FreqLFODest", "Spectral LFO Target", frequencyAims, 0, "What the LFO moves");
    t.add(FreqCtrlDest, "FreqCtrlDest", "Spectral Ctrl Target", frequencyAims, 0, "What the controller moves");
    t.add(FreqDistRand, "FreqDistRand", "Spectral Dist Detune", onOff, 0,
          "Detunes the partials a little to avoid rhythmic beating");
    t.add(Tuning, "Tuning", "Tuning", tunings, 0, "Tempered, or natural intervals above this note");
    t.add(WaveSubType, "WaveSubType", "Wave Bands", bands, 0.25f, "Bands in which the wave file is reproduced");
}

void addWave(Table& t) {
    t.add(DoubleWaveDepth, "DoubleWaveDepth", "Wave Depth", percent, 1, "From the incoming spectrum to the waves'");
    t.add(DoubleWaveMorph, "DoubleWaveMorph", "Wave 1/2", bipolar, 0.5f, "From the first wave to the second");
    t.add(DoubleWaveVoiceMode, "DoubleWaveVoiceMode", "Wave Voicing Mode", waveStarts, 0,
          "Where a new note begins in the waves");
    t.add(DoubleWaveMode, "DoubleWaveMode", "Wave Morph Mode", waveModes, 0,
          "Blends the waves, or plays one left and one right");
    t.add(DoubleWaveAlgo, "DoubleWaveAlgo", "Wave Algorithm", waveReadings, 0,
          "The wave's formants follow the note, or stay");
    t.add(DoubleWaveFundManual, "DoubleWaveFundManual", "Wave Fund. Mode", fundamentals, 0,
          "Fundamental as in the wave, or constant");
    t.add(DoubleWaveFund, "DoubleWaveFund", "Wave Fund. Level", percent, 0.5f, "Level of the constant fundamental");
    t.add(DoubleWaveSmooth, "DoubleWaveSmooth", "Wave Smooth", percent, 0.25f, "From precise to blurred emulation");
    t.add(DoubleWaveWidth, "DoubleWaveWidth", "Wave Width", percent, 1, "Stereo width taken from the waves");
}

void addRest(Table& t) {
    t.add(MorphEditGrid, "MorphEditGrid", "X-Snap", grids, 0, "Grid for editing the morph path", noLearn);
    t.add(AutoMorphRetrigger, "AutoMorphRetrigger", "Auto-Morph Retrigger", retriggers, 0,
          "Notes that restart the travel");
    const auto addMorphSwitch = [&t](int index, const Name& name) {
        t.add(index, std::string("Morph") + name.key + "On", std::string("Morph moves ") + name.label, onOff, 1,
              "The morph moves this value");
    };
    for (int i = 0; i < macroCount; ++i) addMorphSwitch(MorphSpectralStyleOn + i, macroNames[i]);
    constexpr Name levels[] = {{"DistMix", "Dist Mix"},     {"ModMix", "Mod Mix"}, {"DelayMix", "Delay Mix"},
                               {"ReverbMix", "Reverb Mix"}, {"Width", "Width"},    {"MasterVol", "Master Vol"}};
    for (int i = 0; i < 6; ++i) addMorphSwitch(MorphDistMixOn + i, levels[i]);
    t.add(Eco, "Eco", "Eco Mode", switches, 0, "Saves processor time: fewer partials, slower control", noLearn);
    for (int i = 0; i < 2; ++i) {
        const int first = DoubleWaveLevel1 + 6 * i;
        const std::string number = std::to_string(i + 1), label = i ? "Wave II " : "Wave I ";
        t.add(first, "DoubleWaveLevel" + number, label + "Level", percent, 0.5f, "Level of the wave");
        t.add(first + 1, "DoubleWaveShift" + number, label + "Freq-Shift", bipolar, 0.5f,
              "Moves the wave's spectrum up or down");
        t.add(first + 2, "DoubleWaveSpeed" + number, label + "Speed", bipolar, 0.75f,
              "Speed and direction of travel through the wave");
        t.add(first + 3, "DoubleWaveAcceleration" + number, label + "Acceleration", bipolar, 0.5f,
              "The speed rises or falls during the note");
        t.add(first + 4, "DoubleWaveStartPos" + number, label + "Start-Pos", percent, 0, "Where the travel starts");
        t.add(first + 5, "DoubleWaveEndPos" + number, label + "End-Pos", percent, 1, "Where the travel ends");
    }
    const kxParameterType* sources[] = {&envelopes, &lfos, &controllers, &controllers};
    const std::string rows[] = {"Wave Env-Mod", "Wave LFO-Mod", "Wave Ctrl-Mod 1", "Wave Ctrl-Mod 2"};
    for (int i = 0; i < 4; ++i)
        t.add(Wave2ModSrc1 + i, "Wave2ModSrc" + std::to_string(i + 1), rows[i] + " Source", *sources[i], 0,
              "What moves the wave control");
    for (int i = 0; i < 4; ++i)
        t.add(Wave2ModDst1 + i, "Wave2ModDst" + std::to_string(i + 1), rows[i] + " Target", waveAims, 0,
              "The wave control that is moved");
    for (int i = 0; i < 4; ++i)
        t.add(Wave2ModDepth1 + i, "Wave2ModDepth" + std::to_string(i + 1), rows[i], bipolar, 0.5f,
              "How far it is moved");
    t.add(AutoMorphTimeMode, "AutoMorphTimeMode", "Auto-Morph = Time", timeModes, 0,
          "Travels along the path, or across the field");
}

}  // namespace

const kxParameterType& lfoRateFree = lfoRate;
const kxParameterType& lfoRateSynced = lengths;
const kxParameterType& morphSpeedFree = pathRate;
const kxParameterType& morphSpeedSynced = pathLengths;

const std::vector<ParameterRecord>& parameterRecords() {
    static const Table table = [] {
        Table t;
        addEffects(t);
        addVoice(t);
        addModulators(t);
        addMacros(t, EasySpectralStyle, "Easy", " Offset", "Added to the knob of the same name");
        addNoiseStart(t);
        addSlots(t);
        addMorphDrive(t);
        addVoiceEnd(t);
        addWave(t);
        addRest(t);
        addMacros(t, MorphSpectralStyle, "Morph", "", "Changes many values at once; neutral in the middle");
        return t;
    }();
    return table.records;
}

}  // namespace Zov::Spectral
