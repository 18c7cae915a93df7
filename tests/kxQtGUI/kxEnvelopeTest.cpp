#include "kxQtGUI/kxEnvelope.h"

#include <gtest/gtest.h>

#include <QApplication>
#include <QMouseEvent>
#include <random>

#include "platform/os/desktop.h"
#include "tests/kxQtGUI/pictures.h"

namespace {

// Writes down what is asked for, and sends it back as the editor's page does.
class Page {
public:
    explicit Page(kxEnvelope& envelope) {
        using E = kxEnvelope;
        const auto note = [this](const char* what, int seg, double value) {
            log += QString("%1%2=%3 ").arg(what).arg(seg).arg(value, 0, 'g', 3);
        };
        QObject::connect(&envelope, &E::beginSegmentChange,
                         [this](int seg) { log += QString("begin%1 ").arg(seg), ++touches; });
        QObject::connect(&envelope, &E::endSegmentChange,
                         [this](int seg) { log += QString("end%1 ").arg(seg), --touches; });
        QObject::connect(&envelope, &E::handleRightClicked,
                         [this](int handle) { log += QString("menu%1 ").arg(handle); });
        QObject::connect(&envelope, &E::changeStartLevel,
                         [&, note](double v) { note("level", -1, v), envelope.setStartLevel(v); });
        QObject::connect(&envelope, &E::changeSegmentLevel,
                         [&, note](int s, double v) { note("level", s, v), envelope.setSegmentLevel(s, v); });
        QObject::connect(&envelope, &E::changeSegmentTime,
                         [&, note](int s, double v) { note("time", s, v), envelope.setSegmentTime(s, v); });
        QObject::connect(&envelope, &E::changeSegmentShape,
                         [&, note](int s, double v) { note("shape", s, v), envelope.setSegmentShape(s, v); });
        QObject::connect(&envelope, &E::changeMorphSegmentLevel,
                         [&, note](int s, double v) { note("morph", s, v), envelope.setMorphSegmentLevel(s, v); });
        QObject::connect(&envelope, &E::changeMorphSegmentTime,
                         [&, note](int s, double v) { note("morphTime", s, v), envelope.setMorphSegmentTime(s, v); });
    }
    QString log;
    int touches = 0;
};

void mouse(kxEnvelope& envelope, QEvent::Type type, QPoint at, Qt::MouseButton button = Qt::LeftButton,
           Qt::KeyboardModifiers modifiers = Qt::NoModifier) {
    const bool moves = type == QEvent::MouseMove;
    QMouseEvent event(type, at, moves ? Qt::NoButton : button,
                      type == QEvent::MouseButtonRelease ? Qt::NoButton : button, modifiers);
    QApplication::sendEvent(&envelope, &event);
}

void drag(kxEnvelope& envelope, QPoint from, QPoint to, Qt::KeyboardModifiers modifiers = Qt::NoModifier) {
    mouse(envelope, QEvent::MouseButtonPress, from, Qt::LeftButton, modifiers);
    if (from != to) mouse(envelope, QEvent::MouseMove, to, Qt::LeftButton, modifiers);
    mouse(envelope, QEvent::MouseButtonRelease, to, Qt::LeftButton, modifiers);
}

// Columns of handles, which are red here.
std::vector<int> handleColumns(kxEnvelope& envelope) {
    const QImage image = envelope.grab().toImage();
    std::vector<int> columns;
    for (int x = 0; x < image.width(); ++x)
        for (int y = 0; y < image.height(); ++y)
            if (image.pixelColor(x, y) == Qt::red) {
                if (columns.empty() || columns.back() != x) columns.push_back(x);
                break;
            }
    return columns;
}

struct Envelope : testing::Test {
    Envelope() {
        addPicture("t/handle.png", plainImage(1, 1, 0xffff0000));
        envelope.resize(200, 101);
        envelope.layer(2).setPixmapAnimation("t/handle.png");
        envelope.setHandleLayer(2);
        envelope.setSegments(4);
        envelope.setSustainSeg(2);
        for (int seg = 0; seg < 4; ++seg) {
            envelope.setSegmentTime(seg, 0);
            envelope.setSegmentLevel(seg, 0.5);
        }
    }
    kxEnvelope envelope;
};

}  // namespace

TEST_F(Envelope, PlacesItsHandles) {
    using Columns = std::vector<int>;
    EXPECT_EQ(handleColumns(envelope), (Columns{0, 4, 140}));  // the last two share a place
    envelope.setSegmentTime(3, 1);
    EXPECT_EQ(handleColumns(envelope), (Columns{0, 4, 140, 196}));
    envelope.setSegmentTime(0, 1);
    envelope.setSegmentTime(1, 0.5);
    envelope.setSegmentTime(2, 0.7);  // doesn't count while sustaining
    EXPECT_EQ(handleColumns(envelope), (Columns{0, 56, 88, 140, 196}));
    envelope.timeLockMask = envelope.levelLockMask = 1 << 2;
    envelope.redraw();
    EXPECT_EQ(handleColumns(envelope), (Columns{0, 56, 140, 196})) << "locked ones don't show";
    envelope.setSustainSeg(0);
    envelope.setSustainSeg(2);
    EXPECT_EQ(envelope.sustainSeg(), 0);
}

TEST_F(Envelope, AsksForWhatIsDragged) {
    Page page(envelope);
    const auto after = [&](QPoint from, QPoint to, Qt::KeyboardModifiers modifiers = Qt::NoModifier) {
        page.log.clear();
        drag(envelope, from, to, modifiers);
        return page.log;
    };
    EXPECT_EQ(after({4, 50}, {32, 25}), "begin1 level1=0.748 level2=0.748 time1=0.5 end1 ")
        << "both ends of the sustain";
    EXPECT_EQ(after({32, 25}, {42, 35}, Qt::ControlModifier), "begin1 level1=0.738 level2=0.738 time1=0.518 end1 ");
    EXPECT_EQ(after({0, 100}, {30, 0}), "begin-1 level-1=0.99 end-1 ") << "the start has no time";
    EXPECT_EQ(after({140, 50}, {140, 50}, Qt::AltModifier), "begin3 level3=0.5 time3=0.5 end3 ");
    EXPECT_EQ(after({100, 90}, {120, 10}), "") << "beside every handle";

    envelope.setShowMorph(true);
    envelope.setMorphSegmentLevel(3, 0.2);
    EXPECT_EQ(after({168, 50}, {168, 60}), "begin3 level3=0.401 morph3=0.299 time3=0.5 morphTime3=0 end3 ")
        << "the morph end stays";
    EXPECT_EQ(after({168, 30}, {168, 40}, Qt::ShiftModifier), "begin3 morph3=0.2 morphTime3=0 end3 ");

    page.log.clear();
    mouse(envelope, QEvent::MouseButtonPress, {168, 60}, Qt::RightButton);
    mouse(envelope, QEvent::MouseMove, {100, 10}, Qt::NoButton);
    EXPECT_EQ(page.log, "menu4 ");
    EXPECT_EQ(page.touches, 0);
    envelope.selectHandleAt({0, 1});
    EXPECT_EQ(envelope.selectedHandle(), 0);
}

TEST_F(Envelope, BendsItsSegments) {
    Page page(envelope);
    envelope.setHandleShape(true);
    envelope.setShapeHandleLayer(0);
    envelope.setSegmentTime(3, 1);
    envelope.setSegmentLevel(3, 1);
    drag(envelope, {168, 90}, {168, 65});
    EXPECT_EQ(page.log, "begin3 shape3=0.252 end3 ") << "upwards: faster";
    page.log.clear();
    drag(envelope, {168, 90}, {168, 90}, Qt::AltModifier);
    EXPECT_EQ(page.log, "begin3 shape3=0.5 end3 ");
}

TEST(kxEnvelope, SurvivesAnyHand) {
    const auto realModifiers = Os::pressedModifiers;
    Os::pressedModifiers = [] { return Qt::KeyboardModifiers(Qt::ShiftModifier); };
    std::mt19937 random(1);
    for (int round = 0; round < 500; ++round) {
        kxEnvelope envelope;
        Page page(envelope);
        envelope.resize(random() % 200, random() % 80);
        envelope.setShowMorph(random() % 2);
        envelope.setMorphEnableLayer(random() % 4);
        envelope.setHandleShape(random() % 2);
        for (int i = 0; i < 30; ++i) {
            const QPoint at(int(random() % 220) - 10, int(random() % 100) - 10);
            const auto modifiers = Qt::KeyboardModifiers(QFlag(int(random() % 8) << 25));
            const QEvent::Type types[] = {QEvent::MouseButtonPress, QEvent::MouseMove, QEvent::MouseButtonRelease};
            switch (random() % 8) {
                case 0: envelope.setSegments(random() % 7); break;
                case 1: envelope.setSustainSeg(random() % 7); break;
                case 2: envelope.setSegmentShape(random() % 7, random() % 3 / 2.0); break;
                case 3: envelope.grab(); break;
                default:
                    mouse(envelope, types[random() % 3], at, random() % 8 ? Qt::LeftButton : Qt::RightButton,
                          modifiers);
            }
            ASSERT_TRUE(page.touches == 0 || page.touches == 1);
        }
        mouse(envelope, QEvent::MouseButtonRelease, {});
        ASSERT_EQ(page.touches, 0) << page.log.toStdString();
    }
    Os::pressedModifiers = realModifiers;
}
