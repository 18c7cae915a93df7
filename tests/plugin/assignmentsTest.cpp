#include <gtest/gtest.h>

#include <QApplication>
#include <cmath>
#include <thread>

#include "plugin/QDataStreamQt43.h"
#include "tests/plugin/StandIn.h"
#include "tests/support/RealTimeGuard.h"

namespace {

struct Assignments : testing::Test {
    void send(int status, int data1, int data2, int port = 0) {
        MidiEvent event = midiMessage(status, data1, data2);
        table.midiInFromPort(event, port, true);
    }
    void control(int controller, int value) { send(0xB0, controller, value); }
    void tick(int count = 1) {
        while (count-- > 0) plugin.idle();
    }

    standIn::Host host;
    standIn::Plugin plugin{&host};
    standIn::Root& root = *plugin.root;
    InstanceAssignments& table = *plugin.assignments();
};

TEST_F(Assignments, MoveParametersThroughTheHost) {
    control(7, 127);
    control(7, 0);
    EXPECT_EQ(host.log.take(), "value 4 1, value 4 0");
    table.setRange(&root, 4, 0.8f, 0.2f);
    host.log.take();
    control(7, 127);
    EXPECT_EQ(host.log.take(), "value 4 0.2");
    tick();
    EXPECT_EQ(table.takeLastApplied().parameterIndex, 4);
    EXPECT_EQ(table.takeLastApplied().parameterIndex, -1);

    table.append(20, &root.part, 2);
    control(20, 127);
    EXPECT_EQ(host.log.take(), "");
    EXPECT_EQ(root.part.getParameter(2), 1);

    EXPECT_EQ(root.log.take(), "");
    table.append(1, &root, 0);
    control(1, 5);
    control(11, 6);
    control(21, 7);
    send(0x90, 60, 100);
    EXPECT_EQ(root.log.take(), "midi b0 1 5, midi b0 11 6, midi b0 21 7, midi 90 60 100");
    send(0x90, 60, 100, 2);
    send(0x80, 60, 0, 2);
    EXPECT_EQ(root.log.take(), "port 2, midi 90 60 100, port 2, midi 80 60 0");
}

TEST_F(Assignments, AreLearnedFromTheNextUsableController) {
    table.append(30, &root, 2);
    table.learn(&root, 2);
    control(121, 0);
    control(1, 9);
    EXPECT_EQ(root.log.take(), "midi b0 121 0, midi b0 1 9");
    control(122, 127);
    control(30, 127);  // was the parameter's until now
    control(122, 0);
    EXPECT_EQ(host.log.take(), "value 2 1, value 2 1, value 2 0");
    EXPECT_FALSE(table.changed());
    tick();
    EXPECT_TRUE(table.changed());
    EXPECT_EQ(host.log.take(), "value -1 0");
    control(30, 127);
    control(122, 127);
    EXPECT_EQ(host.log.take(), "value 2 1");
    EXPECT_EQ(root.log.take(), "midi b0 30 127");
    EXPECT_EQ(table.find(&root, 2)->controller, 122);
    table.forget(&root, 2);
    EXPECT_FALSE(table.find(&root, 2));

    host.log.take();
    table.learnKey(&root, 3);
    send(0x90, 127, 100);
    send(0x90, 60, 100);
    EXPECT_EQ(host.log.take(), "value 3 1");
    EXPECT_EQ(root.log.take(), "midi 90 60 100");
}

TEST_F(Assignments, LetThePedalUp) {
    control(64, 127);
    table.learn(&root, 2);
    control(64, 90);  // on its way
    control(64, 0);
    tick();
    EXPECT_FALSE(table.find(&root, 2));
    EXPECT_EQ(root.log.take(), "midi b0 64 127, midi b0 64 90, midi b0 64 0");
    control(64, 127);
    control(64, 0);
    tick();
    EXPECT_EQ(table.find(&root, 2)->controller, 64);
    EXPECT_EQ(host.log.take(), "value 2 1, value 2 0, value -1 0");
    EXPECT_EQ(root.log.take(), "midi b0 64 0");
}

TEST_F(Assignments, WaitAfterAProgramChange) {
    int count = 0;
    const QApplication application(count, nullptr);
    std::vector<int> programs;
    QObject::connect(&table, &InstanceAssignments::programChange, [&](int index) { programs.push_back(index); });
    send(0xC0, 3, 0);
    send(0xC0, 5, 0);
    tick();
    EXPECT_EQ(programs, std::vector{5});
    tick(2);
    control(7, 127);
    control(64, 0);  // nobody's but the synth's: a pedal must come up
    EXPECT_EQ(host.log.take(), "");
    EXPECT_EQ(root.log.take(), "midi b0 64 0");
    tick(10);
    control(7, 127);
    EXPECT_EQ(host.log.take(), "value 4 1");
    EXPECT_EQ(programs.size(), 1u);
}

TEST_F(Assignments, SurviveFilesAndRefuseDamagedOnes) {
    table.append(131, &root.part, 1);
    table.setRange(&root.part, 1, -3, std::numeric_limits<float>::infinity());
    const QByteArray saved = table.saveAssignments();
    EXPECT_EQ(saved.toHex(),
              "00000002"
              "00000007"
              "00000000"
              "00000004"
              "00000000"
              "00000000"
              "3f800000"
              "00000004"
              "00000083"
              "0000000a0070006100720074002f"
              "00000001"
              "00000000"
              "c0400000"
              "7f800000"
              "ffffffff");

    standIn::Plugin other(&host);
    EXPECT_TRUE(other.assignments()->loadAssignments(saved));
    EXPECT_EQ(other.assignments()->saveAssignments(), saved);
    EXPECT_TRUE(other.assignments()->loadAssignments(QByteArray(4, 0)));
    EXPECT_EQ(other.assignments()->saveAssignments(), QByteArray(4, 0));

    const auto damaged = [&](int position, char byte) {
        QByteArray bytes = saved;
        bytes[position] = byte;
        return bytes;
    };
    for (const QByteArray& bytes :
         {QByteArray(), QByteArray("\x89PNG\r\n\x1a\n"), saved.chopped(1), damaged(7, char(132)),
          damaged(4, char(0x80)), damaged(2, 0x20), damaged(49, 'x')}) {
        EXPECT_FALSE(table.loadAssignments(bytes)) << bytes.toHex().constData();
        EXPECT_EQ(table.saveAssignments(), saved);
    }
}

TEST_F(Assignments, ChangeWhileOtherThreadsPlay) {
    root.quiet = true;
    for (int controller = 40; controller < 43; ++controller) table.append(controller, &root.part, controller - 40);
    const QByteArray saved = table.saveAssignments();
    std::atomic<bool> playing{true};
    std::thread audio([&] {
        for (int i = 0; playing; ++i) {
            MidiEvent event = midiMessage(0xB0, 40 + i % 4, i % 128);
            const RealTimeGuard guard;
            table.midiIn(event);
        }
    });
    for (int i = 0; i < 300; ++i) {
        table.learn(&root.part, i % 3);
        std::this_thread::yield();
        tick();
        table.setRange(&root.part, i % 3, 1, 0);
        table.forget(&root.part, 1);
        EXPECT_TRUE(i % 4 || table.loadAssignments(saved));
    }
    playing = false;
    audio.join();
}

}  // namespace
