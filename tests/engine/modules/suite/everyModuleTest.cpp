// What holds for every module, whichever it is.
#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <cmath>
#include <random>
#include <set>
#include <thread>

#include "engine/core/registry.h"
#include "tests/engine/modules/rig/RunningModule.h"
#include "tests/support/RealTimeGuard.h"

namespace Zov::N4 {
namespace {

std::vector<std::string> effectNames() {
    std::vector<std::string> names;
    for (const ModuleType& type : moduleTypes())
        if (type.kind == EffectModule) names.push_back(type.name);
    return names;
}

class EveryEffect : public testing::TestWithParam<std::string> {};
INSTANTIATE_TEST_SUITE_P(, EveryEffect, testing::ValuesIn(effectNames()), [](const auto& test) { return test.param; });

TEST_P(EveryEffect, HasASoundParameterTable) {
    RunningModule module(GetParam());
    std::set<std::string> keys;
    for (int i = 0; i < module->getParameterCount(true); ++i) {
        const ParameterRecord* record = module->getParameterInfo(i);
        if (!record || !record->key || record->isDataSlot()) continue;
        SCOPED_TRACE(record->key);
        EXPECT_EQ(record->index, i);
        EXPECT_TRUE(keys.insert(record->key).second);
        EXPECT_TRUE(record->defaultValue >= 0 && record->defaultValue <= 1);
        ASSERT_TRUE(record->type && record->label);
        for (const float x : {0.0f, 0.3f, 1.0f})
            EXPECT_FALSE((record->type->getValueText(x) + record->type->getUnitText(x)).empty());
    }
}

TEST_P(EveryEffect, StaysFiniteAtAllExtremes) {
    std::minstd_rand random(7);
    for (const float rate : {44100.0f, 96000.0f, 192000.0f}) {
        RunningModule module(GetParam(), rate);
        const int count = module->getParameterCount(true);
        const auto check = [&](const std::string& what) {
            float largest = 0;
            for (const auto& channel : module.process(noise(4096, 1)))
                for (const float sample : channel)
                    largest = std::max(largest, std::isfinite(sample) ? std::abs(sample) : 1e9f);
            EXPECT_LT(largest, 100) << what << " at " << rate;
        };
        for (int i = 0; i < count; ++i) {
            const float before = module->getParameter(i);
            for (const float x : {0.0f, 1.0f}) {
                module->setParameter(i, x);
                check(module->getParameterInfo(i)->key + std::string(x > 0 ? " at 1" : " at 0"));
            }
            module->setParameter(i, before);
        }
        for (int round = 0; round < 30; ++round) {
            for (int i = 0; i < count; ++i) module->setParameter(i, static_cast<float>(random() % 5) / 4);
            check("mixed settings " + std::to_string(round));
        }
    }
}

TEST_P(EveryEffect, SoundsTheSameHoweverABlockIsCut) {
    RunningModule whole(GetParam()), cut(GetParam());
    const StereoSignal settling = noise(96000), signal = noise(24000);
    for (RunningModule* module : {&whole, &cut}) {
        module->set("Mix", 0.7f);
        module->process(settling);
    }
    constexpr int blocks[] = {1, 64, 7, 512, 200, 3};
    const StereoSignal expected = whole.process(signal), heard = cut.process(signal, blocks);
    float difference = 0;
    for (int channel = 0; channel < 2; ++channel)
        for (std::size_t i = 0; i < signal[0].size(); ++i)
            difference = std::max(difference, std::abs(expected[channel][i] - heard[channel][i]));
    EXPECT_LT(difference, 1e-5f);
}

TEST_P(EveryEffect, RestsAfterItsTailAndWakesAgain) {
    using namespace zovPlugin::ProcessFlags;
    RunningModule module(GetParam());
    module.process(noise(48000));
    const auto tail = module.ringOut(60 * 48000);
    EXPECT_GE(tail[0].size(), 9600u - 512);
    EXPECT_LT(tail[0].size(), 60u * 48000) << "rings on and on";
    module.flags = InputSilent;
    const StereoSignal untouched = module.process(noise(512));
    EXPECT_EQ(untouched, noise(512));
    EXPECT_TRUE(module.flags & OutputSilent);

    module.flags &= ~InputSilent;
    module.process(noise(512));
    EXPECT_FALSE(module.flags & OutputSilent);
}

TEST_P(EveryEffect, NeitherAllocatesNorLocksWhileItRenders) {
    RunningModule module(GetParam());
    const int count = module->getParameterCount(true);
    StereoSignal signal = noise(512);
    float* const channels[] = {signal[0].data(), signal[1].data()};
    MidiEvent soundOff = midiMessage(MidiEvent::Controller, 120, 0);
    RealTimeGuard guard;
    for (int round = 0; round < 20; ++round) {
        for (int i = 0; i < count; ++i) module->setParameter(i, static_cast<float>((i + round) % 3) / 2);
        module->tempoChanged(zovPlugin::Transport::Tempo, 0);
        module->midiIn(soundOff);
        int flags = 0;
        module->process(channels, channels, 512, flags, 0);
    }
}

TEST_P(EveryEffect, ThreadsMaySetParametersWhileItRenders) {
    RunningModule module(GetParam());
    std::atomic<bool> stop{false};
    std::thread editor([&] {
        for (int i = 0; !stop; ++i) {
            const int index = i % module->getParameterCount(true);
            module->setParameter(index, static_cast<float>(i % 11) / 10);
            module->getParameterInfo(index);
        }
    });
    const StereoSignal out = module.process(noise(48000));
    stop = true;
    editor.join();
    EXPECT_TRUE(std::all_of(out[0].begin(), out[0].end(), [](float sample) { return std::abs(sample) < 100; }));
}

TEST_P(EveryEffect, KeepsItsValuesAtANewSampleRate) {
    for (const float before : {48000.0f, 192000.0f}) {
        RunningModule module(GetParam(), before), fresh(GetParam(), 96000);
        for (int i = 0; i < module->getParameterCount(true); ++i) {
            module->setParameter(i, 0.3f);
            fresh->setParameter(i, 0.3f);
        }
        module.process(noise(4800));
        module.stream.setSampleRate(96000);
        module->prepare(&module.stream);
        fresh->prepare(&fresh.stream);
        const StereoSignal a = module.process(noise(9600)), b = fresh.process(noise(9600));
        float difference = 0;
        for (std::size_t i = 0; i < a[0].size(); ++i) difference = std::max(difference, std::abs(a[0][i] - b[0][i]));
        EXPECT_LT(difference, 1e-3f) << "from " << before;
    }
}

}  // namespace
}  // namespace Zov::N4
