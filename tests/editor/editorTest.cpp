// With PICTURES set to a folder the pages are saved there.
#include "tests/editor/EditorFixture.h"

TEST_F(EditorTest, ShowsItsPages) {
    editor->reparent(nullptr, 0, 0);
    for (const char* button : {"EasyPageButton", "MainPageButton", "WavePageButton", "SetupPageButton"}) {
        QElapsedTimer clock;
        clock.start();
        press(button);
        editor->grab();
        std::printf("%s: %lld ms\n", button, clock.elapsed());
        save(button);
    }
}
