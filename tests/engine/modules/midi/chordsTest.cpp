// What the chord parts are made of: naming, voicing, picking, patterns and their variations.
#include <numeric>

#include "engine/modules/midi/chords/ChordSeqRandomize.h"
#include "engine/modules/midi/chords/chordFiles.h"
#include "tests/engine/modules/midi/sequencerChecks.h"

using namespace Zov::N4;
using namespace Zov::N4::chords;

namespace {

Chord chordOf(const Numbers& keys, int nearKeys = 3) {
    HeldNotes held;
    for (const int key : keys) held.add(key);
    return recognise(held, 0, nearKeys);
}

// Places among the notes of a chord of `count`, as the codes play them one after the other.
Numbers picked(int count, const Numbers& codes, std::uint8_t strum = 1) {
    Voicing notes{};
    std::iota(notes.begin(), notes.begin() + count, 1);
    StepPicker picker;
    Noise noise;
    Numbers places;
    for (const int code : codes)
        for (const auto pick :
             picker.play({.code = static_cast<std::uint8_t>(code), .strum = strum}, notes, 0, {}, noise))
            places.push_back(pick.note - 1);
    return places;
}

}  // namespace

TEST(Chords, AreToldFromKeys) {
    const std::pair<Numbers, const char*> cases[] = {{{52, 55, 60}, "C"},
                                                     {{52, 55, 60, 62}, "C(add9)"},
                                                     {{60, 62}, "D7"},
                                                     {{61, 63}, "D#min"},
                                                     {{60, 65}, "C"},
                                                     {{62, 65}, "F7"},
                                                     {{64, 68, 72}, "Eaug"},
                                                     {{60, 61, 62}, "Dmin7"},
                                                     {{60, 64, 67, 69}, "C6"},
                                                     {{57, 60, 64, 67}, "Amin7"},
                                                     {{64, 67, 69, 72}, "Amin7"},
                                                     {{60, 63, 67, 69}, "Cmin6"},
                                                     {{63, 67, 69, 72}, "Amin7b5"},
                                                     {{60, 62, 67}, "Csus2"}};
    for (const auto& [keys, name] : cases) EXPECT_EQ(chordOf(keys).name(), name);
    EXPECT_EQ(chordOf({62, 65}, 2).name(), "D");

    for (int type = 0; type < chordTypeCount; ++type) {
        Numbers keys;
        for (int tone = 0; tone < 12; ++tone)
            if (chordTypes[type].tones() >> tone & 1) keys.push_back(55 + tone);
        EXPECT_EQ(chordOf(keys), (Chord{7, type}));
    }
}

TEST(Chords, AreMadeAndCorrectedByAScale) {
    constexpr ScaleMessage cMajor{0, 0};
    EXPECT_EQ(chordInScale(67, cMajor, 2, 1).name(), "G9");
    EXPECT_EQ(chordInScale(69, cMajor, 2, 1).name(), "Amin7");
    EXPECT_EQ(chordInScale(59, {1, 9}, 0, 0).name(), "Bdim");
    EXPECT_EQ(corrected({1, 1}, cMajor).name(), "Dmin");
    EXPECT_EQ(corrected({3, 0}, cMajor).name(), "Esus4");
    EXPECT_EQ(corrected({0, 0}, cMajor).name(), "C");
}

TEST(Chords, AreVoicedRisingAndWhole) {
    using enum ChordLayout;
    EXPECT_EQ(voicingOf(Wide, 18, 1), (Voicing{36, 43, 52, 64, 72, 82, 86}));
    EXPECT_EQ(voicingOf(Piano, 14, 2), (Voicing{36, 42, 51, 57, 60, 63, 66}));
    EXPECT_EQ(voicingOf(Guitar, 3, 1), (Voicing{0, 48, 55, 58, 63, 67}));
    EXPECT_EQ(voicingOf(Strings, 0, 2), (Voicing{52, 60, 0, 67}));
    EXPECT_EQ(voicingOf(Brass, 3, 0), (Voicing{43, 46, 48, 0, 51}));
    EXPECT_EQ(voicingOf(TwoNote, 2, 0), (Voicing{36, 46}));
    EXPECT_FALSE(voicingOf(Piano, 18, 1) || voicingOf(Guitar, 20, 1));
    for (int layout = 0; layout < 8; ++layout)
        for (int type = 0; type < chordTypeCount; ++type)
            for (int variant = 0; const auto notes = voicingOf(ChordLayout(layout), type, variant); ++variant) {
                SCOPED_TRACE(layout * 1000 + type * 10 + variant);
                unsigned tones = 0;
                for (int below = 0; const int note : *notes) {
                    if (note == 0) continue;
                    EXPECT_GT(note, std::exchange(below, note));
                    tones |= 1u << note % 12;
                }
                EXPECT_TRUE(ChordLayout(layout) >= ThreeNote || tones == chordTypes[type].tones());
            }
}

TEST(Chords, AreLedFromAnEarlierOne) {
    const Voicing c = *voicingOf(ChordLayout::Wide, 0, 0);
    EXPECT_EQ(voiceChord({7, 0}, {ChordLayout::Wide, 29}, c), (Voicing{31, 38, 47, 59, 67, 74, 83}));
    EXPECT_EQ(voiceChord({7, 0}, {ChordLayout::Wide, 29, false}, c), (Voicing{31, 38, 47, 55, 62, 71, 79}));
    EXPECT_EQ(voiceChord({7, 0}, {ChordLayout::Wide, 36}, c), (Voicing{43, 50, 59, 67, 74, 83, 91}));
}

TEST(StepPicker, FollowsTheCodes) {
    EXPECT_EQ(picked(4, {5, 8, 14}), (Numbers{1, 2, 3, 0, 0, 1, 2, 3}));
    EXPECT_EQ(picked(3, {5, 14, 75}, 2), (Numbers{2, 1, 2, 1, 0, 1, 2}));
    EXPECT_EQ(picked(7, {10, 12, 10, 12, 50, 60, 51, 60}), (Numbers{1, 4, 2, 5, 4, 5}));
    EXPECT_EQ(picked(4, {58, 60, 58, 60, 58, 60, 58, 60, 58, 60, 58, 60, 58, 60}), (Numbers{1, 2, 3, 2, 1, 0, 1}));
    EXPECT_EQ(picked(4, {38, 62, 66, 68, 70, 72}), (Numbers{3, 0, 3, 1, 3, 1, 3, 0, 3}));
    EXPECT_EQ(picked(4, {43, 60, 45, 60, 46, 60, 40, 96}), (Numbers{2, 1, 3, 0}));
    EXPECT_EQ(picked(3, {84, 90, 54, 95, 255}), Numbers{0});

    Numbers all(256);
    std::iota(all.begin(), all.end(), 0);
    for (int count = 0; count <= voiceCount; ++count)
        for (const int place : picked(count, all)) EXPECT_TRUE(place >= 0 && place < count);
}

TEST(ChordPattern, KeepsStepsOfOneCodeApart) {
    ChordPattern pattern;
    EXPECT_EQ(pattern.insertStep(1, 60, 100), 0);
    EXPECT_EQ(pattern.insertStep(0.9f, 60, 100), 0);
    EXPECT_EQ(pattern.insertStep(1.1f, 60, 100), -1);
    EXPECT_FLOAT_EQ(pattern.steps[0].end, 0.999f);
    pattern.setLength(1, 0);
    EXPECT_FLOAT_EQ(pattern.steps[1].end, 1.03f);
    pattern.setLength(1, 20);
    EXPECT_FLOAT_EQ(pattern.steps[1].end, 15.999f);
    EXPECT_EQ(pattern.moveStep(0, 2, 60), 1);
    EXPECT_FLOAT_EQ(pattern.steps[0].end, 1.9999f);
}

TEST(ChordPattern, IsRepeatedOnlyWhereItFits) {
    ChordPattern pattern{{1, 4}, {{0, 1, 8}, {1, 4, 14}}};
    pattern.copyToFourBars();
    ASSERT_EQ(pattern.count(), 6);
    EXPECT_TRUE(pattern.steps[5].start == 15 && pattern.steps[5].end < 16 && pattern.loop.end == 16);

    ChordPattern dense{{0, 1}};
    for (std::uint8_t code = 1; code <= 17; ++code) dense.insertStep(0, code, 100);
    dense.copyToFourBars();
    EXPECT_TRUE(dense.count() == 17 && dense.loop.end == 1);
}

TEST(ChordPattern, RefusesDamagedImages) {
    const Image image = ChordPattern{{0, 8}, {{0, 1, 8}, {2, 3, 8}}}.image();
    ASSERT_EQ(image.size(), 60u);
    for (std::size_t length = 0; length < image.size(); ++length)
        EXPECT_FALSE(ChordPattern::read({image.data(), length}));
    for (const float time : {NAN, 5.0f}) {
        Image damaged = image;
        std::memcpy(&damaged[16], &time, sizeof time);
        EXPECT_FALSE(ChordPattern::read(damaged));
    }
    EXPECT_EQ(ChordPattern::read(Image(12))->loop.end, 4) << "a loop without length";
}

TEST(ChordPattern, IsImportedFromAStepFile) {
    const Image file = fileOf(
        {{0, 0x90, 6, 90}, {1, 0x80, 6, 0}, {2, 0x90, 8, 80}, {2, 0x90, 60, 80}, {5, 0x80, 8, 0}, {5, 0x80, 60, 0}});
    EXPECT_EQ(importPattern(*readSequenceFile(file), 3).image(),
              (ChordPattern{{0, 6}, {{0, 0.03f, 6, 30}, {2, 6, 8, 80}, {2, 5, 60, 80}}}.image()));
}

TEST(ChordSeqRandomize, WritesPatternsThatFitAndDoNotOverlap) {
    Noise noise;
    ChordPattern pattern{{0, 16}};
    for (int round = 0; round < 100; ++round) {
        const Image before = pattern.image();
        ChordSeqRandomize{round % 4 == 3 ? 0.5f : 1, true, true, true}.apply(pattern, noise);
        ASSERT_TRUE(pattern.count() > 0 && pattern.count() <= 256);
        EXPECT_NE(pattern.image(), before);
        std::array<float, 256> ends{};
        for (const Step& step : pattern.steps) ASSERT_GE(step.start, std::exchange(ends[step.code], step.end));
    }
}

TEST(ChordSeqRandomize, KeepsToTripletsOrSixteenths) {
    Noise noise;
    for (const auto& [perBeat, grid] : {std::pair{3, 1.0 / 6}, {4, 0.25}}) {
        ChordPattern pattern;
        for (int i = 0; i < 4 * perBeat; ++i) pattern.insertStep(static_cast<float>(i) / perBeat, 8, 100);
        ChordSeqRandomize{1}.apply(pattern, noise);
        for (const Step& step : pattern.steps)
            EXPECT_TRUE(std::abs(std::remainder(step.start, grid)) < 1e-5 && step.start < 4);
    }
}
