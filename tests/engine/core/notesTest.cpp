#include <gtest/gtest.h>

#include "engine/core/HeldNotes.h"
#include "engine/core/NoteStack.h"

using namespace Zov::N4;

TEST(NoteStack, ModeChoosesWhatSounds) {
    struct Case {
        NoteStack::Mode mode;
        std::vector<bool> selected;  // as 60, 64, 62 are pressed
        int after60;                 // sounds when 60 is released again
    };
    for (const Case& test :
         {Case{NoteStack::Last, {true, true, true}, 62}, Case{NoteStack::First, {true, false, false}, 64},
          Case{NoteStack::Lowest, {true, false, false}, 62}, Case{NoteStack::Highest, {true, true, false}, 64}}) {
        NoteStack stack;
        stack.mode = test.mode;
        std::vector<bool> selected;
        for (const int note : {60, 64, 62}) selected.push_back(stack.push(midiMessage(MidiEvent::NoteStart, note, 1)));
        EXPECT_EQ(selected, test.selected) << test.mode;
        EXPECT_EQ(stack.remove(60)->data1, test.after60) << test.mode;
    }
}

TEST(NoteStack, KeepsSixteenNotesOnceEach) {
    NoteStack stack;
    for (int note = 0; note < 20; ++note) stack.push(midiMessage(MidiEvent::NoteStart, note, 1));
    stack.push(midiMessage(MidiEvent::NoteStart, 10, 1));
    EXPECT_EQ(stack.count(), 16);
    for (int note = 0; note < 20; ++note) stack.remove(note);
    EXPECT_EQ(stack.current(), nullptr);
}

TEST(HeldNotes, KeepOrderAndCountChanges) {
    HeldNotes notes;
    for (const int note : {60, 64, 60, 67, 200, -1}) notes.add(note);
    notes.remove(64);
    notes.remove(1);
    ASSERT_EQ(notes.count(), 2);
    EXPECT_EQ(notes.note(0), 60);
    EXPECT_EQ(notes.note(1), 67);
    EXPECT_EQ(notes.changes(), 8);
    notes.clear();
    EXPECT_EQ(notes.count(), 0);
}

TEST(HeldNotes, NameTheLastTriad) {
    CurrentOrLastTriad chord;
    char name[16] = "unchanged";
    EXPECT_EQ(chord.getChordName(name), -1);
    EXPECT_STREQ(name, "");
    const auto play = [&](std::vector<int> keys) {
        chord.clear();
        for (const int key : keys) chord.add(key);
        chord.getChordName(name);
        return std::string(name);
    };
    EXPECT_EQ(play({60, 64, 67}), "C-Maj");
    EXPECT_EQ(play({64, 67, 72, 84}), "C-Maj");
    EXPECT_EQ(play({57, 60, 64}), "A-min");
    EXPECT_EQ(play({58, 63, 65}), "Bb-sus4");
    EXPECT_EQ(play({60, 61, 62}), "Bb-sus4");
    EXPECT_EQ(chord.getChordName(), 5);
    chord.clear();
    EXPECT_EQ(chord.getChordName(), 5);
}
