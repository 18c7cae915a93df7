#include "kxQtGUI/ChildPainter.h"

#include <gtest/gtest.h>

#include <QApplication>
#include <QPainter>
#include <QThread>
#include <QVBoxLayout>

#include "kxQtGUI/kxFrame.h"
#include "tests/kxQtGUI/pictures.h"

namespace {

class CountingFrame : public kxFrame {
public:
    explicit CountingFrame(QWidget* parent) : kxFrame(parent) {}
    int rendered = 0;

protected:
    void renderLayers(QPainter& painter) override {
        ++rendered;
        kxFrame::renderLayers(painter);
    }
};

void settle() {  // Qt paints some changes a few milliseconds later
    RepaintScheduler::flushPending();
    for (int i = 0; i < 3; ++i) {
        QApplication::processEvents();
        QThread::msleep(4);
    }
}

class CountUpdates : public QObject {
public:
    int updates = 0;
    bool eventFilter(QObject*, QEvent* event) override {
        updates += event->type() == QEvent::UpdateRequest;
        return false;
    }
};

}  // namespace

// A frame with two inside, one of them in a container with a layout, and one more inside that.
TEST(ChildPainter, RendersEachChangeOnce) {
    QWidget window;
    CountingFrame outer(&window), inner(&outer);
    QWidget container(&outer);
    auto* framed = new CountingFrame(&container);
    (new QVBoxLayout(&container))->addWidget(framed);
    CountingFrame innermost(framed);
    outer.setGeometry(0, 0, 100, 100);
    inner.setGeometry(0, 0, 20, 20);
    container.setGeometry(30, 30, 60, 60);
    innermost.setGeometry(5, 5, 10, 10);
    window.resize(100, 100);
    window.show();
    settle();
    CountingFrame* const all[] = {&outer, &inner, framed, &innermost};
    const auto renderedNow = [&] {
        settle();
        std::vector<int> counts;
        for (CountingFrame* frame : all) counts.push_back(std::exchange(frame->rendered, 0));
        return counts;
    };
    using Counts = std::vector<int>;
    EXPECT_EQ(renderedNow(), (Counts{1, 1, 1, 1}));

    inner.setPosition(1);
    EXPECT_EQ(renderedNow(), (Counts{0, 1, 0, 0}));
    for (int i = 2; i < 20; ++i) framed->setPosition(i);
    EXPECT_EQ(renderedNow(), (Counts{0, 0, 1, 1}));
    outer.setPosition(1);
    EXPECT_EQ(renderedNow(), (Counts{1, 1, 1, 1}));
    container.move(31, 31);  // another piece of the background
    EXPECT_EQ(renderedNow(), (Counts{0, 0, 1, 1}));
    window.update();
    EXPECT_EQ(renderedNow(), (Counts{0, 0, 0, 0}));
    inner.hide();
    inner.setPosition(2);
    EXPECT_EQ(renderedNow(), (Counts{0, 0, 0, 0}));
    inner.show();
    EXPECT_EQ(renderedNow(), (Counts{0, 1, 0, 0}));
    inner.setFont(QFont("Arial", 20));
    EXPECT_EQ(renderedNow(), (Counts{0, 0, 0, 0})) << "without a text the font doesn't matter";
    inner.setRenderDataString("#OBJECT#RenderData:text[QString]=a;");
    settle();
    inner.rendered = 0;
    inner.setFont(QFont("Arial", 21));
    EXPECT_EQ(renderedNow(), (Counts{0, 1, 0, 0}));
}

TEST(ChildPainter, ComposesNestedFrames) {
    const QImage ground = plainImage(100, 100, 0xff204060), veil = plainImage(60, 60, 0x80800000),
                 dot = plainImage(20, 20, 0x40004000);
    addPicture("t/ground.png", ground);
    addPicture("t/veil.png", veil);
    addPicture("t/dot.png", dot);
    kxFrame outer, *middle = new kxFrame(&outer), *inner = new kxFrame(middle);
    outer.resize(100, 100);
    middle->setGeometry(20, 20, 60, 60);
    inner->setGeometry(10, 10, 20, 20);
    outer.setProperty("renderData", "#OBJECT#RenderData:pixmapAnimation[QString]=t/ground.png;");
    middle->setProperty("render8Data", "#OBJECT#RenderData:pixmapAnimation[QString]=t/veil.png;");
    inner->setProperty("render2Data",
                       "#OBJECT#RenderData:pixmapAnimation[QString]=t/dot.png;pixmapOffset[QPoint]=2 2;");

    QImage expected = ground;
    QPainter painter(&expected);
    painter.drawImage(20, 20, veil);
    painter.drawImage(32, 32, dot, 0, 0, 18, 18);
    painter.end();
    EXPECT_EQ(outer.grab().toImage().convertToFormat(QImage::Format_RGB32),
              expected.convertToFormat(QImage::Format_RGB32));
}

TEST(ChildPainter, ChoosesLayersAndFrames) {
    for (int i = 0; i < 5; ++i)
        addPicture(QString("t/step%1.png").arg(i, 2, 10, QChar('0')), plainImage(1, 1, qRgb(i, 0, 0)));
    kxFrame frame;
    frame.resize(1, 1);
    frame.layer(1).setPixmapAnimation("t/step00.png");
    const auto shown = [&] { return qRed(frame.grab().toImage().pixel(0, 0)); };
    for (const auto& [value, step] : {std::pair{0.0, 0}, {0.5, 2}, {1.0, 4}}) {
        frame.setValue(value);
        EXPECT_EQ(shown(), step);
    }
    frame.setAutomationLayer(1);
    frame.setAutomation(3);
    EXPECT_EQ(shown(), 3);
    frame.setAutomation(-1);
    EXPECT_EQ(frame.grab().toImage().pixelColor(0, 0), frame.palette().color(QPalette::Window));

    QString sent;
    QObject::connect(&frame, &kxFrame::sendRenderDataString, [&](const QString& text) { sent = text; });
    frame.layer(8).text = "eight";
    frame.sendRenderDataState(12);
    EXPECT_TRUE(sent.contains("eight"));
    frame.sendRenderDataState(-1);
    EXPECT_TRUE(sent.contains("step00"));
}

TEST(RepaintScheduler, UpdatesAWindowOnce) {
    QWidget window;
    std::vector<std::unique_ptr<kxFrame>> frames;
    for (int i = 0; i < 10; ++i) frames.push_back(std::make_unique<kxFrame>(&window));
    window.show();
    settle();
    CountUpdates counter;
    window.installEventFilter(&counter);
    {
        const RepaintScheduler::Suspension suspension;
        for (const auto& frame : frames) frame->setPosition(7);
        settle();
        EXPECT_EQ(counter.updates, 0);
    }
    frames.pop_back();
    settle();
    EXPECT_EQ(counter.updates, 1);
    settle();
    EXPECT_EQ(counter.updates, 1);
}
