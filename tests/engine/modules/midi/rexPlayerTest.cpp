#include "engine/content/readers.h"
#include "engine/modules/midi/slices/RexPattern.h"
#include "tests/engine/modules/midi/sliceChecks.h"

using namespace Zov::N4;
using namespace Zov::N4::slices;

namespace {

enum { FirstVariation = 12, Randomize = 22, Restore, Edit = 26 };

struct Player : RunningModule {
    Player() : RunningModule("RexPlayer") { tell(*module, Restore); }  // sixteen sixteenths
    RexPattern pattern() { return RexPattern::read(imageAt(*module, FirstVariation)).value(); }
    Numbers sliceNumbers() const {
        return numbersOf(noteStarts(), [](const HeardEvent& heard) { return heard.event.slice - 1; });
    }
};

}  // namespace

TEST(RexPlayer, ASlicePlayerFollowsItsKeys) {
    const std::string file = writeFourBeats();
    RunningModule rig("<N4Part Type='RexPlayer' Children='1'><IMPORT_REXFILE>" + file +
                      "</IMPORT_REXFILE></N4Part><N4Part Type='SlicePlayer'><Content>" + file + "</Content></N4Part>");
    rig.noteOn(60);
    EXPECT_EQ(pitchesOfBar(rig), (Numbers{300, 600, 900, 1200}));
    rig.noteOn(72);
    EXPECT_EQ(pitchesOfBar(rig), (Numbers{600, 1200, 1800, 2400}));
    rig.noteOff(60);
    rig.noteOff(72);
    rig.noteOn(26);
    EXPECT_EQ(pitchesOfBar(rig), (Numbers{900, 0, 0, 0}));
}

TEST(RexPlayer, ASavedPatchPlaysTheSame) {
    const std::string file = writeFourBeats();
    RunningModule rig("<N4Part Type='RexPlayer' Children='1'/><N4Part Type='SlicePlayer'><Content>" + file +
                      "</Content></N4Part>");
    ASSERT_TRUE(rig.setText("IMPORT_REXFILE", file));
    rig.choose("CurVariation", "Variation 2");
    tell(*rig, Edit, std::array{0, 0, 3, 0});
    tell(*rig, Edit, std::array{2, 1, 0, 0});

    RunningModule loaded("RexPlayer");
    EXPECT_EQ(loaded.load(rig.save()), "");
    for (RunningModule* each : {&rig, &loaded}) {
        each->noteOn(60);
        EXPECT_EQ(pitchesOfBar(*each), (Numbers{1200, 600, 0, 1200}));
    }
}

TEST(RexPlayer, ImportsLoopFiles) {
    const std::string folder = content::sharedFolder("bin");
    std::filesystem::create_directories(folder);
    std::filesystem::copy(REX_STUB, folder + "REX Shared ZOV Library.so");
    writeContent("fine.rx2", "loop 1 8000 32" + std::string(200, ' '));
    writeContent("tooFine.rx2", "loop 1 8000 93" + std::string(200, ' '));
    Player rig;
    EXPECT_TRUE(rig.setText("IMPORT_REXFILE", "fine.rx2"));
    EXPECT_FALSE(rig.setText("IMPORT_REXFILE", "tooFine.rx2"));
    EXPECT_FALSE(rig.setText("IMPORT_REXFILE", "missing.wav"));
    rig.choose("CurVariation", "Variation 4");
    rig.noteOn(60);
    rig.render(96001);
    ASSERT_EQ(rig.noteStarts().size(), 33u);
    for (const int note : startedNotes(rig)) EXPECT_GE(note, 48) << "46 and 47 are commands to a slice player";
}

TEST(RexPlayer, StartsInPhaseAtAnySpeed) {
    for (const auto& [speed, slice] : {std::pair{"Half", 2}, {"Normal", 4}, {"Double", 8}}) {
        Player rig;
        rig.choose("Speed", speed);
        rig.choose("HostSync", "On");
        rig.render(24000);
        rig.noteOn(60, 77);
        rig.render(64);
        rig.jumpTo(0);
        rig.render(64);
        EXPECT_EQ(rig.sliceNumbers(), (Numbers{slice, 0})) << speed;
        EXPECT_EQ(velocities(rig), (Numbers{77, 77}));
    }
}

TEST(RexPlayer, StrikesTheFirstSliceOnceWhereTheSongCycles) {
    Player rig;
    rig.choose("HostSync", "On");
    rig.noteOn(60);
    rig.render(15000);
    for (const double place : {0.015, 0.0}) {  // the song goes on a little late, then a little back
        rig.jumpTo(place);
        rig.render(64);
        EXPECT_EQ(rig.sliceNumbers(), (Numbers{0, 1, 2, 0}));
    }
}

TEST(RexPlayer, KeepsItsSwingThroughEdits) {
    Player rig;
    rig.setBarLength(2);
    rig.choose("Length", "1 Bar");
    rig.set("SwingDepth", 1);
    tell(*rig, Edit, std::array{2, 1, 0, 0});
    rig.noteOn(60);
    for (int i = 0; i < 120; ++i) {
        tell(*rig, Edit, std::array{1, 0, 9, 0});
        rig.render(500);
    }
    EXPECT_EQ(startFrames(rig), (Numbers{0, 8000, 20000, 24000, 32000, 36000, 44000, 48000, 56000}));
    EXPECT_EQ(rig.sliceNumbers(), (Numbers{0, 9, 3, 4, 5, 6, 7, 0, 9}));
    EXPECT_EQ(rig.noteEnds().size(), 8u);
}

TEST(RexPlayer, ASavedPatchLeavesSomethingToRestore) {
    RunningModule rig("RexPlayer");
    rig.load(rig.save());
    tell(*rig, Restore);
    EXPECT_EQ(imageAt(*rig, FirstVariation).size(), 8u + 16 * 32);
    EXPECT_FALSE(setImage(*rig, FirstVariation, RexPattern{0, {{}}}.image()));
}

TEST(RexPlayer, RandomizingKeepsWhatIsMuted) {
    Player rig;
    tell(*rig, Edit, std::array{5, 1, 0, 0});
    const Image before = rig.pattern().image();
    for (int press = 0; press < 10; ++press) {
        tell(*rig, Randomize);
        EXPECT_EQ(std::ranges::count_if(rig.pattern().events, &RexEvent::muted), 1);
    }
    EXPECT_NE(rig.pattern().image(), before);
}
