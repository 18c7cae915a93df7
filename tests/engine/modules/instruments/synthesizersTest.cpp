// What holds for several synthesizers alike, and VocalCords.
#include "tests/engine/modules/instruments/playing.h"

namespace {

const Played::Settings steadyVoice = {{"Jitter", 0.}, {"VibDepth", 0.}, {"VibAT", 0.}, {"Breath", 0.}, {"Buzz", 0.}};

const struct {
    const char* type;
    Played::Settings settings;  // for one steady tone
    int octaves;                // by which it sounds below its key
} synthesizers[] = {
    {"AnaloguePoly", {{"Doubling", 0.}, {"MixOsc2", 0.}}, 2},
    {"BasslineMKII", {{"EnvMod", 0.5}}, 2},
    {"ElectricPianoModel", {{"Decay", 1.}}, 2},
    {"SuperAnalog", {{"Detune", 0.}, {"Shape", 1.}}, 0},
    {"VintageBassline", {{"EnvMod", 0.}}, 3},
    {"VocalCords", steadyVoice, 0},
};

TEST(Synthesizers, SoundInTheirOwnOctaveAndFollowWheelAndPatch) {
    for (const auto& [type, settings, octaves] : synthesizers)
        for (const float rate : {44100.0f, 96000.0f}) {
            Played synth(type, settings, rate);
            synth.noteOn(72);
            synth.hear(0.5);
            EXPECT_NEAR(synth.note(0.2), 72 - 12 * octaves, 0.03) << type;
            synth.midi(MidiEvent::PitchBend, 0, 0);
            synth.patch->setParameter(3, 0.625f);  // an octave up
            synth.hear(0.8);
            EXPECT_NEAR(synth.note(0.2), 82 - 12 * octaves, 0.03) << type;
        }
}

TEST(Synthesizers, RetuningsAddUp) {
    for (const auto& [type, settings, octaves] : {synthesizers[0], synthesizers[2]}) {
        Played synth(type, settings);
        synth.noteOn(72);
        MidiEvent retune = midiMessage(MidiEvent::Retune, 72, 0);
        int note = 72 - 12 * octaves;
        for (const int change : {2, 2, -4}) {
            retune.pitch = static_cast<float>(change);
            synth.midi(retune);
            synth.hear(0.2);
            EXPECT_NEAR(synth.note(0.2), note += change, 0.03) << type;
        }
    }
}

TEST(Synthesizers, PlayTheNotesOfSequencersHoweverLateTheirKey) {
    for (const auto& [type, settings, octaves] : synthesizers) {
        Played synth(type, settings);
        MidiEvent event = hit(60);
        event.start = -2;
        synth.midi(event);
        EXPECT_GT(synth.level(0.1), -50) << type;
        synth.midi(MidiEvent::NoteStart, 60, 0);
        EXPECT_LT(synth.secondsToSilence(), 1) << type;
    }
}

TEST(Synthesizers, AllNotesOffForgetsTheKeys) {
    const std::pair<const char*, Played::Settings> monophonic[] = {
        {"AnaloguePoly", {{"Polyphony", 0.}}},           {"BasslineMKII", {}},           {"VintageBassline", {}},
        {"SuperAnalog", {{"Mono", 1.}, {"Legato", 1.}}}, {"VocalCords", {{"Mono", 1.}}},
    };
    for (const auto& [type, settings] : monophonic) {
        Played synth(type, settings);
        synth.noteOn(60);
        synth.hear(0.05);
        synth.controller(MidiController::AllNotesOff, 0);
        synth.secondsToSilence();
        synth.noteOn(64);
        EXPECT_GT(synth.level(0.1), -50) << type;
        synth.noteOff(64);
        EXPECT_LT(synth.secondsToSilence(), 1) << type;
    }
}

TEST(Synthesizers, AllSoundOffFadesOutQuickly) {
    for (const auto& [type, settings] : {std::pair<const char*, Played::Settings>{"AnaloguePoly", {{"Env2Rel", 1.}}},
                                         {"ElectricPianoModel", {{"Release", 1.}}},
                                         {"VocalCords", {}}}) {
        Played synth(type, settings);
        synth.noteOn(60);
        const float last = synth.hear(0.1).back();
        synth.controller(MidiController::AllSoundOff, 0);
        EXPECT_NEAR(synth.hear(0.05)[0], last, 0.2f * std::abs(last)) << type;
        EXPECT_EQ(synth.voices(), 0) << type;
    }
}

TEST(VocalCords, ScoopsIntoANote) {
    Played voice("VocalCords", steadyVoice + Played::Settings{{"Scoop", 1.}});
    voice.patch->setParameter(3, 0.375f);  // an octave down
    voice.hear(0.01);
    voice.noteOn(96);
    EXPECT_NEAR(voice.note(0.015), 83, 0.15);
    voice.hear(1);
    EXPECT_NEAR(voice.note(0.1), 84, 0.02);
}

TEST(VocalCords, StaysQuietOverALeapOfFourOctavesAndReturns) {
    Played voice("VocalCords", {{"Mono", 1.}, {"Jitter", 0.}, {"VibDepth", 0.}, {"VibAT", 0.}});
    voice.noteOn(96);
    EXPECT_LT(peakOf(voice.hear(0.5)), 0.3f);
    voice.noteOn(48);
    EXPECT_LT(peakOf(voice.hear(2)), 0.3f);
    EXPECT_NEAR(voice.hertz(0.2), 130.8, 0.1);
    EXPECT_EQ(voice.voices(), 1);
    voice.noteOff(48);
    voice.hear(1);
    EXPECT_NEAR(voice.note(0.1), 96, 0.05);
}

TEST(VocalCords, PressureSetsTheVibratoAndThePedalHolds) {
    Played voice("VocalCords", steadyVoice + Played::Settings{{"VibAT", 1.}});
    voice.controller(MidiController::Sustain, 127);
    voice.noteOn(84);
    voice.noteOff(84);
    const auto swing = [&] {
        voice.hear(1);
        std::vector<double> notes(20);
        for (double& note : notes) note = voice.note(0.01);
        return std::ranges::max(notes) - std::ranges::min(notes);
    };
    EXPECT_LT(swing(), 0.05);
    voice.midi(MidiEvent::ChannelPressure, 127, 0);
    EXPECT_NEAR(swing(), 3.6, 0.2);  // +-6 % of a curve that peaks at 1.21, through the spring's gain of 1.4
    voice.controller(MidiController::ResetControllers, 0);
    EXPECT_LT(voice.secondsToSilence(), 0.2);
}

}  // namespace
