#include "tests/engine/modules/instruments/playing.h"

namespace {

using Settings = Played::Settings;
using Values = std::array<float, 68>;

const Settings onlyOsc1 = {{"Doubling", 0.}, {"MixOsc2", 0.}}, onlyOsc2 = {{"Doubling", 0.}, {"MixOsc1", 0.}};

TEST(AnaloguePoly, MacrosBendWhatSoundsAndLeaveWhatIsStored) {
    const struct {
        Settings settings;  // the last one is looked at
        float effective;
    } cases[] = {
        {{{"EASY_TONE", 0.75}, {"LpfCutoff", 0.5}}, 0.75f},
        {{{"EASY_MOD", 0.25}, {"Env3StartLevel", 0.9}}, 0.7f},
        {{{"EASY_PUNCH", 0.9}, {"Env1Att", 0.2}}, 0.68f},
        {{{"EASY_LENGTH", 1.}, {"Env2Sus", 0.5}}, 0.5f},
        {{{"EASY_LENGTH", 0.25}, {"Env2Sus", 0.5}}, 0.25f},
        {{{"EASY_COMPLEXITY", 1.}, {"MixRing", 0.}}, 0},
        {{{"EASY_COMPLEXITY", 0.}, {"MixOsc2", 0.6}}, 0},
        {{{"EASY_COMPLEXITY", 0.}, {"MixOsc1", 0.}, {"MixOsc2", 0.6}}, 0.6f},
        {{{"EASY_COMPLEXITY", 1.}, {"Osc2Fine", 0.55}}, 0.6f},
        {{{"EASY_COMPLEXITY", 1.}, {"Osc2Fine", 0.7}}, 0.7f},
        {{{"EASY_CONTOUR", 0.75}, {"LpfEnv", 0.6}, {"Env1Sus", 0.5}, {"LpfCutoff", 0.5}}, 0.4f},
        {{{"EASY_EMPH", 1.}, {"MixOsc1", 1.}}, 0.7f},
        {{{"EASY_FAT", 0.7}, {"AmpShape", 0.2}}, 0.2f},
        {{{"EASY_FAT", 1.}, {"AmpShape", 0.2}}, 0.6f},
    };
    for (const auto& [settings, effective] : cases) {
        Played poly("AnaloguePoly", settings);
        const int index = poly.indexOf(settings.back().key);
        EXPECT_NEAR(ask<Values>(*poly, 77).value()[index], effective, 1e-6f) << settings.back().key;
        EXPECT_FLOAT_EQ(poly->getParameter(index), static_cast<float>(std::get<double>(settings.back().value)));
    }
}

TEST(AnaloguePoly, ShowsTheUnitThatAppliesInEachInstance) {
    Played plain("AnaloguePoly"),
        other("AnaloguePoly", {{"Osc1Range", "Wide"}, {"Osc2Range", "Lo"}, {"ModLfoMode", "Sync"}});
    EXPECT_EQ(other.shown("Osc1Fine"), "0.00semi");
    EXPECT_EQ(other.shown("Osc2Fine"), "5.01Hz");
    EXPECT_EQ(other.shown("ModLfoRate"), "1/4");
    EXPECT_EQ(other.shown("ModLfo2Rate"), "5.50Hz");
    EXPECT_EQ(plain.shown("Osc1Fine"), "0.000");
    EXPECT_EQ(plain.shown("ModLfoRate"), "5.50Hz");
}

TEST(AnaloguePoly, ShapesHaveTheirHarmonics) {
    const struct {
        Settings settings;
        double harmonic, lowest, highest;  // dB over the fundamental
    } cases[] = {
        {onlyOsc1 + Settings{{"Osc1Shape", 0.}}, 3, -20, -18},
        {onlyOsc1 + Settings{{"Osc1Shape", 0.334}}, 2, -6.5, -5.5},
        {onlyOsc1 + Settings{{"Osc1Shape", 0.6684}}, 2, -200, -50},
        {onlyOsc1 + Settings{{"Osc1Shape", 1.}}, 4, -1, 0.5},
        // Synchronised at a fifth above, Osc 2 has only the harmonics of Osc 1.
        {onlyOsc2 + Settings{{"Osc2Fine", 0.882}, {"Osc2Sync", 1.}}, 1.5, -200, -60},
        {onlyOsc2 + Settings{{"Osc2Fine", 0.882}, {"Osc2Quad", 1.}, {"Osc2Sync", 1.}}, 1.5, -200, -60},
        {onlyOsc2 + Settings{{"Osc2Fine", 0.882}, {"Osc2Sync", 0.7}}, 1.5, 60, 200},
    };
    for (const auto& [settings, harmonic, lowest, highest] : cases) {
        Played poly("AnaloguePoly", settings);
        poly.noteOn(84);
        poly.hear(0.2);
        const double found = poly.harmonic(harmonic, 261.63);
        EXPECT_TRUE(found > lowest && found < highest) << settings.back().key << " " << found;
    }
}

TEST(AnaloguePoly, AQuadIsFourDetunedCores) {
    Played poly("AnaloguePoly", onlyOsc1 + Settings{{"Osc1Quad", 1.}, {"Osc1QuadDetune", 1.}});
    poly.noteOn(108);
    const std::vector<float> sound = poly.hear(0.5);
    const auto at = [&](double offset) { return toneDb(sound, 1046.5 * std::exp(8.5 * offset), 48000); };
    for (const double offset : {0.00504, 0.00752, -0.00192, -0.01088}) EXPECT_GT(at(offset), at(0) + 30) << offset;
}

TEST(AnaloguePoly, TheResonatorRingsAtTwiceTheCutoff) {
    Played poly("AnaloguePoly", onlyOsc1 + Settings{{"MixOsc1", 0.}, {"LpfCutoff", 0.5}, {"LpfReso", 1.}});
    poly.noteOn(84);
    poly.hear(1);
    EXPECT_NEAR(poly.hertz(0.5), 20 * std::sqrt(2000), 2);
}

TEST(AnaloguePoly, ANoteWithoutSustainEndsByItself) {
    Played poly("AnaloguePoly", {{"Env2Sus", 0.}});
    poly.noteOn(60);
    EXPECT_NEAR(poly.secondsToSilence(), 1.9, 0.06);
}

// Long enough for the copy to catch up more than once.
TEST(AnaloguePoly, DoublingPutsAFlatCopyOnTheRightAtAnyRate) {
    for (const float rate : {44100.0f, 192000.0f}) {
        Played poly("AnaloguePoly", {{"MixOsc2", 0.}, {"Osc1Shape", 0.}, {"Width", 1.}, {"DoublingDetune", 0.}}, rate);
        poly.noteOn(60);
        poly.hear(0.3);
        const StereoSignal early = poly.render(static_cast<int>(rate / 4));
        EXPECT_NEAR(fundamentalOf(early[1], rate) / fundamentalOf(early[0], rate), 0.995, 2e-4);
        const StereoSignal late = poly.render(static_cast<int>(rate * 11));
        const auto steepest = [](const std::vector<float>& sound) {
            float most = 0;
            for (std::size_t i = 1; i < sound.size(); ++i) most = std::max(most, std::abs(sound[i] - sound[i - 1]));
            return most;
        };
        EXPECT_LT(steepest(late[1]), 1.01f * steepest(late[0]));
        EXPECT_NEAR(levelDb(late[1]), levelDb(late[0]), 0.1);
    }
}

TEST(AnaloguePoly, OneVoicePlaysLegatoAndANewPolyphonyCutsIt) {
    Played poly("AnaloguePoly", onlyOsc1 + Settings{{"Polyphony", 0.}, {"GlideTime", 0.5}});
    poly.noteOn(96);
    poly.hear(0.1);
    poly.noteOn(108);
    EXPECT_NEAR(poly.note(0.02) + 24, 96.8, 0.3);
    poly.hear(1.5);
    EXPECT_NEAR(poly.note(0.05) + 24, 108, 0.02);
    poly.noteOff(108);
    poly.hear(1.5);
    EXPECT_NEAR(poly.note(0.05) + 24, 96, 0.02);
    EXPECT_EQ(poly.voices(), 1);
    poly.set("Polyphony", 1);
    EXPECT_EQ(peakOf(poly.hear(0.01)), 0);

    poly.controller(84, 128);
    poly.noteOn(96);
    EXPECT_NEAR(poly.note(0.02) + 24, 107.2, 0.3);
}

TEST(AnaloguePoly, RetunesTheNotesThatAreMeant) {
    Played poly("AnaloguePoly", onlyOsc1);
    poly.noteOn(96);
    MidiEvent event = midiMessage(MidiEvent::Retune, 60, 0);
    event.pitch = 3;
    for (const int inEveryOctave : {0, 1}) {
        event.retuneScope[1] = static_cast<std::uint8_t>(inEveryOctave);
        poly.midi(event);
        poly.hear(0.05);
        EXPECT_NEAR(poly.note(0.05), 72 + 3 * inEveryOctave, 0.02);
    }
}

TEST(AnaloguePoly, ASyncedLfoKeepsToTheSongAlsoBeforeItsStart) {
    for (const double position : {0.75, -3.25}) {
        Played poly("AnaloguePoly",
                    onlyOsc1 + Settings{{"ModLfoMode", "Sync"}, {"ModLfoRate", "1/4"}, {"LFO1Depth", 0.5}});
        poly.jumpTo(position - 0.04);
        poly.noteOn(108);
        poly.hear(0.01);
        EXPECT_NEAR(poly.note(0.02), 87, 0.1);
        poly.hear(0.23);
        EXPECT_NEAR(poly.note(0.02), 81, 0.1);
    }
}

TEST(AnaloguePoly, Env3FallsFromItsStartAndLeavesAlongItsSlopes) {
    Played poly("AnaloguePoly", onlyOsc1 + Settings{{"Env3Dest", "Pitch"},
                                                    {"Env3StartLevel", 0.6},
                                                    {"Env3AttackTime", 0.2},
                                                    {"Env3Slope2", 0.},
                                                    {"Env2Rel", 0.7}});
    poly.noteOn(108);
    poly.hear(0.14);
    EXPECT_NEAR(poly.note(0.02), 84 + 4 * 0.2 * 0.25 / 3 / 0.05776, 0.1);
    poly.hear(0.1);
    EXPECT_NEAR(poly.note(0.05), 84, 0.02);
    poly.noteOff(108);
    EXPECT_LT(poly.note(0.02), 82);
    EXPECT_LT(peakOf(poly.hear(3)), 5);  // the pitch has long since run out
}

TEST(AnaloguePoly, SurvivesTheDeepestModulationAtTheAudioRate) {
    for (const char* destination : {"Pitch", "Osc 1 Shape", "Osc 2 Pitch", "LPF"}) {
        Played poly("AnaloguePoly",
                    {{"Osc1Quad", 1.}, {"Osc1Shape", 0.}, {"Mod1Source", "Osc 1"}, {"Mod1Dest", destination}});
        poly.noteOn(60);
        const std::vector<float> plain = poly.hear(0.3);
        poly.set("Mod1Depth", 1);
        poly.reset();
        poly.noteOn(60);
        const std::vector<float> modulated = poly.hear(0.3);
        EXPECT_LT(peakOf(modulated), 30) << destination;
        EXPECT_FALSE(soundAlike(plain, modulated, 48000)) << destination;
    }
}

}  // namespace
