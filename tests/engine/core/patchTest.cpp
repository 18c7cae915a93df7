#include <gtest/gtest.h>

#include "tests/engine/core/testEngine.h"
#include "tests/support/RealTimeGuard.h"

using namespace Zov::N4;

namespace {

int indexOf(TestEngine& engine, const char* id) {
    return engine.patch().partIndex(
        dynamic_cast<kxDSP*>(zov::findNode(engine.instance.get(), std::string("patch/") + id)));
}

std::vector<int> statuses(TestModule& part) {
    std::vector<int> all;
    for (const MidiEvent& event : part.log.events) all.push_back(event.status);
    part.log.events.clear();
    return all;
}

}  // namespace

TEST(Patch, PartsRenderInOrderIntoTheSameBuffers) {
    TestEngine engine("<N4Part Type='Tone' id='a'/><N4Part Type='Double' id='b'/><N4Part Type='Tone' id='c'/>");
    EXPECT_EQ(engine.message, "");
    EXPECT_EQ(engine.render(), 0);
    engine.midi(0x93, 60, 127);
    EXPECT_FLOAT_EQ(engine.render(), 3);  // doubled before the second tone joins
    engine.midi(0x83, 60, 0);
    EXPECT_EQ(engine.render(), 0);
}

TEST(Patch, EachPartHearsAnEventOnce) {
    TestEngine engine(
        "<N4Part Type='Thru' Children='2'/><N4Part Type='Tone' id='inner'/><N4Part Type='Double' id='effect'/>"
        "<N4Part Type='Tone' id='outer'/>");
    engine.render();
    TestModule &inner = engine.part(1), &effect = engine.part(2), &outer = engine.part(3);
    inner.recording = effect.recording = outer.recording = true;

    engine.midi(0x95, 60, 100);
    ASSERT_EQ(inner.log.events.size(), 1u);
    EXPECT_EQ(inner.log.events[0].data1, 60);
    EXPECT_EQ(inner.log.events[0].data2, 100);
    EXPECT_EQ(inner.log.events[0].gain, 1);
    EXPECT_EQ(statuses(inner), std::vector<int>{MidiEvent::NoteStart});
    EXPECT_EQ(statuses(outer), std::vector<int>{MidiEvent::NoteStart});
    EXPECT_EQ(statuses(effect), std::vector<int>{0x95});  // effects know plain messages only
    EXPECT_EQ(engine.patch().heldNotes().count(), 1);

    engine.midi(0x90, 60, 0);
    EXPECT_EQ(statuses(inner), std::vector<int>{0x90});
    EXPECT_EQ(engine.patch().heldNotes().count(), 0);

    outer.log.events.clear();
    engine.midi(0xE0, 0x7F, 0x7F);
    const MidiEvent bend = outer.log.events.at(0);
    EXPECT_EQ(bend.status, MidiEvent::PitchState);
    EXPECT_EQ(bend.pitch, 1);
    EXPECT_EQ(bend.data1, 2);
}

TEST(Patch, DisabledDropsNewNotesOnly) {
    TestEngine engine("<Disabled>0</Disabled><N4Part Type='Tone'/>");
    engine.midi(0x90, 60, 127);
    engine.patch().setParameter(0, 1);
    engine.midi(0x90, 64, 127);
    EXPECT_FLOAT_EQ(engine.render(), 1);
    engine.midi(0x80, 60, 0);
    EXPECT_EQ(engine.render(), 0);
}

TEST(Patch, MuteFadesWhatAPartAdds) {
    TestEngine engine("<N4Part Type='Tone' id='a'/><N4Part Type='Tone' id='b'/>");
    engine.midi(0x90, 60, 127);
    ASSERT_FLOAT_EQ(engine.render(), 2);
    engine.patch().setPartParameter(0, kxDSP::muteIndex, 1);
    EXPECT_FLOAT_EQ(engine.render(TestEngine::blockSize / 2), 1.5);
    EXPECT_NEAR(engine.out[0][0], 2, 0.01);
    EXPECT_FLOAT_EQ(engine.render(TestEngine::blockSize / 2), 1);
    EXPECT_FLOAT_EQ(engine.render(), 1);
    engine.patch().setPartParameter(0, kxDSP::muteIndex, 0);
    engine.render();
    EXPECT_FLOAT_EQ(engine.render(), 2);  // it went on playing meanwhile
}

// The lead: group > instrument, sequencer > instrument, and an effect behind all.
TEST(Patch, SoloKeepsWhatBelongsToIt) {
    const char* const ids[] = {"group", "grouped", "sequencer", "played", "effect"};
    struct Case {
        const char* soloed;
        float grouped, played;
    };
    for (const Case& test : {Case{"grouped", 1, 0}, Case{"sequencer", 0, 1}, Case{"played", 0, 1}, Case{"group", 1, 0},
                             Case{"effect", 0, 0}}) {
        TestEngine engine(
            "<N4Part Type='Group' id='group' Children='1'/><N4Part Type='Tone' id='grouped'/>"
            "<N4Part Type='Thru' id='sequencer' Children='1'/><N4Part Type='Tone' id='played'/>"
            "<N4Part Type='Double' id='effect'/>");
        for (const char* id : ids)
            engine.patch().setPartParameter(indexOf(engine, id), kxDSP::soloIndex, id == std::string_view(test.soloed));
        engine.render();
        engine.render();
        engine.midi(0x90, 60, 127);
        EXPECT_FLOAT_EQ(engine.render(), 2 * (test.grouped + test.played)) << test.soloed;

        // A note that was held when something else is soloed still ends.
        for (const char* id : ids) engine.patch().setPartParameter(indexOf(engine, id), kxDSP::soloIndex, 0);
        engine.render();
        engine.midi(0x90, 62, 127);
        engine.patch().setPartParameter(indexOf(engine, "effect"), kxDSP::soloIndex, 1);
        engine.render();
        engine.midi(0x80, 60, 0);
        engine.midi(0x80, 62, 0);
        engine.patch().setPartParameter(indexOf(engine, "effect"), kxDSP::soloIndex, 0);
        engine.render();
        EXPECT_EQ(engine.render(), 0) << test.soloed;
    }
}

TEST(Patch, BypassFadesOutResetsAndFadesIn) {
    TestEngine engine(
        "<N4Part Type='Tone'/><N4Part Type='Group' Children='3'/><N4Part Type='Double' id='effect'/>"
        "<N4Part Type='Thru' Children='1'/><N4Part Type='Tone' id='player'/>");
    auto& group = dynamic_cast<TestGroup&>(*engine.patch().part(1));
    TestModule& effect = engine.part(2);
    engine.midi(0x90, 60, 127);
    ASSERT_FLOAT_EQ(engine.render(), 3);

    effect.recording = true;
    group.bypassing = true;
    EXPECT_FLOAT_EQ(engine.render(TestEngine::blockSize / 2),
                    2);  // halfway from 3 to 1: first the doubling goes, then the player
    EXPECT_FLOAT_EQ(engine.render(TestEngine::blockSize / 2), 1);
    EXPECT_EQ(engine.instance->context().voices->activeCount(), 1);
    engine.midi(0x90, 62, 127);  // isn't heard by the bypassed player
    group.bypassing = false;
    EXPECT_FLOAT_EQ(engine.render(), 2);  // waits for its reset
    EXPECT_TRUE(effect.log.calls.empty());
    engine.instance->pollObserver();
    EXPECT_EQ(effect.log.calls, std::vector<std::string>{"reset"});
    EXPECT_FLOAT_EQ(engine.render(TestEngine::blockSize / 2), 3);
    EXPECT_FLOAT_EQ(engine.render(TestEngine::blockSize / 2), 4);
    EXPECT_EQ(effect.log.events.at(0).status, MidiEvent::PitchState);
}

TEST(Patch, PartsStartWithoutFades) {
    TestEngine engine(
        "<N4Part Type='Tone'/><N4Part Type='Tone' Mute='1'/><N4Part Type='Group' Children='1'/>"
        "<N4Part Type='Double'/>");
    auto& group = dynamic_cast<TestGroup&>(*engine.patch().part(2));
    group.bypassing = true;
    engine.midi(0x90, 60, 127);
    engine.render(1);
    EXPECT_FLOAT_EQ(engine.out[0][0], 1);
    group.bypassing = false;  // nothing to reset: it hasn't run
    EXPECT_FLOAT_EQ(engine.render(), 2);
}

TEST(Patch, PartsComeAndGoWithTheirVoices) {
    const int before = TestModule::alive;
    TestEngine engine("<N4Part Type='Thru' id='head' Children='1'/><N4Part Type='Tone' id='first'/>");
    const auto part = parseXml("<N4Part Type='Tone' id='second'><Gain>0.25</Gain></N4Part>");
    EXPECT_EQ(engine.patch().insertPart(1, *part), 1);  // into the group, before its first child
    EXPECT_EQ(engine.part(1).nodeName(), "second");
    EXPECT_EQ(engine.part(1).getParameter(0), 0.25f);
    EXPECT_EQ(engine.patch().insertPart(9, *part), 3);
    engine.midi(0x90, 60, 127);
    EXPECT_FLOAT_EQ(engine.render(), 3);
    EXPECT_EQ(engine.instance->context().voices->activeCount(), 3);

    EXPECT_TRUE(engine.patch().removePart(0));
    EXPECT_EQ(engine.patch().partCount(), 1);
    EXPECT_EQ(zov::findNode(&engine.patch(), "first"), nullptr);
    engine.instance->pollObserver();
    EXPECT_EQ(TestModule::alive, before + 3);  // the audio thread may still play their voices
    EXPECT_FLOAT_EQ(engine.render(), 1);
    EXPECT_EQ(engine.instance->context().voices->activeCount(), 1);
    engine.instance->pollObserver();
    EXPECT_EQ(TestModule::alive, before + 1);
    EXPECT_FALSE(engine.patch().removePart(5));
}

TEST(Patch, ReplacedPatchLeavesNothingBehind) {
    const int before = TestModule::alive;
    {
        TestEngine engine("<N4Part Type='Tone'/><N4Part Type='Double'/>");
        engine.midi(0x90, 60, 127);
        engine.render();
        N4Patch* const second = engine.instance->createPatch(*parseXml("<N4Patch><N4Part Type='Tone'/></N4Patch>"));
        engine.instance->releasePatch(&engine.patch());
        EXPECT_EQ(engine.render(), 0);
        engine.instance->pollObserver();
        EXPECT_EQ(TestModule::alive, before + 1);
        EXPECT_EQ(second->partCount(), 1);
    }
    EXPECT_EQ(TestModule::alive, before);
}

TEST(Patch, ControllersAndLanesDriveParameters) {
    TestEngine engine(
        "<N4Part Type='Double' id='fx'/>"
        "<N4Assign Source='7' Dest='fx/Gain' Min='0.2' Max='0.4'/><N4Assign Source='8' Dest='Knob1'/>"
        "<N4Assign Source='9' Dest='fx/mute'/><N4Assign Source='186' Dest='fx/Gain'/>"
        "<N4Assign Source='10' Dest='fx/Nothing'/>");
    EXPECT_NE(engine.message.find("fx/Nothing"), std::string::npos);
    engine.midi(0xB0, 7, 127);
    EXPECT_FLOAT_EQ(engine.part(0).getParameter(0), 0.4f);
    engine.midi(0xB0, 8, 0);
    engine.midi(0xB0, 9, 127);
    EXPECT_EQ(engine.patch().partParameterValue(0, kxDSP::muteIndex), 1);

    engine.patch().driveAssignments(186, true);
    engine.patch().applyAssignments(186, 0.9f);
    EXPECT_FLOAT_EQ(engine.part(0).getParameter(0), 0.9f);
    EXPECT_FLOAT_EQ(engine.patch().partParameterValue(0, 0), 0.4f);
    engine.patch().setPartParameter(0, 0, 0.3f);
    EXPECT_FLOAT_EQ(engine.part(0).getParameter(0), 0.9f);
    engine.patch().driveAssignments(186, false);
    EXPECT_FLOAT_EQ(engine.part(0).getParameter(0), 0.3f);
}

TEST(Patch, TwoLanesGiveBackWhatWasSetWhateverTheirOrder) {
    for (const int first : {186, 187})
        for (const int last : {186, 187}) {
            TestEngine engine(
                "<N4Part Type='Double' id='fx' Mute='1'><Gain>0.25</Gain></N4Part>"
                "<N4Assign Source='186' Dest='fx/Gain'/><N4Assign Source='187' Dest='fx/Gain'/>"
                "<N4Assign Source='186' Dest='fx/mute'/><N4Assign Source='187' Dest='fx/mute'/>"
                "<N4Assign Source='7' Dest='fx/Gain'/>");
            N4Patch& patch = engine.patch();
            const auto expectKept = [&](const char* gain) {
                const std::string text = writeXml(patch.write());
                EXPECT_NE(text.find(std::string("<Gain>") + gain), std::string::npos) << first << last;
                EXPECT_NE(text.find("Mute=\"1\""), std::string::npos) << first << last;
            };
            const auto drive = [&](int lane) {
                patch.driveAssignments(lane, true);
                patch.applyAssignments(lane, 0);
            };
            drive(first);
            drive(373 - first);
            expectKept("0.25");
            EXPECT_EQ(engine.part(0).getParameter(0), 0);
            engine.midi(0xB0, 7, 127);
            patch.applyAssignments(373 - last, 0.5f);
            patch.driveAssignments(373 - last, false);
            EXPECT_EQ(engine.part(0).getParameter(0), 0) << "the other lane's";
            expectKept("1.0");
            patch.setPartParameter(0, 0, 0.5f);
            patch.driveAssignments(last, false);
            EXPECT_EQ(engine.part(0).getParameter(0), 0.5f);
            expectKept("0.5");
        }
}

TEST(Patch, AnAssignmentThatIsOffLeavesItsKnobAlone) {
    TestEngine engine("<N4Part Type='Double' id='fx'/><N4Assign Source='186' Dest='fx/Gain' Active='0'/>");
    engine.patch().driveAssignments(186, true);
    engine.patch().setPartParameter(0, 0, 0.75f);
    EXPECT_EQ(engine.part(0).getParameter(0), 0.75f);
}

TEST(Patch, RenderingAllocatesAndLocksNothing) {
    TestEngine engine(
        "<N4Part Type='Thru' Children='1'/><N4Part Type='Tone'/><N4Part Type='Double' id='fx'/>"
        "<N4Assign Source='7' Dest='fx/Gain'/>");
    struct Listener : kxObserver {
        void notify(kxDSP*, int, int, float, const void*, int) override { ++reports; }
        int reports = 0;
    } listener;
    kxDSPProxy proxy(engine.patch().part(2), &listener);
    proxy.attach();
    engine.render();
    std::vector<float*> out{engine.out[0].data(), engine.out[1].data()};
    std::thread([&] {
        RealTimeGuard guard;
        for (int round = 0; round < 30; ++round) {
            for (const int status : {0x90, 0x80, 0xB0, 0xE0, 0xC0}) {
                MidiEvent event = midiMessage(status, round < 15 ? 7 : 60 + round % 15, 100);
                engine.instance->midiIn(event);
            }
            engine.patch().setPartParameter(round % 3, 0, 0.5f);
            engine.patch().setPartParameter(round % 3, round % 2 ? kxDSP::soloIndex : kxDSP::muteIndex, round % 4 > 1);
            engine.patch().setParameter(round, 0.5f);
            engine.instance->tempoChanged(0x20, 0);
            int flags = zovPlugin::ProcessFlags::ClearOutputs;
            engine.instance->process(nullptr, out.data(), 256, flags, 0);
        }
    }).join();
    EXPECT_EQ(listener.reports, 0);
    engine.instance->pollObserver();
    EXPECT_GT(listener.reports, 0);
}
