// What the step, drum and piano-roll sequencers have to hold alike.
#include <cmath>

#include "engine/modules/midi/pianoRoll/MonoPianoRollPhrase.h"
#include "tests/engine/modules/midi/sequencerChecks.h"

using namespace Zov::N4;

// A slow sample rate makes it quick; positions in single precision would be many frames off.
TEST(Sequencers, AreOnTimeAfterTenMinutesOfSmallBlocks) {
    constexpr int rate = 2000, tempo = 127;
    constexpr double quarter = rate * 60.0 / tempo;
    for (const char* type : {"MonoStepSequencer", "SimpleDrumSequencer", "MonoPianoRoll"}) {
        RunningModule rig(type, rate);
        const bool isDrums = type == std::string("SimpleDrumSequencer");
        if (type == std::string("MonoPianoRoll")) setImage(*rig, 27, pianoRoll::Phrase{{0, 1}, {{0, 0.5f}}}.image());
        rig.setTempo(tempo);
        rig.noteOn(isDrums ? 60 : 36);
        for (int seconds = 0; seconds < 600; seconds += 4) {
            rig.heard.clear();
            rig.render(4 * rate, 16);
        }
        const Numbers frames = startFrames(rig, isDrums ? 48 : -1);
        ASSERT_GE(frames.size(), 8u) << type;
        for (const int frame : frames) EXPECT_NEAR(std::remainder(frame, quarter / 2), -0.5, 0.52) << type;
    }
}

TEST(Sequencers, StandAnyBar) {
    for (const char* type : {"MonoStepSequencer", "SimpleDrumSequencer", "MonoPianoRoll"})
        for (const double bar : {0.0, HUGE_VAL}) {
            RunningModule rig(type);
            tell(*rig, 90, 4.0f);  // gives the piano roll a note
            rig.setBarLength(bar);
            rig.noteOn(36);
            rig.noteOn(60);
            rig.render(64);
            EXPECT_FALSE(rig.noteStarts().empty()) << type;
        }
}
