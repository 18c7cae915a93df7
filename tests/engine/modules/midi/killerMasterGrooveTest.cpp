#include <cmath>

#include "engine/modules/midi/pianoRoll/MonoPianoRollPhrase.h"
#include "engine/patterns/groove.h"
#include "tests/engine/modules/midi/sequencerChecks.h"

using namespace Zov::N4;

namespace {

struct MasterGroove : testing::Test {
    GrooveTable table(int key = 9) { return ask<GrooveTable>(*rig, key).value(); }
    void edit(int mode, int step, int flags, float value) {
        const struct {
            int mode, step, flags;
            float value;
            int unused;
        } record{mode, step, flags, value, 0};
        tell(*rig, 14, record);
    }

    RunningModule rig{R"(<N4Part Type="KillerMasterGroove"/>)" + RunningModule::withListeners("MonoPianoRoll", 1)};
};

// Two windows in a quarter note; the second is played at 0.6.
Image templateRecord(bool bigEndian, int length = 960000) {
    Image record(86 + 3 + 2 * 43);
    const auto put = [&](int at, int value) {
        for (int i = 0; i < 4; ++i) record[bigEndian ? at + 7 - i : at + i] = static_cast<std::byte>(value >> 8 * i);
    };
    put(53, length);
    put(61, 2);
    record[72] = std::byte{3};
    for (const auto& [at, value] : {std::pair(0, -240000), {8, 240000}, {43, 240000}, {51, 720000}, {59, 576000}})
        put(89 + at, value);
    return record;
}

}  // namespace

TEST_F(MasterGroove, MovesTheNotesOfASequencer) {
    EXPECT_EQ(table(10), GrooveTable{});
    ReportedKeys reported(*rig);
    tell(*rig, 12, 1);
    EXPECT_TRUE(reported.take(fourCharCode("updt")));
    setImage(rig.part(1), 27, pianoRoll::Phrase{{0, 4}, {{0.25f, 0.25f}, {0.5f, 0.05f}}}.image());
    rig.set("GrooveDepth", 1);
    EXPECT_FALSE(reported.take(fourCharCode("updt"))) << "automation comes on the audio thread";
    rig.poll();
    EXPECT_TRUE(reported.take(fourCharCode("updt")));
    rig.noteOn(36);
    rig.render(96000);
    EXPECT_EQ(startFrames(rig), (Numbers{8204, 16395}));

    // Turned round so far that the second note would end before it begins.
    edit(0, 2, 0, -0.2f);
    edit(0, 3, 0, 0.9f);
    rig.set("GrooveDepth", 0);
    rig.heard.clear();
    rig.render(48000);
    EXPECT_EQ(startFrames(rig).back(), 96000 + 16800);
    EXPECT_NEAR(endFrames(rig).back(), 96000 + 16800 + 1195, 1);
}

TEST_F(MasterGroove, ADownbeatThatItBringsForwardSoundsOnce) {
    tell(*rig, 12, 4);  // "Ahead": a tenth of a quarter note
    rig.set("GrooveDepth", 1);
    rig.setTempo(60);
    setImage(rig.part(1), 27, pianoRoll::Phrase{{0, 4}, {{0, 0.5f}}}.image());
    rig.noteOn(36);
    rig.render(4 * 48000);
    rig.jumpTo(0);  // the song loops
    rig.render(48000);
    const Numbers starts = startFrames(rig);
    ASSERT_EQ(starts.size(), 2u);
    EXPECT_EQ(starts[0], 0) << "with the key, since it can't be earlier";
    EXPECT_NEAR(starts[1], 187200, 1);
}

TEST_F(MasterGroove, EditsKeepTheStepsInOrder) {
    tell(*rig, 12, 4);
    EXPECT_FLOAT_EQ(table()[8], -0.1f);
    edit(1, 0, 1, 0.1f);
    edit(1, 0, 1 | 2, 0.1f);  // in place of the first, and on the template that was chosen
    EXPECT_FLOAT_EQ(table()[8], -0.08f);
    edit(0, 15, 0, 0.6f);
    EXPECT_FLOAT_EQ(table()[0], 0.35f);
    EXPECT_NEAR(table()[1], 0.1f, 1e-6);
    edit(0, 1, 0, -0.3f);
    EXPECT_FLOAT_EQ(table()[1], -0.3f);

    const GrooveTable before = table();
    edit(0, 16, 0, 0.1f);
    edit(0, 3, 0, NAN);
    EXPECT_EQ(table(), before);
    rig.load(rig.save());
    EXPECT_EQ(table(), before);
    EXPECT_EQ(askText(*rig, 7), "Ahead*");
}

TEST_F(MasterGroove, TakesTablesAndRecordsOfEitherByteOrder) {
    GrooveTable turned{0.1f, -0.2f};
    for (float& offset : turned) std::ranges::reverse(std::as_writable_bytes(std::span(&offset, 1)));
    EXPECT_TRUE(tell(*rig, 5, turned));
    EXPECT_FALSE(tell(*rig, 5, GrooveTable{NAN, 0.1f}));
    EXPECT_FALSE(setImage(*rig, 11, ImageView(templateRecord(false)).first(86 + 3 + 85)));
    setImage(*rig, 11, templateRecord(false, 0));
    EXPECT_EQ(table(), (GrooveTable{0.1f, -0.2f}));

    for (const bool bigEndian : {false, true}) {
        tell(*rig, 12, 0);
        EXPECT_TRUE(setImage(*rig, 11, templateRecord(bigEndian)));
        for (int step = 0; step < 16; ++step) EXPECT_NEAR(table()[step], 0.1 - 0.05 * std::abs(step % 4 - 2), 1e-6);
    }
    EXPECT_FALSE(tell(*rig, PatchKey::FileReplaced));
}
