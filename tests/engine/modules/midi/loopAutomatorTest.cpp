#include <cmath>

#include "engine/core/patchParameters.h"
#include "engine/modules/midi/automation/LaneEditor.h"
#include "engine/modules/midi/automation/LanePlayback.h"
#include "engine/modules/midi/slices/SlicePattern.h"
#include "engine/patterns/patternModels.h"
#include "tests/engine/modules/midi/sequencerChecks.h"

using namespace Zov::N4;
using namespace Zov::N4::automation;

namespace {

using Command = LaneCommand;
using Moves = std::vector<std::pair<int, float>>;  // frame and value

enum { PatternKey = 40, EditKey = 58 };

LaneRecord laneOf(int loopEnd, std::vector<std::pair<int, float>> points, int flags = 0, int glide = 0) {
    LaneRecord lane{.flags = flags, .glide = glide, .loopEnd = loopEnd, .points = {}};
    for (const auto& [step, value] : points) lane.points[step] = {1, value};
    return lane;
}

// The first lane tunes a group, which tells its listener of every change.
struct Automator : RunningModule {
    explicit Automator(const LaneRecord& lane = {}, const std::string& above = "", int block = 512)
        : RunningModule(above +
                            "<N4Part id='lanes' Type='LoopAutomator' Children='2'/>"
                            "<N4Part id='group' Type='FilterGroup' Children='1'><FineTune>0.125</FineTune></N4Part>"
                            "<N4Part Type='Listener'/><N4Assign Source='186' Dest='group/FineTune'/>",
                        48000, block),
          lanes(part(above.empty() ? 0 : 1)) {
        render(0);
        EXPECT_TRUE(tell(lanes, PatternKey, LanePattern{{lane}}));
    }

    Moves moves() {
        Moves all;
        for (const HeardEvent& one : std::exchange(heard, {})) {
            const float value = std::round((one.event.finePitch + 1) * 512) / 1024;
            if (one.event.status == MidiEvent::PitchState && std::exchange(latest, value) != value)
                all.emplace_back(one.frame, value);
        }
        heard.reserve(8192);
        return all;
    }
    void edit(int code, int row = 0, int step = 0, int value = 0, int modifier = 0) {
        tell(lanes, EditKey, Command{code, row, step, value, modifier});
    }
    LaneRecord lane(int index = 0) { return ask<LanePattern>(lanes, PatternKey).value().lanes[index]; }
    Numbers values(int index = 0) {
        Numbers all;
        for (const LanePoint& point : lane(index).points)
            if (point.on) all.push_back(static_cast<int>(std::round(point.value)));
        return all;
    }

    kxDSP& lanes;
    float latest = 0.125f;
};

}  // namespace

TEST(LoopAutomator, GlidesBetweenNeighboursAndOverGaps) {
    for (const int block : {64, 1024}) {
        Automator rig(laneOf(16, {{0, 0}, {1, 100}, {3, 0}}, 0, 1), "", block);
        rig.render(10000, block);
        EXPECT_EQ(
            rig.moves(),
            (Moves{
                {0, 0.5f}, {1500, 0.625f}, {3000, 0.75f}, {4500, 0.875f}, {6000, 1}, {7500, 0.9375f}, {9000, 0.875f}}));
        rig.jumpTo(0.3125);
        rig.render(1600, block);
        EXPECT_EQ(rig.moves(), (Moves{{10000, 0.9375f}, {11500, 0.875f}}));
    }
}

TEST(LoopAutomator, PingPongPlaysItsEndsTwice) {
    Automator rig(laneOf(3, {{0, -100}, {1, 0}, {2, 100}}, LaneRecord::PingPong));
    for (int i = 0; i < 44; ++i) {
        tell(rig.lanes, PatternKey, LanePattern{{rig.lane()}});
        rig.render(1000);
    }
    EXPECT_EQ(rig.moves(), (Moves{{0, 0}, {6000, 0.5f}, {12000, 1}, {24000, 0.5f}, {30000, 0}, {42000, 0.5f}}));
}

TEST(LoopAutomator, TakesItsPlaceFromTheSong) {
    Automator rig(laneOf(4, {{0, 0}, {1, 50}, {2, 100}}));
    rig.setBarLength(7);
    rig.render(1000);
    rig.jumpTo(-0.875);  // 6.125 of its bar
    rig.render(10000);
    EXPECT_EQ(rig.moves(), (Moves{{0, 0.5f}, {4000, 0.75f}, {10000, 1}}));
    rig.setTempo(60);
    rig.render(23000);
    EXPECT_EQ(rig.moves(), (Moves{{33000, 0.5f}}));
}

TEST(LoopAutomator, KeyLanesWaitForTheirKey) {
    for (const char* mode : {"Key Held", "Key Trig"}) {
        Automator rig(laneOf(3, {{0, 50}, {1, 100}}));
        rig.choose("LaneMode1", mode);
        rig.setPlaying(true);
        rig.set("LaneActive1", 0);
        rig.noteOn(12);
        rig.render(96000);
        rig.set("LaneActive1", 1);
        rig.noteOn(12);
        rig.render(9000);
        rig.noteOff(12);
        rig.render(20000);
        EXPECT_EQ(rig.moves(), (Moves{{96000, 0.75f}, {102000, 1}, {mode[4] == 'H' ? 105000 : 108000, 0.125f}}))
            << mode;
    }
}

TEST(LoopAutomator, EachLaneHasItsOwnKey) {
    Automator rig;
    for (int lane = 0; lane < laneCount; ++lane) {
        const std::string number = std::to_string(lane + 1);
        rig.choose("LaneMode" + number, "Key Held");
        rig.set("LaneKey" + number, 1 - lane / 11.0f);
    }
    for (int lane = 0; lane < laneCount; ++lane) {
        std::array<std::uint8_t, laneCount> expected{};
        expected[lane] = 1;
        rig.noteOn(23 - lane);
        EXPECT_EQ((ask<std::array<std::uint8_t, laneCount>>(rig.lanes, 65)), expected) << lane;
        rig.noteOff(23 - lane);
    }
}

TEST(LoopAutomator, AllNotesOffReleasesAHeldLane) {
    Automator rig(laneOf(3, {{0, 50}}));
    rig.choose("LaneMode1", "Key Held");
    rig.noteOn(12);
    rig.render(1000);
    rig.midi(MidiEvent::Controller, MidiController::AllNotesOff, 0);
    rig.render(20000);
    EXPECT_EQ(rig.moves(), (Moves{{0, 0.75f}, {1000, 0.125f}}));
}

TEST(LoopAutomator, FollowsTheLoopAndGrooveOfASequencer) {
    for (const int block : {64, 1023, 23998}) {
        Automator rig(laneOf(3, {{0, 0}, {1, 100}}, LaneRecord::FollowsHostLoop),
                      "<N4Part Type='SliceSequencer' Children='3'/>", block);
        setImage(*rig, 29, slices::SlicePattern{{0, 1}, {{.position = 0.6f}}}.image());
        rig.choose("GrooveMode", "1/16 Sw");
        rig.noteOn(36);
        rig.render(60000, block);
        EXPECT_EQ(rig.moves(), (Moves{{0, 0.5f}, {8000, 1}, {18000, 0.5f}, {32000, 1}, {42000, 0.5f}, {56000, 1}}))
            << block;
    }
}

TEST(LoopAutomator, APatchKeepsTheValueThatWasSet) {
    Automator saved(laneOf(4, {{0, 100}})), loaded;
    loaded.load(saved.save());
    for (Automator* rig : {&saved, &loaded}) {
        rig->render(64);
        EXPECT_EQ(rig->part(1).getParameter(29), 1);
        EXPECT_NE(rig->save().find("<FineTune>0.125"), std::string::npos);
        rig->patch->setParameter(PatchParameter::Disabled, 1);
        rig->render(64);
        EXPECT_EQ(rig->part(1).getParameter(29), 0.125f);
    }
}

TEST(LoopAutomator, GivesItsParametersBackWhenItIsRemoved) {
    RunningModule rig(
        "<N4Part id='filter' Type='VintageFilter'><Cutoff>0.25</Cutoff></N4Part><N4Part Type='LoopAutomator'/>"
        "<N4Assign Source='186' Dest='filter/Cutoff'/>");
    const int cutoff = rig.indexOf("Cutoff");
    tell(rig.part(1), PatternKey, LanePattern{{laneOf(4, {{0, 100}})}});
    rig.render(64);
    EXPECT_EQ(rig->getParameter(cutoff), 1);
    rig.patch->removePart(2);
    rig.render(64);
    EXPECT_EQ(rig->getParameter(cutoff), 0.25f);
    rig.patch->setPartParameter(1, cutoff, 0.5f);
    EXPECT_EQ(rig->getParameter(cutoff), 0.5f);
}

TEST(LoopAutomator, AKnobThatIsTurnedMeanwhileStaysThere) {
    RunningModule rig(
        "<N4Part id='filter' Type='VintageFilter'/><N4Part Type='LoopAutomator'/>"
        "<N4Assign Source='186' Dest='filter/Cutoff'/><N4Assign Source='187' Dest='Knob1'/>");
    const int cutoff = rig.indexOf("Cutoff");
    tell(rig.part(1), PatternKey, LanePattern{{laneOf(4, {{0, 100}}), laneOf(4, {{0, 100}})}});
    rig.render(64);
    rig->setParameter(cutoff, 0.75f);
    rig.patch->setParameter(PatchParameter::Knob1, 0.5f);
    rig.render(48000);
    EXPECT_EQ(rig->getParameter(cutoff), 1);
    EXPECT_NE(rig.save().find("<Cutoff>0.75"), std::string::npos);
    rig.part(1).setParameter(LanePlayback::Active, 0);
    rig.render(64);
    EXPECT_EQ(rig->getParameter(cutoff), 0.75f);
    EXPECT_EQ(rig.patch->getParameter(PatchParameter::Knob1), 0.5f);
}

TEST(LoopAutomator, SweepsAFilterInTime) {
    RunningModule rig(
        "<N4Part Type='LoopAutomator' Children='1'/><N4Part id='filter' Type='VintageFilter'/>"
        "<N4Assign Source='186' Dest='filter/Cutoff' Min='0.2'/>");
    tell(*rig, PatternKey, LanePattern{{laneOf(8, {{0, -100}, {4, 100}}, 0, 1)}});
    std::vector<float> peaks;
    for (int eighth = 0; eighth < 8; ++eighth) {
        rig.process(sine(10000, 4000, 0.1f));
        peaks.push_back(peakOf(rig.process(sine(2000, 4000, 0.1f))));
    }
    for (const int pass : {0, 4}) EXPECT_GT(peaks[pass + 1], 10 * peaks[pass + 3]);
}

TEST(LoopAutomator, EditsPointsAndLanes) {
    Automator rig;
    rig.edit(Command::TurnOn, 0, 2);
    rig.edit(Command::Click, 0, 2);
    rig.edit(Command::SetPoint, 0, 3, 500);
    rig.edit(Command::BeginDrag, 0, 2);
    rig.edit(Command::DragValues, 0, 2, 10);
    for (const auto& [row, step] : {std::pair{12, 0}, {0, 32}, {-1, 0}, {0, -1}})
        rig.edit(Command::SetPoint, row, step, 7);
    EXPECT_EQ(rig.values(), (Numbers{-19, 100}));
    EXPECT_EQ(rig.values(1), Numbers{});
    rig.edit(Command::SetLoopEnd, 0, 40);
    rig.edit(Command::SetSpeed, 0, 0, 9);
    rig.render(19000);
    EXPECT_EQ(rig.moves().back(), std::pair(18000, 1.0f));
    const LaneDisplay shown = ask<std::array<LaneDisplay, 4>>(rig.lanes, 59).value()[0];
    EXPECT_EQ((Numbers{shown.loopEnd, shown.speedIndex, shown.pointsInLoop, shown.steps[3].stepsToNext}),
              (Numbers{32, 2, 2, 31}));

    modelAt<NewUndoableSequencerDataModel>(rig.lanes, 66).undo();
    rig.render(64);
    EXPECT_EQ(rig.moves(), (Moves{{19000, 0.125f}}));
}

TEST(LoopAutomator, EditsTheSelection) {
    const std::pair<int, Numbers> transforms[] = {
        {Command::Zero, {0, 0, 0, 9}},          {Command::Flatten, {30, 30, 30, 9}},
        {Command::Expand, {-15, 15, 90, 9}},    {Command::Compress, {9, 23, 58, 9}},
        {Command::RampDown, {100, 0, -100, 9}}, {Command::Erase, {9}}};
    Automator rig(laneOf(16, {{0, 0}, {1, 20}, {2, 70}, {8, 9}}));
    rig.edit(Command::SelectRectangle, 0, 0, 4 + 256 * 2);
    for (const auto& [code, expected] : transforms) {
        rig.edit(code);
        EXPECT_EQ(rig.values(), expected) << code;
        rig.edit(Command::Revert);
    }
    rig.edit(Command::BeginShift);
    rig.edit(Command::Shift, 0, 0, 5);
    rig.edit(Command::Shift, 0, 0, 129 + 256 * 11);
    EXPECT_EQ(rig.values(), Numbers{9});
    EXPECT_EQ(rig.values(11), (Numbers{20, 70}));
    EXPECT_EQ((ask<std::array<int, 4>>(rig.lanes, 60)), (std::array{0, 11, 3, 12}));
    rig.edit(Command::Lift);
    rig.edit(Command::SelectNothing);
    rig.edit(Command::SelectRectangle, 2, 31, 1 + 256);
    rig.edit(Command::Drop);
    EXPECT_EQ(rig.values(2), Numbers{20});
}

TEST(LoopAutomator, ReadsTheOlderFormAndChecksIt) {
    Automator rig;
    std::array<std::int32_t, 9552 / 4> older{0, 0, 7, 1, 1, 0, 8};
    older[7 + 6] = 1;
    older[7 + 11] = std::bit_cast<std::int32_t>(42.0f);
    EXPECT_FALSE(rig.lanes.setData(PatternKey, older.data(), 9551));
    EXPECT_TRUE(tell(rig.lanes, PatternKey, older));
    const LaneRecord lane = rig.lane();
    EXPECT_EQ((Numbers{lane.active, lane.speedIndex, lane.flags, lane.glide, lane.loopEnd}), (Numbers{1, 2, 1, 0, 16}));
    EXPECT_EQ(lane.points[1].value, 42);
}
