// The editor's window inside a host's: needs a display.
#include <QtGui/QWindow>

#include "tests/editor/EditorFixture.h"

namespace {

struct OnDisplay {
    OnDisplay() {
        if (std::getenv("DISPLAY")) setenv("QT_QPA_PLATFORM", "xcb", 1);
    }
};
struct EmbeddedEditorTest : OnDisplay, EditorTest {};

}  // namespace

TEST_F(EmbeddedEditorTest, MovesFromOneHostWindowToAnother) {
    if (!std::getenv("DISPLAY")) GTEST_SKIP() << "there is no display";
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
