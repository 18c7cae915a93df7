#include "synth/parameters.h"

#include <cctype>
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

// A key's words: "FreqLFODest" reads "Freq LFO Dest".
std::string labelOf(const std::string& key) {
    const auto is = [&key](std::size_t i, int (*kind)(int)) {
        return i < key.size() && kind(static_cast<unsigned char>(key[i])) != 0;
    };
    std::string label;
    for (std::size_t i = 0; i < key.size(); ++i) {
        const bool word = is(i, std::isupper) && (!is(i - 1, std::isupper) || is(i + 1, std::islower));
        const bool number = is(i, std::isdigit) && !is(i - 1, std::isdigit);
        if (i > 0 && (word || number)) label += ' ';
        label += key[i];
    }
    return label;
}

class Table {
public:
    void add(int index, std::string key, const kxParameterType& type, float initial, const char* info, int style = 0) {
        const std::string& storedKey = texts_.emplace_back(std::move(key));
        const std::string& label = texts_.emplace_back(labelOf(storedKey));
        records.push_back({index, storedKey.c_str(), 0, initial, label.c_str(), &type, info, style});
    }
    // Its key spells the word wrongly, and stored presets know it by that.
    void relabel(const char* label) { records.back().label = label; }

    std::vector<ParameterRecord> records;

private:
    std::deque<std::string> texts_;
};

void addEffects(Table& t) {
    t.add(MasterTune, "MasterTune", tune, 0.5f, "Tunes the whole instrument");
    t.add(ModRate, "ModRate", chorusRate, 0.5f, "Speed of chorus or phaser");
    t.add(ModMix, "ModMix", percent, 0.5f, "Share of chorus or phaser");
    t.add(ModDepth, "ModDepth", percent, 0.5f, "Depth of chorus or phaser");
    t.add(MasterVolume, "MasterVolume", volume, 0.70794576f, "Output volume");
    t.add(MasterWidth, "MasterWidth", width, 0.5f, "Stereo width of the output");
    t.add(DistOn, "DistOn", onOff, 0, "Distortion on or off");
    t.add(ModOn, "ModOn", onOff, 0, "Chorus or phaser on or off");
    t.add(ModType, "ModType", modKinds, 0, "Chorus or one of two phasers");
    t.add(DelayOn, "DelayOn", onOff, 0, "Delay on or off");
    t.add(ReverbOn, "ReverbOn", onOff, 1, "Reverb on or off");
    t.add(MuteFX, "MuteFX", onOff, 0, "Bypasses all effects");
    t.add(DistMode, "DistMode", distModes, 0, "Character of the distortion");
    t.add(DistDrive, "DistDrive", drive, 0.5f, "How hard the distortion is driven");
    t.add(DistHighCut, "DistHighCut", highCut, 1, "Highs that the distortion leaves");
    t.add(DistMix, "DistMix", percent, 0.5f, "Share of the distortion");
    t.add(DelayStereo, "DelayStereo", onOff, 1, "Echoes alternate between left and right");
    t.add(DelaySync, "DelaySync", onOff, 1, "Echoes follow the song's tempo");
    t.add(DelayTime, "DelayTime", delayTime, 0.44f, "Time between echoes");
    t.add(DelayFeedback, "DelayFeedback", percent, 0.4f, "How long the echoes go on");
    t.add(DelayLowCut, "DelayLowCut", percent, 0.1f, "Takes lows from the echoes");
    t.add(DelayHighCut, "DelayHighCut", percent, 0.7f, "Highs that remain in the echoes");
    t.add(DelayMix, "DelayMix", percent, 0.3f, "Share of the delay");
    t.add(ReverbMode, "ReverbMode", reverbs, 0, "Kind of room");
    t.add(ReverbTime, "ReverbTime", reverbTime, 0.5f, "How long the room sounds");
    t.add(ReverbMix, "ReverbMix", percent, 0.25f, "Share of the reverb");
    t.add(ReverbHighCut, "ReverbHighCut", highCut, 0.75f, "Highs that the room leaves");
}

void addVoice(Table& t) {
    t.add(Polyphony, "Polyphony", voices, 1, "Notes that sound together; 1 plays legato with glide", noLearn);
    t.add(NumSine, "NumSine", partialCounts, 1, "Most partials that one voice may use", noLearn);
    t.add(GlideTime, "GlideTime", glide, 0.1f, "Time to slide to the next note when polyphony is 1");
    t.add(BendRange, "BendRange", bend, 2.0f / 24, "Reach of the pitch wheel");
    t.add(FreqDistType, "FreqDistType", distortions, 0, "How the partials leave their harmonic places");
    t.add(FreqDistDepth, "FreqDistDepth", percent, 0, "How far the partials leave their places");
    t.add(FreqDistStart, "FreqDistStart", percent, 0, "First partial that is moved");
    t.add(FreqDistModSrc1, "FreqDistModSrc1", envelopes, 0, "Envelope that acts on the partials' frequencies");
    t.add(FreqDistModSrc2, "FreqDistModSrc2", lfos, 0, "LFO that acts on the partials' frequencies");
    t.add(FreqDistModSrc3, "FreqDistModSrc3", controllers, 0, "Controller that acts on the partials' frequencies");
    for (int i = 0; i < 3; ++i)
        t.add(FreqDistModDepth1 + i, "FreqDistModDepth" + std::to_string(i + 1), bipolar, 0.5f,
              "Amount and direction of the modulation");
    t.add(FreqModDepth, "FreqModDepth", percent, 0, "How far each partial drifts by itself");
    t.add(FreqModSpeed, "FreqModSpeed", partialSpeed, 0.3f, "Average speed of the drift");
    t.add(FreqModStart, "FreqModStart", percent, 0, "First partial that drifts");
    t.add(PitchModSrc1, "PitchModSrc1", envelopes, 0, "Envelope that bends the pitch");
    t.add(PitchModSrc2, "PitchModSrc2", lfos, 0, "LFO that bends the pitch");
    t.add(PitchModDepth1, "PitchModDepth1", bipolar, 0.5f, "How far the envelope bends the pitch");
    t.add(PitchModDepth2, "PitchModDepth2", percent, 0, "How far the LFO bends the pitch");
    for (int i = 0; i < 3; ++i)
        t.add(Velo2Attack1 + i, "Velo2Attack" + std::to_string(i + 1), percent, 0, "Hard notes start faster");
}

void addModulators(Table& t) {
    for (int i = 0; i < 3; ++i) {
        const std::string name = "Env" + std::to_string(i + 1);
        const int first = Env1Attack + 5 * i;
        t.add(first, name + "Attack", seconds, 0, "Time to the top");
        t.add(first + 1, name + "Hold", seconds, 0, "Time at the top");
        t.add(first + 2, name + "Decay", seconds, 0.5f, "Time to fall to the sustain level");
        t.add(first + 3, name + "Sustain", percent, 0.7f, "Level while the key is held");
        t.add(first + 4, name + "Release", seconds, 0.25f, "Time to fall to zero after the key");
    }
    t.add(Env4StartLevel, "Env4StartLevel", bipolar, 0.5f, "Level at the start of the note");
    t.add(Env4AttackTime, "Env4AttackTime", percent, 0, "Time from the start level to the middle");
    t.add(Env4Slope1, "Env4Slope1", bipolar, 0.5f, "Rise or fall while the key is held");
    t.add(Env4Slope2, "Env4Slope2", bipolar, 0.5f, "Rise or fall after the key");
    for (int i = 0; i < 3; ++i) {
        const std::string name = i ? "ModLfo" + std::to_string(i + 1) : "ModLfo";
        const int first = ModLfoMode + 4 * i;
        t.add(first, name + "Mode", lfoShapes, 0, "Shape of the LFO");
        t.add(first + 1, name + "Sync", lfoSyncs, 0, "Runs on, starts with each note or follows the song");
        t.add(first + 2, name + "Rate", lfoRate, 0.5f, "Speed of the LFO");
        t.add(first + 3, name + "Fade", bipolar, 0.5f, "Right: fades in; left: fades out");
    }
}

constexpr const char* macroNames[macroCount] = {"SpectralStyle", "Complexity", "Tone",      "Emphasis",   "Contour",
                                                "Punch",         "Length",     "Time",      "Modulation", "Speed",
                                                "Gain",          "Wave2Morph", "UserAssign"};

void addMacros(Table& t, int first, const std::string& prefix, const char* info) {
    for (int i = 0; i < macroCount; ++i) t.add(first + i, prefix + macroNames[i], bipolar, 0.5f, info);
}

void addNoiseStart(Table& t) {
    t.add(RealNoiseDepth, "RealNoiseDepth", percent, 0, "From sines to noise of the same colour");
    t.add(RealNoiseDamping, "RealNoiseDamping", percent, 0, "Takes highs from the noise");
    t.add(RealNoiseLevel, "RealNoiseLevel", percent, 0.6f, "Volume of the noise");
}

void addSlots(Table& t) {
    for (int slot = 0; slot < slotCount; ++slot) {
        const std::string name = "Shaper" + std::to_string(slot + 1);
        const int first = slotParameter(slot, Main);
        t.add(first + Main, name + "Main", percent, 0.5f, "Main control of the module");
        for (int i = 0; i < 4; ++i)
            t.add(first + Adjust1 + i, name + "Adjust" + std::to_string(i + 1), percent, 0, "Control of the module");
        const kxParameterType* sources[] = {&envelopes, &lfos, &controllers};
        for (int i = 0; i < 3; ++i)
            t.add(first + ModSrc1 + i, name + "ModSrc" + std::to_string(i + 1), *sources[i], 0,
                  "What moves the module's main control");
        for (int i = 0; i < 3; ++i)
            t.add(first + ModDepth1 + i, name + "ModDepth" + std::to_string(i + 1), bipolar, 0.5f,
                  "How far it moves the main control");
    }
    for (int slot = 0; slot < slotCount; ++slot)
        t.add(Shaper1On + slot, "Shaper" + std::to_string(slot + 1) + "On", onOff, 1, "Module on or off");
}

void addMorphDrive(Table& t) {
    t.add(MorphStatePath, "MorphStatePath", percent, 0, "Position on the morph path");
    t.add(MorphStateX, "MorphStateX", percent, 0, "Position between the morph states, left to right");
    t.add(MorphStateY, "MorphStateY", percent, 0, "Position between the morph states, bottom to top");
    t.add(AutoMorphOn, "AutoMorphOn", onOff, 0, "Travels along the morph path by itself");
    t.add(AutoMorphMode, "AutoMorphMode", morphLoops, 0, "Direction of the travel");
    t.add(AutoMorphSpeed, "AutoMorphSpeed", pathRate, 0.4f, "Speed of the travel");
    t.add(AutoMorphSync, "AutoMorphSync", onOff, 0, "The travel follows the song's tempo");
}

void addVoiceEnd(Table& t) {
    t.add(SubOsc1Level, "SubOsc1Level", percent, 0, "Level of a sine one octave down");
    t.add(SubOsc2Level, "SubOsc2Level", percent, 0, "Level of a sine two octaves down");
    t.add(PartialSync, "PartialSync", phases, 0, "Phases at the start of a note: equal, random or running on");
    t.add(UnsyncDepth, "UnsyncDepth", percent, 1, "How far the phases differ when they aren't synced");
    t.add(OctaveShift, "OctaveShift", octave, 0.5f, "Moves the keyboard by octaves");
    t.add(ModWheelToMorph, "ModWheelToMorph", onOff, 0, "The modulation wheel moves along the morph path");
    t.add(RealNoiseXMod, "RealNoiseXMod", percent, 0, "The fundamental modulates the noise's level");
    t.add(RealNoiseThreshhold, "RealNoiseThreshhold", percent, 0, "Only bands above this level become noise");
    t.relabel("Real Noise Threshold");
    t.add(RealNoiseLowCut, "RealNoiseLowCut", percent, 0, "Takes lows from the noise");
    t.add(RealNoiseEnvSrc, "RealNoiseEnvSrc", envelopes, 0, "Envelope that acts on the share of noise");
    t.add(RealNoiseLFOSrc, "RealNoiseLFOSrc", lfos, 0, "LFO that acts on the share of noise");
    t.add(RealNoiseCtrlSrc, "RealNoiseCtrlSrc", controllers, 0, "Controller that acts on the share of noise");
    t.add(RealNoiseEnvDepth, "RealNoiseEnvDepth", bipolar, 0.5f, "Amount and direction of the envelope");
    t.add(RealNoiseLFODepth, "RealNoiseLFODepth", bipolar, 0.5f, "Amount and direction of the LFO");
    t.add(RealNoiseCtrlDepth, "RealNoiseCtrlDepth", bipolar, 0.5f, "Amount and direction of the controller");
    t.add(FreqEnvDest, "FreqEnvDest", frequencyAims, 0, "What the envelope moves");
    t.add(FreqLFODest, "FreqLFODest", frequencyAims, 0, "What the LFO moves");
    t.add(FreqCtrlDest, "FreqCtrlDest", frequencyAims, 0, "What the controller moves");
    t.add(FreqDistRand, "FreqDistRand", onOff, 0, "Detunes the partials a little to avoid rhythmic beating");
    t.add(Tuning, "Tuning", tunings, 0, "Tempered, or natural intervals above this note");
    t.add(WaveSubType, "WaveSubType", bands, 0.25f, "Bands in which the wave file is reproduced");
}

void addWave(Table& t) {
    t.add(DoubleWaveDepth, "DoubleWaveDepth", percent, 1, "From the incoming spectrum to the waves'");
    t.add(DoubleWaveMorph, "DoubleWaveMorph", bipolar, 0.5f, "From the first wave to the second");
    t.add(DoubleWaveVoiceMode, "DoubleWaveVoiceMode", waveStarts, 0, "Where a new note begins in the waves");
    t.add(DoubleWaveMode, "DoubleWaveMode", waveModes, 0, "Blends the waves, or plays one left and one right");
    t.add(DoubleWaveAlgo, "DoubleWaveAlgo", waveReadings, 0, "The wave's formants follow the note, or stay");
    t.add(DoubleWaveFundManual, "DoubleWaveFundManual", fundamentals, 0, "Fundamental as in the wave, or constant");
    t.add(DoubleWaveFund, "DoubleWaveFund", percent, 0.5f, "Level of the constant fundamental");
    t.add(DoubleWaveSmooth, "DoubleWaveSmooth", percent, 0.25f, "From precise to blurred emulation");
    t.add(DoubleWaveWidth, "DoubleWaveWidth", percent, 1, "Stereo width taken from the waves");
}

void addRest(Table& t) {
    t.add(MorphEditGrid, "MorphEditGrid", grids, 0, "Grid for editing the morph path", noLearn);
    t.add(AutoMorphRetrigger, "AutoMorphRetrigger", retriggers, 0, "Notes that restart the travel");
    for (int i = 0; i < macroCount; ++i)
        t.add(MorphSpectralStyleOn + i, std::string("Morph") + macroNames[i] + "On", onOff, 1,
              "The morph moves this value");
    const char* levels[] = {"DistMix", "ModMix", "DelayMix", "ReverbMix", "Width", "MasterVol"};
    for (int i = 0; i < 6; ++i)
        t.add(MorphDistMixOn + i, std::string("Morph") + levels[i] + "On", onOff, 1, "The morph moves this value");
    t.add(Eco, "Eco", switches, 0, "Saves processor time: fewer partials, slower control", noLearn);
    for (int i = 0; i < 2; ++i) {
        const int first = DoubleWaveLevel1 + 6 * i;
        const std::string number = std::to_string(i + 1);
        t.add(first, "DoubleWaveLevel" + number, percent, 0.5f, "Level of the wave");
        t.add(first + 1, "DoubleWaveShift" + number, bipolar, 0.5f, "Moves the wave's spectrum up or down");
        t.add(first + 2, "DoubleWaveSpeed" + number, bipolar, 0.75f, "Speed and direction of travel through the wave");
        t.add(first + 3, "DoubleWaveAcceleration" + number, bipolar, 0.5f, "The speed rises or falls during the note");
        t.add(first + 4, "DoubleWaveStartPos" + number, percent, 0, "Where the travel starts");
        t.add(first + 5, "DoubleWaveEndPos" + number, percent, 1, "Where the travel ends");
    }
    const kxParameterType* sources[] = {&envelopes, &lfos, &controllers, &controllers};
    for (int i = 0; i < 4; ++i)
        t.add(Wave2ModSrc1 + i, "Wave2ModSrc" + std::to_string(i + 1), *sources[i], 0, "What moves the wave control");
    for (int i = 0; i < 4; ++i)
        t.add(Wave2ModDst1 + i, "Wave2ModDst" + std::to_string(i + 1), waveAims, 0, "The wave control that is moved");
    for (int i = 0; i < 4; ++i)
        t.add(Wave2ModDepth1 + i, "Wave2ModDepth" + std::to_string(i + 1), bipolar, 0.5f, "How far it is moved");
    t.add(AutoMorphTimeMode, "AutoMorphTimeMode", timeModes, 0, "Travels along the path, or across the field");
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
        addMacros(t, EasySpectralStyle, "Easy", "Added to the knob of the same name");
        addNoiseStart(t);
        addSlots(t);
        addMorphDrive(t);
        addVoiceEnd(t);
        addWave(t);
        addRest(t);
        addMacros(t, MorphSpectralStyle, "Morph", "Changes many values at once; neutral in the middle");
        return t;
    }();
    return table.records;
}

}  // namespace Zov::Spectral
