// The main function of every test program.
#include <gtest/gtest.h>

#include <cstdlib>

#include "tests/support/TemporaryHome.h"

int main(int argc, char** argv) {
    // No display needed, and the same text sizes everywhere. Both can be set otherwise to watch a test.
    setenv("QT_QPA_PLATFORM", "offscreen", 0);
    setenv("QT_FONT_DPI", "96", 0);
    setenv("QT_XCB_GL_INTEGRATION", "none", 0);  // nothing draws with it, and on some processors its driver leaks

    testing::InitGoogleTest(&argc, argv);
    const TemporaryHome home;  // tests that run side by side must not share settings
    return RUN_ALL_TESTS();
}
