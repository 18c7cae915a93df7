// The main function of every test program.
#include <gtest/gtest.h>

#include <cstdlib>

#include "tests/support/TemporaryHome.h"

// The sanitizers ask for these settings. The files name what Qt and its neighbours do inside.
extern "C" {
#pragma GCC visibility push(default)
const char* __lsan_default_options() {
    return "suppressions=" SUPPRESSIONS "leaks:print_suppressions=0";
}
const char* __tsan_default_options() {
    return "suppressions=" SUPPRESSIONS "threads:ignore_noninstrumented_modules=1";
}
const char* __ubsan_default_options() {
    return "print_stacktrace=1";
}
#pragma GCC visibility pop
}

int main(int argc, char** argv) {
    // No display needed, and the same text sizes everywhere. Both can be set otherwise to watch a test.
    setenv("QT_QPA_PLATFORM", "offscreen", 0);
    setenv("QT_FONT_DPI", "96", 0);

    testing::InitGoogleTest(&argc, argv);
    const TemporaryHome home;  // tests that run side by side must not share settings
    return RUN_ALL_TESTS();
}
