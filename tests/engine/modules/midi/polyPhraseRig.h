// What the tests of the polyphonic sequencer begin with.
#pragma once

#include <sstream>

#include "engine/modules/midi/polyPhrase/PolyPhrase.h"
#include "engine/patterns/patternModels.h"
#include "tests/engine/modules/midi/sequencerChecks.h"

struct PolyPhraseRig : testing::Test {
    using Note = Zov::N4::polyPhrase::Note;
    using PolyPhrase = Zov::N4::polyPhrase::PolyPhrase;
    static constexpr int quarter = 24000;

    void load(std::vector<Note> notes, Zov::N4::Loop loop = {0, 4}, int slot = 0) {
        ASSERT_TRUE(setImage(*rig, 19 + slot, PolyPhrase{loop, std::move(notes)}.image()));
    }
    PolyPhrase phrase(int slot = 0) { return PolyPhrase::read(imageAt(*rig, 19 + slot)).value(); }
    std::string notes(int slot = 0) {  // as "start/length:pitch"
        std::ostringstream text;
        text.precision(3);
        for (const Note& note : phrase(slot).notes)
            text << note.start << '/' << note.length << ':' << note.pitch << ' ';
        return text.str();
    }
    template <typename Face = Zov::N4::AbstractPatternDataModel>
    Face& model() {
        return dynamic_cast<Face&>(modelAt<Zov::N4::AbstractPatternDataModel>(*rig, 80));
    }
    template <typename Face = Zov::N4::AbstractMultiPatternModel>
    Face& slots() {
        return dynamic_cast<Face&>(modelAt<Zov::N4::AbstractMultiPatternModel>(*rig, 81));
    }

    RunningModule rig{"PolyPhraseSeq"};
};
