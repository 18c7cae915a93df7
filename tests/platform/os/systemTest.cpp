#include "platform/os/system.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <fstream>

#include "tests/support/TemporaryHome.h"

using Os::ShellFolder;
using Os::shellFolder;

TEST(ShellFolder, FollowsTheDesktop) {
    const TemporaryHome home;
    const std::string path = home.path;
    unsetenv("ZELK_ROOT");
    unsetenv("XDG_DATA_HOME");
    EXPECT_EQ(shellFolder(ShellFolder::ProgramFiles), path + "/.local/share");
    EXPECT_EQ(shellFolder(ShellFolder::AppData), path + "/.config");
    EXPECT_EQ(shellFolder(ShellFolder::Personal), path + "/Documents");
    EXPECT_EQ(shellFolder(ShellFolder::CommonDocuments), "");

    std::ofstream(path + "/.config/user-dirs.dirs") << "# names\nXDG_DOCUMENTS_DIR=\"$HOME/Dokumente\"\n";
    EXPECT_EQ(shellFolder(ShellFolder::Personal), path + "/Dokumente");

    setenv("ZELK_ROOT", "/elsewhere", 1);
    EXPECT_EQ(shellFolder(ShellFolder::Personal), "/elsewhere");
    EXPECT_EQ(shellFolder(ShellFolder::CommonAppData), "/elsewhere");
}
