// N4Synth, through SuperAnalog and Sampler.
#include <numbers>
#include <numeric>

#include "engine/core/patchParameters.h"
#include "engine/modules/instruments/synths/SuperOscillators.h"
#include "tests/engine/content/contentFiles.h"
#include "tests/engine/content/makeAudio.h"
#include "tests/engine/modules/instruments/playing.h"

namespace {

using namespace Zov::N4;
using Settings = Played::Settings;

struct Synth : Played {
    explicit Synth(const Settings& settings = {})
        : Played("SuperAnalog", Settings{{"Detune", 0.}, {"Shape", 1.}, {"AmpVelSens", 0.}} + settings) {}
};

Settings row(int number, const char* source, const char* destination, double depth, const char* modifier = "-",
             double amount = 0.5) {
    const std::string n = std::to_string(number);
    return {{"ModSource" + n, source},
            {"ModModifier" + n, modifier},
            {"ModAmount" + n, amount},
            {"ModDest" + n, destination},
            {"ModDepth" + n, depth}};
}

// A looped second of 441 Hz, on the right at half the level.
std::string toneFile(const std::string& name, int root, bool looped = true) {
    const auto tone = [](int i, int channel) { return std::sin(2 * std::numbers::pi * i / 100) / (2 + 2 * channel); };
    writeContent(name, makeAudio({.channels = 2, .frames = 4400}, tone,
                                 looped ? Chunks{{"smpl", samplerChunk(root, 0, 0, 4399)}} : Chunks{}));
    return name;
}

TEST(SuperAnalog, ItsImpulseIsShortAndWhole) {
    float peak = 0;
    for (const auto& impulse : SuperOscillators::impulseTable()) {
        peak = std::max(peak, peakOf(std::span(impulse).first(4)));
        EXPECT_NEAR(std::accumulate(impulse.begin(), impulse.end(), 0.0), 1, 1e-6);
        EXPECT_LT(std::abs(impulse.back()), 1e-4f);
    }
    EXPECT_NEAR(peak, 0.807f, 0.002f);
}

TEST(SuperAnalog, ItsSquareHasNoEvenHarmonicsAndNoAliases) {
    Synth synth;
    synth.noteOn(91);
    synth.hear(0.2);
    const std::vector<float> sound = synth.hear(1);
    const double pitch = fundamentalOf(sound, 48000), level = toneDb(sound, pitch, 48000);
    for (int even = 2; even < 14; even += 2) EXPECT_LT(toneDb(sound, even * pitch, 48000) - level, -60) << even;
    for (int odd = 19; odd < 31; odd += 2) EXPECT_LT(toneDb(sound, 48000 - odd * pitch, 48000) - level, -90) << odd;
}

TEST(SuperAnalog, DetuneSpreadsSixOscillatorsAndSubAddsTheOctaveBelow) {
    Synth synth({{"Detune", 1.}, {"Shape", 0.}, {"Sub", 1.}});
    synth.noteOn(81);
    const std::vector<float> sound = synth.hear(1);
    const double centre = toneDb(sound, 880, 48000);
    for (const double offset : {-0.2775, 0.04995, 0.17205, -0.06105, 0.2775, -0.160025})
        EXPECT_NEAR(toneDb(sound, 880 / (1 + offset / 4), 48000), centre - 3, 0.5) << offset;
    EXPECT_NEAR(toneDb(sound, 440, 48000), centre, 2);
}

TEST(SynthBase, TheSoundDoesNotDependOnHowBlocksAreCut) {
    const auto play = [](int block) {
        Synth synth(
            Settings{{"Detune", 0.5}, {"Mod3Mode", "S&H"}, {"Mod3Rate", 1.}, {"Mod3Trig", "On"}, {"Delay", 0.03}} +
            row(1, "LFO 3", "Cutoff", 0.1) + row(2, "Constant", "Pitch", 0.6, "Drift", 0));
        synth.noteOn(60);
        synth.render(50, block);
        synth.noteOn(67);
        return synth.render(24000, block)[0];
    };
    const std::vector<float> whole = play(512), cut = play(7);
    for (std::size_t i = 0; i < whole.size(); ++i) ASSERT_NEAR(whole[i], cut[i], 1e-5f) << i;
}

TEST(SynthBase, ZonesFadeAndKeepNotesOut) {
    const auto levelOf = [](const Settings& settings, int note, int velocity) {
        Synth synth(settings);
        synth.noteOn(note, velocity);
        return synth.level(0.05);
    };
    const Settings zone = {{"KeyLow", 60 / 127.}, {"KeyHigh", 72 / 127.}, {"KeyLowFade", "3"},
                           {"VelLow", "20"},      {"VelHigh", "100"},     {"VelHighFade", "1"}};
    const std::tuple<int, int, double> cases[] = {{66, 50, 1}, {60, 50, 0.25}, {66, 100, 0.5}, {59, 50, 0},
                                                  {73, 50, 0}, {66, 19, 0},    {66, 101, 0}};
    for (const auto& [note, velocity, gain] : cases)
        EXPECT_NEAR(std::pow(10, (levelOf(zone, note, velocity) - levelOf({}, note, velocity)) / 20), gain, 1e-4)
            << note;
    EXPECT_EQ(levelOf({{"MidiMute", 1.}}, 60, 100), -200);
}

TEST(SynthBase, MonoModesChooseTheNoteAndReturn) {
    const std::tuple<const char*, int, int> cases[] = {
        {"Last", 76, 69}, {"First", 72, 81}, {"Lowest", 69, 72}, {"Highest", 81, 76}};
    for (const auto& [mode, chosen, next] : cases)
        for (const double legato : {0., 1.}) {
            Synth synth({{"Mono", 1.}, {"MonoMode", mode}, {"Legato", legato}, {"KeyLow", 0.4}});
            for (const int note : {30, 72, 81, 69, 76}) synth.noteOn(note);  // the first lies outside the zone
            synth.hear(0.05);
            EXPECT_NEAR(synth.note(0.05), chosen, 0.05) << mode;
            synth.noteOff(chosen);
            synth.hear(0.05);
            EXPECT_NEAR(synth.note(0.05), next, 0.05) << mode;
            EXPECT_EQ(synth.voices(), 1);
        }
}

TEST(SynthBase, LegatoStartsAnewWhenTheFirstVoiceHasEnded) {
    Synth synth({{"Mono", 1.}, {"Legato", 1.}, {"AmpSustain", 0.}, {"AmpDecay", 0.2}});
    synth.noteOn(60);
    EXPECT_NEAR(synth.secondsToSilence(), 0.16, 0.03);
    synth.noteOn(62);
    EXPECT_GT(peakOf(synth.hear(0.05)), 0.05f);
}

TEST(SynthBase, GlidesAsThePatchOverrides) {
    Synth synth({{"GlideTime", 0.25}});  // a quarter of a second
    synth.patch->setParameter(PatchParameter::Mono, 1);
    synth.patch->setParameter(PatchParameter::GlideMode, 1);
    synth.patch->setParameter(PatchParameter::GlideTime, 1);  // doubles it
    synth.hear(0.01);
    synth.noteOn(84);
    synth.hear(0.01);
    synth.noteOn(96);
    synth.hear(0.49);
    EXPECT_NEAR(synth.note(0.02), 96 - 12 * std::exp(-3.5), 0.03);
}

TEST(SynthBase, AGlideBeginsAtTheLastNoteOfALegatoLineToo) {
    Synth synth({{"Mono", 1.}, {"Legato", 1.}, {"GlideMode", "On"}, {"GlideTime", 0.5}});
    for (const int last : {96, 84}) {
        for (const int note : {84, 96}) synth.noteOn(note);
        synth.noteOff(180 - last);
        synth.noteOff(last);
        synth.secondsToSilence();
        synth.noteOn(last);
        EXPECT_NEAR(synth.note(0.02), last, 0.02);
        synth.noteOff(last);
        synth.secondsToSilence();
    }
}

TEST(SynthBase, PedalsHoldTheirNotes) {
    Synth synth;
    const auto voicesAfter = [&](int controller, int value) {
        synth.controller(controller, value);
        synth.hear(0.2);
        return synth.voices();
    };
    synth.noteOn(60);
    synth.controller(MidiController::Sostenuto, 100);
    synth.noteOn(64);
    synth.controller(MidiController::Sostenuto, 127);
    for (const int note : {60, 64}) synth.noteOff(note);
    EXPECT_EQ(voicesAfter(MidiController::Sustain, 127), 1);
    synth.noteOn(67);
    synth.noteOff(67);
    EXPECT_EQ(voicesAfter(MidiController::Sostenuto, 0), 2);
    EXPECT_EQ(voicesAfter(MidiController::ResetControllers, 0), 0);
}

TEST(SynthBase, LimitsItsVoices) {
    const std::tuple<Settings, std::vector<int>, int> cases[] = {
        {{{"KeyPoly", "2"}}, {60, 60, 60, 60, 62}, 3},
        {{{"MaxPoly", "3"}}, {60, 61, 62, 63, 64}, 3},
        {{{"MaxPoly", "1"}, {"Overlap", 0.5}}, {60, 61}, 2},  // the first still fades
    };
    for (const auto& [settings, notes, voices] : cases) {
        Synth synth(settings);
        for (const int note : notes) synth.noteOn(note), synth.hear(0.01);
        EXPECT_EQ(synth.voices(), voices) << settings.back().key;
    }
}

TEST(SynthBase, AFullPoolTakesFromTheLowerPriority) {
    for (const double priority : {0., 1.}) {
        Played both("<N4Part Type='SuperAnalog'/><N4Part Type='SuperAnalog'/>",
                    {{"Priority", priority}, {"Pan", 0.}, {"KeyHigh", 0.5}});
        both.part(1).setParameter(both.indexOf("Pan"), 1);
        both.part(1).setParameter(both.indexOf("KeyLow"), 0.6f);
        both.reset();
        both.noteOn(48);
        for (int note = 80; note < 92; ++note) both.noteOn(note), both.hear(0.005);
        EXPECT_EQ(both.level(0.01) > -100, priority > 0);
    }
}

TEST(SynthBase, OneShotNotesIgnoreTheirKey) {
    for (const auto& [note, seconds] : {std::pair{60, 0.1}, {61, 1.1}}) {
        Synth synth({{"OneShot", 1.}, {"OneShotAbove", 60 / 127.}});
        synth.noteOn(note);
        synth.noteOff(note);
        EXPECT_NEAR(synth.secondsToSilence(), seconds, 0.03);
    }
}

TEST(SynthBase, DelaysItsNotes) {
    const std::pair<Settings, int> cases[] = {
        {{{"Delay", 0.5}}, 48000},
        {{{"Delay", 0.5}, {"DelaySync", 1.}}, 24000},  // eight sixteenths
        {row(1, "Constant", "Delay", 0.625), 12000},
        {row(1, "Constant", "Delay", 0), 0},
    };
    for (const auto& [settings, frames] : cases) {
        Synth synth(settings);
        synth.setTempo(240);
        synth.noteOn(60);
        const std::vector<float> sound = synth.hear(1.1);
        EXPECT_NEAR(std::ranges::find_if(sound, [](float x) { return x != 0; }) - sound.begin(), frames, 1);
    }
    Synth waiting({{"Delay", 1.}});
    waiting.noteOn(60);
    waiting.controller(MidiController::AllSoundOff, 0);
    waiting.hear(0.01);
    EXPECT_EQ(waiting.voices(), 0);
}

TEST(SynthBase, ExpressionTurnsItDown) {
    Synth synth;
    synth.noteOn(69);
    synth.hear(0.1);
    const double full = synth.level(0.1);
    synth.controller(MidiController::Expression, 64);
    synth.hear(0.6);
    EXPECT_NEAR(synth.level(0.1) - full, 40 * std::log10(64 / 127.), 0.05);
}

TEST(SynthMatrix, EveryRowMovesThePitchByItsDepthAndAmount) {
    for (int number = 1; number <= 16; ++number) {
        Synth synth(row(number, "Constant", "Pitch", 1));
        synth.noteOn(69, 64);
        synth.hear(0.02);
        EXPECT_NEAR(synth.note(0.05), 81, 0.03) << number;
        synth.setAll(row(number, "Constant", "Pitch", 1, "Vel", 1));
        synth.hear(0.02);
        EXPECT_NEAR(synth.note(0.05), 75, 0.03) << number;
    }
}

TEST(SynthMatrix, SourcesReadWhatTheyName) {
    const struct {
        const char* source;
        int status, data1, data2;
        double value;
    } cases[] = {
        {"Aftertouch", 0xD0, 127, 0, 1}, {"Poly Press", 0xA0, 72, 127, 1}, {"Poly Press", 0xA0, 73, 127, 0},
        {"Mod Wheel", 0xB0, 1, 127, 1},  {"Breath Ctl", 0xB0, 2, 127, 1},  {"Wheel 3", 0xB0, 3, 127, 1},
        {"Foot Ctl", 0xB0, 4, 127, 1},   {"Sustain", 0xB0, 64, 127, 1},    {"Soft Pedal", 0xB0, 67, 127, 1},
        {"Pitch Bend", 0xE0, 0, 0, -1},  {"Gate", 0xC0, 0, 0, 1},          {"Gate", 0x80, 72, 0, 0},
        {"Off Vel", 0x80, 72, 127, 1},   {"Off Vel", 0x90, 72, 0, 0.5},    {"Key", 0xC0, 0, 0, std::numbers::ln2},
        {"Knob 6", 0xC0, 0, 0, 0.25},    {"Alternate", 0xC0, 0, 0, 1},     {"Legato", 0xC0, 0, 0, 0},
    };
    for (const auto& [source, status, data1, data2, value] : cases) {
        Synth synth(row(1, source, "Bus B", 1) + row(2, "Bus B", "Pitch", 1) +
                    Settings{{"PitchBend", 0.}, {"AmpRelease", 0.9}});
        synth.patch->setParameter(PatchParameter::Knob1 + 5, 0.25f);
        synth.noteOn(72);
        synth.midi(status, data1, data2);
        synth.hear(0.6);
        EXPECT_NEAR(synth.note(0.05), 72 + 12 * value, 0.05) << source;
    }
}

TEST(SynthMatrix, RowsOfThePatchRunTooAndStartAnewWithEachNote) {
    Synth synth;
    const float values[] = {30 / 32.f, 46 / 50.f, 0.5f, 2 / 18.f,
                            1};  // Constant, Fade In, in a second, Pitch, an octave
    for (int i = 0; i < 5; ++i) synth.patch->setParameter(PatchParameter::ModSource1 + i, values[i]);
    synth.hear(0.01);
    for (int round = 0; round < 2; ++round) {
        synth.noteOn(72);
        synth.hear(0.02);
        EXPECT_NEAR(synth.note(0.03), 72, 0.05);
        synth.hear(1);
        EXPECT_NEAR(synth.note(0.03), 84, 0.05);
        synth.noteOff(72);
        synth.secondsToSilence();
    }
}

TEST(SynthMatrix, ItsOwnLfosFollowTheirParametersAndRateRows) {
    for (const std::string number : {"3", "4"}) {
        const std::string lfo = "Mod" + number, source = "LFO " + number, rate = source + " Rate";
        Synth synth(row(1, source.c_str(), "Pitch", 0.75) +
                    Settings{{lfo + "Mode", "Square"}, {lfo + "Trig", "On"}, {lfo + "Sync", 1.}} +
                    Settings{{lfo + "Rate", "4"}});
        const auto expectHalves = [&](double seconds) {
            synth.reset();
            synth.noteOn(72);
            for (const double note : {75, 69, 75}) {
                synth.hear(seconds / 4);
                EXPECT_NEAR(synth.note(seconds / 2), note, 0.05) << lfo << " " << seconds;
                synth.hear(seconds / 4);
            }
        };
        expectHalves(0.25);
        synth.setTempo(240);
        expectHalves(0.125);
        synth.setAll(row(2, "Constant", rate.c_str(), 0.5 - std::numbers::ln2 / 4.60517));
        expectHalves(0.25);
    }
}

// A square of 4 Hz that each key starts, on the pitch: 3 semitones up, then as many down.
struct Trill : Synth {
    Trill(const std::string& number, const char* key, double value)
        : Synth(row(1, ("LFO " + number).c_str(), "Pitch", 0.75) + Settings{{"Mod" + number + "Mode", "Square"},
                                                                            {"Mod" + number + "Trig", "On"},
                                                                            {"Mod" + number + "Sync", 1.},
                                                                            {"Mod" + number + key, value},
                                                                            {"AmpRelease", 0.}}) {
        choose("Mod" + number + "Rate", "8");
        noteOn(96);
    }
    // Semitones that it adds, for each 5 ms.
    std::vector<double> course(double seconds) {
        std::vector<double> all(std::lround(seconds * 200));
        for (double& semitones : all) semitones = note(0.005) - 96;
        return all;
    }
    // Seconds until it next turns from up to down; 1 at most.
    double untilItFalls() {
        bool wasUp = false;
        int steps = 0;
        while (++steps < 200) {
            const bool isUp = course(0.005)[0] > 0;
            if (std::exchange(wasUp, isUp) && !isUp) break;
        }
        return steps * 0.005;
    }
};

TEST(SynthLfos, WaitFadeInAndCanBeSwitchedWhileANoteSounds) {
    const std::tuple<const char*, double, std::array<double, 4>> cases[] = {
        // in the middle of four halves
        {"On", 1, {3, -3, 3, -3}},
        {"On", 0, {0, 0, 0, 0}},
        {"Delay", 0.025, {0, 0, 3, -3}},                 // 0.25 s
        {"Fade", 0.05, {0.375, -1.125, 1.875, -2.625}},  // 0.5 s
    };
    for (const std::string number : {"3", "4"}) {
        for (const auto& [key, value, expected] : cases) {
            const std::vector<double> course = Trill(number, key, value).course(0.5);
            for (int half = 0; half < 4; ++half)
                EXPECT_NEAR(course[25 * half + 12], expected[half], 0.05) << number << key << " " << half;
        }
        Trill trill(number, "Fade", 0.1);
        trill.set("Mod" + number + "On", 0);
        EXPECT_NEAR(trill.course(0.05).back(), 0, 0.05);
        trill.set("Mod" + number + "On", 1);
        EXPECT_NEAR(trill.course(0.05).back(), 3, 0.05) << "it comes back without its fade";
    }
}

TEST(SynthLfos, ASyncedOneIsInTimeFromTheSongsFirstNoteOn) {
    Played synth("SuperAnalog", {{"Detune", 0.0}, {"ModSource1", "LFO 3"}, {"ModDest1", "Pitch"}, {"ModDepth1", 0.75}});
    synth.setAll({{"Mod3Mode", "Square"}, {"Mod3Sync", 1.0}, {"Mod3Trig", "Off"}, {"Mod3Rate", "4"}});
    synth.setPlaying(false);
    synth.hear(0.3);  // it moves on meanwhile
    synth.jumpTo(0);
    synth.setPlaying(true);
    synth.noteOn(84);
    for (const int half : {3, -3}) {
        synth.hear(0.05);
        EXPECT_NEAR(synth.note(0.05), 84 + half, 0.1);
        synth.hear(0.15);
    }
}

TEST(SynthLfos, ChanceMovesEachCyclesRateAndDepthAndEachNotesStart) {
    const auto expectSpread = [](double lowest, double highest, auto draw) {
        std::array<double, 12> drawn;
        std::ranges::generate(drawn, draw);
        const auto [least, most] = std::ranges::minmax(drawn);
        EXPECT_GT(least, lowest);
        EXPECT_LT(most, highest);
        EXPECT_GT(most - least, 0.4 * (highest - lowest));
    };
    for (const std::string number : {"3", "4"}) {
        SCOPED_TRACE(number);
        Trill rate(number, "RandomRate", 1), depth(number, "RandomDepth", 0.25), start(number, "RandomStart", 1);
        rate.untilItFalls();
        expectSpread(0.12, 0.505, [&] { return rate.untilItFalls(); });    // an octave to either side
        expectSpread(1.45, 4.55, [&] { return depth.course(0.25)[12]; });  // 50 %
        expectSpread(0, 0.27, [&] {
            start.noteOff(96);
            start.secondsToSilence();
            start.noteOn(96);
            return start.untilItFalls();
        });
    }
}

// Its speed doesn't follow the matrix, so its level shows the LFO.
TEST(Sampler, ItsLfosWaitAndFadeInToo) {
    for (const std::string number : {"3", "4"}) {
        const std::string lfo = "Mod" + number;
        Played sampler("Sampler", row(1, ("LFO " + number).c_str(), "Amp", 0.75) + Settings{{lfo + "Mode", "Square"},
                                                                                            {lfo + "Trig", "On"},
                                                                                            {lfo + "Rate", 0.},
                                                                                            {lfo + "Delay", 0.01},
                                                                                            {lfo + "Fade", 0.02}});
        sampler.setText("Content", toneFile("tone.wav", 60));
        sampler.noteOn(84);
        sampler.hear(0.03);
        const double waiting = sampler.level(0.06);
        sampler.hear(0.1);
        EXPECT_NEAR(sampler.level(0.02) - waiting, 3.52, 0.1) << "halfway";
        sampler.hear(0.1);
        EXPECT_NEAR(sampler.level(0.05) - waiting, 6.02, 0.1);
        sampler.set(lfo + "On", 0);
        sampler.hear(0.01);
        EXPECT_NEAR(sampler.level(0.05) - waiting, 0, 0.1);
    }
}

TEST(SynthMatrix, RowsReachAmplitudeAndAttack) {
    const auto levelWith = [](const Settings& settings) {
        Synth synth(settings);
        synth.noteOn(69, 64);
        return synth.level(0.02);
    };
    EXPECT_NEAR(levelWith(row(1, "Vel", "Amp", 1)) - levelWith({}), -6.02, 0.01);
    EXPECT_NEAR(levelWith(row(1, "Constant", "Pan", 0.25)) - levelWith({}), 3.01, 0.01);
    EXPECT_NEAR(levelWith(row(1, "Constant", "Amp Attack", 0.75)), levelWith({{"AmpAttack", 0.5}}), 0.01);
}

TEST(SynthMatrix, AnOverflowLeavesTheSoundAsItWas) {
    Settings rows = row(1, "Constant", "Bus A", 1);
    for (int number = 2; number < 6; ++number) rows = rows + row(number, "Bus A", "Bus A", 1, "Exp", 1);
    Synth plain, wild(rows + row(6, "Bus A", "Bus A", 0) + row(7, "Bus A", "Cutoff", 1) + row(8, "Bus A", "Pitch", 1));
    for (Synth* synth : {&plain, &wild}) synth->noteOn(60);
    EXPECT_EQ(wild.hear(0.1), plain.hear(0.1));
}

TEST(SynthBase, ShowsTheUnitThatAppliesInEachInstance) {
    Synth plain,
        other(Settings{{"DelaySync", 1.}, {"AmpSync", 1.}, {"Mod4Sync", 1.}} + row(2, "-", "Pitch", 1, "X-Fade", 1) +
              row(3, "-", "Detune", 1, "Quantize", 1) + row(4, "-", "-", 1, "Lag", 1) + row(5, "-", "-", 1, "Wrap", 1));
    const std::tuple<const char*, const char*, const char*> cases[] = {
        {"Delay", "0.0ms", "0.00/16th"},   {"AmpDecay", "1.00s", "8.00/16th"}, {"FiltDecay", "1.00s", "1.00s"},
        {"Mod4Rate", "1.00Hz", "2T"},      {"ModAmount2", "0.0%", "6/6"},      {"ModDepth2", "0.0%", "+12.00semi"},
        {"ModAmount3", "0.0%", "32steps"}, {"ModDepth3", "0.0%", "+100.0%"},   {"ModAmount4", "0.0%", "infs"},
        {"ModAmount5", "0.0%", "10.00x"},
    };
    for (const auto& [key, first, second] : cases) {
        EXPECT_EQ(other.shown(key), second);
        EXPECT_EQ(plain.shown(key), first);
    }
}

TEST(Sampler, PlaysOneSampleAcrossTheKeysUntilItEnds) {
    Played sampler("Sampler");
    sampler.noteOn(60);
    EXPECT_EQ(sampler.voices(), 0);
    ASSERT_TRUE(sampler.setText("Content", toneFile("once.wav", 0, false)));
    sampler.noteOn(48);
    sampler.midi(MidiEvent::PitchBend, 0, 0);
    sampler.hear(0.02);
    const StereoSignal sound = sampler.render(4800);
    EXPECT_NEAR(fundamentalOf(sound[0], 48000), 220.5, 0.05);
    EXPECT_NEAR(levelDb(sound[0]) - levelDb(sound[1]), 6.02, 0.02);
    EXPECT_NEAR(sampler.secondsToSilence(), 0.09, 0.02);
}

TEST(Sampler, PlaysALegatoLineInTune) {
    Played sampler("Sampler", {{"Mono", 1.}, {"Legato", 1.}});
    ASSERT_TRUE(sampler.setText("Content", toneFile("tone.wav", 60)));
    for (const int key : {60, 64, 48, 67}) {
        sampler.noteOn(key);
        sampler.hear(0.02);
        EXPECT_NEAR(sampler.note(0.1), key + 9.04, 0.01);
    }
    sampler.noteOff(67);
    sampler.hear(0.02);
    EXPECT_NEAR(sampler.note(0.1), 57.04, 0.01);
}

TEST(Sampler, PlaysAMapAndTakesNoVoiceForAKeyWithoutAZone) {
    writeContent("keys.sfz", "<region> sample=" + toneFile("tone.wav", 60) +
                                 " lokey=60 hikey=72 pitch_keycenter=70 tune=50 <region> sample=tone.wav key=127 "
                                 "transpose=127 tune=10000");
    Played sampler("Sampler", {{"MaxPoly", "1"}});
    ASSERT_TRUE(sampler.setText("Content", "keys.sfz"));
    sampler.noteOn(72);
    sampler.noteOn(40);
    sampler.hear(0.5);
    EXPECT_NEAR(sampler.hertz(0.1), 441 * std::exp2(2.5 / 12), 0.1);
    sampler.noteOn(127);
    EXPECT_LT(peakOf(sampler.hear(0.1)), 1);
}

TEST(Sampler, NotesSoundOnWhileTheFileChangesOrIsMissing) {
    Played sampler("Sampler");
    sampler.setText("Content", toneFile("low.wav", 72));
    sampler.noteOn(60);
    EXPECT_FALSE(sampler.setText("Content", "later.wav"));
    EXPECT_NE(sampler.save().find("later.wav"), std::string::npos);
    EXPECT_TRUE(sampler.setText("Content", toneFile("later.wav", 48)));
    for (int block = 0; block < 4; ++block) sampler.hear(0.01), sampler.poll();
    EXPECT_NEAR(sampler.hertz(0.1), 220.5, 0.1);
    sampler.noteOff(60);
    sampler.secondsToSilence();
    sampler.noteOn(60);
    EXPECT_NEAR(sampler.hertz(0.1), 882, 0.5);
}

TEST(Sampler, SavesTheNamesAndStepsOfItsModulators) {
    Played sampler("Sampler"), loaded("Sampler");
    const std::string steps = little(1) + little(0) + little(0.5f) + little(1.0f);
    ASSERT_TRUE(sampler->setData(sampler.indexOf("Mod4Data"), steps.data(), 16));
    sampler.setText("AmpEnvName", "Organ");
    EXPECT_EQ(loaded.load(sampler.save()), "");
    EXPECT_TRUE(std::ranges::equal(askBytes(*loaded, loaded.indexOf("Mod4Data")), steps));
    EXPECT_EQ(askText(*loaded, loaded.indexOf("AmpEnvName")), "Organ");
}

}  // namespace
