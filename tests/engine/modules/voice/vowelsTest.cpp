// Vocoder, TalkBox and VocalSynth: a mouth put on another sound.
#include "engine/modules/voice/vowels/PhonemeQueue.h"
#include "tests/engine/modules/voice/tones.h"

using namespace Zov::N4;

namespace {

TEST(Vocoder, SingsTheCarrierAtItsLevelUnderBothNames) {
    const auto modulator = saw(second, 120)[0], carrier = saw(second, 196)[0];
    for (const auto& [mode, level] : {std::pair{"Analog", -17.1}, {"Digital", -12.7}}) {
        RunningModule vocoder("Vocoder"), swapped("MIDIVocoder");
        for (RunningModule* module : {&vocoder, &swapped}) {
            module->choose("Mode", mode);
            module->set("VocHigh", 0);
        }
        swapped.choose("Modulator", "Right");
        const StereoSignal output = vocoder.process({modulator, carrier});
        EXPECT_NEAR(levelDb(secondHalf(output[0])), level, 0.5);
        EXPECT_GT(toneDb(secondHalf(output[0]), 5 * 196, second), toneDb(secondHalf(output[0]), 8 * 120, second) + 20);
        EXPECT_EQ(swapped.process({carrier, modulator})[1], output[0]);
        EXPECT_LT(levelDb(secondHalf(vocoder.process({silence(second)[0], carrier})[0])), -80);
    }
}

TEST(Vocoder, PutsTheModulatorsFormantWhereTheShiftSays) {
    for (const char* mode : {"Analog", "Digital"})
        for (const auto& [shift, hz] : {std::pair{0.0f, 500.0}, {0.5f, 1000.0}, {1.0f, 2000.0}}) {
            RunningModule vocoder("Vocoder");
            vocoder.choose("Mode", mode);
            vocoder.set("Bands", 1);
            vocoder.set("Formant", shift);
            const auto output = vocoder.process({sine(second / 2, 1000)[0], noise(second / 2)[0]})[0];
            const double loudest = std::ranges::max(bands(output, second), {}, &Band::db).hz;
            EXPECT_NEAR(std::log2(loudest / hz), 0, 0.2) << mode << shift;
        }
}

TEST(Vocoder, HoldsItsBandsAtFullReleaseUntilTheModeChanges) {
    RunningModule vocoder("Vocoder");
    vocoder.set("Release", 1);
    vocoder.set("VocHigh", 0);
    const auto carrier = saw(second / 2, 196)[0], none = silence(second / 2)[0];
    const double open = levelDb(secondHalf(vocoder.process({saw(second / 2, 120)[0], carrier})[0]));
    EXPECT_NEAR(levelDb(secondHalf(vocoder.process({none, carrier})[0])), open, 1);
    vocoder.choose("Mode", "Digital");
    vocoder.process(silence(64));
    vocoder.choose("Mode", "Analog");
    EXPECT_LT(levelDb(secondHalf(vocoder.process({none, carrier})[0])), open - 60);
}

TEST(TalkBox, SaysAhAtEveryRate) {
    for (const float rate : {48000.0f, 96000.0f})
        for (const auto& [hz, gain] : {std::pair{250, -1.1}, {750, 13.2}, {1200, 5.7}, {2000, -16.9}}) {
            RunningModule box("TalkBox", rate);
            const StereoSignal input = sine(static_cast<int>(rate / 2), hz, 0.1f, rate);
            EXPECT_NEAR(levelDb(secondHalf(box.process(input)[1])) - levelDb(input[1]), gain, 1)
                << hz << " at " << rate;
        }
}

float vowelOf(RunningModule& box) {
    return ask<float>(*box, 12).value();
}

TEST(TalkBox, FollowsTheSongAlsoBeforeItsStart) {
    for (const double start : {-7.0, 0.0, 13.0}) {
        RunningModule box("TalkBox");
        box.set("LfoSync", 1);
        box.choose("LfoRate", "4");
        box.choose("LfoWave", "Tri");
        box.set("LfoDepth", 0.75f);  // a quarter of the cycle of vowels
        box.jumpTo(start);
        for (const double triangle : {0.5, 1.0, 0.5, 0.0}) {
            box.process(noise(second / 8));
            EXPECT_NEAR(vowelOf(box), 0.3 + 0.25 * triangle, 0.002) << start;
        }
    }
}

TEST(TalkBox, DrawsTwiceInEachCycleOfSampleAndHold) {
    for (const float sync : {0.0f, 1.0f}) {
        RunningModule box("TalkBox");
        box.set("LfoSync", sync);
        box.choose("LfoRate", sync > 0 ? "2" : "1");  // once a second either way
        box.choose("LfoWave", "S&H");
        box.set("LfoDepth", 1);
        int draws = 0;
        float last = vowelOf(box);
        processInPieces(box, noise(9 * second / 4), 32, [&](int) {
            const float vowel = vowelOf(box);
            draws += std::exchange(last, vowel) != vowel;
        });
        EXPECT_EQ(draws, 4);
    }
}

TEST(TalkBox, StandsAtItsEnvelopeDepthUntilSoundComes) {
    RunningModule box("TalkBox");
    box.set("EnvDepth", 0.75f);
    box.set("EnvAttack", 0);
    box.set("EnvRelease", 0);
    box.process(noise(second / 4, 0.005f));
    EXPECT_NEAR(vowelOf(box), 0.55, 0.001);
    box.process(noise(second / 4));
    EXPECT_NEAR(vowelOf(box), 0.3, 0.001);
}

// "name/glide@ms" for each step.
std::string spoken(const std::string& text, std::optional<int> stopMs = {}) {
    PhonemeQueue queue;
    queue.reset(1000);
    queue.takeDue();
    for (const PhonemeStep& step : parseSequence(text)) queue.add(step, stopMs);
    std::string steps;
    for (int ms = 0; !queue.isEmpty(); ms += queue.advance(1000))
        while (const auto step = queue.takeDue())
            steps +=
                phonemes[step->phoneme].name + ("/" + std::to_string(step->glide) + "@" + std::to_string(ms) + " ");
    return steps;
}

TEST(PhonemeQueue, SpeaksAText) {
    const std::pair<const char*, const char*> cases[] = {
        {"", ""},
        {"l 10 80 ah 25 0", "l/0@0 ah/25@80 "},
        {"ee5\n40\xA0m 99 7 r", "ee/0@0 m/10@40 r/30@47 "},
        {"13 5 40 2", "ee/0@0 oo/25@40 "},  // numbers for names; the second glide is the default's
        {"a 0 100 t 3 20 o 9 0", "a/0@0 STOP/120@100 t/3@150 t/0@213 o/9@233 "},
        {"b 3 0 s 4 0", "oo/0@0 b/3@0 b/0@14 y/0@14 s/4@14 s/0@123 "},
        {"a 0 99999999999 what 0 0 77 0 5", "a/0@0 STOP/120@60000 "},
    };
    for (const auto& [text, steps] : cases) EXPECT_EQ(spoken(text), steps);
    EXPECT_EQ(spoken("t 0 0", 200), "t/0@0 t/0@200 ");

    std::string endless;
    for (int i = 0; i < 100; ++i) endless += "s 0 0 ";
    EXPECT_EQ(std::ranges::count(spoken(endless), '@'), 63 * 3);
}

struct VocalSynth : testing::Test {
    // The notes from 67 up that the first child was told to start.
    std::vector<std::pair<int, std::int64_t>> consonants() const {
        std::vector<std::pair<int, std::int64_t>> notes;
        for (const auto& [frame, listener, event] : singer.noteStarts())
            if (listener == 0 && event.data1 >= 67) notes.emplace_back(event.data1, frame);
        return notes;
    }
    using Notes = std::vector<std::pair<int, std::int64_t>>;

    RunningModule singer{RunningModule::withListeners("VocalSynth", 2)};
};

TEST_F(VocalSynth, SingsLaOnEachPhraseAndFallsSilent) {
    singer.set("Fricatives", 0);
    singer.noteOn(48);
    singer.render(second / 4);
    singer.noteOn(50);  // legato
    singer.noteOff(48);
    EXPECT_GT(levelDb(singer.render(second / 4)[1]), -30);
    EXPECT_FALSE(singer.isSilent());
    EXPECT_EQ(consonants(), (Notes{{84, 0}, {76, 3840}}));
    EXPECT_EQ(singer.noteStarts().back().event.data1, 50);

    singer.noteOff(50);
    singer.render(second / 10);
    EXPECT_LT(peakOf(singer.render(second / 10)), 1e-4f);
    EXPECT_TRUE(singer.isSilent());
    EXPECT_EQ(singer.heldNotes(), 0);

    singer.heard.clear();
    singer.midi(MidiEvent::Hit, 48, 100);
    singer.render(100);
    singer.midi(MidiEvent::Controller, MidiController::AllNotesOff, 0);
    singer.render(100);
    singer.noteOn(52);
    singer.render(100);
    EXPECT_EQ(consonants(), (Notes{{84, singer.now - 300}, {84, singer.now - 100}}));
}

TEST_F(VocalSynth, ShapesItsVoiceByTheVowelOfAKeyOrItsText) {
    singer.set("Fricatives", 0);
    const auto brightness = [&] {
        const auto output = singer.render(second / 2)[0];
        return toneDb(secondHalf(output), 22 * 110, second) - toneDb(secondHalf(output), 8 * 110, second);
    };
    singer.noteOn(45);
    const double ah = brightness();
    singer.noteOn(79 + phonemeNamed("ee"));
    const double ee = brightness();
    EXPECT_GT(ee, ah + 20);
    for (const auto& heard : singer.noteStarts()) EXPECT_TRUE(heard.listener == 0 || heard.event.data1 == 45);

    singer.noteOff(45);
    singer.setText("PhonemeSequence", "ee 0 0");
    singer.noteOn(45);
    EXPECT_NEAR(brightness(), ee, 0.1);
}

TEST_F(VocalSynth, StaysWithoutWordsWhenItIsSavedAndLoaded) {
    singer.setText("PhonemeSequence", "");
    singer.load(singer.save());
    singer.noteOn(48);
    singer.render(second / 4);
    EXPECT_EQ(consonants(), Notes{});
}

TEST_F(VocalSynth, CutsItsBlocksWithoutMovingTheInputOrTheSongForItsChildren) {
    const auto sung = [](int block) {
        RunningModule voiced(
            "<N4Part Type='VocalSynth' Children='3'><PhonemeSequence>ah 0 123 oo 0 124 ee</PhonemeSequence></N4Part>"
            "<N4Part Type='Chorus'/><N4Part Type='AudioInputSynth'/><N4Part Type='TranceGate'/>");
        voiced.noteOn(48);
        return voiced.process(saw(second / 2, 220), block)[0];
    };
    const auto whole = sung(512);
    auto difference = sung(1);
    std::ranges::transform(difference, whole, difference.begin(), std::minus());
    EXPECT_LT(peakOf(difference), 0.001f);
}

TEST_F(VocalSynth, KeepsItsSidesApartOnlyInStereo) {
    for (const float stereo : {0.0f, 1.0f}) {
        RunningModule voiced(
            "<N4Part Type='VocalSynth' Children='3'/><N4Part Type='Chorus'/><N4Part Type='Listener'/><N4Part "
            "Type='Chorus'/>");
        voiced.set("Stereo", stereo);
        voiced.noteOn(48);
        const StereoSignal output = voiced.render(second / 4);
        EXPECT_GT(peakOf(output), 0.01f);
        EXPECT_EQ(output[0] == output[1], stereo == 0);
    }
}

}  // namespace
