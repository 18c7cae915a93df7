// The editor's window inside a host's: needs a display.
#include <QtGui/QWindow>

#include "tests/editor/EditorFixture.h"

namespace {

struct OnDisplay {
    OnDisplay() { unsetenv("QT_QPA_PLATFORM"); }  // the product finds the display by itself
};
struct EmbeddedEditorTest : OnDisplay, EditorTest {};

}  // namespace

TEST_F(EmbeddedEditorTest, MovesFromOneHostWindowToAnother) {
    if (QGuiApplication::platformName() != "xcb") GTEST_SKIP() << "there is no display";
    QWindow first, second;
    const auto embedIn = [&](QWindow& window) { editor->reparent(reinterpret_cast<void*>(window.winId()), 0, 0); };
    embedIn(first);
    embedIn(second);
    tick();
    EXPECT_TRUE(editor->isVisible());
    editor->reparent(nullptr, 0, 0);
    EXPECT_FALSE(editor->windowHandle()->parent());
    embedIn(first);
    plugin.reset();  // before the host has detached the editor
}

TEST_F(EmbeddedEditorTest, StaysInPlaceInANestedWindow) {
    if (QGuiApplication::platformName() != "xcb") GTEST_SKIP() << "there is no display";
    QWindow outer, inner(&outer);
    outer.setGeometry(0, 0, 1200, 620);
    inner.setGeometry(7, 20, 1175, 585);
    outer.show();
    inner.show();
    editor->reparent(reinterpret_cast<void*>(inner.winId()), 0, 0);
    for (const char* button : {"WavePageButton", "EasyPageButton"}) {
        press(button);
        QGuiApplication::sync();
        EXPECT_EQ(editor->windowHandle()->mapToGlobal({}), inner.mapToGlobal({})) << button;
    }
    editor->detach();
}
