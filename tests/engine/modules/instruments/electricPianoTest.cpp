#include "tests/engine/modules/instruments/playing.h"

namespace {

constexpr char type[] = "ElectricPianoModel";

TEST(ElectricPiano, BarksWhenHitHardAndDiesAway) {
    Played soft(type), hard(type);
    soft.noteOn(72, 30);
    hard.noteOn(72, 127);
    EXPECT_GT(hard.harmonic(5, hertzOfNote(48), 0.1), soft.harmonic(5, hertzOfNote(48), 0.1) + 40);

    Played held(type);
    held.noteOn(60, 127);
    held.hear(0.01);
    EXPECT_EQ(ask<std::int32_t>(*held, DataKey::Activity), 16);
    EXPECT_NEAR(held.secondsToSilence(), 5.4, 0.06);
    EXPECT_EQ(ask<std::int32_t>(*held, DataKey::Activity), 0);
}

TEST(ElectricPiano, StartsWithoutAThump) {
    Played piano(type, {{"PickupType", 1.}, {"PickupHeight", 0.3}});
    piano.noteOn(84, 5);
    EXPECT_LT(peakOf(piano.hear(0.005)), 2 * peakOf(piano.hear(0.01)));
}

TEST(ElectricPiano, TheBellFollowsTheBendAndItsKeytrack) {
    const Played::Settings bell = {{"PickupOn", 0.}, {"BellMix", 1.}, {"BellDecay", 1.}, {"BellTune", "24"}};
    Played piano(type, bell);
    piano.midi(MidiEvent::PitchBend, 127, 127);
    piano.noteOn(72);
    EXPECT_NEAR(piano.note(0.1), 74, 0.02);

    Played tilted(type, bell + Played::Settings{{"BellKeytrack", 1.}});
    tilted.noteOn(100);
    EXPECT_EQ(peakOf(tilted.hear(0.1)), 0);
}

TEST(ElectricPiano, StaysInBoundsAtBothEndsOfTheKeyboard) {
    Played piano(type, {{"NoiseMix", 1.}, {"NoiseFreq", 1.}, {"NoiseFreqKeytrack", 1.}, {"PickupKeytrack", 1.}});
    for (const int note : {12, 24, 127}) {
        piano.reset();
        piano.noteOn(note, 127);
        EXPECT_LT(peakOf(piano.hear(0.5)), 10) << note;
    }
}

TEST(ElectricPiano, TheTremoloMovesItsOwnSoundAlone) {
    Played piano(type, {{"TremoloDepth", 1.}, {"TremoloRate", "4"}, {"Decay", 1.}});
    piano.noteOn(84);
    const StereoSignal own = piano.render(48000);
    const auto balanceAt = [&](int frame) {
        return levelDb(std::span(own[0]).subspan(frame, 1200)) - levelDb(std::span(own[1]).subspan(frame, 1200));
    };
    EXPECT_GT(balanceAt(34000), 20);
    EXPECT_LT(balanceAt(46000), -20);

    piano.jumpTo(0);
    piano.reset();
    piano.noteOn(84);
    const StereoSignal before = noise(48000), both = piano.process(before);
    for (int i = 0; i < 48000; ++i) ASSERT_NEAR(both[0][i], before[0][i] + own[0][i], 1e-6f) << i;
}

TEST(ElectricPiano, ShowsItsValues) {
    Played piano(type, {{"Attack", 0.25}, {"PickupType", 0.75}});
    EXPECT_EQ(piano.shown("Attack"), "50% Hard");
    EXPECT_EQ(piano.shown("PickupType"), "50% El-Mag.");
    EXPECT_EQ(piano.shown("TremoloRate"), "8");
    piano.setAll({{"Attack", 1.}, {"PickupType", 0.}, {"TremoloSync", 0.}});
    EXPECT_EQ(piano.shown("Attack"), "100% Soft");
    EXPECT_EQ(piano.shown("PickupType"), "El-Static");
    EXPECT_EQ(piano.shown("TremoloRate"), "5.45Hz");
}

}  // namespace
