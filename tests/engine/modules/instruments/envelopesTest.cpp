#include "engine/modules/instruments/players/envelopes.h"

#include <gtest/gtest.h>

#include <cmath>
#include <vector>

using namespace Zov::N4;
using Params = EnvelopeParams;

namespace {

// Normalised time of so many ticks at 1000 ticks a second, in the lower half of the scale.
float timeOf(int ticks) {
    return std::sqrt(static_cast<float>(ticks) / 4000);
}

}  // namespace

TEST(Envelopes, RunThroughTheirStages) {
    Params params;
    params.setControlRate(1000);
    params.setStage(0, Params::VelSens);  // full level at every velocity
    params.setStage(timeOf(100), Params::AttackTime);
    params.setStage(timeOf(50), Params::HoldTime);
    params.setStage(timeOf(200), Params::DecayTime);
    params.setStage(0.5f, Params::DecayCurve);
    params.setStage(0.5f, Params::SustainLevel);
    params.setStage(timeOf(100), Params::ReleaseTime);

    EnvelopeState state;
    EXPECT_EQ(state.start(params, 0.3f, 0), 0);
    std::vector<float> course;
    for (int i = 0; i < 500; ++i) course.push_back(state.tick());
    EXPECT_NEAR(course[49], 0.5f, 0.01f);
    EXPECT_NEAR(course[125], 1, 0.01f);
    EXPECT_NEAR(course[250], 0.625f, 0.02f);
    EXPECT_EQ(course[499], 0.25f);
    EXPECT_EQ(state.stage(), Params::Sustain);

    // A changed sustain is approached, not jumped to.
    params.setStage(1, Params::SustainLevel);
    state.update();
    EXPECT_NEAR(state.tick(), 0.25f, 0.01f);
    for (int i = 0; i < 300; ++i) state.tick();
    EXPECT_EQ(state.output(), 1);

    state.release();
    float before = state.output();
    int ticks = 0;
    for (; state.stage() != EnvelopeState::done; ++ticks) {
        ASSERT_LE(state.tick(), before);
        before = state.output();
    }
    EXPECT_NEAR(ticks, 100, 2);
    EXPECT_EQ(state.output(), 0);
}

TEST(Envelopes, EndByThemselvesWithoutSustain) {
    Params params;
    params.setControlRate(1000);
    params.setStage(0, Params::AttackTime);
    params.setStage(timeOf(20), Params::DecayTime);
    params.setStage(0, Params::SustainLevel);
    EnvelopeState state;
    state.start(params, 1, 0);
    EXPECT_GT(state.tick(), 0.9f) << "no attack time is one tick";
    for (int i = 0; i < 30; ++i) state.tick();
    EXPECT_EQ(state.stage(), EnvelopeState::done);
}

TEST(Envelopes, SoftNotesAreSofter) {
    Params params;
    for (int curve = 0; curve < 6; ++curve) {
        params.setStage(static_cast<float>(curve) / 5, Params::VelCurve);
        float level[2];
        for (const int i : {0, 1}) {
            EnvelopeState state;
            state.start(params, i == 0 ? 0.4f : 1, 0);
            for (int tick = 0; tick < 3; ++tick) level[i] = state.tick();
        }
        if (curve == 0)
            EXPECT_GT(level[0], level[1]) << "inverse";
        else
            EXPECT_LT(level[0], level[1]) << curve;
    }
}
