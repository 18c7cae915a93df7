#include <gtest/gtest.h>

#include "engine/core/N4Voice.h"
#include "tests/engine/core/testEngine.h"

using namespace Zov::N4;

namespace {

struct Voice : N4Voice {
    float memory[10001];  // larger than any common size would have been
};

struct Fading : N4Voices<Voice> {
    using N4Voices::N4Voices;
    void fadeVoice(Voice& voice) override { voice.state = N4Voice::Stopped; }  // sounds on for a while
};

Voice* play(N4Voices<Voice>& user, int note, float score) {
    Voice* const voice = user.allocateVoice();
    if (voice) {
        voice->note = note;
        voice->score = score;
    }
    return voice;
}

std::vector<int> notes(N4Voices<Voice>& user) {
    std::vector<int> all;
    user.forEachVoice([&](Voice& voice) { all.push_back(voice.note); });
    return all;
}

}  // namespace

TEST(Voices, AnEmptyPoolTakesTheLeastImportantVoice) {
    N4VoicePool pool;
    N4Voices<Voice> first(&pool), second(&pool);
    second.setPriority(2);
    for (int note = 0; note < pool.size(); ++note) ASSERT_NE(play(first, note, static_cast<float>(note != 3)), nullptr);
    const Voice* const voice = second.allocateVoice();
    ASSERT_NE(voice, nullptr);
    EXPECT_EQ(voice->priority, 2);
    EXPECT_EQ(voice->state, N4Voice::KeyDown);
    EXPECT_GT(voice->score, 999999);
    EXPECT_EQ(pool.activeCount(), pool.size());
    EXPECT_EQ(notes(first), (std::vector<int>{9, 8, 7, 6, 5, 4, 2, 1, 0}));
    first.freeAllVoices();
    EXPECT_EQ(pool.activeCount(), 1);
}

TEST(Voices, IdleOnesCanBeVisited) {
    N4VoicePool pool;
    N4Voices<Voice> user(&pool);
    play(user, 1, 1);
    user.forAllVoices([](Voice& voice) { voice.memory[0] = 7; });
    for (int i = 1; i < pool.size(); ++i) play(user, 1, 1);
    float sum = 0;
    static_cast<N4VoiceUser&>(user).forEachVoice<Voice>([&](Voice& voice) { sum += voice.memory[0]; });
    EXPECT_EQ(sum, 7 * pool.size());
}

TEST(Voices, LimitsResetTheLowestScore) {
    N4VoicePool pool;
    Fading user(&pool);
    user.setMaxVoices(2);
    play(user, 0, 5);
    play(user, 1, 4);
    play(user, 2, 6);
    EXPECT_EQ(notes(user), (std::vector<int>{2, 1, 0}));
    user.renderVoices([](const Voice& voice) { return voice.state > N4Voice::Stopped; });
    EXPECT_EQ(notes(user), (std::vector<int>{2, 0}));

    user.setMaxVoices(0);
    pool.setVoiceLimit(2);
    play(user, 3, 7);
    user.renderVoices([](const Voice& voice) { return voice.state > N4Voice::Stopped; });
    EXPECT_EQ(notes(user), (std::vector<int>{3, 2}));
    EXPECT_EQ(N4Voices<Voice>(nullptr).allocateVoice(), nullptr);
}

TEST(Voices, ThoseThatFadeOutLeaveRoomForANewChord) {
    for (const int limit : {1, 8}) {
        N4VoicePool pool;
        Fading user(&pool);
        user.setMaxVoices(limit);
        for (int note = 0; note < pool.places(); ++note) play(user, note, 9);
        user.resetAllVoices();
        user.renderVoices([](const Voice&) { return true; });  // they fade out for some blocks
        for (int note = 20; note < 20 + limit; ++note) play(user, note, 1);
        EXPECT_EQ(pool.activeCount(), pool.places());
        user.renderVoices([](const Voice& voice) { return voice.state > N4Voice::Stopped; });
        EXPECT_EQ(user.voiceCount(), limit);
    }
}

TEST(Voices, OneThatIsStolenFadesOutThoughThePoolIsFull) {
    N4VoicePool pool;
    Fading loud(&pool), quiet(&pool);
    loud.setMaxVoices(1);
    play(loud, 0, 5);
    for (int note = 1; note < pool.size(); ++note) play(quiet, note, 1);
    play(loud, 20, 5);
    EXPECT_EQ(notes(loud), (std::vector<int>{20, 0}));
}

TEST(Voices, OfEqualOnesTheOldestMakesRoomAndFadesOut) {
    for (const bool hasLimit : {false, true}) {
        N4VoicePool pool;
        Fading user(&pool);
        if (hasLimit) user.setMaxVoices(pool.size());
        for (int note = 0; note < pool.size() + 3; ++note) play(user, note, 1);
        EXPECT_EQ(user.voiceCount(), pool.size() + 3);
        user.renderVoices([](const Voice& voice) { return voice.state > N4Voice::Stopped; });
        EXPECT_EQ(notes(user), (std::vector<int>{12, 11, 10, 9, 8, 7, 6, 5, 4, 3}));
    }
}

TEST(Voices, AllSoundOffEndsThoseOfAnInstrumentThatIgnoresIt) {
    TestEngine engine("<N4Part Type='Thru' Children='1'/><N4Part Type='Tone'/>");
    engine.midi(0x90, 60, 127);
    engine.midi(0x90, 64, 127);
    engine.midi(0xB0, MidiController::AllNotesOff, 0);
    EXPECT_EQ(engine.render(), 2);
    engine.midi(0xB3, MidiController::AllSoundOff, 0);
    EXPECT_EQ(engine.render(), 0);
}
