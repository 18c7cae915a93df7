#include <gtest/gtest.h>

#include <cmath>
#include <limits>

#include "host/Transport.h"
#include "tests/support/RealTimeGuard.h"
#include "tests/zovAAXWrapper/StandIn.h"

using standIn::Host;
using standIn::Plugin;
using standIn::world;

namespace {

class FakeNode final : public aax::MidiNode {
public:
    std::vector<aax::MidiPacket> packets;
    aax::MidiBuffer buffer{};
    aax::MidiBuffer* GetNodeBuffer() override {
        buffer = {static_cast<std::int32_t>(packets.size()), packets.data()};
        return &buffer;
    }
};

class Render : public testing::Test {
protected:
    void SetUp() override { standIn::reset(); }
    void start(aax::Stem stem = aax::Stem::Stereo) {
        host = std::make_unique<Host>(stem);
        render(0);
        world.log.clear();
    }
    std::string render(std::int32_t frames) {
        aax::MidiNode* extra[] = {&secondNode};
        aax::RenderContext context{in, out, &frames, &node, transport ? transport.get() : nullptr, extra};
        host->parameters->DispatchPackets();
        host->parameters->RenderAudio(&context);
        node.packets.clear();
        secondNode.packets.clear();
        return world.takeLog();
    }

    std::unique_ptr<Host> host;
    FakeNode node, secondNode;
    std::unique_ptr<Transport> transport;
    std::vector<float> left = std::vector<float>(8192), right = left, leftIn = left, rightIn = left;
    float* in[2] = {leftIn.data(), rightIn.data()};
    float* out[2] = {left.data(), right.data()};
};

TEST_F(Render, CutsLongBuffers) {
    start();
    EXPECT_EQ(render(1536), "process 1536");
    EXPECT_EQ(render(1600), "process 1024, process 576");
    EXPECT_EQ(render(2048), "process 1024, process 1024");
    EXPECT_EQ(render(2560), "process 1024, process 1536");
    EXPECT_EQ(render(0), "");
}

TEST_F(Render, DeliversMidiOnItsFrame) {
    start();
    node.packets = {{0, 3, {0x90, 60, 100}, 0}, {100, 3, {0x80, 60, 0}, 0}, {100, 2, {0xC0, 5}, 0}};
    EXPECT_EQ(render(256), "midi 90 3c 64 00, process 100, midi 80 3c 00 00, midi c0 05 00 00, process 156");
    node.packets = {{300, 3, {0xB0, 7, 1, 9}, 0}};  // beyond the buffer; the fourth byte isn't part of it
    EXPECT_EQ(render(256), "process 256, midi b0 07 01 00");
    // A clock, a message that is too long, an empty one, one that comes too late, and one from never.
    node.packets = {{50, 1, {0xF8}, 0},
                    {60, 5, {0x90, 60, 1}, 0},
                    {60, 0, {0x90, 60, 1}, 0},
                    {20, 3, {0x90, 1, 1}, 0},
                    {999999999, 3, {0x90, 2, 1}, 0}};
    EXPECT_EQ(render(256), "process 50, process 10, midi 90 01 01 00, process 196");
}

TEST_F(Render, MergesSeveralMidiInputs) {
    world.description.midiChannelCount = 17;
    start();
    node.packets = {{10, 3, {0x90, 1, 1}, 0}, {20, 3, {0x90, 2, 1}, 0}};
    secondNode.packets = {{10, 3, {0x90, 3, 1}, 0}, {15, 3, {0x90, 4, 1}, 0}};
    EXPECT_EQ(render(32),
              "process 10, midi 0:90 01 01 00, midi 1:90 03 01 00, process 5, midi 1:90 04 01 00, process 5, "
              "midi 0:90 02 01 00, process 12");
}

TEST_F(Render, ReportsConnections) {
    host = std::make_unique<Host>();
    world.log.clear();
    EXPECT_EQ(render(16), "auxo 0 1, auxo 1 1, process 16");
    out[1] = nullptr;
    EXPECT_EQ(render(4000), "auxo 0 0, auxo 1 0, process 1024, process 1024, process 1024, process 928");
    out[1] = right.data();
    EXPECT_EQ(render(16), "auxo 0 1, auxo 1 1, process 16");
}

TEST_F(Render, OldSoundNeverComesBack) {
    world.outputs[0] = 1;
    start();
    std::fill(left.begin(), left.end(), 5.0f);
    render(4000);  // the second block hears that its outputs hold something
    for (int i = 0; i < 4000; ++i) ASSERT_EQ(left[i], 1) << i;
}

TEST_F(Render, FoldsToMono) {
    world.outputs[0] = 0.25f;
    world.outputs[1] = 0.5f;
    start(aax::Stem::Mono);
    render(4096);
    EXPECT_FLOAT_EQ(left[0], 0.75f * 0.7017f);
    EXPECT_FLOAT_EQ(left[4095], 0.75f * 0.7017f);
    out[0] = nullptr;
    render(64);
    out[0] = left.data();
    world.description.productCategory = 8192;
    start(aax::Stem::Mono);
    render(64);
    EXPECT_FLOAT_EQ(left[63], 0.375f);
}

TEST_F(Render, Bypass) {
    start();
    leftIn[3] = 0.5f;
    node.packets = {{0, 3, {0x90, 60, 100}, 0}, {0, 3, {0x90, 62, 100}, 0}, {0, 3, {0xB0, 64, 127}, 0}};
    render(8);
    aax::Parameter* bypass = host->parameters->GetParameter("MasterBypassID");
    bypass->SetValueWithBool(true);
    // Keys and pedal let go meanwhile must not sound on.
    node.packets = {
        {0, 3, {0x80, 60, 7}, 0}, {0, 3, {0x90, 62, 0}, 0}, {5, 3, {0xB0, 64, 0}, 0}, {6, 3, {0x90, 70, 9}, 0}};
    const double before = Plugin::last->stream.position();
    EXPECT_EQ(render(8), "");
    EXPECT_EQ(left[3], 0.5f);
    EXPECT_GT(Plugin::last->stream.position(), before);
    bypass->SetValueWithBool(false);
    EXPECT_EQ(render(8), "midi 80 3c 00 00, midi 80 3e 00 00, midi b0 40 00 00, process 8");
    EXPECT_EQ(render(8), "process 8");
}

TEST_F(Render, FollowsTheTransport) {
    using namespace zovPlugin::Transport;
    host = std::make_unique<Host>();
    transport = std::make_unique<Transport>(44100);
    const auto notice = [this] {
        const std::string log = render(441);
        const auto start = log.find("transport");
        return start == std::string::npos ? "" : log.substr(start, log.find(',', start) - start);
    };
    EXPECT_EQ(notice(), "transport 60 0");  // tempo and meter are news at first
    EXPECT_EQ(notice(), "");
    transport->playing = true;
    EXPECT_EQ(notice(), "transport 05 0");
    transport->advance(441);
    EXPECT_EQ(notice(), "");
    transport->locate(88200, 4);
    EXPECT_EQ(notice().substr(0, 13), "transport 09 ");
    EXPECT_NEAR(Plugin::last->stream.position(), 4.02, 1e-6);
    transport->playing = false;
    EXPECT_EQ(notice(), "transport 02 0");
    transport->tempo = 90;
    transport->numerator = 3;
    EXPECT_EQ(notice(), "transport 60 0");
    EXPECT_EQ(Plugin::last->stream.quarterNotesPerBar(), 3);
    // What can't be leaves what was.
    for (const double tempo : {0.0, -5.0, std::nan(""), std::numeric_limits<double>::infinity()}) {
        transport->tempo = tempo;
        transport->denominator = 0;
        EXPECT_EQ(notice(), "");
        EXPECT_EQ(Plugin::last->stream.tempo(), 90);
    }
}

TEST_F(Render, IsFitForTheAudioThread) {
    start();
    transport = std::make_unique<Transport>(44100);
    transport->playing = true;
    node.packets = {{0, 3, {0x90, 60, 100}, 0}, {700, 3, {0x80, 60, 0}, 0}};
    world.silentLog = true;
    std::int32_t frames = 4096;
    aax::RenderContext context{in, out, &frames, &node, transport.get(), nullptr};
    for (auto& parameter : host->parameters->parameters()) parameter->SetNormalizedValue(0.5);
    {
        RealTimeGuard guard;
        host->parameters->DispatchPackets();
        host->parameters->RenderAudio(&context);
    }
}

}  // namespace
