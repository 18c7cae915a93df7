// The five effects that cut the sound in time with the song.
#include <random>
#include <set>

#include "engine/core/N4MidiPart.h"
#include "engine/core/registry.h"
#include "framework/keyedData.h"
#include "tests/engine/modules/motion/trials.h"

namespace {

using namespace Zov::N4;

constexpr int sixteenth = 6000;

TEST(Rhythm, ClicksComeBackWhereTheyBelong) {
    const struct {
        const char* type;
        Settings settings;
        std::vector<int> in, out;
        float level;
    } cases[] = {
        {"BeatCutter", {}, {1000, 13000}, {1000, 13000}, 1},
        {"BeatCutter", {{"RepeatNow", 1}}, {1000, 8000, 13000}, {1000, 7000, 13000, 19000}, 1},
        {"BeatCutter", {{"GateNow", 1}, {"AutoPan", 0}}, {1000, 3000, 7000}, {1000, 7000}, 1},
        {"BeatCutter", {{"ScratchNow", 1}, {"ScratchType", "Oct Down"}}, {952, 4000}, {1952}, 1},
        {"BeatCutter", {{"ScratchNow", 1}, {"ScratchType", "Oct Up"}}, {1000}, {3500, 6500}, 1},
        {"Slicer",
         {{"Pattern", "AAccdd"}, {"StepLength", "1/16"}},
         {500, 4000, 13000, 19000},
         {500, 4000, 6500, 10000, 13000, 16000, 19000, 22000},
         0.75f},
        {"Slicer", {{"Pattern", "AABB"}, {"StepLength", "1/16T"}}, {500}, {500, 4500, 8500}, 0.75f},
        {"Slicer", {{"Pattern", "ABC<"}, {"StepLength", "1/16"}}, {17000, 20000}, {17000, 18998}, 0.75f},
        {"Slicer", {{"Pattern", "A.C."}, {"StepLength", "1/16"}}, {500, 7000, 13000}, {500, 13000}, 0.75f},
        {"Stutter", {}, {300, 2000}, {300, 1500, 2700, 3900, 5100}, 0.75f},
        {"Stutter", {{"Length", 0.5}, {"NumSteps", "2"}}, {300, 2000}, {300, 3300}, 0.75f},
        {"Stutter", {{"Sync", 0}, {"IntervalLength", "100"}, {"NumSteps", "2"}}, {300}, {300, 2700}, 0.75f},
        {"HalfTime", {{"On", 1}, {"LoopLength", "1/2"}, {"Mode", "4"}}, {1000, 5000, 20000}, {4001, 20001}, 0.66f},
    };
    for (const auto& [type, settings, in, places, level] : cases) {
        SCOPED_TRACE(std::string(type) + " " + std::to_string(places.back()));
        const auto out = WarmModule(type, settings).process(clicks(second - 1000, in))[1];
        EXPECT_EQ(peaksOf(out, 0.4f), places);
        for (const int place : places) EXPECT_NEAR(out[place], level, 0.02);
    }
}

TEST(Rhythm, StaysOnTheBeatThroughAWholeSong) {
    const std::pair<const char*, Settings> cases[] = {
        {"TranceGate", {{"FilterMode", "Off"}, {"Attack", 1}, {"Swing", 0.5}}},
        {"BeatCutter", {{"RepeatNow", 1}}},
        {"Slicer", {}},
        {"Stutter", {}},
        {"Stutter", {{"IntervalLength", "1/4"}}},
        {"HalfTime", {{"On", 1}, {"LoopLength", "1/4"}}}};
    constexpr int rate = 8000, tenBars = 150000;  // at 128 a minute, where no step is a whole number of frames
    StereoSignal in = silence(tenBars);
    for (int i = 0; i < tenBars; ++i) in[0][i] = std::exp(-0.002f * (i % 3750)) * std::sin(0.1f * (i % 3750));
    for (const auto& [type, settings] : cases) {
        WarmModule module(type, settings, rate);
        module.setTempo(128);
        module.process(in);
        const auto early = module.process(in)[0];
        for (int i = 0; i < 10; ++i) module.process(in);
        auto late = module.process(in)[0];
        std::ranges::transform(late, early, late.begin(), std::minus());
        EXPECT_LT(levelDb(late), levelDb(early) - 30) << type;
    }
}

TEST(Rhythm, AllThatFollowsTheSongBearsAnySong) {
    const std::pair<const char*, Settings> cases[] = {
        {"VintageTremolo", {{"Sync", 1}, {"Shape", "Sine"}}},
        {"Flanger", {{"Sync", 1}, {"Rate", 0}, {"Depth", 1}}},
        {"Phaser", {{"Sync", 1}, {"Rate", 0}, {"Depth", 1}}},
        {"Spectral", {{"Sync", 1}, {"Dissolve", 0.1}}},
        {"TranceGate", {}},
        {"BeatCutter", {{"Repeat", 0.5}, {"Reorder", 0.7}, {"Scratch", 0.5}, {"Freeze", 0.5}, {"RandomSweep", 1}}},
        {"Slicer", {{"Pattern", "<<<<"}, {"StepLength", "1/2"}}},
        {"Stutter", {{"IntervalLength", "1/4"}, {"Sweep", 1}, {"NumSteps", "64"}}},
        {"HalfTime", {{"On", 1}, {"LoopLength", "4 Bars"}}}};
    const StereoSignal in = noise(second / 2, 0.25f);
    for (const auto& [type, settings] : cases) {
        WarmModule module(type, settings);
        std::minstd_rand random;
        module.setTempo(40);
        module.setBarLength(0.125);
        module.jumpTo(-20);
        float lastPeak = 0;
        for (int i = 0; i < 120; ++i) {
            if (i > 70 && i < 110) module.jumpTo(static_cast<double>(random() % 100000) / 999 - 50);
            module.setPlaying(i % 50 < 45);
            const float peak = peakOf(module.process(in));
            ASSERT_LT(peak, 1) << type << " " << i;
            if (i >= 110) lastPeak = std::max(lastPeak, peak);
        }
        EXPECT_GT(lastPeak, 0.02) << type;
    }
}

// Plays every second sixteenth a tenth of a quarter note late.
struct Groovy : N4MidiPart {
    using N4MidiPart::N4MidiPart;
    const void* getData(int key, int& length) override {
        static constexpr std::array<float, 16> groove{0, .1f, 0, .1f, 0, .1f, 0, .1f, 0, .1f, 0, .1f, 0, .1f, 0, .1f};
        return key == fourCharCode("grve") ? answer(groove, length) : N4MidiPart::getData(key, length);
    }
};
const RegisteredModule<Groovy> groovy("Groovy", GroupModule);

TEST(Rhythm, StepsFollowTheGrooveOfThePartAbove) {
    for (const auto& [type, key] : {std::pair("TranceGate", 46), std::pair("BeatCutter", 20)}) {
        RunningModule module(std::string("<N4Part Type='Groovy' Children='1'/><N4Part Type='") + type + "'/>");
        module.poll();
        for (const auto& [frames, step] : {std::pair(8300, 0), std::pair(200, 1), std::pair(3600, 2)}) {
            module.process(noise(frames));
            EXPECT_EQ(ask<std::int32_t>(module.part(1), key), step) << type;
        }
    }
}

TEST(Rhythm, StepsStartOnceWhenTheGrooveIsAhead) {
    struct Groove {
        std::uint32_t number;
        const char* depth;
    };
    for (const auto& [number, depth] : {Groove{4, "1"}, Groove{2, "0"}})  // "Ahead"; "1/4 Swing" by more than a step
        for (const std::string effect :
             {"'TranceGate'><FilterMode>0</FilterMode><Gate>0</Gate><Release>0.1</Release>",
              "'BeatCutter'><GateNow>1</GateNow><GateTime>0.05</GateTime><AutoPan>0</AutoPan>"}) {
            RunningModule module("<N4Part Type='KillerMasterGroove'><GrooveDepth>" + std::string(depth) +
                                 "</GrooveDepth></N4Part><N4Part Type='MonoPianoRoll' Children='1'/><N4Part Type=" +
                                 effect + "</N4Part>");
            ASSERT_TRUE(tell(*module, 12, number));
            module.poll();
            module.process(silence(sixteenth / 4));
            const auto out = module.process(sine(16 * sixteenth, 12000))[0];
            const std::vector<int> crests = peaksOf(out, 0.1f);
            std::size_t starts = 1;
            for (std::size_t i = 1; i < crests.size(); ++i) starts += crests[i] - crests[i - 1] > 100;
            EXPECT_EQ(starts, 16u) << effect << number;
            EXPECT_LT(peakOf(out), 0.51) << effect << number;
        }
}

TEST(Rhythm, TheDownbeatSoundsWhenTheSongStartsOrJumps) {
    const struct {
        const char* type;
        Settings settings;
        double quarterNotesBack = 5. / 3;  // to the start
    } cases[] = {{"BeatCutter", {{"RepeatNow", 1}}},
                 {"HalfTime", {{"On", 1}, {"LoopLength", "1 Bar"}}},
                 {"Slicer", {{"Pattern", "A.C."}, {"StepLength", "1/4"}}},
                 {"Slicer", {{"Pattern", "A.C."}, {"StepLength", "1/4"}}, 1.5},  // by whole slots
                 {"Stutter", {{"IntervalLength", "1/4"}}},
                 {"TranceGate", {{"FilterMode", "Off"}, {"Rate", "1/4 note"}}}};
    for (const auto& [type, settings, back] : cases)
        for (const bool starts : {true, false}) {
            SetModule module(type, settings);
            module.process(silence(40000));
            module.jumpTo(5. / 3 - back);
            if (starts) module.setPlaying(true);
            EXPECT_GT(peakOf(module.process(clicks(3000, {1000}))), 0.5) << type << ' ' << back << ' ' << starts;
        }
}

TEST(Rhythm, ACycleOfWholeStepsShiftsNothing) {
    const std::pair<const char*, Settings> cases[] = {{"BeatCutter", {{"RepeatNow", 1}}},
                                                      {"HalfTime", {{"On", 1}, {"LoopLength", "1/2"}}},
                                                      {"Slicer", {{"Pattern", "AB.<"}, {"StepLength", "1/8"}}},
                                                      {"Stutter", {{"IntervalLength", "1/4"}}},
                                                      {"TranceGate", {}}};
    for (const auto& effect : cases) {
        const auto play = [&](bool cycles) {
            SetModule module(effect.first, effect.second);
            module.process(noise(16 * sixteenth + 256));  // the jump is told with the next block
            if (cycles) module.jumpTo(module.stream.position() - 4);
            return module.process(noise(8 * sixteenth))[0];
        };
        std::vector<float> difference = play(true);
        std::ranges::transform(difference, play(false), difference.begin(), std::minus());
        EXPECT_LT(peakOf(difference), 1e-3) << effect.first;
    }
}

TEST(Rhythm, StartsAndJumpsDontClick) {
    const std::pair<const char*, Settings> cases[] = {
        {"BeatCutter", {{"RepeatNow", 1}}},
        {"HalfTime", {{"On", 1}, {"LoopLength", "1/4"}, {"Smooth", 1}}},
        {"Slicer", {{"StepLength", "1/4"}}},
        {"Stutter", {{"IntervalLength", "1/4"}}},
        {"TranceGate", {{"FilterMode", "Off"}, {"Attack", 1}}},
        {"TranceGate", {{"Pattern", "L/R Pan"}, {"Attack", 1}, {"Release", 1}}}};
    for (const auto& [type, settings] : cases)
        for (const int passed : {-30, 30, 60, 3000}) {  // frames of a step, and so of its fade
            RunningModule module(type);
            tell(*module, DataKey::FullyWet);
            setAll(module, settings);
            module.reset();
            const int start = 4 * sixteenth + passed;
            const auto tone = sine(start + 1000, 110.5)[0];
            const auto play = [&](int from, int to) {
                const std::vector<float> side(tone.begin() + from, tone.begin() + to);
                return module.process({side, side});
            };
            StereoSignal out = play(0, start);
            module.jumpTo(2.1);
            module.setPlaying(true);
            const StereoSignal after = play(start, start + 1000);
            for (int side = 0; side < 2; ++side) {
                out[side].insert(out[side].end(), after[side].begin(), after[side].end());
                EXPECT_LT(largestStep(part(out[side], start - 10, start + 1000)), 0.02) << type << ' ' << passed;
            }
        }
}

TEST(TranceGate, ShapesEveryStepAndFiltersIt) {
    const auto out = WarmModule("TranceGate", {{"FilterMode", "Off"}}).process(constant(2 * sixteenth))[0];
    for (const auto& [frame, gain] : {std::pair(100, 0.81), {1500, 1.0}, {3500, 0.31}, {4500, 0.03}})
        EXPECT_NEAR(out[sixteenth + frame], gain, 0.03);
    const auto gain = [](const char* mode, double hz) {
        WarmModule module("TranceGate", {{"FilterMode", mode}, {"Gate", 1}});
        return module.gainDb(hz);
    };
    EXPECT_NEAR(gain("LP", 50), gain("Off", 50), 1);
    EXPECT_GT(gain("Phaser", 800) - gain("Phaser", 500), 6);
    EXPECT_GT(gain("LP", 100) - gain("LP", 3000), 25);  // the corner lies at 500 Hz
    EXPECT_GT(gain("HP", 3000) - gain("HP", 100), 20);
    EXPECT_GT(gain("BP", 500) - std::max(gain("BP", 100), gain("BP", 3000)), 12);
}

TEST(TranceGate, ALongerAttackLeavesTheOpenStepAlone) {
    SetModule module("TranceGate", {{"FilterMode", "Off"}});
    module.process(constant(1000));
    module.set("Attack", 1);
    EXPECT_NEAR(module.process(constant(1))[0][0], 1, 0.001);
}

TEST(TranceGate, AJumpAfterSilenceLeavesTheFilterClosed) {
    const auto level = [](int framesBefore) {
        SetModule module("TranceGate", {{"Cutoff", 0.15}, {"EnvMod", 0.8}});
        module.process(silence(framesBefore));
        module.jumpTo(0);
        return levelDb(module.process(noise(3000, 0.1f))[0]);
    };
    EXPECT_NEAR(level(5 * sixteenth / 2), level(0), 1);
}

TEST(TranceGate, SwingStartsEveryStepOnce) {
    for (const auto& [rate, frames] : {std::pair("1/16 note", 6000), {"1/8 note", 12000}, {"1/2 note", 48000}})
        for (const double swing : {0.3, 0.8, 1.0}) {
            SetModule module("TranceGate",
                             {{"FilterMode", "Off"}, {"Rate", rate}, {"Swing", swing}, {"Gate", 0}, {"Release", 0.1}});
            const std::vector<int> starts = peaksOf(module.process(constant(15 * frames / 2))[0], 0.01f);
            ASSERT_EQ(starts.size(), 8u) << rate << " " << swing;
            EXPECT_NEAR(starts[1] - starts[0], frames / (1 - swing / 6), 0.02 * frames) << rate << " " << swing;
            EXPECT_NEAR(starts[6] - starts[0], 6 * frames, 1250) << rate << " " << swing;
        }
}

TEST(TranceGate, StoresOnlyPatternsThatWereSetOrEdited) {
    enum { Slot1 = 13, Slot2, ChangeCount = 47, StepCount, Edited, Editor1 };
    WarmModule module("TranceGate", {{"FilterMode", "Off"}});
    EXPECT_TRUE(askBytes(*module, Slot1).empty());
    EXPECT_EQ(askBytes(*module, Editor1).size(), 161u);
    EXPECT_FALSE(tell(*module, Slot1, std::array<char, 2>{33}));
    EXPECT_FALSE(tell(*module, Slot1, std::array<char, 162>{16}));
    EXPECT_EQ(ask<std::int32_t>(*module, ChangeCount), 1);

    ASSERT_TRUE(tell(*module, Slot2, std::array<std::uint8_t, 6>{2, 75, 75, 75, 75, 0}));  // left, middle
    module.choose("Pattern", "2");
    EXPECT_EQ(ask<std::int32_t>(*module, ChangeCount), 3);
    module.load(module.save());
    EXPECT_TRUE(askBytes(*module, Slot1).empty());
    EXPECT_EQ(ask<std::int32_t>(*module, StepCount), 2);
    const auto out = module.process(constant(3 * sixteenth));
    EXPECT_NEAR(out[0][2 * sixteenth + 1500], 1.5, 0.01);
    EXPECT_NEAR(out[1][2 * sixteenth + 1500], 0, 0.01);
    EXPECT_NEAR(out[1][sixteenth + 1500], 1, 0.01);

    module.choose("Pattern", "1");
    for (const int damage : {0, 255}) {
        std::fill_n(const_cast<char*>(askBytes(*module, Editor1).data()), 161, static_cast<char>(damage));
        EXPECT_NEAR(module.process(constant(second))[1][second - 1000], damage ? 3 : 0, 0.01);
    }
    EXPECT_TRUE(tell(*module, Edited));
    EXPECT_EQ(askBytes(*module, Slot1).size(), 161u);
    EXPECT_TRUE(tell(*module, Slot1));
    EXPECT_TRUE(askBytes(*module, Slot1).empty());
}

TEST(TranceGate, FactoryPatternsHaveNamesAndEachSoundsDifferent) {
    RunningModule module("TranceGate"), other("TranceGate");
    ASSERT_TRUE(tell(*module, DataKey::FullyWet));
    EXPECT_EQ(module->getParameterInfo(0)->type->getValueText(1), "Tech 6");
    EXPECT_EQ(other->getParameterInfo(0)->type->getValueText(1), "32");
    std::set<StereoSignal> sounds;
    module.setTempo(480);
    for (int i = 0; i < 32; ++i) {
        module.set("Pattern", static_cast<float>(i) / 31);
        EXPECT_EQ(ask<std::int32_t>(*module, 48), i == 8 ? 4 : i == 14 ? 28 : i == 15 ? 8 : i == 18 ? 12 : 16);
        module.jumpTo(0);
        module.reset();
        const auto [sound, isNew] = sounds.insert(module.process(noise(second / 2)));
        EXPECT_TRUE(isNew) << i;
        EXPECT_GT(levelDb((*sound)[0]), -40) << i;
    }
}

TEST(BeatCutter, GatedStepsSpreadFromSideToSide) {
    WarmModule module("BeatCutter");
    module.process(silence(100));
    module.set("GateNow", 1);
    for (const float pan : {0.5f, 0.375f, 0.625f, 0.25f, 0.75f, 0.125f, 0.875f, 0.0f, 1.0f, 0.0f}) {
        const auto out = module.process(clicks(sixteenth, {500}));
        EXPECT_NEAR(out[0][500], (1 - pan * pan) * 4 / 3, 0.01);
        EXPECT_NEAR(out[1][500], (2 - pan) * pan * 4 / 3, 0.01);
    }
}

TEST(BeatCutter, WeightsDecideWhichStepsTakeTheirChance) {
    WarmModule module("BeatCutter", {{"Repeat", 1}});
    std::array<std::uint8_t, 16> weights{};
    weights[11] = 240;
    ASSERT_TRUE(tell(*module, 18, weights));
    module.load(module.save());
    const auto out = module.process(clicks(second, {7000, 13000, 25000}));  // from step 8 on
    EXPECT_EQ(peaksOf(out[0], 0.4f), (std::vector{7000, 13000, 19000, 25000}));
}

TEST(BeatCutter, FreezesInLoopsOfAnyLength) {
    const auto out = WarmModule("BeatCutter", {{"FreezeNow", 1}}).process(clicks(sixteenth, {500}));
    EXPECT_EQ(peaksOf(out[0], 0.3f), (std::vector{500, 2179, 3859, 5539}));

    WarmModule gated("BeatCutter", {{"FreezeNow", 1}, {"GateNow", 1}});
    for (int frames = 1678; frames < 1683; ++frames) {  // one of them is just one loop
        gated.set("GateTime", (static_cast<float>(frames) + 0.5f) / sixteenth);
        EXPECT_LT(peakOf(gated.process(noise(2 * sixteenth))), 2);
    }
}

TEST(BeatCutter, RepeatsAHitAfterTheInputHasFallenSilent) {
    WarmModule module("BeatCutter", {{"Speed", "1/8 note"}, {"RepeatNow", 1}});
    module.process(clicks(512, {100}));
    EXPECT_EQ(peaksOf(module.render(second / 2)[0], 0.4f), std::vector{12100 - 512});
}

TEST(BeatCutter, TheFirstStepAfterARestIsTheSongs) {
    SetModule module("BeatCutter", {{"RepeatNow", 1}});
    module.render(6 * second);
    EXPECT_EQ(peaksOf(module.process(clicks(second / 4, {300}))[0], 0.4f).size(), 2u) << "the downbeat and its repeat";
}

TEST(Slicer, FadesOverTwoRoundsFromTheFirstSlotOn) {
    RunningModule module("Slicer");
    module.choose("Pattern", "AABB Fd2");
    module.choose("StepLength", "1/16");
    const auto out = module.process(constant(second));
    for (int slot = 0; slot < 16; ++slot) EXPECT_NEAR(out[0][slot * 3000 + 1500], 1 - slot / 16.0, 1e-4);
}

TEST(Slicer, GoesOnAfterARunBackwardsBeyondItsMemory) {
    WarmModule module("Slicer", {{"Pattern", "<<<<"}, {"StepLength", "1/2"}}, 8000);
    module.setTempo(40);
    module.jumpTo(0);
    module.process(constant(12 * 8000));
    const auto out = module.process(constant(13 * 8000))[0];
    for (const auto& [seconds, level] : {std::pair(5.0, 1), std::pair(9.0, 0), std::pair(12.5, 1)})
        EXPECT_NEAR(out[static_cast<int>(seconds * 8000)], level, 1e-4) << seconds;
}

TEST(Slicer, ACycleWithoutTheFirstSlotDoesntRunBackwardsForEver) {
    WarmModule module("Slicer", {{"Pattern", "<<<<"}, {"StepLength", "1/2"}}, 8000);
    float last = 0;
    for (int cycle = 0; cycle < 5; ++cycle) {
        module.jumpTo(4);
        last = module.process(constant(2 * 8000))[0].back();
    }
    EXPECT_NEAR(last, 1, 1e-4);
}

TEST(Stutter, SweepRaisesEachRepeat) {
    WarmModule module("Stutter", {{"IntervalLength", "1/4"}, {"NumSteps", "4"}, {"Sweep", 1}, {"Width", 1}});
    const auto out = module.process(sine(4 * sixteenth, 1000));
    for (int step = 0; step < 4; ++step) {
        const auto heard = [&](int side) { return part(out[side], step * sixteenth + 500, step * sixteenth + 2500); };
        EXPECT_GT(toneDb(heard(step % 2), 1000 + 334.8 * step, second), -8) << step;
        EXPECT_LT(peakOf(heard(1 - step % 2)), 0.01) << step;
    }
}

TEST(Stutter, AFrozenIntervalDecaysAsSlowlyAsSetWithoutInput) {
    for (const auto& [steps, sweep] : {std::pair("2", 0.5f), {"16", 0.5f}, {"2", 0.2f}, {"2", 0.8f}}) {
        WarmModule module("Stutter", {{"NumSteps", steps}, {"Sweep", sweep}, {"FreezeVol", "0.0"}});
        module.process(sine(sixteenth - 10, 1000));
        module.set("Freeze", 1);
        const auto out = module.render(4 * second)[0];
        EXPECT_NEAR(20 * std::log10(peakOf(part(out, 7 * second / 2, 4 * second)) / 0.5), -20, 1.5) << steps << sweep;
    }
}

TEST(Stutter, TheFirstSoundAfterARestStartsAnInterval) {
    SetModule module("Stutter", {{"IntervalLength", "1/4"}});
    module.process(noise(1000));
    module.render(2 * second - 1000);
    EXPECT_EQ(peaksOf(module.process(clicks(second / 2, {300}))[0], 0.4f),
              (std::vector{300, 5100, 9900, 14700, 19500}));
}

TEST(Stutter, DoesntClickAtAnyTempo) {
    for (const auto& [tempo, interval] :
         {std::pair(41.0, "1/4"), {50.0, "1/4"}, {59.0, "1/4"}, {60.0, "1/4"}, {91.0, "1/16"}, {199.0, "1/16"}}) {
        WarmModule module("Stutter", {{"IntervalLength", interval}});
        module.setTempo(tempo);
        EXPECT_LT(largestStep(module.process(sine(6 * second, 173))[0]), 0.02) << tempo;
    }
}

TEST(HalfTime, SlowsOnlyItsBand) {
    WarmModule module("HalfTime", {{"On", 1}, {"LoopLength", "1/2"}, {"HPF", "500"}, {"LPF", 0.7}});
    EXPECT_NEAR(module.gainDb(2400, 1200), 0, 0.5);
    for (const float mix : {0.5f, 1.0f}) {
        module.set("Mix", mix);
        for (const double hz : {50, 15000}) EXPECT_NEAR(module.gainDb(hz), 0, 0.5) << mix;
    }
    module.set("Band", 1);
    for (const double hz : {50, 15000}) EXPECT_LT(module.gainDb(hz), -40);
}

TEST(HalfTime, FadesTakeTheirTimeAtThePresentTempo) {
    WarmModule module("HalfTime", {{"FadeInTime", "1/2"}, {"FadeOutTime", "1/4"}, {"Band", 1}, {"HPF", 1}});
    module.setTempo(60);
    module.set("On", 1);
    EXPECT_NEAR(module.process(constant(second))[0].back(), 0.5, 0.001);  // nothing of it passes the high-pass
    module.set("On", 0);
    EXPECT_NEAR(module.process(constant(second / 4))[0].back(), 0.75, 0.001);
}

TEST(HalfTime, CatchesUpWhenTheSongNeverReachesTheLoopsEnd) {
    constexpr int rate = 8000;
    WarmModule module("HalfTime", {{"On", 1}, {"LoopLength", "4 Bars"}, {"Mode", "4"}}, rate);
    module.set("Smooth", 1);
    for (const bool stands : {false, true}) {
        module.setPlaying(!stands);
        for (int bar = 0; bar < 20; ++bar) {
            if (!stands) module.jumpTo(0);
            const auto out = module.process(sine(2 * rate, 50, 0.5f, rate))[0];
            EXPECT_LT(largestStep(out), 0.01) << bar << ' ' << stands;
        }
    }
}

}  // namespace
