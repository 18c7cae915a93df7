#include "framework/object.h"

#include <gtest/gtest.h>

#include "framework/interfaces.h"
#include "framework/kxDSP.h"

namespace {

const kxParameterTypePercent percent;
const ParameterRecord table[] = {{0, "Level", 0, 0.5f, "Level", &percent},
                                 {1, nullptr, 0, 0},
                                 {2, "Tone", 0, 0.25f, "Tone", &percent},
                                 {3, "Level", 0, 0.75f, "Level again", &percent}};

struct Module : kxDSP {
    explicit Module(zov::Node* owner) : kxDSP(owner, nullptr) { setParameterTable(table, 2, 4); }
};

TEST(ObjectTree, PathsReachNodesAndAttributes) {
    zov::Node root;
    zov::Node patch(&root), unnamed(&patch);
    patch.setNodeName("patch");
    Module synth(&patch);
    synth.setNodeName("synth");

    EXPECT_EQ(zov::findNode(&root, "./patch/synth"), &synth);
    EXPECT_EQ(zov::findNode(&synth, "../.."), &root);
    EXPECT_EQ(zov::findNode(&root, ""), &root);
    EXPECT_EQ(zov::findNode(&root, "patch//"), nullptr);
    EXPECT_EQ(zov::findNode(&root, "../patch"), nullptr);
    EXPECT_EQ(zov::nodePath(&root, &synth), "patch/synth/");
    EXPECT_EQ(zov::nodePath(&root, &root), "");

    auto* tone = dynamic_cast<kxDSP::kxParameter*>(zov::findAttribute(&root, "patch/synth/Tone"));
    ASSERT_TRUE(tone);
    EXPECT_EQ(tone->node, &synth);
    EXPECT_EQ(tone->index, 2);
    EXPECT_EQ(dynamic_cast<kxDSP::kxParameter*>(zov::findAttribute(&synth, "Level"))->index, 3);
    EXPECT_EQ(zov::findAttribute(&root, "patch/nobody/Tone"), nullptr);
    EXPECT_EQ(zov::findAttribute(&root, "patch/synth/Bass"), nullptr);
}

TEST(ObjectTree, NodesMayGoInAnyOrder) {
    auto parent = std::make_unique<zov::Node>();
    auto first = std::make_unique<zov::Node>(parent.get());
    auto second = std::make_unique<zov::Node>(parent.get());
    first.reset();
    EXPECT_EQ(parent->childNodes(), std::vector{second.get()});
    parent.reset();
    EXPECT_EQ(second->parentNode(), nullptr);
}

TEST(ObjectTree, AWeakReferenceSeesTheObjectGo) {
    struct Shared : zov::refcounted {};
    auto* object = new Shared;
    object->addReference();
    auto* weak = object->weakHolder();
    weak->addReference();
    EXPECT_EQ(weak->object(), object);
    object->release();
    EXPECT_EQ(weak->object(), nullptr);
    weak->release();
}

TEST(Interfaces, ACompoundFindsWhatWasEnteredFirst) {
    zov::CMappedInterfaceCompound compound;
    zov::CInterfaceComponent first, second;
    first.setId(7);
    EXPECT_EQ(compound.addInterface(&first), &first);
    EXPECT_EQ(compound.addInterface(&second, 7), nullptr);
    EXPECT_EQ(compound.addInterface(&second, 8), &second);
    EXPECT_EQ(compound.queryInterface(7), &first);
    EXPECT_EQ(compound.queryInterface(0), &compound);
    EXPECT_EQ(compound.queryInterface(9), nullptr);
    EXPECT_TRUE(compound.removeInterface(&first));
    EXPECT_FALSE(compound.removeInterface(7));
    EXPECT_EQ(compound.clearInterfaces(), 1);
    EXPECT_EQ(fourCharCode("mute"), 0x6D757465);
    EXPECT_EQ(fourCharCode("ab"), 0x61620000);
}

TEST(DspNode, ValuesKeepToTheTable) {
    Module module(nullptr);
    EXPECT_EQ(module.getParameter(0), 0.5f);
    EXPECT_EQ(module.getParameterCount(false), 2);
    module.setParameter(4, 1);
    module.setParameter(-1, 1);
    module.setParameter(2, 0.125f);
    EXPECT_EQ(module.getParameter(2), 0.125f);
    EXPECT_EQ(module.getParameter(4), 0);
    EXPECT_EQ(module.getParameterInfo(4), nullptr);
    EXPECT_EQ(module.getParameterInfo(kxDSP::muteIndex), nullptr);
    module.setChildParameter(&module, -1, 1);
    EXPECT_EQ(module.getParameter(3), 0.75f);
}

TEST(DspNode, TheOwnerOfTheInstanceIsFoundFromEveryDepth) {
    struct Instance : kxDSP {
        using kxDSP::kxDSP;
        Zov::N4::N4Instance* instance() override { return reinterpret_cast<Zov::N4::N4Instance*>(this); }
    };
    zov::Node owner;
    Instance instance(&owner, nullptr);
    Module patch(&instance), part(&patch), alone(nullptr);
    EXPECT_EQ(part.instanceOwner(), &owner);
    EXPECT_EQ(instance.instanceOwner(), &owner);
    EXPECT_EQ(alone.instanceOwner(), nullptr);
    EXPECT_EQ(part.patch(), nullptr);
}

TEST(DspNode, TheDefaultProcessClearsOnlyWhenAsked) {
    kxStreamInfo stream;
    kxDSP node(nullptr, &stream);
    float left[4] = {1, 1, 1, 1}, right[4] = {1, 1, 1, 1};
    float* channels[] = {left, right};
    int flags = zovPlugin::ProcessFlags::InputSilent;
    node.process(channels, channels, 2, flags, 1);
    EXPECT_EQ(left[1], 1);
    flags |= zovPlugin::ProcessFlags::ClearOutputs;
    node.process(channels, channels, 2, flags, 1);
    EXPECT_EQ(flags, zovPlugin::ProcessFlags::InputSilent);
    EXPECT_EQ(std::vector(left, left + 4), (std::vector<float>{1, 0, 0, 1}));
    EXPECT_EQ(right[2], 0);
}

}  // namespace
