#include <gtest/gtest.h>

#include <cmath>
#include <limits>

#include "framework/controls.h"
#include "host/Module.h"
#include "platform/os/desktop.h"
#include "tests/zovAAXWrapper/StandIn.h"
#include "zovAAXWrapper/describe.h"

using standIn::Host;
using standIn::Plugin;
using standIn::world;

namespace {

aax::Result describeWorld(aax::Collection& collection) {
    return describeEffects(collection, world.description);
}

class Binding : public testing::Test {
protected:
    void SetUp() override { standIn::reset(); }
};

TEST_F(Binding, InstancesShareOneInitObject) {
    auto first = std::make_unique<Host>();
    auto second = std::make_unique<Host>();
    EXPECT_EQ(world.initObjects, 1);
    first.reset();
    EXPECT_EQ(world.livingInitObjects, 1);
    second.reset();
    EXPECT_EQ(world.livingInitObjects, 0);
    const Host third;
    EXPECT_EQ(third.initResult, 0);
    EXPECT_EQ(world.initObjects, 2);
}

TEST_F(Binding, PreparesTheEngineForTheHost) {
    world.latency = 64;
    world.description.auxOutputNames = "\\1Drums\\2Bass";
    for (const auto& [stem, channels] : {std::pair{aax::Stem::Mono, 2},
                                         {aax::Stem::Stereo, 2},
                                         {aax::Stem::Surround50, 5},
                                         {aax::Stem::Surround71, 8}}) {
        const Host host(stem, 96000);
        const kxStreamInfo& stream = Plugin::last->stream;
        EXPECT_EQ(stream.outputChannelCount(), channels);
        EXPECT_EQ(stream.totalChannelCount(), channels + 4);
        EXPECT_EQ(stream.sampleRate(), 96000);
        EXPECT_EQ(stream.maxBlockSize(), 1536);
        EXPECT_EQ(world.takeLog(), "data path, prepare, latency 64");
    }
    const Host silent(aax::Stem::Stereo, 0);  // the host didn't say
    EXPECT_EQ(Plugin::last->stream.sampleRate(), 44100);
}

TEST_F(Binding, FailureIsToldAndLeavesSilence) {
    const auto expectDead = [](Host& host) {
        EXPECT_NE(host.initResult, 0);
        float left[4] = {1, 1, 1, 1}, right[4] = {1, 1, 1, 1};
        float *in[2] = {}, *out[2] = {left, right};
        std::int32_t frames = 4, count = 0;
        aax::RenderContext context{in, out, &frames, nullptr, nullptr, nullptr};
        host.parameters->RenderAudio(&context);
        EXPECT_EQ(left[3], 0);
        EXPECT_NE(host.parameters->GetNumberOfChunks(count), 0);
        EXPECT_TRUE(host.chunk("Kxlm").empty());
        host.restore("Kxlm", {1});
    };
    Host unknownStem(static_cast<aax::Stem>(0x00070002));
    expectDead(unknownStem);
    zovPlugin::PluginFactory::instance().add(
        zovPlugin::pluginInstanceName,
        [](zovPlugin::CExternalInterfaceAdapter*) -> zovPlugin::CPlugin* { throw std::runtime_error("no"); });
    Host throwing;
    expectDead(throwing);
}

TEST_F(Binding, AnswersThePlugin) {
    Host host;
    auto* parent = dynamic_cast<zovPlugin::IDSPParentInterface*>(Plugin::last->adapter);
    ASSERT_TRUE(parent);
    int length = 0;
    EXPECT_EQ(*static_cast<const std::int32_t*>(parent->getData(fourCharCode("FICV"), length)), 20203498);
    EXPECT_EQ(parent->getData(fourCharCode("ltcy"), length), nullptr);
    EXPECT_EQ(length, 0);

    const std::int32_t size[] = {1175, 403}, none[] = {0, 403};
    EXPECT_TRUE(parent->setData(fourCharCode("resz"), size, 8));  // nobody looks yet
    host.openView();
    world.log.clear();
    EXPECT_TRUE(parent->setData(fourCharCode("resz"), size, 8));
    EXPECT_TRUE(parent->setData(fourCharCode("resz"), none, 8));
    EXPECT_FALSE(parent->setData(fourCharCode("resz"), size, 4));
    EXPECT_EQ(world.takeLog(), "resize 1175x403");
}

// The plug-in may show a dialog in its idle tick, behind which the user closes the session.
TEST_F(Binding, InstanceMayEndInsideItsIdleTick) {
    Host other;
    auto host = std::make_unique<Host>();
    Plugin::last->onIdle = [&] { host.reset(); };
    world.log.clear();
    Os::fireTimers(2);
    EXPECT_EQ(host, nullptr);
    EXPECT_EQ(world.takeLog(), "idle, idle, idle");
}

TEST_F(Binding, TreatsSiblingProductsTheirWay) {
    world.description.productNames = "Ombrel 2\nOmb";
    world.log.clear();
    Host ombrel;
    EXPECT_EQ(world.takeLog(), "data path, prepare, chunk elck 1");
    ombrel.restore("elck", encodeControls(std::vector<float>{1}));
    ombrel.restore("Kxlm", {1});
    EXPECT_EQ(world.takeLog(), "data sess, chunk chna 1, chunk elck 72");  // takes the whole record itself
    EXPECT_EQ(ombrel.openView()->ParameterUpdated("Volume"), 0);
    EXPECT_EQ(world.takeLog(), "reparent");

    world.description.productNames = "Quenta\nQue";
    world.parameters.resize(285, world.parameters[0]);
    world.parameters[284] = world.parameters[3];
    world.parameters[284].key = "Steps";
    Host quenta;
    aax::Parameter* steps = quenta.parameters->GetParameter("Steps");
    EXPECT_EQ(steps->steps, 6);
    steps->SetNormalizedValue(1);
    quenta.parameters->DispatchPackets();
    EXPECT_FLOAT_EQ(Plugin::last->root.values[284], 6.0f / 11);
}

TEST_F(Binding, DescribesTheProduct) {
    const Module module({static_cast<aax::Result (*)(aax::Collection&)>(&describeEffects), nullptr, nullptr});
    EXPECT_EQ(module.result, 0);
    EXPECT_TRUE(module.effectId.ends_with(".Zelk"));
    EXPECT_EQ(module.names, (std::vector<std::string>{"Zelk", "Zelk"}));
    EXPECT_EQ(module.manufacturer, "Zovantic");
    EXPECT_EQ(module.category, 2048u);
    EXPECT_EQ(module.properties, (std::vector<std::pair<int, int>>{{151, 0}, {304, 0}, {308, 1}}));
    ASSERT_EQ(module.variants.size(), 2u);
    EXPECT_EQ(module.variant("Zelk")->outputStem, aax::Stem::Stereo);
    EXPECT_EQ(module.variant("mono")->outputStem, aax::Stem::Mono);
    EXPECT_EQ(module.variant("s7.1"), nullptr);
    const aax::InstrumentSetup& setup = module.variants[0];
    EXPECT_TRUE(setup.needsInputMidi && setup.needsTransport && setup.canBypass && !setup.needsGlobalMidi);
    EXPECT_EQ(setup.inputMidiName, "Zelk");
    EXPECT_EQ(setup.inputMidiChannels, 1u);
    EXPECT_TRUE(setup.auxOutputs.empty());
}

TEST_F(Binding, DescribesOtherConfigurations) {
    const auto describe = [] { return Module({&describeWorld, nullptr, nullptr}); };
    for (const auto& [channels, mask, extra] :
         {std::tuple{0, 0u, 0}, {1, 1u, 0}, {16, 0xFFFFu, 0}, {17, 0xFFFFu, 1}, {5000, 0xFFFFu, 15}}) {
        world.description.midiChannelCount = channels;
        const Module module = describe();
        EXPECT_EQ(module.variants[0].inputMidiChannels, mask) << channels;
        EXPECT_EQ(module.variants[0].extraInputMidiNodes, extra) << channels;
    }
    world.description.productCategory = 2049;
    world.description.productNames = "Name";
    world.description.outputStemFormat = 10;
    world.description.auxOutputNames = "\\1A name that is too long\\2Bass\\3";
    const Module surround = describe();
    EXPECT_EQ(surround.names, (std::vector<std::string>{"Unknown", "Unkn"}));
    EXPECT_FALSE(surround.variants[0].needsInputMidi);
    std::string order;
    for (const auto& variant : surround.variants) order += std::to_string(aax::channelCount(variant.outputStem));
    EXPECT_EQ(order, "21345678");  // the sixth has 6, the last two 7.0 and 7.1
    ASSERT_EQ(surround.variants[0].auxOutputs.size(), 3u);
    EXPECT_EQ(surround.variants[0].auxOutputs[0].name, "A name that is ");
    EXPECT_EQ(surround.variants[0].auxOutputs[1].name, "Bass");
    EXPECT_EQ(surround.variants[0].auxOutputs[2].name, "");

    world.description = {};
    const Module empty = describe();
    EXPECT_TRUE(empty.variants.empty());
    EXPECT_EQ(empty.names[0], "Unknown");
}

}  // namespace
