#include <gtest/gtest.h>

#include "kxQtGUI/Dispatcher.h"
#include "tests/plugin/StandIn.h"

namespace {

struct RouterTest : testing::Test {
    standIn::Host host;
    standIn::Plugin plugin{&host};
    standIn::Root& root = *plugin.root;
    Router& router = *plugin.router();
};

TEST_F(RouterTest, TurnsEditsIntoAutomation) {
    router.touchParameter(&root, 3);
    router.editParameter(&root, 3, 0.5f);
    router.releaseParameter(&root, 3);
    EXPECT_EQ(host.log.take(), "touch 3, edit 3 0.5, release 3");

    router.touchParameter(&root, 10);
    router.touchParameter(&root, -1);
    router.touchParameter(&root.part, 0);
    EXPECT_EQ(host.log.take(), "");
}

TEST_F(RouterTest, TellsTheHostWhatTheEngineChanges) {
    root.report(kxObserver::ParameterSet, 2, 1);
    root.report(kxObserver::ParameterChanged, 5);
    EXPECT_EQ(host.log.take(), "read 5");

    router.activateCompareLight();
    router.onSomeValueChanged(&root, -1);
    router.onSomeValueChanged(&root, 0);
    EXPECT_EQ(host.log.take(), "value -1 0, value -1 0");

    root.whenPrepared = [&] {
        router.activateCompareLight();
        root.report(kxObserver::ParameterChanged, 5);
    };
    router.setStreamInfo(nullptr);
    EXPECT_EQ(host.log.take(), "");
}

TEST_F(RouterTest, AnswersForNothingPastTheLastParameter) {
    EXPECT_EQ(router.getParameterCount(false), 10);
    EXPECT_EQ(router.getParameterInfo(10), nullptr);
    router.setParameter(9, 0.25f);
    EXPECT_EQ(router.getParameter(9), 0.25f);
    EXPECT_EQ(router.getParameter(-1), 0);
}

TEST_F(RouterTest, StopsTheDisplayWhileValuesAreLoaded) {
    struct Lights : Dispatcher {
        using Dispatcher::Dispatcher;
        void pushAllValues() override { ++refreshed; }
        void setAutomationState(zovPlugin::IDSPInterface*, int index, int state) override {
            log.write("light %d %d", index, state);
        }
        int refreshed = 0;
        standIn::Log log;
    } dispatcher(&root);
    EXPECT_FALSE(router.setData(fourCharCode("elck"), "\1", 1));  // no editor yet
    router.setDispatcher(&dispatcher);

    EXPECT_FALSE(router.setData(fourCharCode("elck"), "\1", 1));
    EXPECT_EQ(dispatcher.refreshed, 0);
    EXPECT_FALSE(router.setData(fourCharCode("elck"), "\0", 1));
    EXPECT_EQ(dispatcher.refreshed, 1);
    EXPECT_TRUE(root.received.empty());

    router.setAutomationState(3, 7);
    router.setAutomationState(10, 7);
    router.resendAutomationState(&root, 3);
    router.resendAutomationState(&root, 4);
    router.resendAutomationState(&root.part, 0);
    EXPECT_EQ(dispatcher.log.take(), "light 3 7, light 3 7, light 4 -1");
}

}  // namespace
