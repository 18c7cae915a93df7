// Harmonizer, VocalDoubler and PitchShifter: taps that run through the input at another speed.
#include "engine/dsp/DelayRing.h"
#include "engine/modules/voice/pitch/CrossingPeriod.h"
#include "engine/modules/voice/pitch/MovingRead.h"
#include "tests/engine/modules/voice/tones.h"

using namespace Zov::N4;

namespace {

int voicesOf(RunningModule& module) {
    return module.instance->context().voices->activeCount();
}

TEST(Harmonizer, AnswersKeysAtTheirIntervalToMiddleC) {
    for (const int key : {53, 60, 67, 72})
        for (const float keyFormant : {0.7f, 1.0f}) {
            RunningModule choir("Harmonizer");
            choir.set("KeyFormant", keyFormant);
            choir.noteOn(key);
            const auto output = choir.process(saw(second / 2, 220))[1];
            EXPECT_NEAR(centsOff(secondHalf(output), transposed(220, key - 60)), 0, 17) << key;
        }
}

TEST(Harmonizer, FollowsSequencersAndTheBendWheel) {
    RunningModule choir("Harmonizer");
    MidiEvent hit = midiMessage(MidiEvent::Hit, 60, 100);
    hit.transposition = 3;
    choir.midi(hit);
    choir.midi(MidiEvent::PitchBend, 127, 127);  // two semitones
    EXPECT_NEAR(centsOff(secondHalf(choir.process(saw(second / 2, 220))[0]), transposed(220, 5)), 0, 17);
    choir.midi(MidiEvent::Controller, MidiController::AllNotesOff, 0);
    EXPECT_EQ(peakOf(secondHalf(choir.process(saw(second / 10, 220))[0])), 0);
    EXPECT_EQ(voicesOf(choir), 0);
}

TEST(Harmonizer, KeepsTheSoftestNoteAndTamesTheHighest) {
    RunningModule choir("Harmonizer");
    choir.noteOn(60, 1);
    choir.process(noise(1));
    EXPECT_EQ(voicesOf(choir), 1);
    choir.noteOn(127, 127);
    const StereoSignal steady{std::vector(second, 0.25f), std::vector(second, 0.25f)};  // never gives it a period
    EXPECT_LT(peakOf(choir.process(steady)), 0.5f);
    EXPECT_LT(peakOf(choir.process(noise(second / 2, 0.25f))), 0.7f);
}

TEST(Harmonizer, PassesItsTestToneThrough) {
    RunningModule choir("Harmonizer");
    choir.set("Test", 0.5f);
    choir.set("Thru", 0.5f);
    EXPECT_NEAR(toneDb(secondHalf(choir.render(second)[1]), 1000, second), -24.08, 0.1);
    EXPECT_FALSE(choir.isSilent());
}

TEST(CrossingPeriod, MeasuresAToneAndTakesNoPauseForAPeriod) {
    CrossingPeriod crossings;
    crossings.reset(second, 665.0f / second);
    const auto tone = sine(second / 4, 220)[0];
    for (int phrase = 0; phrase < 2; ++phrase) {
        for (const float x : tone) {
            crossings.process(x);
            ASSERT_LT(crossings.period(), 0.04 * second + 1);
        }
        EXPECT_NEAR(crossings.period(), second / 220.0, 0.01);
        for (int i = 0; i < second; ++i) crossings.process(0);
    }
}

TEST(MovingRead, ReadsAsThePlainRingDoes) {
    SoundRing history;
    DelayRing plain;
    history.resize(256, MovingRead::longestRead);
    plain.resize(255);
    const StereoSignal input = noise(300);
    for (const float x : input[0]) {
        history.push(x);
        plain.push(x);
    }
    for (const float deviation : {-0.27f, -0.01f, 0.0f, 0.02f, 0.31f})
        for (const float delay : {10.0f, 10.6f, 30.95f, 200.3f}) {
            const MovingRead read(history, history.now() - 32, delay, deviation);
            for (int i = 0; i < 32; ++i) {
                const float now = delay - deviation * static_cast<float>(i);
                EXPECT_NEAR(read.fourFrom(i / 4 * 4)[i % 4],
                            readRingInterpolated(plain, now, (1 + deviation) / 2, 31 - i), 1e-4);
            }
        }
}

TEST(VocalDoubler, PlacesAndWeighsItsVoices) {
    const struct {
        const char* voices;
        double left, right;
    } cases[] = {{"1", -17.7, 3.3}, {"4", -4, -4}, {"32", 5.1, 5.1}};
    for (const auto& [voices, left, right] : cases) {
        RunningModule group("VocalDoubler");
        for (const char* key : {"Pitch", "Delay", "LeadVol"}) group.set(key, 0);
        group.choose("VoiceNum", voices);
        const StereoSignal input = sine(second / 2, 200), output = group.process(input);
        EXPECT_NEAR(levelDb(secondHalf(output[0])) - levelDb(input[0]), left, 0.3);
        EXPECT_NEAR(levelDb(secondHalf(output[1])) - levelDb(input[0]), right, 0.3);
    }
}

TEST(VocalDoubler, SingsALittleOffWithoutClicksInAnyBlock) {
    RunningModule group("VocalDoubler", second, 8192);
    group.choose("VoiceNum", "1");
    group.set("LeadVol", 0);
    group.set("Pitch", 0.4f);  // 100 cents, and a quarter more by the speed
    const auto output = group.process(sine(3 * second, 220), 8192)[1];
    double lowest = 1000, highest = 0;
    for (int at = second / 2; at < 3 * second - 2200; at += 2200) {
        const double cents = centsOff(std::span(output).subspan(at, 2200), 220);
        lowest = std::min(lowest, cents);
        highest = std::max(highest, cents);
    }
    EXPECT_GT(lowest, 0);
    EXPECT_GT(highest - lowest, 20);
    EXPECT_LT(highest, 125);
    EXPECT_LT(largestStep(secondHalf(output)), 1.455 * 0.5 * 2 * std::numbers::pi * 240 / second);
}

TEST(VocalDoubler, StaysInTimeAfterPausesAndSingsToTheEnd) {
    RunningModule group("VocalDoubler");
    group.choose("VoiceNum", "16");
    group.set("LeadVol", 0);
    for (int phrase = 0; phrase < 6; ++phrase) {
        group.process(saw(second / 4, 200 + 20 * phrase));
        const auto pause = group.process(silence(second))[0];
        EXPECT_LT(peakOf(std::span(pause).subspan(second / 5)), 1e-4f) << phrase;  // 63 ms, and a few periods
    }
    group.set("Delay", 1);
    group.process(saw(5 * second, 110));
    EXPECT_GT(peakOf(std::span<const float>(group.render(second / 2)[0]).subspan(second / 4)), 0.01f);
}

TEST(VocalDoubler, EndsWithTheCountThatWasSetLast) {
    const auto levelAfter = [](std::vector<const char*> counts) {
        RunningModule group("VocalDoubler");
        for (const char* key : {"Pitch", "Delay", "LeadVol"}) group.set(key, 0);
        const auto output = processInPieces(group, sine(second, 200), 960, [&](int piece) {
            if (piece < std::ssize(counts)) group.choose("VoiceNum", counts[piece]);
        });
        EXPECT_LT(largestStep(output[0]), 0.06f);
        return levelDb(secondHalf(output[0]));
    };
    EXPECT_NEAR(levelAfter({"8", "4", "8"}), levelAfter({"8"}), 0.01);
    EXPECT_NEAR(levelAfter({"8", "4"}), levelAfter({"4"}), 0.01);
}

void setShift(RunningModule& shifter, float semitones) {
    shifter.set("Shift", (semitones + 48) / 96);
}

TEST(PitchShifter, ArrivesInTuneInEveryModeAndInLongBlocks) {
    for (const auto& [mode, hz] : {std::pair("Vocal", 500),
                                   {"Instrument", 500},
                                   {"Instrument", 82},
                                   {"Bass", 500},
                                   {"Beats", 500},
                                   {"Chords", 500}})
        for (const float shift : {-12.0f, -5.0f, 5.0f, 12.0f}) {
            RunningModule shifter("PitchShifter", second, 1536);
            shifter.choose("Mode", mode);
            shifter.process(silence(1536), 1536);
            setShift(shifter, shift);
            const auto output = shifter.process(saw(3 * second / 2, hz), 1536)[0];
            EXPECT_NEAR(centsOff(std::span(output).last(second / 4), transposed(hz, shift)), 0, 5)
                << mode << hz << ' ' << shift;
        }
}

TEST(PitchShifter, GetsNoLouderFarUp) {
    RunningModule shifter("PitchShifter");
    setShift(shifter, 48);
    const StereoSignal input = noise(second / 2);
    EXPECT_LT(levelDb(shifter.process(input)[0]), levelDb(input[0]));
}

TEST(PitchShifter, TurnsRoundWithoutADipAndSettlesAtNoDelay) {
    RunningModule shifter("PitchShifter");
    const StereoSignal steady{std::vector(second / 2, 0.5f), std::vector(second / 2, -0.25f)};
    setShift(shifter, 7);
    shifter.process(steady);
    for (const float shift : {-7.0f, 7.0f, 0.0f}) {
        setShift(shifter, shift);
        const StereoSignal output = shifter.process(steady);
        EXPECT_NEAR(std::ranges::min(output[0]), 0.5, 1e-4);
        EXPECT_NEAR(std::ranges::max(output[1]), -0.25, 1e-4);
    }
    EXPECT_NEAR(shifter.process(impulse(1))[0][0], 0.75 + 0.25 * 0.5, 1e-4);
}

TEST(PitchShifter, ChangesItsModeInADipOf20Milliseconds) {
    RunningModule shifter("PitchShifter");
    setShift(shifter, 5);
    const auto output = processInPieces(shifter, sine(second / 2, 220), second / 4, [&](int piece) {
        if (piece == 1) shifter.choose("Mode", "FSU");
    })[0];
    const auto change = std::span(output).subspan(second / 4);
    EXPECT_LT(peakOf(change.subspan(470, 20)), 0.02f);
    EXPECT_GT(peakOf(change.subspan(960, 960)), 0.4f);
    EXPECT_LT(largestStep(change), 0.025f);
}

}  // namespace
