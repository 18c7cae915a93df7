// A hand on the main page's envelopes and on the morph page.
#include <QtWidgets/QApplication>
#include <QtWidgets/QMenu>

#include "editor/MorphControl.h"
#include "editor/MultiPurposeDisplay.h"
#include "editor/Page.h"
#include "kxQtGUI/kxEnvelope.h"
#include "synth/dataKeys.h"
#include "tests/editor/EditorFixture.h"

using namespace Zov::Spectral;

namespace {

struct PageTest : EditorTest {
    void open(const char* button) {
        press(button);
        tick();
        host.log.take();
    }
    static void move(QWidget& widget, QPoint to) {  // with the left button down
        QMouseEvent event(QEvent::MouseMove, to, Qt::NoButton, Qt::LeftButton, {});
        QApplication::sendEvent(&widget, &event);
    }
    static void drag(QWidget& widget, QPoint from, QPoint to) {
        QTest::mousePress(&widget, Qt::LeftButton, {}, from);
        move(widget, to);
        QTest::mouseRelease(&widget, Qt::LeftButton, {}, to);
    }
    // One of the pixels that take a handle.
    static QPoint handle(kxEnvelope& envelope, int number) {
        std::vector<QPoint> pixels;
        for (int x = 0; x < envelope.width(); ++x)
            for (int y = 0; y < envelope.height(); ++y) {
                envelope.selectHandleAt({x, y});
                if (envelope.selectedHandle() == number) pixels.emplace_back(x, y);
            }
        envelope.setSelectedHandle(-1);
        return pixels.at(pixels.size() / 2);
    }
};

}  // namespace

TEST_F(PageTest, DraggedEnvelopesReachTheHost) {
    open("MainPageButton");
    const struct {
        const char* envelope;
        int handle;
        const char* logged;
    } rows[] = {
        {"Env1", 1, "touch 50, edit 50, release 50"},
        {"Env1", 3, "touch 52, touch 53, edit 53, edit 53, edit 52, release 52, release 53"},
        {"Env2", 4, "touch 58, edit 58, edit 58, release 58"},
        {"Env3", 5, "touch 64, edit 64, release 64"},
        {"Env4", 1, "touch 65, edit 65, release 65"},
        {"Env4", 2, "touch 66, edit 66, release 66"},
        {"Env4", 4, "touch 68, edit 68, release 68"},
    };
    for (const auto& row : rows) {
        auto& envelope = *find<kxEnvelope>(row.envelope);
        const QPoint from = handle(envelope, row.handle);
        drag(envelope, from, from + QPoint(5, 5));
        QStringList events;
        for (const QString& event : QString::fromStdString(host.log.take()).split(", "))
            if (!event.startsWith("read")) events += event.section(' ', 0, 1);
        EXPECT_EQ(events.join(", ").toStdString(), row.logged) << row.envelope << " " << row.handle;
    }

    auto& first = *find<kxEnvelope>("Env1");
    const QPoint sustain = handle(first, 3);
    drag(first, sustain, sustain - QPoint(0, 5));
    EXPECT_EQ(editor->headerDisplay().layer(1).text.section(':', 0, 0), root->getParameterInfo(53)->label);

    auto& envelope = *find<kxEnvelope>("Env4");
    const QPoint place = envelope.mapTo(editor, handle(envelope, 4));
    EXPECT_EQ(editor->getControlIndexFromPoint(place.x(), place.y()), 68);
}

TEST_F(PageTest, EnvelopesFollowAFastHand) {
    open("MainPageButton");
    auto& envelope = *find<kxEnvelope>("Env4");
    const auto pull = [&](int number) {  // between two idle ticks
        const QPoint from = handle(envelope, number), to = from + QPoint(0, 10);
        QTest::mousePress(&envelope, Qt::LeftButton, {}, from);
        for (int i = 1; i <= 10; ++i) move(envelope, from + QPoint(0, i));
        for (const QPoint point : {from + QPoint(0, 200), to}) move(envelope, point);  // past the end, and back
        QTest::mouseRelease(&envelope, Qt::LeftButton, {}, to);
        return to;
    };
    const QPoint place = pull(4);
    EXPECT_EQ(handle(envelope, 4), place);
    pull(1);
    const QImage shown = envelope.grab().toImage();
    tick();
    EXPECT_EQ(envelope.grab().toImage(), shown) << "the whole line came along";
}

TEST_F(PageTest, KeepsItsHighlightsAndPanels) {
    open("MainPageButton");
    const auto picture = [&] { return find<kxEnvelope>("Env1")->grab().toImage(); };
    const QImage plain = picture();
    editor->highlightControl(52, 3);
    const QImage lit = picture();
    EXPECT_NE(lit, plain);
    for (int round = 0; round < 3; ++round) {
        open("EasyPageButton");
        open("MainPageButton");
        EXPECT_EQ(picture(), lit);
    }
    open("EasyPageButton");
    editor->highlightControl(52, -1);
    open("MainPageButton");
    EXPECT_EQ(picture(), plain);
}

TEST_F(PageTest, TheMarkerTravelsAlongThePathThatWasDrawn) {
    open("EasyPageButton");
    auto& field = *find<MorphControl>("MorphField");
    for (const QPoint place : {QPoint(40, 220), QPoint(60, 60), QPoint(220, 60)}) {
        QTest::mouseClick(&field, Qt::LeftButton, {}, place);
        QTest::mouseDClick(&field, Qt::LeftButton, {}, place);
    }
    int length = 0;
    const auto* block = static_cast<const MorphBlock*>(root->getData(ZelkRootData::MorphBlockData, length));
    ASSERT_EQ(block->pointCount, 3);
    EXPECT_NEAR(block->x[0], (40 - 12) / 240.0, 0.001);
    EXPECT_NEAR(block->y[0], 1 - (220 - 12) / 240.0, 0.001);

    root->setParameter(AutoMorphOn, 1);
    root->setParameter(AutoMorphSpeed, 0.5f);
    int seen = 0;
    for (int i = 0; i < 40; ++i) {
        play(10);
        const QPoint marker = field.layer(6).pixmapOffset + QPoint(12, 12);
        const bool onFirst = marker.x() >= 39 && marker.x() <= 61 && marker.y() >= 59;
        const bool onSecond = marker.x() >= 59 && marker.x() <= 221 && std::abs(marker.y() - 60) <= 1;
        EXPECT_TRUE(onFirst || onSecond) << marker.x() << ", " << marker.y();
        seen |= (onFirst ? 1 : 0) | (onSecond ? 2 : 0);
        if (i == 5) save("Travelling");
    }
    EXPECT_EQ(seen, 3);
}

TEST_F(PageTest, OneGestureMarksTheSessionOnce) {
    open("EasyPageButton");
    drag(*find<MorphControl>("MorphField"), {100, 132}, {132, 132});
    EXPECT_EQ(host.log.take(), "value -1 0, read 218, read 219");
    EXPECT_FLOAT_EQ(root->getParameter(MorphStateX), 0.5f);
    EXPECT_FLOAT_EQ(root->getParameter(MorphStateY), 0.5f);
}

TEST_F(PageTest, CornersOfferWhatTheyCan) {
    open("EasyPageButton");
    auto& button = *find<QWidget>("StoreMorphStateB");
    const auto entries = [&] {
        QContextMenuEvent event(QContextMenuEvent::Mouse, {5, 5});
        QApplication::sendEvent(&button, &event);
        return QApplication::activePopupWidget()->actions();
    };
    EXPECT_FALSE(entries()[0]->isEnabled());
    entries()[1]->trigger();
    ASSERT_TRUE(entries()[0]->isEnabled());
    entries()[0]->trigger();
    EXPECT_EQ(root->getParameter(MorphStateX), 0);
    EXPECT_EQ(root->getParameter(MorphStateY), 1);
    // Also where the position is already: what was turned since goes back.
    const float stored = root->getParameter(MorphSpectralStyle);
    for (const bool byMenu : {true, false}) {
        editor->editRootParameter(MorphSpectralStyle, 0.9);
        byMenu ? entries()[0]->trigger() : press("StoreMorphStateB");
        EXPECT_EQ(root->getParameter(MorphSpectralStyle), stored) << byMenu;
    }
    entries()[2]->trigger();
    EXPECT_FALSE(entries()[2]->isEnabled());
}

TEST_F(PageTest, ControllersMayMoveTheMorphPosition) {
    open("EasyPageButton");
    const auto entries = [&] {
        QTest::mousePress(find("MorphField"), Qt::RightButton, {}, {50, 50});
        return QApplication::activePopupWidget()->actions();
    };
    ASSERT_EQ(entries().size(), 4);
    entries()[0]->trigger();
    EXPECT_EQ(root->getParameter(ModWheelToMorph), 1);
    QStringList titles{entries()[0]->text()};
    for (const QAction* entry : entries().mid(1)) titles += entry->text() + ": " + entry->menu()->actions()[0]->text();
    EXPECT_EQ(titles.join(", ").toStdString(),
              "Unassign Path to Mod-Wheel, Morph X: Morph X, Morph Y: Morph Y, Morph Path: Morph Path");
}
