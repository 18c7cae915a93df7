#include <gtest/gtest.h>

#include <QtCore/QTemporaryFile>

#include "resources/config/PluginConfig.h"

namespace {

std::optional<zovPlugin::PluginDescription> readText(const char* text) {
    QTemporaryFile file;
    if (!file.open()) return {};
    file.write(text);
    file.flush();
    return readPluginDescription(file.fileName());
}

TEST(PluginConfig, DescribesTheProduct) {
    registerPluginConfig();
    const auto read = readPluginDescription();
    ASSERT_TRUE(read);
    EXPECT_EQ(read->productId, fourCharCode("Zelk"));
    EXPECT_EQ(read->vendorId, fourCharCode("Kxlm"));
    EXPECT_EQ(read->productVersion, 1);
    EXPECT_EQ(read->productCategory, 2048);
    EXPECT_EQ(read->inputStemFormat, 1);
    EXPECT_EQ(read->outputStemFormat, 1);
    EXPECT_EQ(read->sidechainStemFormat, -100);
    EXPECT_EQ(read->midiChannelCount, 1);
    EXPECT_EQ(read->features, 0);
    EXPECT_EQ(read->productNames, "Zelk\nZelk");
    EXPECT_EQ(read->vendorNames, "Zovantic");
    EXPECT_EQ(read->auxOutputNames, "");
    EXPECT_EQ(read->settingsProduct, "Zelk");
}

TEST(PluginConfig, ReadsWhatIsThere) {
    const auto read = readText(
        "<P><Info><Name>Other</Name><SettingsProductName/><RTAS><productID>Ab</productID>"
        "<productCategory>1</productCategory><productCategory>2048</productCategory>"
        "<numMidiChannels>many</numMidiChannels></RTAS></Info></P>");
    ASSERT_TRUE(read);
    EXPECT_EQ(read->productId, 0x41620000);
    EXPECT_EQ(read->productCategory, 2049);
    EXPECT_EQ(read->midiChannelCount, 0);
    EXPECT_EQ(read->settingsProduct, "Other");

    EXPECT_FALSE(readText("<P><Info><Name>Other</Name></Info></P>"));
    EXPECT_FALSE(readText("<P><Info>"));
    EXPECT_FALSE(readPluginDescription("/nowhere"));
}

}  // namespace
