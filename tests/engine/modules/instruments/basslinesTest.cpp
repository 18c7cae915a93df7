#include "tests/engine/modules/instruments/playing.h"

namespace {

// An open filter that stands still.
const Played::Settings plainVintage = {{"Cutoff", 1.}, {"Reso", 0.}, {"EnvMod", 0.}};
const Played::Settings plainMKII = {{"Cutoff", 1.}, {"Reso", 0.}, {"EnvMod", 0.5}, {"AmpDecay", 1.}};

TEST(Basslines, SlideBetweenHeldNotesWithoutANewAttack) {
    for (const auto& [type, below] : {std::pair{"VintageBassline", 36}, {"BasslineMKII", 24}}) {
        Played bass(type, {{"Glide", 0.8}, {"EnvMod", 0.8}, {"Reso", 0.}});
        bass.noteOn(84);
        const double fresh = bass.harmonic(8, hertzOfNote(84 - below), 0.1);
        bass.hear(0.6);
        bass.noteOn(96);
        const double early = bass.note(0.04) + below;
        EXPECT_TRUE(early > 85 && early < 90) << type << " " << early;
        bass.hear(1);
        EXPECT_NEAR(bass.note(0.1) + below, 96, 0.05) << type;
        bass.noteOff(96);
        bass.hear(1);
        EXPECT_LT(bass.harmonic(8, hertzOfNote(84 - below), 0.1), fresh - 6) << type;
        EXPECT_NEAR(bass.note(0.1) + below, 84, 0.05) << type;
    }
}

TEST(Basslines, WavesHaveTheirHarmonics) {
    const struct {
        const char* type;
        Played::Settings settings;
        double harmonic, lowest, highest;  // dB over the fundamental
    } cases[] = {
        {"VintageBassline", {{"Wave", 0.5}}, 2, -6.5, -5},
        {"VintageBassline", {{"Wave", 1.}}, 2, -200, -50},
        {"VintageBassline", {{"Wave", 0.}}, 2, 3, 4.5},
        {"VintageBassline", {{"Sub", 1.}}, 0.5, -4, 3},
        {"BasslineMKII", {{"Wave", 0.375}}, 2, -6.5, -5.5},
        {"BasslineMKII", {{"Wave", 0.75}}, 2, -200, -50},
        {"BasslineMKII", {{"Wave", 1.}}, 3, -200, -45},
        {"BasslineMKII", {{"Wave", 0.375}, {"Fifth", 1.}}, 1.5, -0.5, 0.5},
        {"BasslineMKII", {{"Wave", 1.}, {"Sub", 0.2}}, 0.5, -17.5, -16.5},
        {"BasslineMKII", {{"Wave", 0.375}, {"EQGain", 0.125}, {"EQFreq", std::log(5) / std::log(240)}}, 5, -9, -7.5},
        {"BasslineMKII", {{"Wave", 1.}, {"Drive", 1.}, {"DriveType", "Clip"}}, 3, -10.5, -9},
    };
    for (const auto& [type, settings, harmonic, lowest, highest] : cases) {
        const bool vintage = type == std::string("VintageBassline");
        Played bass(type, (vintage ? plainVintage : plainMKII) + settings);
        bass.noteOn(vintage ? 93 : 81);
        bass.hear(0.2);
        const double found = bass.harmonic(harmonic, 220);
        EXPECT_TRUE(found > lowest && found < highest) << type << " " << settings.back().key << " " << found;
    }
}

TEST(VintageBassline, AccentsBeginAbove100AndSoftAttacksBelow50) {
    const auto attackAt = [](int velocity) {
        Played bass("VintageBassline", plainVintage);
        bass.noteOn(105, velocity);
        return bass.level(0.02);
    };
    EXPECT_NEAR(attackAt(101) - attackAt(100), 7, 0.3);  // 2.5 times, falling by 10 a second
    EXPECT_EQ(attackAt(100), attackAt(50));
    EXPECT_LT(attackAt(10), attackAt(50) - 6);
}

TEST(VintageBassline, AHeldNoteDiesAwayAndItsPictureWithIt) {
    Played bass("VintageBassline");
    EXPECT_EQ(ask<std::int32_t>(*bass, DataKey::Activity), 0);
    bass.noteOn(60);
    bass.hear(1);
    EXPECT_EQ(ask<std::int32_t>(*bass, DataKey::Activity), 30);  // a saw, its cutoff 64 times its pitch
    EXPECT_NEAR(1 + bass.secondsToSilence(), 24.9, 0.05);
    bass.hear(0.6);
    EXPECT_EQ(ask<std::int32_t>(*bass, DataKey::Activity), 0);
}

TEST(VintageBassline, SlidesFromWhereController84Says) {
    for (const auto& [from, expected] : {std::pair{108, 108}, {128, 120}}) {
        Played bass("VintageBassline", plainVintage + Played::Settings{{"Glide", 1.}});
        bass.noteOn(120);
        bass.noteOff(120);
        bass.controller(84, from);
        bass.noteOn(114);
        bass.hear(0.01);
        EXPECT_NEAR(bass.note(0.02) + 36, expected, 0.7);
    }
}

TEST(VintageBassline, TakesPanAndDecayFromAHit) {
    Played bass("VintageBassline");
    MidiEvent event = hit(60);
    event.pan = 1;
    event.decay = 0;
    bass.midi(event);
    bass.hear(0.05);
    const StereoSignal sound = bass.render(2400);
    EXPECT_GT(levelDb(sound[0]), levelDb(sound[1]) + 60);
    EXPECT_LT(bass.secondsToSilence(), 0.2);
}

TEST(BasslineMKII, VelocityKeepsItsHoldOnTheFilter) {
    const auto brightnessAt = [](int velocity) {
        Played bass("BasslineMKII", plainMKII + Played::Settings{{"Cutoff", 0.7}, {"VeloToFilter", 1.}});
        bass.noteOn(69, velocity);
        bass.hear(0.5);
        return bass.harmonic(16, 110);
    };
    EXPECT_LT(brightnessAt(20), brightnessAt(127) - 30);
}

TEST(BasslineMKII, AttackFadesInOrSpikes) {
    const auto firstLevel = [](double attack, const char* phase) {
        Played bass("BasslineMKII", plainMKII + Played::Settings{{"Attack", attack}, {"StartPhaseMode", phase}});
        bass.noteOn(48, 127);
        return bass.level(0.01);
    };
    EXPECT_LT(firstLevel(0, "0 Degr"), firstLevel(0.5, "0 Degr") - 20);
    EXPECT_GT(firstLevel(1, "180 Degr"), firstLevel(0.5, "180 Degr") + 10);
}

TEST(BasslineMKII, KeepsTheNameOfItsSoundInItsChunk) {
    Played first("BasslineMKII"), second("BasslineMKII");
    EXPECT_EQ(askText(*first, 1030), "Default");
    tell(*first, 1031, "C:\\Basses/" + std::string(300, 'x'));
    EXPECT_EQ(askText(*first, 1030), std::string(300, 'x'));
    const auto chunk = askBytes(*first, DataKey::State);
    ASSERT_EQ(chunk.size(), 260u);
    EXPECT_TRUE(second->setData(DataKey::State, chunk.data(), 259));
    EXPECT_EQ(askText(*second, 1031), "Default");
    EXPECT_TRUE(second->setData(DataKey::AlternativeState, chunk.data(), 260));
    EXPECT_EQ(askText(*second, 1030), std::string(245, 'x'));
}

}  // namespace
