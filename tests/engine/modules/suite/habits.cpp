#include "tests/engine/modules/suite/habits.h"

#include <cmath>
#include <map>

#include "engine/modules/midi/automation/LanePattern.h"
#include "engine/modules/midi/chords/ChordPattern.h"
#include "engine/modules/midi/polyPhrase/PolyPhrase.h"
#include "engine/modules/midi/slices/RexPattern.h"
#include "engine/modules/midi/slices/SlicePattern.h"
#include "engine/modules/midi/stepLanes/StepPattern.h"
#include "engine/patterns/sequenceFile.h"
#include "framework/keyedData.h"
#include "presets/content/content.h"
#include "presets/madeContent.h"
#include "tests/engine/content/contentFiles.h"
#include "tests/engine/content/makeAudio.h"
#include "tests/engine/modules/midi/sequencerChecks.h"
#include "tests/engine/modules/rig/RunningModule.h"

namespace {

// Four beats at 160 a minute, each a decaying tone of its own pitch, with unequal sides.
std::string loopFile() {
    constexpr int rate = 32000, beat = rate * 60 / 160;
    static const std::string bytes = makeAudio({Container::Wav, 16, false, 2, rate, 4 * beat}, [](int i, int channel) {
        const double t = static_cast<double>(i % beat) / rate, cycles = t * 220 * (1 + i / beat);
        return std::exp(-12 * t) * (cycles * (1 + channel) - std::floor(cycles * (1 + channel)) - 0.5);
    });
    static const std::string name = (writeContent("loop.wav", bytes), "loop.wav");
    return name;
}

void loadLoop(RunningModule& module) {
    module.setText("Content", loopFile());
}

// Rising sixteenths all through each phrase of the piano roll.
void drawPhrases(RunningModule& module) {
    for (int phrase = 11; phrase >= 0; --phrase) {
        module.set("ViewPhrase", static_cast<float>(phrase) / 11);
        for (int step = 0; step < 32; ++step) tell(*module, 78, std::array{0, step, step % 13 + phrase, 0});
    }
}

// Random zones and delays would leave Sampler and SuperAnalog silent in nearly every round, and the fade of a voice
// that is stopped may be set to seconds.
const std::vector<std::pair<std::string, float>> promptNotes = {
    {"MidiMute", 0}, {"KeyLow", 0}, {"KeyHigh", 1}, {"VelLow", 0}, {"VelHigh", 1}, {"Delay", 0}, {"Overlap", 0}};

// Notes on every step of all eight lanes.
void drawLanes(RunningModule& module) {
    Zov::N4::stepLanes::StepPattern pattern;
    for (int lane = 0; lane < 8; ++lane) {
        pattern.lanes[lane] = {.active = 1, .rate = lane % 6, .pingPong = lane % 2, .loopEnd = 3 + lane};
        for (int step = 0; step < 16; ++step) pattern.lanes[lane].steps[step] = {.on = 1, .offset = lane + step};
    }
    for (int slot = 0; slot < 12; slot += 2) tell(*module, 26 + slot, pattern);
}

// Thirty-seconds of all codes over long strums.
void drawChordSteps(RunningModule& module) {
    for (int slot = 0; slot < 12; ++slot) {
        Zov::N4::chords::ChordPattern pattern;
        for (int i = 0; i < 32; ++i) {
            const float start = static_cast<float>(i) / 8;
            if (i % 4 == 0) pattern.steps.push_back({start, start + 0.45f, 14, 90, static_cast<std::uint8_t>(i % 3)});
            pattern.steps.push_back({start, start + 0.1f, static_cast<std::uint8_t>(36 + (29 * i + slot) % 66), 70});
        }
        setImage(*module, 22 + slot, pattern.image());
    }
}

void loadChordPhrases(RunningModule& module) {
    for (int slot = 0; slot < 12; ++slot) {
        std::vector<TimedMessage> notes;
        for (int i = 0; i < 32; ++i)
            notes.insert(notes.end(),
                         {{i / 8.0, 0x90, 48 + slot + i % 13, 100}, {i / 8.0 + 0.2, 0x80, 48 + slot + i % 13, 0}});
        setImage(*module, 7 + slot, fileOf(notes));
    }
}

void installCabinet(RunningModule& module) {
    [[maybe_unused]] static const bool made = (makeCabinet(Zov::N4::content::sharedFolder("Content")), true);
    module.load(module.save());  // the file is read when the module is made
}

void loadDrums(RunningModule& module) {
    linkContent("drums", madeContent("drums"));
    module.poll();
}

void loadWheels(RunningModule& module) {
    module.setText("Content", madeContent("tonewheels/organ.bin"));
}

// Chords of two notes on each sixteenth, some long enough to be repeated, in each phrase of the polyphonic sequencer.
void drawChords(RunningModule& module) {
    for (int slot = 0; slot < 12; ++slot) {
        Zov::N4::polyPhrase::PolyPhrase phrase{{0, 4}};
        for (int i = 0; i < 32; ++i)
            phrase.notes.push_back({static_cast<float>(i / 2) / 4, i % 3 ? 0.2f : 0.7f, i * 5 % 24 + slot, 0.6f});
        const Zov::N4::Image image = phrase.image();
        module->setData(module.indexOf("Phrase1") + slot, image.data(), static_cast<int>(image.size()));
    }
}

// A bar of overlapping sixteenths as each MIDI file of a player.
void loadMidiPhrases(RunningModule& module) {
    for (int slot = 0; slot < 12; ++slot) {
        auto writer = Zov::N4::beginSequenceFile("Sixteenths", 120);
        for (int i = 0; i < 16; ++i) {
            if (i < 15) writer.writeEvent(MidiEvent::NoteOn, 40 + slot + i % 5, 100);
            writer.advance(0.1);
            if (i > 0) writer.writeEvent(MidiEvent::NoteOff, 40 + slot + (i - 1) % 5, 0);
            writer.advance(0.15);
        }
        const Zov::N4::Image file = finishSequenceFile(writer);
        module->setData(module.indexOf("Phrase1") + slot, file.data(), static_cast<int>(file.size()));
    }
}

// Uneven sixteenths through four bars of each variation, every fifth reversed.
void drawSlices(RunningModule& module) {
    for (int slot = 0; slot < 12; ++slot) {
        Zov::N4::slices::SlicePattern pattern{{0, 16}, {}};
        for (int i = 0; i < 64; ++i)
            pattern.events.push_back({.position = 0.25f * static_cast<float>(i) + 0.03f * static_cast<float>(i % 3),
                                      .slice = (i + slot) % 20,
                                      .flags = i % 5 == 4 ? 4 : 0});
        const Zov::N4::Image image = pattern.image();
        module->setData(29 + slot, image.data(), static_cast<int>(image.size()));
    }
}

void fillVariations(RunningModule& module) {
    for (int slot = 0; slot < 4; ++slot) {
        Zov::N4::slices::RexPattern pattern{16, {}};
        for (int i = 0; i < 64; ++i) pattern.events.push_back({0.25f * static_cast<float>(i), (i + slot) % 20});
        const Zov::N4::Image image = pattern.image();
        module->setData(12 + slot, image.data(), static_cast<int>(image.size()));
    }
}

void drawAutomation(RunningModule& module) {
    Zov::N4::automation::LanePattern pattern;
    for (int lane = 0; lane < 12; ++lane) {
        pattern.lanes[lane] = {
            .speedIndex = lane % 7, .flags = lane % 4, .glide = lane % 2, .loopEnd = 3 + lane, .points = {}};
        for (int step = 0; step < 32; step += 2)
            pattern.lanes[lane].points[step] = {1, 6.0f * static_cast<float>(step) - 90};
    }
    tell(*module, 40, pattern);
}

// Every entry has its reason beside it. What could be mended in the module doesn't belong here.
// clang-format off
const std::map<std::string, Habits> habits = {
    // space
    {"OstralDelay", {.traits = KeepsPast}},  // its echoes go on after a bypass
    {"FinalDelay", {.traits = KeepsPast}},   // and so do these
    {"DiffuserDelay", {.traits = KeepsPast}},
    {"DiffusorDelayMKII", {.traits = KeepsPast}},
    {"FilterTapDelay", {.traits = FollowsBlocks}},  // the LFO of the cutoffs
    {"MultiTapSurround", {.unheard = {"CentreOutput"}}},  // only stored: no tap goes to the centre

    // motion
    {"ConvolutionLeslie", {.setUp = installCabinet}},
    {"GrainCloud", {.unheard = {"RateSync", "DelaySync"}}},  // only stored
    {"HalfTime", {.unheard = {"FadeInTime", "FadeOutTime"}}},  // only when it is switched while sound runs
    {"Stutter", {.unheard = {"Decay", "FreezeVol"}}},          // only when it freezes after it has heard something

    // tone

    // level
    {"AudioRecorder", {.traits = LeavesSoundAlone}},  // until it has recorded something
    {"ChordDisplay", {.traits = LeavesSoundAlone}},
    {"Maximizer", {.setUp = [](RunningModule& module) {  // with less look-ahead it sees only to the block's end
                       ask<std::int32_t>(*module, DataKey::Latency);
                   }}},
    {"Metronome", {.unheard = {"OutputBus"}}},  // the rig's host connects no further outputs
    {"Oscilloscope", {.traits = LeavesSoundAlone, .keysWithAddresses = {0}}},  // it draws into the asker's memory
    {"SafetyLimiter", {.traits = FollowsBlocks}},  // it looks ahead to the block's end
    {"SurroundTester", {.traits = NeverRests | LeavesSoundAlone}},  // on the right side, for its first second
    {"TuningReference", {.traits = PlaysNoNotes | NeverRests}},  // a switch holds its tone

    // voice
    {"Harmonizer", {.unheard = {"Mode", "Poly"}}},  // only stored
    {"PitchDetector", {.traits = LeavesSoundAlone}},
    {"VocalSynth", {.unheard = {"Stereo", "Test1", "Test2"},  // the listeners are mono; two are only stored
                    .setUp = [](RunningModule& module) { module.setText("PhonemeSequence", "t 0 0 ee 20 0"); }}},

    // instruments: players
    {"Preview", {.traits = PlaysNoNotes | LeavesSoundAlone, .unheard = {"*"}}},  // only auditions sound
    {"SlicePlayer", {.unheard = {"Snap", "Low", "High", "OriginalTempo", "Preview*", "UseRootNote"},  // for editor and audition
                     .note = 49, .setUp = loadLoop}},
    {"Stretcher", {.unheard = {"Polyphony", "Test", "GrooveDepth"},  // only stored
                   .setUp = loadLoop}},

    // instruments: synthesizers
    {"AnaloguePoly", {.unheard = {"Velo2Hpf"}}},  // only stored
    {"SuperAnalog", {.traits = FollowsBlocks,  // wheel and pressure are smoothed once a block
                     .unheard = {"Unison*", "FilterMode", "Redamper",  // only stored
                                 "MaxPoly", "Priority",                // need more voices than the suite plays
                                 "Mod3*", "Mod4*", "ModAmount*"},      // need rows that chance seldom makes
                     .fixed = promptNotes}},
    {"Sampler", {.traits = FollowsBlocks,  // as SuperAnalog, with which the whole matrix is tried
                 .unheard = {"Unison*", "FilterMode", "Redamper", "MaxPoly", "Priority", "Mod*",
                             "Detune", "Shape", "Sub"},  // it has no oscillators
                 .fixed = promptNotes, .setUp = loadLoop}},

    // instruments: drums and others
    {"DrumSynth", {.unheard = {"KClickNoiz*", "*Reserved*", "*Unused",  // only stored
                               "MKt2[!O]*", "MGn2[!O]*", "MSm[23][!O]*"},  // twins of those that are tried; their switches are
                   .fixed = {{"Instrument", 0}, {"Model", 0}},  // another sound would replace the values that are tried
                   .setUp = loadDrums}},
    {"Scratcher", {.setUp = loadLoop}},
    {"AudioInputSynth", {.fixed = {{"Input", 1}, {"Thru", 0}}}},  // noise to play with, and none that passes without keys
    {"TonewheelOrgan", {.fixed = {{"Leakage", 0}},  // it sounds without keys
                        .setUp = loadWheels}},
    {"PhysicalModel", {.setUp = loadLoop}},

    // midi: step sequencers
    // What is only stored, or only read by an editor's command.
    {"MonoPianoRoll", {.unheard = {"HumanizeTime", "FillMode*", "ViewKey", "EditTool", "Rand*"}, .setUp = drawPhrases}},
    {"KillerMasterGroove", {.unheard = {"AccentDepth"}}},  // only stored
    // Latched, it plays on through controller 123. Two are only stored; its master groove is no part of a patch.
    {"MonoStepSequencer", {.unheard = {"Pitch", "ViewPattern", "MasterGrooveDepth"}, .fixed = {{"Latch", 0}},
                           .setUp = drawLanes}},
    {"SimpleDrumSequencer", {.fixed = {{"Stop", 1}}}},  // ends what Play began, and the notes of its pads

    // midi: phrases
    // What is only stored, or only read by an editor's command. The suite's one trigger key is no fill for another.
    {"PolyPhraseSeq", {.unheard = {"HumanizeTime", "Grid", "Rand*", "FillMode*"}, .setUp = drawChords}},
    {"PhrasePlayer", {.setUp = loadMidiPhrases}},
    {"DrumPlayer", {.setUp = loadMidiPhrases}},

    // midi: chords and tools
    {"ChordProcessor", {.unheard = {"Mode", "Grid", "Rand*"},  // only stored, or only read by an editor's command
                        .setUp = drawChordSteps}},
    {"ChordDetection", {.setUp = loadChordPhrases}},
    {"ControllerToNote", {.traits = LeavesNotesOn,
                          .unheard = {"Sost*", "Soft*"}}},  // the suite's piece has only the sustain pedal
    {"MidiTransformer", {.traits = LeavesNotesOn | FollowsBlocks}},  // a glide sends a value each block
    {"AlternationControl", {.unheard = {"Reset"}}},  // only between notes
    {"SympatheticResonance", {.unheard = {"Dummy",  // only stored
                                          "Minus24", "Minus5", "Plus5", "Plus19"}}},  // intervals that the piece lacks

    // midi: slices and groups
    // What is only stored, or only read by an editor's command.
    {"SliceSequencer", {.unheard = {"Keytrack", "ViewShift", "ViewKey", "EditTool", "Rand*"}, .setUp = drawSlices}},
    {"RexPlayer", {.setUp = fillVariations}},
    // A lane's keys lie below those that the suite plays.
    {"LoopAutomator", {.unheard = {"LaneKey*", "EditTool"}, .setUp = drawAutomation}},
    // The notes of its other trigger modes end by themselves, and only they decay. The controllers are only stored,
    // the rig has no further outputs, and hardly a note gets through three random conditions to meet their fades.
    {"FilterGroup", {.unheard = {"NoteOnVelocity", "HoldTime*", "CustomCC*", "OutputBus", "Fade*"},
                     .fixed = {{"SendNoteOn", 0}}}},
};
// clang-format on

}  // namespace

Habits habitsOf(const std::string& module) {
    const auto found = habits.find(module);
    return found == habits.end() ? Habits{} : found->second;
}
