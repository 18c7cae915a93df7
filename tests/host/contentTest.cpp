#include <gtest/gtest.h>

#include "engine/content/Sample.h"
#include "engine/content/readers.h"
#include "host/presets.h"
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
    installContent(made);

    const auto added = content::loadUsable(nullptr, "kit/new.wav", content::Kind::sample, false);
    const auto own = content::loadUsable(nullptr, "kit/own.wav", content::Kind::sample, false);
    ASSERT_TRUE(added && own);
    EXPECT_EQ(own->sample()->floats()[0], 0.25f);
    const Sample& sample = *added->sample();
    EXPECT_EQ(std::tuple(sample.channels, sample.frames, sample.rate, sample.loopLength), std::tuple(2, 3, 32000, 2));
    EXPECT_EQ(std::pair(sample.ints()[0], sample.ints()[1]), (std::pair<short, short>(16384, -32767)));
}

}  // namespace
