#include <gtest/gtest.h>

#include "engine/core/FileRecord.h"
#include "engine/core/N4SendAndOutput.h"
#include "framework/keyedData.h"
#include "tests/engine/core/testEngine.h"

using namespace Zov::N4;
using namespace zovPlugin;

namespace {

// Passes the host's input on, and adds 1 to the chosen output, when there is one.
class Probe : public kxDSP {
public:
    Probe(kxDSP* owner, kxStreamInfo* stream)
        : kxDSP(owner, stream), context(patchContext(owner)), output(patchContext(owner)) {
        output.prepare(stream);
    }
    void process(float* const*, float* const* out, int frames, int& flags, int offset) override {
        flags &= ~ProcessFlags::OutputSilent;
        for (int channel = 0; channel < context->hostInput->channelCount; ++channel)
            for (int i = 0; i < frames; ++i) out[channel][offset + i] += context->hostInput->channels[channel][i];
        if (bus < 0) return;
        const std::vector<float> ones(TestEngine::blockSize, 1.0f);
        const float* const buffers[] = {ones.data(), ones.data()};
        output.setParameter(N4SendAndOutput::Bus, static_cast<float>(bus) / 32);
        output.mix(buffers, out, frames, offset, 2);
    }
    const void* getData(int key, int& length) override {
        static const std::int32_t latency = 64;
        length = key == DataKey::Latency ? sizeof latency : 0;
        if (key != PatchKey::MissingFiles) return length ? &latency : nullptr;
        auto* const record = new FileRecord;
        copyNameAndText(*record, "lost.wav", nullptr);
        length = sizeof(FileRecord);
        return record;
    }

    N4PatchContext* const context;
    N4SendAndOutput output;
    int bus = -1;
};

TestEngine makeEngine(const char* parts, int channels) {
    addModuleCreator(
        "Probe", [](kxDSP* owner, kxStreamInfo* stream) -> kxDSP* { return new Probe(owner, stream); },
        InstrumentModule);
    return TestEngine(parts, channels);
}

}  // namespace

TEST(Instance, PartsReadTheHostsInput) {
    TestEngine engine = makeEngine("<N4Part Type='Probe'/>", 6);
    std::vector<std::vector<float>> input(6, std::vector<float>(8));
    std::vector<float*> in, out;
    for (int i = 0; i < 6; ++i) {
        input[i].assign(8, static_cast<float>(i + 1));
        in.push_back(i == 3 ? nullptr : input[i].data());
        out.push_back(i == 4 ? nullptr : engine.out[i].data());
    }
    int flags = ProcessFlags::ClearOutputs;
    engine.instance->process(in.data(), out.data(), 4, flags, 2);
    EXPECT_EQ(flags, ProcessFlags::ClearOutputs);
    for (int i = 0; i < 6; ++i) {
        EXPECT_EQ(engine.out[i][1], 0);
        EXPECT_EQ(engine.out[i][2], i == 3 || i == 4 ? 0 : i + 1) << i;  // each channel comes out where it went in
    }
    flags = 0;
    engine.instance->process(in.data(), out.data(), 4, flags, 2);
    EXPECT_EQ(engine.out[0][2], 2);  // added to what was there
}

TEST(Instance, PartsReadTheInputOfAHostThatWorksInPlace) {
    TestEngine engine = makeEngine("<N4Part Type='Probe'/><N4Part Type='Probe'/>", 2);
    engine.out[0].assign(TestEngine::blockSize, 1);
    engine.out[1].assign(TestEngine::blockSize, 10);
    float *const in[] = {engine.out[1].data(), engine.out[0].data()}, *const out[] = {in[1], in[0]};
    int flags = ProcessFlags::ClearOutputs;
    engine.instance->process(in, out, 4, flags, 2);
    EXPECT_EQ(engine.out[0][5], 20);  // the second part doesn't hear the first
    EXPECT_EQ(engine.out[1][5], 2);
}

TEST(Instance, ChannelsThatAMutedPartAddsFadeToSilence) {
    struct Widener : kxDSP {
        using kxDSP::kxDSP;
        void process(float* const*, float* const* out, int frames, int& flags, int offset) override {
            for (int i = offset; i < offset + frames; ++i) out[SurroundChannel::Centre][i] += 1;
            flags = (flags & ~ProcessFlags::OutputSilent) | widthFlags(5);
        }
    };
    const RegisteredModule<Widener> registered("Widener", EffectModule);
    TestEngine engine("<N4Part Type='Widener'/>");
    const auto centre = [&](int frames) {
        engine.render(frames);
        return engine.instance->context().outputs->main()[SurroundChannel::Centre][frames - 1];
    };
    EXPECT_FLOAT_EQ(centre(TestEngine::blockSize), 1);
    engine.patch().setPartParameter(0, kxDSP::muteIndex, 1);
    EXPECT_FLOAT_EQ(centre(TestEngine::blockSize / 2), 0.5f);
    for (int i = 0; i < 4; ++i) EXPECT_FLOAT_EQ(centre(TestEngine::blockSize / 2), 0);
}

TEST(Instance, WhatAMonoHostDoesNotHearIsForgotten) {
    TestEngine engine("<N4Part Type='Tone'/>", 1);
    engine.midi(0x90, 60, 127);
    for (int i = 0; i < 3; ++i) {
        EXPECT_FLOAT_EQ(engine.render(), 1);
        EXPECT_FLOAT_EQ(engine.instance->context().outputs->main()[1][0], 1);
    }
}

TEST(Instance, OutputsThatLeadNowhereAreTheMainOnes) {
    TestEngine engine = makeEngine("<N4Part Type='Probe'/>", 4);
    engine.stream.setOutputChannelCount(2);  // and one auxiliary pair
    auto& probe = dynamic_cast<Probe&>(*engine.patch().part(0));
    const auto channels = [&](int bus) {
        probe.bus = bus;
        engine.render();
        return std::pair(engine.out[0][0], engine.out[2][0]);
    };
    EXPECT_EQ(channels(0), std::pair(1.f, 0.f));
    EXPECT_EQ(channels(2), std::pair(1.f, 0.f));  // not connected yet
    for (const std::int32_t channel : {2, 3}) {
        const std::int32_t notice[] = {channel, 1};
        EXPECT_TRUE(engine.instance->setData(fourCharCode("auxo"), notice, sizeof notice));
    }
    EXPECT_EQ(channels(1), std::pair(1.f, 0.f));
    EXPECT_EQ(channels(2), std::pair(0.f, 1.f));
    EXPECT_EQ(channels(3), std::pair(1.f, 0.f));

    engine.patch().setParameter(1, 0);  // the patch's level fades the output block out
    for (int i = 0; i < 3; ++i) {
        channels(2);
        probe.output.update();
    }
    EXPECT_NEAR(channels(2).second, 0, 1e-3);
}

TEST(Instance, SendsAndPanReachTheMainOutputs) {
    TestEngine engine = makeEngine("<N4Part Type='Probe'/>", 2);
    auto& probe = dynamic_cast<Probe&>(*engine.patch().part(0));
    probe.bus = 0;
    N4SendAndOutput& output = probe.output;
    output.setParameter(N4SendAndOutput::Level, 0.5f);
    output.setParameter(N4SendAndOutput::Pan, 0.25f);
    output.setParameter(N4SendAndOutput::FirstSend, 1);
    output.setParameter(N4SendAndOutput::FirstSend + 1, 1);
    output.setParameter(N4SendAndOutput::FirstSend + 2, 0.2f);
    output.prepare(&engine.stream);
    engine.render();
    EXPECT_FLOAT_EQ(engine.out[0][0], 0.7f);
    EXPECT_FLOAT_EQ(engine.out[1][0], 0.35f);
}

TEST(Instance, AsksAllParts) {
    TestEngine engine = makeEngine("<N4Part Type='Probe'/><N4Part Type='Tone'/><N4Part Type='Probe'/>", 2);
    int length = 0;
    EXPECT_EQ(*static_cast<const std::int32_t*>(engine.instance->getData(DataKey::Latency, length)), 128);
    const void* const files = engine.instance->getData(PatchKey::MissingFiles, length);
    ASSERT_EQ(length, static_cast<int>(sizeof(FileRecord)));
    auto* const first = static_cast<FileRecord*>(const_cast<void*>(files));
    EXPECT_STREQ(first->path, "lost.wav");
    ASSERT_NE(first->link, nullptr);
    EXPECT_EQ(first->link->link, nullptr);
    freeFileRecords(first);
    EXPECT_EQ(engine.instance->getData(1, length), nullptr);
    EXPECT_FALSE(engine.instance->setData(fourCharCode("play"), "", 1));
}

TEST(Instance, SettingsSurvive) {
    TestEngine engine;
    engine.instance->setSetting(N4Instance::VoiceLimit, 4 / 256.0f);
    const XmlElement settings = engine.instance->writeSettings();
    TestEngine other;
    other.instance->readSettings(settings);
    EXPECT_EQ(other.instance->writeSettings(), settings);
    EXPECT_EQ(settings.child("NoteOctave")->text, "0.3750");
}

TEST(Instance, RendersBlocksOfAnyLength) {
    TestEngine engine("<N4Part Type='Tone'/>");
    engine.midi(0x90, 60, 127);
    for (auto& channel : engine.out) channel.assign(3 * TestEngine::blockSize + 7, 5.0f);
    engine.render(3 * TestEngine::blockSize + 7);
    for (const float sample : engine.out[1]) ASSERT_FLOAT_EQ(sample, 1);
}
