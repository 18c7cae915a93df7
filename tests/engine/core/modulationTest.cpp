#include <gtest/gtest.h>

#include <cmath>
#include <cstring>

#include "engine/core/ModMatrix.h"
#include "engine/core/ModulatorParams.h"

using namespace Zov::N4;

namespace {

enum Source { Lfo1 = 1, ModWheel = 10, BusA = 22, Velocity = 26 };
enum Operator { Scale = 35, Quantize = 43, CrossFade = 40, FadeOut = 47, Lag = 48 };
enum Destination { Pitch = 2, Cutoff = 3, Amp = 5, Pan = 6 };

// What a row makes of a destination that stands at 1.
struct Row {
    int source, modifier;
    float amount;
    int destination;
    float depth, sourceValue, modifierValue;
    float result;
};

float run(const Row& row, int ticks = 1) {
    ModMatrixRow settings;
    const float values[] = {0, 0, row.amount, 0, row.depth};
    const int steps[] = {row.source, row.modifier, 0, row.destination, 0};
    for (int field = 0; field < ModMatrix::fieldCount; ++field)
        ModMatrix::setField(settings, field, values[field], steps[field]);
    ModMatrixEntry entry;
    Noise random;
    float destination = 1;
    entry.compile(settings, &row.sourceValue, row.modifier ? &row.modifierValue : nullptr, &destination,
                  std::log(100.0f / 1378), random);
    for (int i = 0; i < ticks; ++i) {
        destination = 1;
        entry.apply();
    }
    return destination;
}

}  // namespace

TEST(ModMatrix, RowsReachTheirDestinations) {
    const Row rows[] = {
        {Lfo1, 0, 0.5f, Pan, 0.75f, 0.5f, 0, 1.25f},          // adds depth x source
        {Lfo1, ModWheel, 0.5f, Pan, 1, 0.5f, 0.3f, 1.5f},     // at 50 % the modifier has no effect
        {Lfo1, ModWheel, 1, Pan, 1, 0.5f, 0.3f, 1.15f},       // at 100 % it scales
        {Lfo1, ModWheel, 0, Pan, 1, 0.5f, 0.3f, 1.35f},       // at 0 % the other way round
        {Velocity, 0, 0.5f, Amp, 1, 0.25f, 0, 0.25f},         // amplitude times velocity
        {Velocity, 0, 0.5f, Amp, 0, 0.25f, 0, 0.75f},         // and times 1 - velocity
        {Lfo1, Scale, 1, Pan, 0.75f, 0.1f, 0, 1.5f},          // ten times the source
        {Lfo1, Quantize, 0, Pan, 1, 0.3f, 0, 2},              // two levels
        {Lfo1, Quantize, 0, Pan, 1, -0.3f, 0, 0},             //
        {Lfo1, CrossFade, 3.0f / 19, Pan, 1, 0.5f, 0, 2},     // 2/3 passes most at 0.5
        {Lfo1, 0, 0.5f, Pitch, 1, 1, 0, 1 + std::log(2.0f)},  // an octave
        {Lfo1, FadeOut, 1, Pan, 1, 0.5f, 0, 1.5f},            // never begins to fade
    };
    for (const Row& row : rows) EXPECT_NEAR(run(row), row.result, 1e-4f) << "row " << &row - rows;
    EXPECT_NEAR(run({Lfo1, Lag, 0.2f, Pan, 1, 0.5f, 0, 0}, 1000), 1.5f, 1e-4f);
}

TEST(ModMatrix, CountsUsedRowsAndConvertsDepthsAnew) {
    ModMatrix matrix;
    const int generation = matrix.generation();
    matrix.setParameter(2 * 5 + ModMatrix::Depth, 1, 0);
    matrix.setParameter(2 * 5 + ModMatrix::Destination, 0, Cutoff);
    EXPECT_EQ(matrix.usedRows(), 3);
    EXPECT_NEAR(matrix.row(2).depth, 2 * 3.80045f, 1e-4f);
    matrix.setParameter(2 * 5 + ModMatrix::Destination, 0, Pan);
    EXPECT_EQ(matrix.row(2).depth, 1);
    matrix.setParameter(2 * 5 + ModMatrix::Destination, 0, 0);
    EXPECT_EQ(matrix.usedRows(), 0);
    EXPECT_EQ(matrix.generation(), generation + 4);
    matrix.setParameter(80, 1, 1);
    EXPECT_EQ(matrix.generation(), generation + 4);
}

TEST(ModMatrix, ZonesFadeAtTheirEdges) {
    const FadeZone zone{40, 80, 1 / 5.0f, 1};
    for (const auto& [value, gain] :
         {std::pair{39.f, 0.f}, {40.f, 0.2f}, {42.f, 0.6f}, {44.f, 1.f}, {80.f, 1.f}, {81.f, 0.f}})
        EXPECT_FLOAT_EQ(zoneGain(zone, value), gain) << value;
}

class LfoTest : public testing::Test {
protected:
    static constexpr int ticksPerSecond = 1000;

    LfoTest() {
        lfo.prepare(&stream, ticksPerSecond);
        lfo.setParameter(ModulatorParams::Trigger, 1);
    }
    // Values at every quarter of a second, with a rate of 1 Hz.
    std::vector<float> quarters(int count = 5) {
        std::vector<float> values{cycle.start(lfo, true)};
        while (static_cast<int>(values.size()) < count) {
            float value = 0;
            for (int i = 0; i < ticksPerSecond / 4; ++i) value = cycle.next();
            values.push_back(value);
        }
        return values;
    }
    void expect(const std::vector<float>& expected) {
        const auto values = quarters(static_cast<int>(expected.size()));
        for (std::size_t i = 0; i < expected.size(); ++i) EXPECT_NEAR(values[i], expected[i], 0.02f) << "quarter " << i;
    }

    kxStreamInfo stream;
    ModulatorParams lfo;
    StepCycle cycle;
};

TEST_F(LfoTest, Shapes) {
    expect({0, 1, 0, -1, 0, 1});
    lfo.setParameter(ModulatorParams::Mode, 1 / 6.0f);
    expect({0, 1, 0, -1, 0, 1});
    lfo.setParameter(ModulatorParams::Mode, 2 / 6.0f);
    expect({-1, -0.5f, 0, 0.5f});
    lfo.setParameter(ModulatorParams::On, 0);
    expect({0, 0, 0});
}

TEST_F(LfoTest, DelayThenFade) {
    lfo.setParameter(ModulatorParams::Mode, 4 / 6.0f);
    lfo.setParameter(ModulatorParams::Delay, 0.1f);  // 1 s
    lfo.setParameter(ModulatorParams::Fade, 0.1f);
    const std::vector<float> strength{0, 0, 0, 0, 0, 0.25f, 0.5f, 0.75f, 1, 1};
    const std::vector<float> values = quarters(10);
    for (int i = 0; i < 10; ++i) EXPECT_NEAR(std::abs(values[i]), strength[i], 0.001f) << "quarter " << i;
}

TEST_F(LfoTest, SyncFollowsTheTempo) {
    stream.setTempo(60);
    lfo.setParameter(ModulatorParams::Sync, 1);
    lfo.setParameter(ModulatorParams::Rate, 12 / 15.0f);  // eighths
    EXPECT_FLOAT_EQ(lfo.increment(), 2.0f / ticksPerSecond);
    stream.setTempo(120);
    lfo.tempoChanged();
    EXPECT_FLOAT_EQ(lfo.increment(), 4.0f / ticksPerSecond);
}

TEST_F(LfoTest, StepsLoopAndRelease) {
    struct {
        std::int32_t count = 3;
        std::int16_t loopStart = 1, releaseStep = 0;
        float steps[3][2] = {{0.1f, 1}, {0.2f, 1}, {0.3f, 2}};
    } data;
    lfo.setParameter(ModulatorParams::Mode, 1);
    ASSERT_TRUE(lfo.setStepData(&data, sizeof data));
    int length = 0;
    EXPECT_EQ(std::memcmp(lfo.stepData(length), &data, sizeof data), 0);
    EXPECT_EQ(length, 32);
    cycle.start(lfo, true);
    std::vector<float> values;
    for (int i = 0; i < 14; ++i) {
        for (int tick = 0; tick < 125; ++tick) cycle.next();
        values.push_back(cycle.next());
    }
    const float expected[] = {.1f, .2f, .2f, .3f, .3f, .3f, .3f, .2f, .2f, .3f, .3f, .3f, .3f, .2f};
    for (int i = 0; i < 14; ++i) EXPECT_FLOAT_EQ(values[i], expected[i]) << i;
    cycle.release();
    EXPECT_FLOAT_EQ(cycle.next(), 0.1f);

    data.steps[1][1] = 0;
    EXPECT_FALSE(lfo.setStepData(&data, sizeof data));
    data.count = 1 << 30;
    EXPECT_FALSE(lfo.setStepData(&data, sizeof data));
    EXPECT_FALSE(lfo.setStepData(&data, 5));
}

TEST_F(LfoTest, RandomLevelsBeginAnewWhenPrepared) {
    lfo.setParameter(ModulatorParams::Mode, 5 / 6.0f);
    lfo.setParameter(ModulatorParams::Rate, 1);
    const auto first = quarters();
    EXPECT_NE(quarters(), first);
    lfo.prepare(&stream, ticksPerSecond);
    EXPECT_EQ(quarters(), first);
}
