#include <gtest/gtest.h>

#include "engine/patterns/HeldKeys.h"

namespace Zov::N4 {
namespace {

void pressTriad(HeldKeys& keys, int key) {
    MidiEvent start = midiMessage(MidiEvent::NoteStart, key, 100);
    for (const int interval : {0, 3, 7}) {
        start.transposition = interval;
        keys.press(start);
    }
}

std::vector<int> notes(const HeldKeys& keys) {
    std::vector<int> all;
    for (int i = 0; i < keys.count(); ++i) all.push_back(keys.note(i));
    return all;
}

TEST(HeldKeys, AKeyTakesAlongTheNotesThatNoOtherHolds) {
    HeldKeys keys;
    pressTriad(keys, 60);
    pressTriad(keys, 67);
    EXPECT_EQ(notes(keys), (std::vector{60, 63, 67, 70, 74}));
    keys.release(63);  // a note, but no key
    std::vector<int> left;
    keys.release(60, [&](int note) { left.push_back(note); });
    EXPECT_EQ(left, (std::vector{63, 60}));
    EXPECT_EQ(notes(keys), (std::vector{67, 70, 74}));
    keys.release(67);
    EXPECT_EQ(keys.count(), 0);
}

TEST(HeldKeys, ClearingForgetsTheKeysAndHighNotesAreLeftOut) {
    HeldKeys keys;
    pressTriad(keys, 120);
    keys.clear();
    pressTriad(keys, 123);
    pressTriad(keys, 255);
    EXPECT_EQ(notes(keys), (std::vector{123, 126}));
    keys.release(123);
    EXPECT_EQ(keys.count(), 0);
}

}  // namespace
}  // namespace Zov::N4
