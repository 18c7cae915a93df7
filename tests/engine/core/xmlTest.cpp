#include <gtest/gtest.h>

#include <clocale>
#include <fstream>
#include <sstream>

#include "framework/log.h"
#include "platform/os/system.h"
#include "tests/engine/core/testEngine.h"

using namespace Zov::N4;

TEST(Xml, KeepsTextsAsTheyAre) {
    XmlElement root{.name = "Root"};
    root.setAttribute("Key", "<a> & \"b\"\n\t'c' \xC3\xA9");
    root.addChild("Text", "  two lines\r\nand blanks  ");
    root.addChild("Group", "mixed").addChild("Empty");
    const std::string text = writeXml(root);
    const auto read = parseXml(text);
    ASSERT_TRUE(read);
    EXPECT_EQ(*read, root);
    EXPECT_EQ(read->child("TEXT")->text, "  two lines\r\nand blanks  ");
}

TEST(Xml, RefusesWhatIsntWellFormed) {
    std::string deep;
    for (int i = 0; i < 100000; ++i) deep += "<a>";
    for (const std::string& text : {std::string(), std::string("<a>"), std::string("<a></b>"), std::string("<a b=c/>"),
                                    std::string("<a/><b/>"), std::string("<a>\xC3(</a>"), std::string("text"), deep}) {
        std::string message;
        EXPECT_FALSE(parseXml(text, &message)) << text.substr(0, 20);
        EXPECT_NE(message.find("line"), std::string::npos) << message;
    }
    const auto entities = parseXml("<!DOCTYPE a [<!ENTITY synth '2048'>]><a>&synth;</a>");
    ASSERT_TRUE(entities);
    EXPECT_EQ(entities->text, "2048");
}

TEST(PatchXml, WritesWhatItReads) {
    std::ifstream file("tests/engine/core/fuzz/patch_xml/product.xml");
    std::stringstream text;
    text << file.rdbuf();
    const auto xml = parseXml(text.str());
    ASSERT_TRUE(xml);

    TestEngine engine;
    std::setlocale(LC_ALL, "de_DE.UTF-8");  // a decimal comma, where it is installed
    std::string message;
    ASSERT_TRUE(engine.patch().read(*xml, &message));
    EXPECT_NE(message.find("Zelk"), std::string::npos);  // not known here
    EXPECT_EQ(engine.part(2).getParameter(0), 0.5f);
    EXPECT_EQ(engine.part(2).text, std::string("\x00\xFF", 2));
    EXPECT_EQ(engine.patch().partParameterValue(2, kxDSP::muteIndex), 1);

    const std::string first = writeXml(engine.patch().write());
    EXPECT_NE(first.find("<Gain>0.50000000</Gain>"), std::string::npos);
    EXPECT_NE(first.find("Glass &amp; Choir"), std::string::npos);
    EXPECT_NE(first.find("<Cutoff>0.25</Cutoff>"), std::string::npos);  // of the unknown part
    TestEngine other;
    ASSERT_TRUE(other.patch().read(*parseXml(first)));
    EXPECT_EQ(writeXml(other.patch().write()), first);
    std::setlocale(LC_ALL, "C");
}

TEST(PatchXml, SwitchesDebugLinesOn) {
    static std::string lines;
    const auto outer = std::exchange(Os::debugOut, [](const char* line) { lines += line; });
    {
        TestEngine engine("<N4System><Debug>5</Debug></N4System><N4Part Type='Tone' id='Bass'/>");
        engine.render();
        engine.instance->pollObserver();
    }
    setDebugLevel(0);
    Os::debugOut = outer;
    EXPECT_EQ(lines, "[N4] Tone made\n[N4] gain 1.000, pan 0.00, keyswitch -1, mono 0, glide 0\n[N4] Tone deleted\n");
}

TEST(PatchXml, TellsWhatItLeavesOut) {
    TestEngine engine(
        "<N4Part Type='Double' id='fx' Child='1'><Gain Unit='dB'>loud</Gain><Bytes>0x</Bytes><Other>1</Other></N4Part>"
        "<N4Part Type='Thru' Children='99'/><N4Part Type='Thru' Children='-3'/><N4Part Type='Tone'/><Unheard/>"
        "<N4Assign Source='1' Dest='fx/Gain' Most='0.5'/>");
    for (const char* told : {"Gain isn't a number", "Bytes", "Other", "Unheard", "\"Child\"", "\"Unit\"", "\"Most\""})
        EXPECT_NE(engine.message.find(told), std::string::npos) << told;
    EXPECT_EQ(engine.part(0).getParameter(0), 0.5f);
    EXPECT_EQ(engine.patch().partCount(), 4);
    engine.midi(0x90, 60, 127);
    EXPECT_FLOAT_EQ(engine.render(), 1);

    std::string message;
    EXPECT_FALSE(engine.patch().read(XmlElement{.name = "N4Instance"}, &message));
    EXPECT_NE(message, "");
    EXPECT_EQ(engine.patch().partCount(), 4);
}

TEST(PatchXml, TakesBytesFromSeveralLinesAndTextsAsTheyAre) {
    TestEngine engine(
        "<N4Part Type='Double'><Bytes>\n  00 ff\n  7A\n</Bytes></N4Part>"
        "<N4Part Type='Double'><Text> a name\n</Text></N4Part>");
    EXPECT_EQ(engine.part(0).text, std::string("\x00\xFF\x7A", 3));
    EXPECT_STREQ(engine.part(1).text.c_str(), " a name\n");
}

TEST(PatchXml, TellsOfNumbersThatAreNotTakenAsWritten) {
    for (const auto& [number, told] : std::vector<std::pair<std::string, std::string>>{
             {"0,5", "fx: Gain isn't a number"},
             {"50%", "fx: Gain isn't a number"},
             {"50", "fx: Gain isn't between 0 and 1"},
             {"-0.1", "fx: Gain isn't between 0 and 1"},
             {"\n +1.00000000\n", ""},
             {"1e-05", ""},
         })
        EXPECT_EQ(TestEngine("<N4Part Type='Double' id='fx'><Gain>" + number + "</Gain></N4Part>").message, told)
            << number;
}
