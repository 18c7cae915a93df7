#include "kxQtGUI/Dispatcher.h"

#include <gtest/gtest.h>

#include <cmath>

#include "kxQtGUI/ParameterConnection.h"
#include "tests/kxQtGUI/DispatcherTest.h"
#include "tests/kxQtGUI/pictures.h"

namespace {

const kxParameterTypePercent percent;
const kxParameterTypeInt steps(0, 4);
const ParameterRecord parameters[] = {
    {0, "Level", 0, 0.25f, "Output level", &percent},
    {1, "Mode", 0, 0.5f, "Mode", &steps},
    {2, "Plain", 0, 0},
};

class FakeNode : public kxDSP {
public:
    FakeNode(zov::Node* parent, const char* name) : kxDSP(parent, nullptr) {
        setNodeName(name);
        setParameterTable(parameters, 3, 3);
    }
    float valueOffset(int index, bool& valid) override {
        valid = index < 2;
        return valid ? 0.125f : 0;
    }
};

class FakeAction : public Action {
public:
    bool trigger() override { return ++triggered; }
    bool untrigger() override { return ++untriggered; }
    int triggered = 0, untriggered = 0;
};

class Controller : public zov::Node {
public:
    explicit Controller(zov::Node* parent) : Node(parent) { setNodeName("Controller"); }
    IAttribute* getAttribute(std::string_view name) override {
        return name == "Click" ? &click : name == "HoldUntriggering" ? &hold : nullptr;
    }
    FakeAction click, hold;
};

struct Log {
    std::vector<std::string> entries;
    std::vector<std::string> take() { return std::exchange(entries, {}); }
};

class FakeNotification : public Notification {
public:
    using Notification::Notification;
    ~FakeNotification() override { --alive; }
    bool trigger() override {
        if (runs) ++*runs;
        if (inside) inside();
        return true;
    }
    std::atomic<int>* runs = nullptr;
    std::function<void()> inside;
    static inline int alive = 0;
};

class FakeFactory : public UserNotificationFactory {
public:
    explicit FakeFactory(std::vector<int>& ids) : ids(ids) {}
    std::unique_ptr<Notification> createNotification(QObject* target, const std::string&,
                                                     zovPlugin::IDSPInterface* source, int id) override {
        ids.push_back(id);
        if (id == 13) return nullptr;
        ++FakeNotification::alive;
        return std::make_unique<FakeNotification>(target, source, id);
    }
    std::vector<int>& ids;
};

class DispatcherTest : public testing::Test {
protected:
    FakeNode root{nullptr, "root"};
    std::unique_ptr<FakeNode> synth = std::make_unique<FakeNode>(&root, "synth");
    Controller controller{&root};
    Dispatcher dispatcher{&root};
    std::vector<int> ids;

    void SetUp() override { dispatcher.setFactory(std::make_unique<FakeFactory>(ids)); }
};

}  // namespace

TEST_F(DispatcherTest, ReadsTargets) {
    const struct {
        const char* target;
        bool result;
        const char* parameters;  // bound, as node and index
        std::vector<int> dataIds;
    } cases[] = {
        {"", false, "", {}},
        {"Level", true, "root0 ", {}},
        {"./synth/Mode", true, "synth1 ", {}},
        {"synth/../synth/Mode|Level", true, "synth1 root0 ", {}},
        {"./synth/user:287|./Controller/Click", false, "", {287}},
        {"./synth/idle:1032", true, "", {1032}},
        {"./user:340", true, "", {340}},
        {"./synth/user:12ab", true, "", {fourCharCode("12ab")}},
        {"./synth/user:ptwlxy", true, "", {fourCharCode("ptwl")}},
        {"./synth/user:ab", true, "", {fourCharCode("ab")}},
        {"./synth/user:12345", true, "", {12345}},
        {"./synth/user:", false, "", {}},
        {"./synth/user:-3", false, "", {}},
        {"./synth/user:13", false, "", {13}},
        {"./nowhere/user:287", false, "", {}},
        {"./nowhere/Level|Nothing", false, "", {}},
    };
    for (const auto& c : cases) {
        FakeWidget widget;
        ids.clear();
        EXPECT_EQ(dispatcher.connectTarget(&widget, c.target), c.result) << c.target;
        std::string bound;
        for (const auto& parameter : dispatcher.getConnectedParameters(&widget))
            bound += parameter.node->nodeName() + std::to_string(parameter.index) + " ";
        EXPECT_EQ(bound, c.parameters) << c.target;
        EXPECT_EQ(ids, c.dataIds) << c.target;
    }
    EXPECT_EQ(FakeNotification::alive, 0) << "they go with their widgets";
}

TEST_F(DispatcherTest, ExchangesValues) {
    FakeWidget widget;
    std::vector<std::string> sent;
    const auto log = [&](const char* what) {
        return [&sent, what](zovPlugin::IDSPInterface*, long index) { sent.push_back(what + std::to_string(index)); };
    };
    QObject::connect(&dispatcher, &Dispatcher::beginValueChange, log("begin "));
    QObject::connect(&dispatcher, &Dispatcher::endValueChange, log("end "));
    QObject::connect(&dispatcher, &Dispatcher::valueChanged, log("value "));
    QObject::connect(&dispatcher, &Dispatcher::automationStateRequested, log("automation "));

    synth->setParameter(1, 0.6f);
    ASSERT_TRUE(dispatcher.connectTarget(&widget, "synth/Mode"));
    EXPECT_FLOAT_EQ(widget.value, 0.6f) << "as stored";
    EXPECT_EQ(widget.offset, 0) << "not at first with steps";
    EXPECT_EQ(widget.defaultValue, 0.5);
    synth->setParameter(1, 0.7f);
    EXPECT_EQ(widget.value, 0.75) << "on its step";
    EXPECT_EQ(widget.offset, 0.125);

    emit widget.endValueChange();  // without a begin
    emit widget.beginValueChange();
    emit widget.beginValueChange();
    emit widget.valueChanged(0.25);
    emit widget.valueChanged(std::nan(""));
    emit widget.valueChanged(7);
    emit widget.endValueChange();
    EXPECT_EQ(synth->getParameter(1), 1);
    EXPECT_EQ(sent, (std::vector<std::string>{"automation 1", "begin 1", "value 1", "value 1", "end 1"}));

    dispatcher.disableNotify();
    synth->setParameter(1, 0);
    EXPECT_EQ(widget.value, 1);
    dispatcher.enableNotify();
    EXPECT_EQ(widget.value, 0);
    dispatcher.setAutomationState(synth.get(), 1, 3);
    EXPECT_EQ(widget.automation, 3);

    QString text = "%n %N %v%u";
    emit widget.getValueText(text, 0.5);
    EXPECT_EQ(text, "Mode Mode 2");
    double value = 0;
    emit widget.getValueFromText("3", value);
    EXPECT_EQ(value, 0.75);

    // A hand may be on the widget when it is bound elsewhere or destroyed.
    sent.clear();
    emit widget.beginValueChange();
    dispatcher.disconnectObject(&widget);
    {
        FakeWidget other;
        dispatcher.connectTarget(&other, "synth/Level");
        emit other.beginValueChange();
    }
    EXPECT_EQ(sent, (std::vector<std::string>{"begin 1", "end 1", "automation 0", "begin 0", "end 0"}));
}

TEST_F(DispatcherTest, ForgetsNodesThatGo) {
    FakeWidget widget, shown;
    dispatcher.connectTarget(&widget, "synth/Level");
    dispatcher.connectTarget(&shown, "synth/idle:7");
    emit widget.beginValueChange();
    synth.release()->release();
    emit widget.valueChanged(0.5);
    emit widget.endValueChange();
    dispatcher.poll();
    dispatcher.pushAllValues();
    EXPECT_TRUE(dispatcher.getConnectedParameters(&widget).empty());
    EXPECT_EQ(FakeNotification::alive, 0);
    FakeNode again(&root, "synth");
    EXPECT_TRUE(dispatcher.connectTarget(&widget, "synth/Level"));
    again.setParameter(0, 0.75f);
    EXPECT_EQ(widget.value, 0.75);
}

TEST_F(DispatcherTest, RunsActions) {
    FakeWidget widget;
    dispatcher.connectTarget(&widget, "Controller/Click");
    dispatcher.disconnectObject(&widget);
    dispatcher.connectTarget(&widget, "Controller/Click");
    emit widget.clicked();
    EXPECT_EQ(controller.click.triggered, 1) << "bound twice, run once";
    dispatcher.disconnectObject(&widget);
    dispatcher.connectTarget(&widget, "Controller/HoldUntriggering");
    emit widget.clicked();
    emit widget.pressed();
    emit widget.released();
    EXPECT_EQ(controller.click.triggered, 1);
    EXPECT_EQ(controller.hold.triggered, 1);
    EXPECT_EQ(controller.hold.untriggered, 1);
}

// What a notification does may unbind others, or itself.
TEST_F(DispatcherTest, SurvivesRebindingInsideANotification) {
    FakeWidget first, second;
    std::atomic<int> runs = 0;
    for (FakeWidget* widget : {&first, &second}) {
        ++FakeNotification::alive;
        auto notification = std::make_unique<FakeNotification>(widget, synth.get(), 5);
        notification->runs = &runs;
        notification->inside = [&] {
            dispatcher.disconnectObject(&first);
            dispatcher.disconnectObject(&second);
        };
        dispatcher.registerNotification(widget, synth.get(), 5, std::move(notification));
    }
    EXPECT_EQ(runs, 0);
    synth->report(kxObserver::DataChanged, 5);
    EXPECT_EQ(runs, 1);
    EXPECT_EQ(FakeNotification::alive, 0);
}

TEST_F(DispatcherTest, CountsReportsOfOtherThreads) {
    constexpr int rounds = 300;
    FakeWidget lasting;
    std::atomic<int> runs = 0, reports = 0;
    ++FakeNotification::alive;
    auto notification = std::make_unique<FakeNotification>(&lasting, synth.get(), 5);
    notification->runs = &runs;
    dispatcher.registerNotification(&lasting, synth.get(), 5, std::move(notification));

    std::atomic<bool> stop = false;
    std::vector<std::thread> threads;
    for (int i = 0; i < 4; ++i)
        threads.emplace_back([&] {
            while (!stop) {
                synth->report(kxObserver::DataChanged, 5);
                ++reports;
                std::this_thread::yield();
            }
        });
    for (int i = 0; i < rounds; ++i) {
        auto widget = std::make_unique<FakeWidget>();
        dispatcher.connectTarget(widget.get(), "synth/user:5|synth/Level");
        dispatcher.poll();
        auto closingEditor = std::make_unique<Dispatcher>(&root);
        closingEditor->setFactory(std::make_unique<FakeFactory>(ids));
        closingEditor->connectTarget(widget.get(), "synth/user:5");
    }
    stop = true;
    for (std::thread& thread : threads) thread.join();
    runs = 0;
    synth->report(kxObserver::DataChanged, 5);
    EXPECT_EQ(runs, 1);
    std::thread([&] { synth->report(kxObserver::DataChanged, 5); }).join();
    EXPECT_EQ(runs, 1);
    dispatcher.poll();
    EXPECT_EQ(runs, 2);
    dispatcher.poll();
    EXPECT_EQ(runs, 2);
}
