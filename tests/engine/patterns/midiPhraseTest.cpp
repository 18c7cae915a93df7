#include "engine/patterns/MidiPhrase.h"

#include <gtest/gtest.h>

#include "engine/patterns/sequenceFile.h"

using namespace Zov::N4;

namespace {

struct Timed {
    double wait;
    int status, data1, data2;
};

Image fileOf(std::initializer_list<Timed> events) {
    MidiFileWriter writer = beginSequenceFile("Test", 120);
    for (const Timed& event : events) {
        writer.advance(event.wait);
        writer.writeEvent(event.status, event.data1, event.data2);
    }
    return finishSequenceFile(writer);
}

// A quarter note has 24,000 frames.
struct MidiPhraseTest : testing::Test {
    MidiPhraseTest() {
        stream.setSampleRate(48000);
        clock.update(stream, 1);
    }

    // The next events as "frame:status/note", each note once for each key.
    std::string play(int events, double swing = 0) {
        std::string text;
        for (int i = 0; i < events; ++i) {
            const int wait = cursor.nextFrame(clock, 0, 0.5, swing).value();
            cursor.advance(wait, clock);
            now += wait;
            cursor.playNext(
                clock,
                [&](int note, auto start) {
                    for (const int key : keys) start(note + key, key);
                },
                [&](MidiEvent& event) {
                    text += std::to_string(now) + (event.status == MidiEvent::NoteOff ? "-" : "+") +
                            std::to_string(event.data1) + " ";
                    last = event;
                });
        }
        return text;
    }

    kxStreamInfo stream;
    PhraseClock clock;
    MidiPhrase phrase;
    MidiPhraseCursor cursor;
    std::vector<int> keys = {0};
    int now = 0;
    MidiEvent last;
};

}  // namespace

TEST_F(MidiPhraseTest, LoopsByThePresentBar) {
    phrase.load(fileOf({{0, 0xB0, 1, 9}, {0.5, 0x93, 60, 100}, {2, 0x93, 60, 0}}), MidiPhrase::Notes);
    stream.setQuarterNotesPerBar(3);
    clock.update(stream, 1);
    ASSERT_TRUE(cursor.seek(phrase, 0, clock));
    EXPECT_EQ(play(3), "12000+60 60000-60 84000+60 ");
    EXPECT_NEAR(cursor.position(clock), 0.5, 1e-9);

    cursor.seek(phrase, 2.75, clock);
    now = 0;
    EXPECT_EQ(play(1, 1), "22000+60 ");
}

TEST_F(MidiPhraseTest, ANoteOffEndsWhatItsNoteBegan) {
    phrase.load(fileOf({{0, 0x90, 60, 100}, {1, 0x80, 60, 0}, {0, 0xE0, 127, 127}}),
                MidiPhrase::Notes | MidiPhrase::Bends);
    cursor.seek(phrase, 0, clock);
    keys = {0, 7, 12, 100};
    EXPECT_EQ(play(1), "0+60 0+67 0+72 ");
    cursor.endNotesOf(7, [&](MidiEvent& event) { last = event; });
    EXPECT_EQ(last.data1, 67);
    keys = {3};
    EXPECT_EQ(play(1), "24000-60 24000-72 ");
    play(1);
    EXPECT_TRUE(last.status == MidiEvent::PitchState && last.pitch == 1);
}

TEST_F(MidiPhraseTest, ACursorWaitsWhenItsPhraseWasReplaced) {
    MidiPhrases phrases(5, MidiPhrase::Notes);
    const Image file = fileOf({{0, 0x90, 60, 100}, {1, 0x80, 60, 0}});
    ASSERT_TRUE(phrases.setData(6, file.data(), static_cast<int>(file.size())));
    EXPECT_FALSE(cursor.seek(phrases[12], 0, clock));
    ASSERT_TRUE(cursor.seek(phrases[1], 0.5, clock));
    const Image controllers = fileOf({{0, 0xB0, 1, 9}});
    EXPECT_FALSE(phrases.setData(6, "none", 4));
    EXPECT_FALSE(phrases.setData(6, controllers.data(), static_cast<int>(controllers.size())));
    EXPECT_FALSE(cursor.isStale());
    EXPECT_TRUE(phrases.setData(6, nullptr, 0));
    EXPECT_TRUE(cursor.isStale());
    EXPECT_FALSE(cursor.nextFrame(clock, 0, 0.5, 0));
    EXPECT_FALSE(cursor.seek(phrases[1], 0, clock));

    // A name is taken as it is answered.
    int length = 0;
    EXPECT_TRUE(phrases.setData(17, "Verse", 6));
    const void* const name = phrases.getData(17, length);
    EXPECT_TRUE(phrases.setData(18, name, length));
    EXPECT_FALSE(phrases.setData(18, std::string(126, 'x').c_str(), 127));
    EXPECT_STREQ(phrases[1].name.text(), "Verse");
}
