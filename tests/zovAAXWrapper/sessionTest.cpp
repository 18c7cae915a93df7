#include <gtest/gtest.h>

#include <cmath>
#include <limits>
#include <thread>

#include "framework/controls.h"
#include "platform/os/desktop.h"
#include "tests/zovAAXWrapper/StandIn.h"

using standIn::Host;
using standIn::Plugin;
using standIn::world;

namespace {

std::vector<char> bytes(const std::string& text) {
    return {text.begin(), text.end()};
}

class Session : public testing::Test {
protected:
    void SetUp() override {
        standIn::reset();
        world.chunks[fourCharCode("chnk")] = bytes("state");
    }
    zovPlugin::IDSPParentInterface& parent() {
        return dynamic_cast<zovPlugin::IDSPParentInterface&>(*Plugin::last->adapter);
    }
    zovPlugin::IAutomationInterface& automation() {
        return dynamic_cast<zovPlugin::IAutomationInterface&>(*Plugin::last->adapter);
    }
};

using Parameters = Session;

TEST_F(Parameters, ArePublished) {
    Host host;
    const auto& all = host.parameters->parameters();
    ASSERT_EQ(all.size(), 6u);  // one has no key
    EXPECT_TRUE(all[0]->automatable);
    EXPECT_FALSE(host.parameters->GetParameter("_Zov_Private_Parameter_")->automatable);
    EXPECT_FALSE(host.parameters->GetParameter("Sync")->GetValueAsBool());
    EXPECT_TRUE(host.parameters->GetParameter("Hold")->GetValueAsBool());
    EXPECT_EQ(host.parameters->GetParameter("Volume")->steps, 0);
    EXPECT_EQ(host.parameters->GetParameter("Shape")->steps, 4);
    EXPECT_EQ(host.parameters->GetParameter("Shape")->GetText(1), "Four");
    EXPECT_EQ(host.parameters->GetParameter("Shape")->GetText(1, 2), "Fo");
    EXPECT_FLOAT_EQ(host.parameters->GetParameter("Volume")->ValueFromText("75"), 0.75f);
    world.parameters[0].type = world.parameters[3].type;  // as a switch may do it
    EXPECT_EQ(host.parameters->GetParameter("Volume")->GetText(1), "Four");
}

TEST_F(Parameters, TravelBothWays) {
    Host host;
    world.log.clear();
    host.parameters->GetParameter("Volume")->SetNormalizedValue(0.5);
    host.parameters->GetParameter("MasterBypassID")->SetValueWithBool(true);
    host.parameters->DispatchPackets();
    host.parameters->DispatchPackets();
    EXPECT_EQ(world.takeLog(), "set 0 0.5");

    automation().touch(0);
    automation().setValue(0, 0.75f);
    automation().release(0);
    automation().setValue(4, 0.25f);  // the host doesn't know it
    EXPECT_EQ(world.takeLog(), "touch Volume 0, set 0 0.75, edit Volume 0.75, release Volume 0, set 4 0.25");
    host.parameters->DispatchPackets();
    EXPECT_EQ(world.takeLog(), "");  // the plug-in has it already
    host.parameters->GetParameter("Volume")->SetNormalizedValue(0.75);
    host.parameters->DispatchPackets();
    EXPECT_EQ(world.takeLog(), "set 0 0.75");

    Plugin::last->root.lockedIndex = 1;
    parent().setChildParameter(&Plugin::last->root, 1, 1);
    EXPECT_EQ(world.takeLog(), "");
    Plugin::last->root.values[3] = 1;
    parent().childNotification(nullptr, 3);
    EXPECT_EQ(host.parameters->GetParameter("Shape")->GetNormalizedValue(), 1);
    EXPECT_EQ(world.takeLog(), "");
}

// A learned controller moves a parameter on the audio thread.
TEST_F(Parameters, ChangesByOtherThreadsReachTheHostWithTheIdleTick) {
    Host host;
    world.log.clear();
    std::thread([&] {
        parent().setChildParameter(nullptr, 0, 0.5f);
        parent().setChildParameter(nullptr, 0, 0.625f);
        parent().setChildParameter(nullptr, -1, 0);
    }).join();
    EXPECT_EQ(world.takeLog(), "set 0 0.5, set 0 0.625");
    Plugin::last->root.values[0] = 0.75f;  // and has moved on since
    Os::fireTimers(1);
    EXPECT_EQ(world.takeLog(), "idle, edit Volume 0.75, update _Zov_Private_Parameter_ 0");
    // A value that comes back late, on either road, doesn't undo the next one.
    Plugin::last->root.values[0] = 1;
    aax::AAX_CEffectGUI* view = host.openView();
    world.log.clear();
    EXPECT_EQ(view->ParameterUpdated("Volume"), 0);
    host.parameters->DispatchPackets();
    EXPECT_EQ(view->ParameterUpdated("Volume"), 0);
    EXPECT_EQ(world.takeLog(), "");

    host.parameters->GetParameter("Volume")->SetNormalizedValue(0.75);  // now by the host itself
    host.parameters->DispatchPackets();
    EXPECT_EQ(view->ParameterUpdated("Volume"), 0);
    EXPECT_EQ(world.takeLog(), "set 0 0.75, show 0 0.75");
}

TEST_F(Parameters, OfASessionWinOverAnEditOfTheSameValue) {
    Host host;
    automation().setValue(0, 0.5f);
    Plugin::last->root.values[0] = 0;  // as the state has it
    host.restore("elck", encodeControls(std::vector<float>{0.5f}));
    host.restore("Kxlm", bytes("state"));
    host.parameters->DispatchPackets();
    EXPECT_EQ(Plugin::last->root.values[0], 0.5f);
}

TEST_F(Session, ListsItsChunks) {
    world.ownChunks = {fourCharCode("prst"), fourCharCode("more")};
    Host host;
    std::int32_t count = 0;
    host.parameters->GetNumberOfChunks(count);
    EXPECT_EQ(count, 7);
    std::uint32_t id = 0;
    std::vector<int> ids;
    for (int i = 0; host.parameters->GetChunkIDFromIndex(i, id) == 0; ++i) ids.push_back(static_cast<int>(id));
    EXPECT_EQ(ids,
              (std::vector<int>{fourCharCode("elck"), fourCharCode("Kxlm"), fourCharCode("midi"), fourCharCode("ZvUI"),
                                fourCharCode("mdfy"), fourCharCode("prst"), fourCharCode("more")}));
    EXPECT_EQ(host.parameters->GetChunkIDFromIndex(7, id), -20006);
    EXPECT_EQ(host.parameters->GetChunkIDFromIndex(-1, id), -20006);
}

TEST_F(Session, SavesItsChunks) {
    world.parameters.assign(300, world.parameters[0]);
    Host host;
    EXPECT_EQ(host.chunk("elck").size(), 3604u);
    EXPECT_EQ(decodeControls(host.chunk("elck"))[299], 0.25f);
    EXPECT_EQ(host.chunk("Kxlm"), bytes("state"));
    std::uint32_t size = 1;
    EXPECT_EQ(host.parameters->GetChunkSize(static_cast<std::uint32_t>(fourCharCode("ZvUI")), size), 0);
    EXPECT_EQ(size, 0u);
    EXPECT_EQ(host.parameters->GetChunkSize(static_cast<std::uint32_t>(fourCharCode("midi")), size), -20008);
    world.editorState = "page";
    EXPECT_EQ(host.chunk("ZvUI"), bytes("page"));
}

TEST_F(Session, ValuesAreAppliedAfterTheState) {
    Host host;
    const std::vector<char> values = encodeControls(std::vector<float>{0.5f, 1, 0, 1});
    world.log.clear();
    host.restore("elck", values);
    EXPECT_EQ(world.takeLog(), "data sess");
    host.restore("Kxlm", bytes("state"));
    EXPECT_EQ(world.takeLog(), "chunk chna 5, edit Volume 0.5, edit Sync 1, edit Hold 0, edit Shape 1");
    host.parameters->DispatchPackets();
    EXPECT_EQ(world.takeLog(), "set 0 0.5, set 1 1, set 2 0, set 3 1");
    host.restore("elck", values);
    EXPECT_EQ(world.takeLog(), "");  // until the next state

    host.parameters->NotificationReceived(static_cast<std::uint32_t>(fourCharCode("AXso")), nullptr, 0);
    host.parameters->NotificationReceived(static_cast<std::uint32_t>(fourCharCode("AXpo")), nullptr, 0);
    host.restore("elck", values);
    EXPECT_EQ(world.takeLog(), "");
}

TEST_F(Session, DamagedValuesDoNoHarm) {
    Host host;
    world.log.clear();
    const auto restore = [&](const std::vector<char>& values) {
        host.restore("elck", values);
        host.restore("Kxlm", bytes("state"));
        return world.takeLog().substr(std::string("data sess, chunk chna 5").size());
    };
    const float nan = std::nanf(""), infinity = std::numeric_limits<float>::infinity();
    EXPECT_EQ(restore(encodeControls(std::vector<float>{2, -1, nan, infinity})), ", edit Volume 1, edit Sync 0");
    host.parameters->NotificationReceived(static_cast<std::uint32_t>(fourCharCode("AXso")), nullptr, 0);
    std::vector<char> damaged = encodeControls(std::vector<float>{1, 1});
    damaged[2] = 2;
    EXPECT_EQ(restore(damaged), "");

    for (const std::int32_t size : {0, -60, INT32_MAX}) {
        for (const char* id : {"elck", "Kxlm", "ZvUI", "midi", "mdfy"}) {
            const std::vector<char> record = standIn::record(id, bytes("data"), size);
            const auto* chunk = reinterpret_cast<const aax::ChunkRecord*>(record.data());
            EXPECT_EQ(host.parameters->SetChunk(chunk->chunk, chunk), 0);
            bool equal = false;
            EXPECT_EQ(host.parameters->CompareActiveChunk(chunk, equal), 0);
            EXPECT_TRUE(equal);
        }
    }
    EXPECT_EQ(world.takeLog(), "");
}

TEST_F(Session, KnowsWhetherItIsModified) {
    Host host;
    const std::vector<char> values = host.chunk("elck"), counter = host.chunk("mdfy");
    EXPECT_TRUE(host.equals("elck", values));
    EXPECT_TRUE(host.equals("elck", encodeControls(std::vector<float>{0.255f, 0.5f, 0.51f, 0})));
    EXPECT_FALSE(host.equals("elck", encodeControls(std::vector<float>{0.26f, 0.5f, 0.51f, 0})));

    world.log.clear();
    parent().setChildParameter(nullptr, -1, 0);
    EXPECT_EQ(world.takeLog(), "update _Zov_Private_Parameter_ 0");
    EXPECT_FALSE(host.equals("mdfy", counter));
    parent().setChildParameter(nullptr, -1, 0);
    EXPECT_EQ(world.takeLog(), "");  // the host knows

    // Right after a restore the plug-in's own changes aren't the user's.
    host.restore("mdfy", counter);
    EXPECT_TRUE(host.equals("mdfy", counter));
    parent().setChildParameter(nullptr, -1, 0);
    Os::fireTimers(14);
    parent().setChildParameter(nullptr, 99, 0);
    EXPECT_TRUE(host.equals("mdfy", counter));
    Os::fireTimers(1);
    parent().setChildParameter(nullptr, -1, 0);
    EXPECT_FALSE(host.equals("mdfy", counter));
}

using View = Session;

TEST_F(View, OpensAndCloses) {
    Host host;
    world.log.clear();
    aax::Point size{};
    aax::AAX_CEffectGUI* view = host.openView();
    EXPECT_EQ(world.takeLog(), "reparent");
    EXPECT_EQ(view->GetViewSize(size), 0);
    EXPECT_EQ(size.horizontal, 1175);
    EXPECT_EQ(size.vertical, 585);
    host.modifiers = 8;
    EXPECT_EQ(Plugin::last->editor.modifiers->getModifiers(), 8);

    host.parameters->GetParameter("Volume")->SetNormalizedValue(0.5);
    EXPECT_EQ(view->ParameterUpdated("Volume"), 0);
    EXPECT_EQ(view->ParameterUpdated("MasterBypassID"), -20004);
    EXPECT_EQ(view->SetControlHighlightInfo("Shape", true, 3), 0);
    EXPECT_EQ(view->SetControlHighlightInfo("Shape", false, 3), 0);
    EXPECT_EQ(view->SetControlHighlightInfo("Nothing", true, 3), 0);
    EXPECT_EQ(world.takeLog(), "show 0 0.5, highlight 3 3, highlight 3 -1");

    EXPECT_TRUE(automation().parameterClicked(0));
    host.modifiers = 6;
    EXPECT_TRUE(automation().parameterClicked(0));
    EXPECT_TRUE(automation().parameterClicked(-1));
    EXPECT_EQ(world.takeLog(), "down Volume, up Volume");

    view->DeleteViewContainer();
    EXPECT_EQ(view->GetViewSize(size), -20004);
    EXPECT_EQ(Plugin::last->editor.modifiers->getModifiers(), 0);
    EXPECT_EQ(world.takeLog(), "detach");

    host.viewType = 2;  // a kind of window that the editor can't use
    EXPECT_EQ(host.openView()->GetViewSize(size), -20004);
}

TEST_F(View, EditorStateWaitsForTheEditor) {
    Host host;
    host.restore("ZvUI", bytes("first"));
    world.log.clear();
    host.openView()->TimerWakeup();
    EXPECT_EQ(world.takeLog(), "reparent, editor state first, editor idle");
    host.restore("ZvUI", bytes("second"));
    host.closeView();
    host.openView()->TimerWakeup();
    EXPECT_EQ(world.takeLog(), "detach, reparent, editor idle");
}

// Opened and saved again, without a look at the editor.
TEST_F(View, EditorStateSurvivesUnseen) {
    Host host;
    host.restore("ZvUI", bytes("first"));
    EXPECT_EQ(host.chunk("ZvUI"), bytes("first"));
    host.restore("ZvUI", bytes("second"));
    EXPECT_EQ(host.chunk("ZvUI"), bytes("second"));
}

TEST_F(View, MayEndWithoutBeingClosed) {
    Host host;
    host.openView();
    world.log.clear();
    host.view.reset();
    EXPECT_EQ(world.takeLog(), "detach");
}

TEST_F(View, MayOutliveTheInstance) {
    Host host;
    aax::AAX_CEffectGUI* view = host.openView();
    world.log.clear();
    host.parameters.reset();
    EXPECT_EQ(world.takeLog(), "detach");
    view->TimerWakeup();
    host.closeView();
}

}  // namespace
