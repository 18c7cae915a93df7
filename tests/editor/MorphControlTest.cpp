#include "editor/MorphControl.h"

#include <gtest/gtest.h>

#include <QtGui/QMouseEvent>
#include <QtWidgets/QApplication>
#include <QtWidgets/QToolTip>
#include <random>

#include "kxQtGUI/kxPixmapCache.h"
#include "platform/os/desktop.h"
#include "resources/Resources.h"

namespace {

Qt::KeyboardModifiers held;

// The field with a marker of 20 pixels, so that one pixel is a hundredth, and a clock that a test moves by hand.
struct MorphField : testing::Test {
    MorphField() {
        Os::pressedModifiers = [] { return held; };
        held = {};
        registerResources();
        QImage marker(20, 20, QImage::Format_ARGB32_Premultiplied);
        marker.fill(Qt::white);
        for (const char* name : {"t/dot0000.png", "t/dot0001.png", "t/dot0002.png"})
            kxPixmapCache::instance()[name] = marker;
        field = std::make_unique<MorphControl>();
        field->layer(6).setPixmapAnimation("t/dot0000.png");
        field->resize(120, 120);
        field->setMouseTracking(true);
        view.position = {0.5f, 0.5f};
        view.block.pointCount = 3;
        const float x[] = {0.1f, 0.5f, 0.9f}, y[] = {0.1f, 0.9f, 0.9f};
        std::copy_n(x, 3, view.block.x);
        std::copy_n(y, 3, view.block.y);

        using M = MorphControl;
        QObject::connect(field.get(), &M::beginValueChange, [this] { log += "begin ", ++open; });
        QObject::connect(field.get(), &M::endValueChange, [this] { log += "end ", --open; });
        QObject::connect(field.get(), &M::stateChangeRequest, [this](float x, float y) { note("move", -1, x, y); });
        QObject::connect(field.get(), &M::createPointRequested, [this](float x, float y) { note("add", -1, x, y); });
        QObject::connect(field.get(), &M::createPointOnLineRequested,
                         [this](int i, float x, float y) { note("insert", i, x, y); });
        QObject::connect(field.get(), &M::deletePointRequested, [this](int i) { note("delete", i, 0, 0); });
        QObject::connect(field.get(), &M::movePointRequested,
                         [this](int i, float x, float y) { note("point", i, x, y); });
        QObject::connect(field.get(), &M::subSpeedChangeRequested, [this](int i, float v) { note("speed", i, v, 0); });
        QObject::connect(field.get(), &M::contextMenuRequested, [this] { log += "menu "; });
    }

    void note(const char* what, int index, float x, float y) {
        ASSERT_LT(index, view.block.pointCount + 1);
        ASSERT_TRUE(std::min(x, y) >= -1 && std::max(x, y) <= 1);
        log += what + (index < 0 ? "" : std::to_string(index)) + "(" + QString::number(x, 'g', 2).toStdString() + "," +
               QString::number(y, 'g', 2).toStdString() + ") ";
    }

    // In hundredths of the field, y upwards.
    void mouse(QEvent::Type type, QPoint at, Qt::MouseButton button = Qt::LeftButton) {
        const bool released = type == QEvent::MouseButtonRelease;
        QMouseEvent event(type, QPoint(at.x() + 10, 110 - at.y()), type == QEvent::MouseMove ? Qt::NoButton : button,
                          released ? Qt::NoButton : button, held);
        QApplication::sendEvent(field.get(), &event);
    }
    // P press, M move, R release, D the second press of a double click, S a press with the right button, H a move
    // without a button; a number waits for that many ticks.
    std::string run(const QString& gesture) {
        field->setView(view);
        log.clear();
        const QStringList steps = gesture.split(' ');
        QPoint at;
        for (const QString& step : steps) {
            const QStringList place = step.mid(1).split(',');
            if (place.size() == 2) at = {place[0].toInt(), place[1].toInt()};
            switch (step[0].toLatin1()) {
                case 'P': mouse(QEvent::MouseButtonPress, at); break;
                case 'M': mouse(QEvent::MouseMove, at); break;
                case 'R': mouse(QEvent::MouseButtonRelease, at); break;
                case 'D': mouse(QEvent::MouseButtonDblClick, at); break;
                case 'S': mouse(QEvent::MouseButtonPress, at, Qt::RightButton); break;
                case 'H': mouse(QEvent::MouseMove, at, Qt::NoButton); break;
                default:
                    for (int i = step.toInt(); i > 0; --i) field->idle();
            }
        }
        return log;
    }

    int count = 0;
    QApplication application{count, nullptr};
    MorphControl::View view;
    std::unique_ptr<MorphControl> field;
    std::string log;
    int open = 0;
};

}  // namespace

TEST_F(MorphField, AsksForWhatTheHandMeans) {
    const struct {
        const char *gesture, *asked;
    } rows[] = {
        // a click moves there once it can't be a double click any more
        {"P30,20 R 4", ""},
        {"P30,20 R 9", "begin move(0.3,0.2) end "},
        {"P30,20 9 R", "begin move(0.3,0.2) end "},
        {"P10,10 R 2", ""},
        {"P10,10 R 9", "begin move(0.1,0.1) end "},
        // double clicks
        {"P30,20 R 2 D R 9", "add(0.3,0.2) "},
        {"P30,50 R 2 D R 9", "insert1(0.3,0.5) "},
        {"P70,92 R 2 D R 9", "insert2(0.7,0.92) "},
        {"P50,88 R 2 D R 9", "delete1(0,0) "},
        {"P30,20 R 9 D R 9", "begin move(0.3,0.2) end "},
        // drags
        {"P30,20 M31,20 M250,-80 R 9", "begin move(0.31,0.2) move(1,0) end "},
        {"P45,55 M55,60 R 9", "begin move(0.6,0.55) end "},
        {"P30,20 R 2 P45,55 9 M55,60 R", "begin move(0.6,0.55) end "},
        {"P30,20 R 2 P11,9 M21,19 9 R", "point0(0.2,0.2) "},
        {"P11,9 M21,19 R 9", "point0(0.2,0.2) "},
        {"P10,10 M49,88 R", "point0(0.5,0.9) "},
        {"P90,90 M300,300 R", "point2(1,1) "},
        // the menu and a lost release end a drag
        {"P30,20 M40,20 S H50,20 M60,20", "begin move(0.4,0.2) end menu "},
        {"P10,10 M20,20 H30,30 M40,40 R 9", "point0(0.2,0.2) "},
    };
    for (const auto& [gesture, asked] : rows) EXPECT_EQ(run(gesture), asked) << gesture;
}

TEST_F(MorphField, SnapsAcrossOnly) {
    view.gridDivisions = 8;
    EXPECT_EQ(run("P30,20 M47,33 R"), "begin move(0.5,0.33) end ");
    EXPECT_EQ(run("P10,10 M23,33 R"), "point0(0.25,0.33) ");
    EXPECT_EQ(run("P32,23 R D R 9"), "add(0.38,0.23) ");
    EXPECT_EQ(run("P45,87 R D R 9"), "") << "it would land on a point";
}

TEST_F(MorphField, LeavesATravellingPositionAlone) {
    view.automatic = true;
    EXPECT_EQ(run("P30,20 R 9 P30,20 M40,40 R P50,50 M60,60 R"), "");
    EXPECT_EQ(run("P10,10 R 9 P10,10 M20,20 R"), "point0(0.2,0.2) ");
    EXPECT_EQ(run("P30,20 R D R"), "add(0.3,0.2) ");
}

TEST_F(MorphField, ControlDragsTheSpeedOfASegment) {
    held = Qt::ControlModifier;
    EXPECT_EQ(run("H30,50 P30,50 M30,100 M30,-200 R D R 9"), "speed0(0.5,0) speed0(-1,0) ");
    view.block.speeds[1] = 0.75f;
    run("H70,92");
    EXPECT_EQ(QToolTip::text().toStdString(), "Speed Offset:  50");
    EXPECT_EQ(run("H70,92 P70,92 M70,82 R"), "speed1(0.4,0) ");
    EXPECT_EQ(run("H70,50 P70,50 M72,50 R"), "begin move(0.72,0.5) end ") << "beside the path";
    run("H70,92");
    held = {};
    EXPECT_EQ(run("1 P72,92 M70,82 R"), "begin move(0.7,0.82) end ") << "released in time";
    held = Qt::ControlModifier;
    view.timed = true;
    EXPECT_EQ(run("H70,92 P72,92 M70,82 R"), "begin move(0.7,0.82) end ") << "an envelope has no speeds";
}

TEST_F(MorphField, ItsMarkerPulsesWhileItTravels) {
    std::string frames;
    field->setView(view);
    for (int i = 0; i < 3; ++i) field->idle(), frames += std::to_string(field->position());
    view.automatic = true;
    field->setView(view);
    for (int i = 0; i < 8; ++i) field->idle(), frames += std::to_string(field->position());
    EXPECT_EQ(frames, "00001210121");
    view.position = {1, 1};
    field->setView(view);
    EXPECT_EQ(field->layer(6).pixmapOffset, QPoint(100, 0));
}

TEST_F(MorphField, SurvivesAnyHand) {
    std::mt19937 random(1);
    const auto number = [&](int end) { return static_cast<int>(random() % end); };
    for (int round = 0; round < 20000; ++round) {
        held = number(3) ? Qt::KeyboardModifiers() : Qt::ControlModifier;
        if (number(20) == 0) {
            view.block.pointCount = number(17);
            for (float& x : view.block.x) x = number(101) / 100.0f;
            view.automatic = number(4) == 0;
            view.timed = number(4) == 0;
            view.gridDivisions = number(4) ? 0 : 8;
            field->setView(view);
        }
        const QPoint at(number(140) - 20, number(140) - 20);
        const QEvent::Type types[] = {QEvent::MouseButtonPress, QEvent::MouseMove, QEvent::MouseMove,
                                      QEvent::MouseButtonRelease, QEvent::MouseButtonDblClick};
        const Qt::MouseButton buttons[] = {Qt::LeftButton, Qt::LeftButton, Qt::LeftButton, Qt::RightButton,
                                           Qt::NoButton};
        mouse(types[number(5)], at, buttons[number(5)]);
        field->idle();
        if (number(50) == 0) field->grab();
        ASSERT_TRUE(open == 0 || open == 1);
        if (HasFatalFailure()) return;
    }
    mouse(QEvent::MouseMove, {}, Qt::NoButton);
    EXPECT_EQ(open, 0);
}
