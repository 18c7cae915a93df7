#include "synth/Engine.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <memory>
#include <vector>

#include "tests/support/RealTimeGuard.h"

namespace {

using namespace Zov::Spectral;

struct Sound {
    std::vector<float> left, right;
};

Sound render(Engine& engine, int frames, int block) {
    Sound sound{std::vector<float>(frames), std::vector<float>(frames)};
    RealTimeGuard guard;
    for (int done = 0; done < frames; done += block)
        engine.render(&sound.left[done], &sound.right[done], std::min(block, frames - done), done / 22050.0,
                      1 / 22050.0);
    return sound;
}

float peak(const std::vector<float>& sound, int from = 0) {
    float loudest = 0;
    for (std::size_t i = from; i < sound.size(); ++i) loudest = std::max(loudest, std::abs(sound[i]));
    return loudest;
}

TEST(Engine, NoteSoundsAndEndsInExactSilence) {
    const auto engine = std::make_unique<Engine>();
    engine->prepare(44100);
    engine->noteOn({60, 1});
    const Sound held = render(*engine, 8820, 147);
    EXPECT_GT(peak(held.left, 4410), 0.1f);
    EXPECT_EQ(held.left, held.right);

    engine->noteOff(60);
    const Sound released = render(*engine, 44100, 147);
    EXPECT_EQ(peak(released.left, 22050), 0);
    EXPECT_FALSE(engine->sounding());
}

TEST(Engine, SoundDoesNotDependOnHowBlocksAreCut) {
    std::vector<float> whole;
    for (const int block : {4096, 1, 63, 1000}) {
        const auto engine = std::make_unique<Engine>();
        engine->prepare(48000);
        engine->noteOn({45, 0.7f});
        const Sound sound = render(*engine, 4096, block);
        if (whole.empty()) whole = sound.left;
        EXPECT_EQ(sound.left, whole) << block;
    }
}

}  // namespace
