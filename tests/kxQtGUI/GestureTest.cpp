// What controls ask for when a hand moves them.
#include <gtest/gtest.h>

#include <QApplication>
#include <QMouseEvent>
#include <QWheelEvent>
#include <cmath>
#include <random>

#include "kxQtGUI/Dispatcher.h"
#include "kxQtGUI/kxComboBox.h"
#include "kxQtGUI/kxFader.h"
#include "kxQtGUI/kxPoti.h"
#include "kxQtGUI/kxPushButton.h"
#include "tests/kxQtGUI/pictures.h"

namespace {

// A hand: "p10,20" presses the left button there, "m" moves, "r" releases, "d" is a double click, "w1" turns the wheel
// by a notch; with a capital letter it is the right button. "c" asks for the context menu.
void perform(QWidget& widget, const QString& gesture, Qt::KeyboardModifiers modifiers = Qt::NoModifier) {
    static Qt::MouseButtons held;
    const QPointer<QWidget> alive = &widget;
    for (const QString& step : gesture.split(' ', Qt::SkipEmptyParts)) {
        if (!alive) return;
        const QStringList numbers = step.mid(1).split(',');
        const QPoint point(numbers[0].toInt(), numbers.value(1).toInt());
        const char kind = step[0].toLower().toLatin1();
        if (kind == 'w') {
            QWheelEvent event(point, point, {}, {0, numbers[0].toInt() * 120}, held, modifiers, Qt::NoScrollPhase,
                              false);
            QApplication::sendEvent(&widget, &event);
            continue;
        }
        if (kind == 'c') {
            QContextMenuEvent event(QContextMenuEvent::Mouse, point, widget.mapToGlobal(point));
            QApplication::sendEvent(&widget, &event);
            continue;
        }
        Qt::MouseButton button = step[0].isUpper() ? Qt::RightButton : Qt::LeftButton;
        held = kind == 'r' ? held & ~button : kind == 'm' ? held : held | button;
        const QEvent::Type type = kind == 'p'   ? QEvent::MouseButtonPress
                                  : kind == 'r' ? QEvent::MouseButtonRelease
                                  : kind == 'd' ? QEvent::MouseButtonDblClick
                                                : QEvent::MouseMove;
        QMouseEvent event(type, point, widget.mapToGlobal(point), kind == 'm' ? Qt::NoButton : button, held, modifiers);
        QApplication::sendEvent(&widget, &event);
    }
    held = {};
}

void configure(QObject& control, const QString& settings) {  // "name=value name=value"
    for (const QString& setting : settings.split(' ', Qt::SkipEmptyParts)) {
        const QString value = setting.section('=', 1);
        const bool whole = !value.contains('.');
        EXPECT_TRUE(control.setProperty(qPrintable(setting.section('=', 0, 0)),
                                        whole ? QVariant(value.toInt()) : QVariant(value.toDouble())))
            << setting.toStdString();
    }
}

QString number(double value) {
    return QString::number(value, 'g', 4);
}

// Writes down every signal, and sends values back as a binding does.
class Recorder {
public:
    explicit Recorder(kxValueFrame& control, bool bound = true) {
        QObject::connect(&control, &kxFrame::beginValueChange, [this] { log += "begin "; });
        QObject::connect(&control, &kxFrame::endValueChange, [this] { log += "end "; });
        QObject::connect(&control, &kxValueFrame::displayValueRequested, [this] { log += "show "; });
        QObject::connect(&control, &kxValueFrame::unassignMorph, [this] { log += "unassign "; });
        QObject::connect(&control, &kxFrame::contextMenuRequested, [this] { log += "menu "; });
        QObject::connect(&control, &kxValueFrame::changeMorphLength, [&, this, bound](double length) {
            log += "morph" + number(length) + " ";
            if (bound) control.setMorphLength(length);
        });
        QObject::connect(&control, &kxFrame::valueChanged, [&, this, bound](double value) {
            log += number(value) + " ";
            if (bound) control.setValue(value);
        });
    }
    QString log;
};

constexpr auto none = Qt::NoModifier;
constexpr auto ctrl = Qt::ControlModifier;
constexpr auto alt = Qt::AltModifier;
constexpr auto shift = Qt::ShiftModifier;

}  // namespace

TEST(Gestures, Knob) {
    const struct {
        const char* settings;  // name=value
        double value;
        const char* gesture;
        Qt::KeyboardModifier modifiers;
        const char* log;
    } cases[] = {
        {"", 0.3, "p50,50 m50,10 r50,10", none, "begin 0.5 end show "},
        {"", 0.3, "p50,50 m90,50 r90,50", none, "begin 0.5 end show "},
        {"", 0.3, "p50,50 m50,10 r50,10", ctrl, "begin 0.32 end show "},
        {"", 0.3, "p50,50 m50,10 m50,0 r50,0", none, "begin 0.5 0.55 end show "},
        {"", 0.3, "p50,50 m50,90 m50,150 r0,0", none, "begin 0.1 0 end show "},
        {"", 0.3, "p50,50 r50,50", alt, "begin 0.7 end show "},
        {"showMorph=1", 0.3, "p50,50 r50,50", alt, "begin unassign end show "},
        {"", 0.3, "P50,50 R50,50", none, "begin end "},
        {"", 0.3, "P50,50 c50,50", none, "begin end menu "},
        {"", 0.3, "w1 w1 w-1", none, "0.31 0.32 0.31 "},
        {"", 0.3, "w1", ctrl, "0.301 "},
        {"showMorph=1 morphLength=0.2", 0.3, "p50,50 m50,40 r50,40", none, "begin 0.35 morph0.15 end show "},
        {"showMorph=1 morphLength=0.2", 0.3, "p50,50 m50,40 r50,40", shift, "begin morph0.25 end show "},
        {"knobMode=0", 0.9, "p50,50 m50,0 m0,50 m50,99 r50,99", none, "begin 0.5 0.2 0 end show "},
        {"knobMode=0", 0.9, "p50,50 m50,99 r50,99", none, "begin 1 end show "},
        {"knobMode=0 inverted=1", 0.9, "p50,50 m0,50 r0,50", none, "begin 0.8 end show "},
        {"knobMode=1", 0.5, "p50,0 m99,50 r99,50", none, "begin 0.8333 end show "},
        {"knobMode=0 minAngle=90 maxAngle=90", 0.5, "p50,0 m99,50 r99,50", none, "begin nan end show "},
        {"continuousDial=1 continuousDialSteps=10", 0.96, "p50,50 m50,30 r50,30", none, "begin 0.06 end show "},
        {"continuousDial=1 continuousDialSteps=10", 0.96, "p50,50 m50,44 r50,44", none, "begin 0.99 end show "},
        {"releaseMode=1", 0.3, "p50,50 R50,50", none, "begin 0.7 end "},
    };
    for (const auto& c : cases) {
        kxPoti knob;
        knob.resize(100, 100);
        knob.setDefaultValue(0.7);
        knob.setValue(c.value);
        configure(knob, c.settings);
        Recorder recorder(knob);
        perform(knob, c.gesture, c.modifiers);
        EXPECT_EQ(recorder.log, c.log) << c.settings << ": " << c.gesture << " with " << c.modifiers;
    }
    // While nobody writes the value back, the wheel reaches further.
    kxPoti knob;
    knob.setValue(0.3);
    Recorder unbound(knob, false);
    perform(knob, "w1 w1 w1 w1 p9,50 m9,40 m9,30 r0,0");
    EXPECT_EQ(unbound.log, "0.31 0.31 0.32 0.33 begin 0.35 0.4 end show ");
    EXPECT_EQ(knob.value(), 0.3);
}

TEST(Gestures, Fader) {
    const struct {
        const char* settings;
        double value;
        const char* gesture;
        Qt::KeyboardModifier modifiers;
        const char* log;
    } cases[] = {
        {"", 0.1, "p100,5 r100,5", none, "begin 0.5 end "},
        {"", 0.1, "p2,5 m52,5 m300,5 r300,5", none, "begin 0 0.25 1 end "},
        {"inverted=1", 0.1, "p52,5 r52,5", none, "begin 0.75 end "},
        {"", 0.1, "m52,5 p52,5 m52,9 r52,9 m90,5", none, "begin 0.25 end "},
        {"", 0.1, "p100,5 r100,5", alt, "begin 0.7 end show "},
        {"showMorph=1", 0.1, "p100,5 r100,5", alt, "begin unassign end show "},
        {"", 0.1, "P100,5 R100,5 c5,5", none, "menu "},
        {"", 0.1, "p2,5 P2,5 R2,5 m52,5 r52,5", none, "begin 0 0.25 end "},
        {"showMorph=1 morphLength=0.2", 0.5, "p52,5 r52,5", none, "begin 0.25 morph0.45 end "},
        {"showMorph=1 morphLength=0.2", 0.5, "p52,5 m196,5 r52,5", shift, "begin morph0.5 end "},
        {"", 0.3, "w1", none, "0.32 "},
        {"invMouseWheel=1", 0.3, "w1", none, "0.28 "},
        {"", 0.3, "w1", shift, "0.302 "},
        {"", 1, "w1 w1 w1 w-1", none, "1 1 1 0.98 "},
        {"horizontal=0", 0.3, "p5,6 r5,6", none, "begin 0.01042 end "},
    };
    for (const auto& c : cases) {
        kxFader control;
        control.resize(200, 200);
        control.setHorizontal(true);
        control.setBeginHandleOffset(4);
        control.setEndHandleOffset(4);
        control.setDefaultValue(0.7);
        control.setValue(c.value);
        configure(control, c.settings);
        Recorder recorder(control);
        perform(control, c.gesture, c.modifiers);
        EXPECT_EQ(recorder.log, c.log) << c.settings << ": " << c.gesture << " with " << c.modifiers;
    }
    kxFader control;
    control.resize(100, 10);
    control.setHorizontal(true);
    Recorder recorder(control);
    perform(control, "p40,5");
    perform(control, "p40,5 m80,5 r80,5", ctrl);
    EXPECT_EQ(recorder.log, "begin 0.4 0.5 end ") << "a quarter of the way";
    recorder.log.clear();
    QMouseEvent move(QEvent::MouseMove, {90, 5}, Qt::NoButton, Qt::LeftButton, none);
    QApplication::sendEvent(&control, &move);
    EXPECT_EQ(recorder.log, "") << "the press was the host's, or a reset";
    control.setValue(1);
    for (int i = 0; i < 100; ++i) perform(control, "w1");
    control.setValue(0.5);
    perform(control, "w1");
    EXPECT_TRUE(recorder.log.endsWith(" 1 ")) << "far beyond the end, not around it";
}

TEST(Gestures, Button) {
    const struct {
        const char* settings;
        const char* gesture;
        const char* log;
    } cases[] = {
        {"", "p5,5 r5,5", "click "},
        {"checkable=1", "p5,5 r5,5 p5,5 r5,5", "1 click 0 click "},
        {"checkable=1", "p5,5 r5,5 d5,5 r5,5", "1 click 0 click "},
        {"checkable=1", "p5,5 m500,5 r500,5", ""},
        {"checkable=1 triStateLayer=3", "p5,5 r5,5 p5,5 r5,5 p5,5 r5,5", "0.5 click 1 click 0 click "},
        {"paramChangeMode=1", "p5,5 r5,5", "1 click "},
        {"paramChangeMode=1", "p5,5 r5,5 d5,5 r5,5", "1 click 1 click "},
        {"paramChangeMode=2 checkable=1", "p5,5 m6,6 r5,5", "1 0 "},
        {"paramChangeMode=2", "p5,5 r5,5 d5,5 r5,5", "1 0 1 0 "},
        {"paramChangeMode=2", "P5,5 R5,5 c5,5", "menu "},
        {"checkable=1 useWheel=1", "w-1 w-1", ""},
        {"checkable=1 useWheel=1", "w-1 w-1 w-1 w1 w1 w1", "1 0 "},
        {"checkable=1", "w-1 w-1 w-1", ""},
    };
    for (const auto& c : cases) {
        kxPushButton button;
        button.resize(20, 20);
        QString log;
        QObject::connect(&button, &kxPushButton::valueChanged, [&](double value) {
            log += number(value) + " ";
            if (button.isCheckable()) button.setValue(value);
        });
        QObject::connect(&button, &kxPushButton::clicked, [&] { log += "click "; });
        QObject::connect(&button, &kxPushButton::contextMenuRequested, [&] { log += "menu "; });
        configure(button, c.settings);
        perform(button, c.gesture);
        EXPECT_EQ(log, c.log) << c.settings << ": " << c.gesture;
    }

    kxPushButton button;
    button.setCheckable(true);
    int sent = 0;
    QObject::connect(&button, &kxPushButton::valueChanged, [&] { ++sent; });
    for (const auto& [layer, value, checked] :
         {std::tuple{0, 0.5, true}, {0, 0.49, false}, {3, 0.7, true}, {3, 0.5, false}}) {
        button.setTriStateLayer(layer);
        button.setValue(value);
        EXPECT_EQ(button.isChecked(), checked) << value;
    }
    EXPECT_EQ(sent, 0) << "what comes from the binding isn't sent back";
}

TEST(Gestures, MayDeleteTheControl) {
    for (const char* gesture : {"p50,50 m50,10 r50,10", "p5,5 r5,5", "w1 w1", "P5,5 c5,5 R5,5", "p5,5 r5,5 d5,5 r5,5"})
        for (const auto modifiers : {none, alt, shift})
            for (int deadly = 0; deadly < 8; ++deadly)
                for (int kind = 0; kind < 3; ++kind) {
                    QPointer<QWidget> control;
                    int signalsLeft = deadly;
                    const auto count = [&] {
                        if (signalsLeft-- == 0) delete control.data();
                    };
                    if (kind == 2) {
                        auto* button = new kxPushButton;
                        control = button;
                        button->setCheckable(deadly % 2);
                        button->setParamChangeMode(kxPushButton::ParamChangeModes(deadly % 3));
                        if (!button->isCheckable())  // Qt's own buttons don't survive it while they toggle
                            QObject::connect(button, &kxPushButton::valueChanged, count);
                        QObject::connect(button, &kxPushButton::clicked, count);
                    } else {
                        kxValueFrame* frame = kind ? static_cast<kxValueFrame*>(new kxFader) : new kxPoti;
                        control = frame;
                        frame->setShowMorph(deadly % 2);
                        QObject::connect(frame, &kxFrame::valueChanged, frame, &kxFrame::setValue);
                        QObject::connect(frame, &kxFrame::valueChanged, count);
                        QObject::connect(frame, &kxFrame::clicked, count);
                        QObject::connect(frame, &kxFrame::beginValueChange, count);
                        QObject::connect(frame, &kxFrame::endValueChange, count);
                        QObject::connect(frame, &kxValueFrame::changeMorphLength, count);
                        QObject::connect(frame, &kxValueFrame::unassignMorph, count);
                        QObject::connect(frame, &kxValueFrame::displayValueRequested, count);
                    }
                    control->resize(100, 100);
                    perform(*control, gesture, modifiers);
                    delete control.data();
                }
}

// Whatever a hand does: each touch that the host is told of is released, and only sound values arrive.
TEST(Gestures, EndWhatTheyBegin) {
    static const kxParameterTypePercent percent;
    static const ParameterRecord parameters[] = {{0, "Level", 0, 0.25f, "Level", &percent}};
    class Node : public kxDSP {
    public:
        Node() : kxDSP(nullptr, nullptr) { setParameterTable(parameters, 1, 1); }
    } node;
    Dispatcher dispatcher(&node);
    int touches = 0;
    QObject::connect(&dispatcher, &Dispatcher::beginValueChange, [&] { EXPECT_EQ(++touches, 1); });
    QObject::connect(&dispatcher, &Dispatcher::endValueChange, [&] { EXPECT_EQ(--touches, 0); });

    std::mt19937 random(1);
    const QString steps = "pmmrPRcdw";
    for (int round = 0; round < 2000; ++round) {
        std::unique_ptr<kxValueFrame> control;
        if (random() % 2) {
            auto knob = std::make_unique<kxPoti>();
            knob->setKnobMode(kxPoti::KnobMode(random() % 4));
            knob->setMaxAngle(random() % 3 * 30);
            control = std::move(knob);
        } else {
            control = std::make_unique<kxFader>();
        }
        control->resize(random() % 60, random() % 60);
        control->setShowMorph(random() % 3 == 0);
        dispatcher.connectTarget(control.get(), "Level");
        QString gesture;
        for (int i = random() % 12; i >= 0; --i)
            gesture += QString("%1%2,%3 ")
                           .arg(steps[int(random() % steps.size())])
                           .arg(int(random() % 80) - 10)
                           .arg(int(random() % 80) - 10);
        perform(*control, gesture, Qt::KeyboardModifiers(QFlag(int(random() % 8) << 25)));
        ASSERT_TRUE(node.getParameter(0) >= 0 && node.getParameter(0) <= 1);
        control.reset();
        ASSERT_EQ(touches, 0) << gesture.toStdString();
    }
}
