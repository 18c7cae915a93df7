// What the editor shows of the engine's state.
#include <QtCore/QFile>
#include <QtWidgets/QComboBox>
#include <QtWidgets/QLineEdit>
#include <map>
#include <set>
#include <string>

#include "editor/ModuleUI.h"
#include "editor/NotificationFactory.h"
#include "editor/SpectrumDisplay.h"
#include "kxQtGUI/kxApplication.h"
#include "kxQtGUI/kxEnvelope.h"
#include "kxQtGUI/kxPushButton.h"
#include "resources/Resources.h"
#include "synth/dataKeys.h"
#include "synth/shapers/Shaper.h"
#include "tests/editor/EditorFixture.h"

using namespace Zov::Spectral;

namespace {

class Source : public kxDSP {
public:
    Source() : kxDSP(nullptr, nullptr) {}
    const void* getData(int key, int& length) override {
        const auto item = items.find(key);
        length = item == items.end() ? 0 : item->second.size();
        return length ? item->second.data() : nullptr;
    }
    std::map<int, QByteArray> items;
};

QByteArray number(std::int32_t value) {
    return QByteArray(reinterpret_cast<const char*>(&value), sizeof value);
}

struct SpectrumDisplayTest : testing::Test {
    SpectrumDisplayTest() {
        registerResources();
        display.resize(100, 100);
        ChildPainter::unpainted = Qt::black;
    }
    ~SpectrumDisplayTest() override { ChildPainter::unpainted = {}; }
    void use(const char* colours) {
        display.setRenderDataString(QString("#OBJECT#RenderData:pixmapAnimation[QString]=png/%1.png;").arg(colours));
        sheet = QImage(QString(":/png/%1.png").arg(colours));
    }
    void show(SpectrumDisplay::Mode mode, std::uint8_t total, std::uint8_t second, float cursor = -1, float start = -1,
              float end = -1) {
        const std::vector<DisplayColumn> columns(100, DisplayColumn{total, second});
        display.setData(mode, columns, cursor, start, end);
        shown = display.grab().toImage();
    }
    int redRow() const {
        for (int row = 0; row < 100; ++row)
            if (shown.pixel(0, row) == 0xffff0000) return row;
        return -1;
    }

    int count = 0;
    kxApplication application{count, nullptr};
    SpectrumDisplay display;
    QImage sheet, shown;
};

struct LiveDataTest : EditorTest {
    void setShaper(int slot, const char* name) {
        EXPECT_TRUE(root->setData(ZelkRootData::SetShaper + slot, name, static_cast<int>(strlen(name)) + 1)) << name;
    }
    std::set<QString> visibleControls(int slot) {
        std::set<QString> names;
        for (const QWidget* control : editor->modulePanel(slot).findChildren<QWidget*>())
            if (control->isVisibleTo(&editor->modulePanel(slot))) names.insert(control->objectName());
        return names;
    }
    QImage spectrum(int slot) { return editor->modulePanel(slot).findChild<SpectrumDisplay*>()->grab().toImage(); }
};

}  // namespace

TEST(NotificationFactoryTest, ShowsItemsOnButtons) {
    int count = 0;
    const kxApplication application(count, nullptr);
    const QByteArray existing("tests/editor/liveDataTest.cpp\0", 30), gone("nowhere.wav\0", 12);
    const struct {
        int id;
        std::map<int, QByteArray> items;
        const char* look;  // caption, strength of the usual layer and of layer 8, and whether it is enabled and on
    } rows[] = {
        {287, {{287, QByteArray("Pad\0", 4)}}, "Pad 256 256 1 0"},
        {287, {{287, "Unended"}}, "Unended 256 256 1 0"},
        {287, {}, " 256 256 1 0"},
        {290, {{290, QByteArray("Horn\0", 5)}, {296, number(12)}}, "Horn 256 256 1 0"},
        {290, {{290, QByteArray("Horn\0", 5)}, {296, number(0)}}, "Click to import Wave! 256 256 1 0"},
        {290, {{296, number(12)}}, " 256 256 1 0"},
        {293, {{293, existing}}, "old 255 0 1 0"},
        {293, {{293, gone}}, "old 0 255 0 0"},
        {293, {}, "old 0 255 0 0"},
        {341, {{341, number(1)}}, "old 0 255 1 0"},
        {341, {{341, number(0)}}, "old 255 0 1 0"},
        {341, {{341, "1"}}, "old 256 256 1 0"},
        {344, {{344, number(1)}}, "old 256 256 1 1"},
        {344, {{344, "1"}}, "old 256 256 1 0"},
        {1032, {{1032, number(17)}}, "17 256 256 1 0"},
        {1032, {}, "old 256 256 1 0"},
        {1057, {{1057, QByteArray("Cutoff\0", 7)}, {1059, "\1"}}, "Cutoff 256 256 1 0"},
        {1057, {{1057, "A name that is much too long"}, {1059, QByteArray(1, 0)}}, "A name th.. 256 0 1 0"},
    };
    for (const auto& row : rows) {
        Source source;
        source.items = row.items;
        kxPushButton button;
        button.setFont(QFont("Arial", 8));
        button.resize(60, 20);
        button.setCheckable(true);
        button.setCaption("old");
        const auto notification = NotificationFactory().createNotification(&button, {}, &source, row.id);
        ASSERT_TRUE(notification) << row.id;
        EXPECT_TRUE(notification->trigger());
        EXPECT_EQ(button.onLayer.text, button.layer(1).text);
        EXPECT_EQ(QString("%1 %2 %3 %4 %5")
                      .arg(button.layer(1).text)
                      .arg(button.layer(1).drawIntensity)
                      .arg(button.layer(8).drawIntensity)
                      .arg(button.isEnabled())
                      .arg(button.isChecked())
                      .toStdString(),
                  row.look)
            << row.id;
        QObject other;
        EXPECT_TRUE(NotificationFactory().createNotification(&other, {}, &source, row.id)->trigger());
    }
    for (const int unknown : {241, 331, 1033, 1056})
        EXPECT_FALSE(NotificationFactory().createNotification(nullptr, {}, nullptr, unknown)) << unknown;
}

TEST_F(SpectrumDisplayTest, DrawsBarsWithPeaksThatFall) {
    use("DisplayMainElements");
    show(SpectrumDisplay::TallBars, 80, 40);
    EXPECT_EQ(redRow(), 0);
    EXPECT_EQ(shown.pixel(0, 49), sheet.pixel(56, 49));
    EXPECT_EQ(shown.pixel(0, 50), sheet.pixel(28, 50));
    EXPECT_EQ(shown.pixel(1, 99), sheet.pixel(29, 99));
    for (const int row : {4, 8, 12}) {
        show(SpectrumDisplay::TallBars, 8, 0);
        EXPECT_EQ(redRow(), row);
    }

    use("DisplayElements");
    show(SpectrumDisplay::Bars, 70, 0, 0.5f);
    const int before = redRow();
    show(SpectrumDisplay::Bars, 30, 0, 0.5f);
    EXPECT_EQ(redRow(), before + 2);
    EXPECT_EQ(shown.pixel(50, 95), shown.pixel(48, 95)) << "no cursor";
}

TEST_F(SpectrumDisplayTest, DrawsWavesWithTheirMarkers) {
    use("DisplayElementsWave2");
    const auto isMarked = [&](int column) { return shown.pixel(column, 2) != shown.pixel(20, 2); };
    show(SpectrumDisplay::Wave, 30, 30, 0.5f, 0.25f, 1);
    EXPECT_TRUE(isMarked(50) && isMarked(25) && isMarked(99));
    EXPECT_FALSE(isMarked(49) || isMarked(51) || isMarked(0));
    show(SpectrumDisplay::Wave, 0, 0, 0.5f);
    const QRgb afterglow = shown.pixel(50, 2);
    for (int i = 0; i < 60; ++i) show(SpectrumDisplay::Wave, 0, 0, std::nanf(""));
    EXPECT_NE(shown.pixel(50, 2), afterglow);
    EXPECT_FALSE(isMarked(50)) << "it has gone out";
}

TEST_F(LiveDataTest, PanelsShowTheirModuleWhateverTheyShowedBefore) {
    press("MainPageButton");
    for (const int slot : {0, 7}) {
        std::map<std::string, std::set<QString>> first;
        for (const Shaper* kind : allShapers()) {
            setShaper(slot, kind->name);
            first[kind->name] = visibleControls(slot);
            const QString name = QString(kind->name).remove(' ').remove('/');
            EXPECT_TRUE(QFile::exists(":/txt/" + name + ".txt")) << kind->name;
            for (const QLineEdit* caption : editor->modulePanel(slot).findChildren<QLineEdit*>())
                EXPECT_LE(caption->fontMetrics().tightBoundingRect(caption->text()).width(), 47)
                    << kind->name << ": " << caption->text().toStdString();
            for (const QComboBox* menu : editor->modulePanel(slot).findChildren<QComboBox*>())
                for (int i = 0; i < menu->count() && menu->isVisibleTo(&editor->modulePanel(slot)); ++i)
                    EXPECT_LE(menu->fontMetrics().tightBoundingRect(menu->itemText(i)).width(), menu->width() - 15)
                        << kind->name << ": " << menu->itemText(i).toStdString();
        }
        for (const Shaper* kind : allShapers()) {
            setShaper(slot, "Double Wave");
            setShaper(slot, "None");
            EXPECT_FALSE(visibleControls(slot).contains("Main"));
            setShaper(slot, kind->name);
            EXPECT_EQ(visibleControls(slot), first[kind->name]) << kind->name;
        }
        EXPECT_TRUE(first["Blur"].contains("Main"));
        EXPECT_TRUE(first["Wave"].contains("LoadWave") && !first["Blur"].contains("LoadWave"));
        EXPECT_TRUE(first["Double Wave"].contains("WavePageInfoText") && !first["Double Wave"].contains("Main"));
        setShaper(slot, "None");
    }
}

TEST_F(LiveDataTest, AnAltClickFindsTheDefaultOfTheModuleThatIsThere) {
    press("MainPageButton");
    for (const char* name : {"Gain", "Lowpass Filter"}) {
        setShaper(0, name);
        const int main = slotParameter(0, Main);
        root->setParameter(main, 0.1f);
        QTest::mouseClick(editor->modulePanel(0).findChild<QWidget*>("Main"), Qt::LeftButton, Qt::AltModifier);
        EXPECT_FLOAT_EQ(root->getParameter(main), root->getParameterInfo(main)->defaultValue) << name;
    }
}

// Behind each envelope stands its twin, where the macros have moved it to.
TEST_F(LiveDataTest, EnvelopesFollowTheirParametersAndTheMacros) {
    press("MainPageButton");
    tick();
    const auto& set = *editor->findChild<kxEnvelope*>("Env2");
    auto& moved = *editor->findChild<kxEnvelope*>("Env2Corona");
    const QColor still = moved.layer(1).colorTL;
    root->setParameter(Env2Decay, 0.6f);
    tick();
    EXPECT_FLOAT_EQ(set.segmentTime(2, false), 0.6f);
    EXPECT_FLOAT_EQ(moved.segmentTime(2, false), 0.6f);
    root->setParameter(EasyLength, 0.9f);
    tick();
    EXPECT_FLOAT_EQ(set.segmentTime(2, false), 0.6f);
    EXPECT_GT(moved.segmentTime(2, false), 0.62f);
    EXPECT_NE(moved.layer(1).colorTL, still);
}

TEST_F(LiveDataTest, SpectraMoveWithAChord) {
    press("MainPageButton");
    setShaper(2, "Blur");
    EXPECT_EQ(editor->modulePanel(2).findChild<kxPushButton*>("ShaperType")->layer(1).text, "Blur");
    tick();
    const QImage silence = spectrum(2);
    for (const int key : {48, 55, 64}) {
        MidiEvent note = midiMessage(MidiEvent::NoteOn, key, 100);
        EXPECT_TRUE(dynamic_cast<zovPlugin::IMIDIInterface*>(root)->midiIn(note));
    }
    play(50);
    EXPECT_NE(spectrum(2), silence);
    save("LiveMainPage");

    press("EasyPageButton");
    MidiEvent allSoundOff = midiMessage(MidiEvent::Controller, 120, 0);
    dynamic_cast<zovPlugin::IMIDIInterface*>(root)->midiIn(allSoundOff);
    play(10);
    press("MainPageButton");
    EXPECT_EQ(spectrum(2), silence) << "the chord ended while another page was shown";
}
