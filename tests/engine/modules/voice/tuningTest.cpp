// AutoTune, VocalHarmonizer and PitchDetector: what stands on the period finder.
#include <algorithm>
#include <functional>
#include <numeric>

#include "engine/dsp/StateVariable.h"
#include "engine/modules/voice/pitch/Harmony.h"
#include "tests/engine/modules/voice/tones.h"

using namespace Zov::N4;

namespace {

float tuneMeter(RunningModule& module) {
    return ask<float>(*module, fourCharCode("tune")).value();
}
std::string shownText(RunningModule& module) {
    return askText(*module, fourCharCode("gTxt"));
}

TEST(AutoTune, BringsASteadyToneToItsNoteWithinACent) {
    const struct {
        const char *range, *key, *scale;
        double sung, wanted;
    } cases[] = {
        {"Mid", "A", "Chromatic", 446.6, 440},
        {"Mid", "A", "Chromatic", 580, transposed(440, 5)},  // the range's very end
        {"Very Low", "A", "Chromatic", 64, transposed(55, 3)},
        {"Very High", "A", "Chromatic", 900, 880},
        {"Mid", "C", "Major", transposed(220, 3.8), transposed(220, 3)},
        {"Mid", "C", "Major", transposed(220, 4.2), transposed(220, 5)},
        {"Mid", "A", "Root", 280, 220},
    };
    for (const auto& [range, key, scale, sung, wanted] : cases) {
        RunningModule tuner("AutoTune");
        tuner.choose("Range", range);
        tuner.choose("Key", key);
        tuner.choose("Scale", scale);
        EXPECT_NEAR(centsOff(secondHalf(tuner.process(saw(second, sung))[1]), wanted), 0, 1) << sung;
    }
}

TEST(AutoTune, ShowsItsCorrectionAndFollowsTheReference) {
    RunningModule tuner("AutoTune");
    tuner.choose("Scale", "Chromatic");
    EXPECT_EQ(tuneMeter(tuner), 0.5f);
    EXPECT_NEAR(centsOff(secondHalf(tuner.process(saw(second, 225))[0]), 220), 0, 1);
    EXPECT_NEAR(tuneMeter(tuner), 0.11, 0.005);
    tuner.set("Reference", 1);
    EXPECT_NEAR(centsOff(secondHalf(tuner.process(saw(second, 225))[0]), 230), 0, 1);
}

TEST(AutoTune, TakesAVibratoOutOrLeavesItByItsRetuneTime) {
    const auto vibratoLeft = [](float retuneTime) {
        RunningModule tuner("AutoTune");
        tuner.choose("Scale", "Chromatic");
        tuner.set("RetuneTime", retuneTime);
        const auto output = tuner.process(saw(second, 220, 35))[0];
        double largest = 0;
        for (int at = second / 2; at < second - 1100; at += 400)
            largest = std::max(largest, std::abs(centsOff(std::span(output).subspan(at, 1100), 220)));
        return largest;
    };
    EXPECT_LT(vibratoLeft(0), 10);
    EXPECT_NEAR(vibratoLeft(1), 35, 4);
}

TEST(AutoTune, LetsNoiseThroughAtItsLevel) {
    RunningModule tuner("AutoTune");
    const StereoSignal input = noise(second / 2);
    EXPECT_NEAR(levelDb(secondHalf(tuner.process({input[0], input[0]})[0])), levelDb(input[0]), 2);
}

// Only the first voice, hard left, without its drift in pitch.
void soloFirstVoice(RunningModule& choir) {
    for (const char* key : {"LeadVol", "On2", "On3", "On4", "TuneHumanize"}) choir.set(key, 0);
    choir.set("HarmVol", 1);
}

TEST(VocalHarmonizer, StaysInItsKey) {
    for (const auto& [lead, third, fifthBelow] : {std::array{7, 10, 2}, {10, 14, 5}}) {  // E and G in E minor
        RunningModule choir("VocalHarmonizer");
        for (const char* key : {"LeadVol", "On2", "On3", "TuneHumanize"}) choir.set(key, 0);
        const StereoSignal output = choir.process(saw(second, transposed(220, lead)));
        EXPECT_NEAR(centsOff(secondHalf(output[0]), transposed(220, third)), 0, 5);
        EXPECT_NEAR(centsOff(secondHalf(output[1]), transposed(220, fifthBelow)), 0, 5);
    }
}

TEST(VocalHarmonizer, LeavesNoScale) {
    for (int scale = 0; scale < std::ssize(scaleNameType.valueNames()); ++scale)
        for (const std::string& note : Harmony::scaleNotes.valueNames())
            for (int lead = 0; lead < 12; ++lead) {
                const KeyAndScale key{.scale = scale};
                const Harmony harmony(Harmony::Scale, Harmony::scaleNotes.valueFromText(note, -1));
                const int sung = lead + static_cast<int>(harmony.shiftFor(static_cast<float>(lead), {key}));
                EXPECT_EQ(key.stepToScale(sung), 0) << scaleNameType.valueNames()[scale] << ' ' << note << ' ' << lead;
                EXPECT_TRUE((sung - lead) * harmony.interval > 0 || note == "Unison")
                    << scaleNameType.valueNames()[scale] << ' ' << note << ' ' << lead;
            }
}

TEST(VocalHarmonizer, SingsEveryIntervalInTuneAndWithoutRoughness) {
    for (const int interval : {-19, -12, -5, 4, 7, 12, 19}) {
        SCOPED_TRACE(interval);
        RunningModule choir("VocalHarmonizer");
        soloFirstVoice(choir);
        choir.choose("Mode1", "Chroma");
        choir.set("Note1", static_cast<float>(24 - interval) / 48);
        const auto output = choir.process(saw(second, 196))[0];
        const auto settled = secondHalf(output);
        const double hz = transposed(196, interval);
        EXPECT_NEAR(centsOff(settled, hz), 0, 5);
        for (const double below : {hz / 2, hz / 3, 2 * hz / 3})
            EXPECT_LT(toneDb(settled, below, second), toneDb(settled, hz, second) - 45) << below;
        EXPECT_NEAR(std::reduce(settled.begin(), settled.end()) / settled.size(), 0, 0.002) << "an offset";
    }
}

TEST(VocalHarmonizer, SingsInTuneToABass) {
    for (const double lead : {65.56, 68.94}) {
        RunningModule choir("VocalHarmonizer");
        soloFirstVoice(choir);
        choir.choose("Range", "Very Low");
        choir.choose("Mode1", "Chroma");
        choir.choose("Note1", "+4");
        EXPECT_NEAR(centsOff(secondHalf(choir.process(saw(second, lead))[0]), transposed(lead, 4)), 0, 5);
    }
}

TEST(VocalHarmonizer, FollowsAVowelThatLeapsDown) {
    RunningModule choir("VocalHarmonizer");
    soloFirstVoice(choir);
    choir.choose("Mode1", "Chroma");
    choir.choose("Note1", "+4");
    const auto vowel = [](double hz) {  // with a formant at 535 Hz
        StateVariable formant;
        StereoSignal sound = saw(second, hz);
        for (int i = 0; i < second; ++i) {
            formant.process(sound[0][i], 0.07f, 0.15f);
            sound[0][i] = sound[1][i] = formant.low;
        }
        return sound;
    };
    choir.process(vowel(220));
    EXPECT_NEAR(centsOff(secondHalf(choir.process(vowel(131))[0]), transposed(131, 4)), 0, 5);
}

TEST(VocalHarmonizer, ChoosesItsNoteByMode) {
    constexpr int c = 63, cMajor = 9, aMinor = 1, dSus4 = 17;
    const struct {
        Harmony::Mode mode;
        const char* note;
        int chord;
        float shift;
    } cases[] = {
        {Harmony::Scale, "3rd+", -1, 4},
        {Harmony::Scale, "Oct-", -1, -12},
        {Harmony::Chroma, "0", -1, 0},
        {Harmony::Fixed, "A4", -1, -3.25f},
        {Harmony::Triad, "Highest", -1, 0},
        {Harmony::Triad, "Highest", cMajor, -12},
        {Harmony::Triad, "Low", cMajor, 4},
        {Harmony::Triad, "High", aMinor, -3},
        {Harmony::Triad, "Lower", dSus4, 7},
        {Harmony::Root, "0", -1, 0},
        {Harmony::Root, "0", cMajor, -12},
        {Harmony::Root, "+1", aMinor, -14},
        {Harmony::RootAndScale, "+1", aMinor, -13},
    };
    for (const auto& [mode, note, chord, shift] : cases) {
        const Harmony harmony(mode, Harmony::notesOf(mode).valueFromText(note, -1));
        EXPECT_EQ(harmony.shiftFor(c + 0.25f, {.scale = {7, 1}, .chord = chord, .rootSplit = 7}), shift)
            << mode << note;
    }
}

TEST(VocalHarmonizer, KeepsTheLastChordThatWasPlayed) {
    RunningModule choir("VocalHarmonizer");
    soloFirstVoice(choir);
    choir.choose("Mode1", "Triad");
    choir.choose("Note1", "Low");
    EXPECT_NEAR(centsOff(secondHalf(choir.process(saw(second / 2, 220))[0]), 220), 0, 5);
    for (const int key : {60, 64, 67}) choir.noteOn(key);
    choir.midi(MidiEvent::Controller, MidiController::AllNotesOff, 0);
    EXPECT_EQ(shownText(choir), "C-Maj");
    EXPECT_NEAR(centsOff(secondHalf(choir.process(saw(second, 220))[0]), transposed(220, 3)), 0, 5);
}

TEST(VocalHarmonizer, ShowsNotesAndDelaysByItsOwnModes) {
    RunningModule choir("VocalHarmonizer"), other("VocalHarmonizer");
    const auto text = [](RunningModule& module, const char* key, float x) {
        return module->getParameterInfo(module.indexOf(key))->type->getValueText(x);
    };
    for (const auto& [mode, note] : {std::pair{"Chroma", "+7"}, {"Fixed", "A#4"}, {"Triad", "High"}, {"Root", "+7"}}) {
        choir.choose("Mode2", mode);
        EXPECT_EQ(text(choir, "Note2", 0.36f), note);
    }
    choir.set("Sync", 0);
    EXPECT_EQ(text(choir, "Delay4", 0.5f), "250.0");
    EXPECT_EQ(text(other, "Delay4", 0.5f), "1/8");
    EXPECT_EQ(text(other, "Note2", 0.36f), "3rd+");
}

TEST(VocalHarmonizer, SingsAShortNoteAfterItsWholeDelay) {
    for (const auto& [tempo, seconds] : {std::pair{80, 3}, {60, 2}}) {  // four seconds are halved
        RunningModule choir("VocalHarmonizer");
        soloFirstVoice(choir);
        choir.choose("Delay1", "4/4");
        choir.setTempo(tempo);
        choir.process(saw(second / 10, 220));
        const auto rest = choir.ringOut(4 * second)[0];
        const auto first = std::ranges::find_if(rest, [](float x) { return std::abs(x) > 0.01f; }) - rest.begin();
        EXPECT_NEAR(first + second / 10, seconds * second + 900, 300);  // the voice itself is 19 ms late
        EXPECT_TRUE(choir.isSilent());
    }
}

TEST(VocalHarmonizer, EqualisesTheHarmoniesAlone) {
    const auto levels = [](float equaliserOn) {
        RunningModule choir("VocalHarmonizer");
        soloFirstVoice(choir);
        choir.set("LeadVol", 1);
        choir.choose("Note1", "5th+");
        choir.process(silence(512));  // what is set now has to glide
        choir.set("EQOn", equaliserOn);
        choir.set("EQLow", 1);
        choir.choose("EQLowF", "330");
        const auto output = choir.process(sine(second, 220))[0];
        return std::pair(toneDb(secondHalf(output), 220, second), toneDb(secondHalf(output), 329.63, second));
    };
    const auto off = levels(0), on = levels(1);
    EXPECT_NEAR(on.first - off.first, 0, 0.05);
    EXPECT_NEAR(on.second - off.second, 12, 0.1);
}

TEST(PitchDetector, NamesANoteAndLeavesItAlone) {
    const struct {
        float rate;
        double hz;
        const char* start;
    } cases[] = {
        {44100, 440, "A4 +"}, {48000, 440, "A4 +"}, {96000, 260, "C4 +-10.8 (260.0"}, {48000, 248, "B3 +7.4 ("}};
    for (const auto& [rate, hz, start] : cases) {
        RunningModule tuner("PitchDetector", rate);
        EXPECT_EQ(shownText(tuner), "--");
        const StereoSignal input = sine(second / 2, hz, 0.3f, rate);
        EXPECT_EQ(tuner.process(input, 16), input);
        const std::string text = shownText(tuner);
        EXPECT_TRUE(text.starts_with(start)) << text;
        EXPECT_NEAR(std::stod(text.substr(text.find('(') + 1)), hz, 0.01);
        EXPECT_NEAR(tuneMeter(tuner), (hz - 100) / 500, 0.001);
        tuner.ringOut(second);
        EXPECT_EQ(shownText(tuner), "--");
        EXPECT_EQ(tuneMeter(tuner), 0.5f);
    }
}

TEST(PitchDetector, FindsTheOctaveOfEveryToneAlsoAfterALeap) {
    for (int note = 0; note < 12; ++note) {
        RunningModule tuner("PitchDetector");
        for (const int octave : {0, 12, 0}) {
            const double hz = transposed(140, note + octave);
            tuner.process(saw(second, hz));
            EXPECT_NEAR(100 + 500 * tuneMeter(tuner), hz, 0.5);
        }
    }
}

TEST(PitchDetector, FindsAVoiceBelowItsStrongOvertoneUpToTheEndOfItsRange) {
    for (const double hz : {410, 583, 590}) {
        RunningModule tuner("PitchDetector");
        StereoSignal voice = sine(second, 2 * hz, 0.3f);
        const StereoSignal fundamental = sine(second, hz, 0.035f);
        for (int side = 0; side < 2; ++side)
            std::ranges::transform(voice[side], fundamental[side], voice[side].begin(), std::plus());
        tuner.process(voice);
        EXPECT_NEAR(100 + 500 * tuneMeter(tuner), hz, 0.5);
    }
}

TEST(PitchDetector, FindsNoNoteInNoiseOrOutsideItsRange) {
    const auto notesFound = [](const char* range, const StereoSignal& input) {
        RunningModule tuner("PitchDetector");
        tuner.choose("Range", range);
        int found = 0;
        processInPieces(tuner, input, 960, [&](int) { found += shownText(tuner) != "--"; });
        return found;
    };
    EXPECT_LT(notesFound("Mid", noise(960 * 200)), 12);
    EXPECT_EQ(notesFound("Very High", sine(960 * 50, 103)), 0);
    for (const double hz : {640.0, 659.3, 880.0, 2093.0}) EXPECT_EQ(notesFound("Mid", saw(960 * 50, hz)), 0) << hz;
}

}  // namespace
