// The real plug-in object without a host binding.
#include <gtest/gtest.h>

#include "plugin/ZelkInitObject.h"
#include "plugin/ZelkPlugin.h"

TEST(Instance, IsAssembledFromTheConfiguration) {
    registerPlugin();
    std::unique_ptr<zovPlugin::CInitObject> init(zovPlugin::InitObjectFactory::instance().create("ZOVInitObject"));
    std::unique_ptr<zovPlugin::CPlugin> plugin(zovPlugin::PluginFactory::instance().create("ZOVPluginInstance", nullptr));
    ASSERT_TRUE(plugin->queryInterface(zov::InterfaceId::DspRoot));
    EXPECT_GT(plugin->getChunk(fourCharCode("chnk")).size(), 100u);
}
