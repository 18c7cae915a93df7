#include <gtest/gtest.h>

#include "engine/core/N4Effect.h"
#include "engine/core/commonTypes.h"

namespace Zov::N4 {
namespace {

using zovPlugin::ProcessFlags::InputSilent;
using zovPlugin::ProcessFlags::OutputSilent;

const ParameterRecord parameters[] = {{0, "Level", 0, 1, "Level", &percentType}};

// Puts out its gliding level, and tells a path of 10,000 frames at the highest.
class Probe final : public N4Effect {
public:
    explicit Probe(kxStreamInfo* stream) : N4Effect(nullptr, stream, parameters) { prepare(stream); }

    bool run(int flags) {  // 100 frames; whether they were rendered
        float* const channels[] = {out, out};
        process(channels, channels, 100, flags, 0);
        return !(flags & OutputSilent);
    }
    int framesUntilRest() {
        int frames = 0;
        while (run(InputSilent)) frames += 100;
        return frames;
    }
    float out[100] = {};

private:
    void update() override {
        level_.target = getParameter(0);
        setLongestPath(static_cast<int>(10000 * getParameter(0)));
    }
    void fadeIn() override { level_.current = 0; }
    void render(const Block& block) override {
        for (int i = 0; i < block.frames; ++i) {
            glides_.next();
            block.left[i] = level_.current;
        }
    }
    Glide level_{glides_};
};

TEST(Effect, RestsWhenItsLongestPathAndTheTailHavePassed) {
    kxStreamInfo stream;
    stream.setSampleRate(48000);
    Probe probe(&stream);
    EXPECT_EQ(probe.framesUntilRest(), 0);
    probe.setParameter(0, 0);
    probe.run(0);
    EXPECT_EQ(probe.framesUntilRest(), 9600);

    probe.setParameter(0, 0.5f);
    EXPECT_EQ(probe.framesUntilRest(), 0) << "a longer path wakes nothing";
    probe.run(0);
    probe.run(InputSilent);
    probe.setParameter(0, 1);
    EXPECT_EQ(probe.framesUntilRest(), 10000 + 9600 - 100) << "but it counts for what is under way";
}

TEST(Effect, GlidesOnlyWhileItIsHeard) {
    kxStreamInfo stream;
    Probe probe(&stream);
    probe.run(0);
    EXPECT_LT(probe.out[99], 0.1f) << "it fades into a running sound";
    probe.framesUntilRest();
    probe.run(0);
    EXPECT_EQ(probe.out[0], 1);

    probe.setParameter(0, 0.5f);
    probe.run(0);
    EXPECT_NEAR(probe.out[99], 1 - 0.5f * 100 / 8192, 1e-5f);

    probe.framesUntilRest();
    probe.setParameter(0, 0.25f);
    probe.run(0);
    EXPECT_EQ(probe.out[0], 0.25f);
}

}  // namespace
}  // namespace Zov::N4
