#include <gtest/gtest.h>
#include <sys/resource.h>

#include <csignal>

#include "engine/content/Sample.h"
#include "engine/content/readers.h"
#include "host/presets.h"
#include "platform/os/system.h"
#include "presets/content/Wave.h"
#include "tests/support/TemporaryHome.h"

namespace {

using namespace Zov::N4;

TEST(SharedContent, MissingFilesArriveWhereTheEngineLooksAndTheUsersOwnStay) {
    const TemporaryHome home;
    const auto made = home.path / "made";
    Wave{{0.5f, -2, 0, 0, 0, 0}, 2, 32000, Wave::Int16, 2}.write(made / "kit/new.wav");
    Wave{{1}}.write(made / "kit/own.wav");
    Wave{{0.25f}}.write(content::absolutePath("kit/own.wav"));
    Wave{{1}}.write(made / "kit/linked.wav");
    const std::string link = content::absolutePath("kit/linked.wav");
    std::filesystem::create_symlink("/on/another/disk.wav", link);
    installContent(made);
    EXPECT_TRUE(std::filesystem::is_symlink(link));

    const auto added = content::loadUsable(nullptr, "kit/new.wav", content::Kind::sample, false);
    const auto own = content::loadUsable(nullptr, "kit/own.wav", content::Kind::sample, false);
    ASSERT_TRUE(added && own);
    EXPECT_EQ(own->sample()->floats()[0], 0.25f);
    const Sample& sample = *added->sample();
    EXPECT_EQ(std::tuple(sample.channels, sample.frames, sample.rate, sample.loopLength), std::tuple(2, 3, 32000, 2));
    EXPECT_EQ(std::pair(sample.ints()[0], sample.ints()[1]), (std::pair<short, short>(16384, -32767)));
}

TEST(SharedContent, WhatFoundNoRoomComesWithTheNextStart) {
    const TemporaryHome home;
    const auto made = home.path / "made";
    const Wave large{std::vector<float>(5000)};
    large.write(made / "Presets/Pads/Large.tfx");
    large.write(made / "Morph/Large.mrph");
    const auto whole = std::filesystem::file_size(made / "Morph/Large.mrph");
    rlimit usual;
    getrlimit(RLIMIT_FSIZE, &usual);
    const rlimit little{1000, usual.rlim_max};  // bytes in a file
    std::signal(SIGXFSZ, SIG_IGN);
    for (const rlimit& room : {little, usual}) {
        setrlimit(RLIMIT_FSIZE, &room);
        installPresets(made);
        installContent(made);
    }
    const std::string own = Os::shellFolder(Os::ShellFolder::ProgramFiles) + "/Zovantic/Zelk/";
    for (const std::string& file :
         {own + "Presets/Pads/Large.tfx", own + "Morph/Large.mrph", content::absolutePath("Presets/Pads/Large.tfx")}) {
        std::error_code missing;
        EXPECT_EQ(std::filesystem::file_size(file, missing), whole) << file;
    }
}

}  // namespace
