#include <QtWidgets/QComboBox>
#include <thread>

#include "editor/InfoText.h"
#include "editor/MultiPurposeDisplay.h"
#include "editor/PluginSettings.h"
#include "plugin/QDataStreamQt43.h"
#include "synth/parameters.h"
#include "tests/editor/EditorFixture.h"

namespace {

using namespace Zov::Spectral;

const QStringList pages{"EasyPage", "MainPage", "WavePage", "SetupPage"};

}  // namespace

TEST_F(EditorTest, EachPageKeyOpensItsPageFromEveryOther) {
    EXPECT_EQ(page(), "EasyPage");
    const auto count = [&] {
        const auto* node = dynamic_cast<zov::Node*>(&editor->controller())->parentNode();
        return editor->findChildren<QWidget*>().size() + node->childNodes().size();
    };
    std::map<QString, std::size_t> counts;
    for (int round = 0; round < 3; ++round)
        for (const QString& from : pages)
            for (const QString& to : pages) {
                if (from == to && to == "SetupPage") continue;  // see below
                if (page() != from) press(from + "Button");
                ASSERT_EQ(page(), from);
                const int height = editor->height();
                host.log.take();
                press(to + "Button");
                ASSERT_EQ(page(), from == to && to == "MainPage" ? "EasyPage" : to) << from.toStdString();
                EXPECT_TRUE(find<QPushButton>(page() + "Button")->isChecked());
                EXPECT_EQ(find<QPushButton>("SetupPageButton")->isChecked(), page() == "SetupPage");

                const int expectedHeight = page() == "WavePage" ? 403 : page() == "SetupPage" ? height : 585;
                EXPECT_EQ(editor->height(), expectedHeight);
                EXPECT_EQ(host.log.take(),
                          expectedHeight == height ? "" : "size 1175 " + std::to_string(expectedHeight));
                const std::size_t now = count();
                EXPECT_EQ(counts.emplace(page(), now).first->second, now) << page().toStdString();
            }
}

TEST_F(EditorTest, SetupReturnsToThePageBeforeIt) {
    for (const char* before : {"WavePage", "MainPage", "EasyPage"})
        for (const char* key : {"SetupPageButton", "leaveSetupPage"}) {  // the second one lies on the page that goes
            if (page() != before) press(before + QString("Button"));
            press("SetupPageButton");
            EXPECT_EQ(page(), "SetupPage");
            press(key);
            EXPECT_EQ(page(), before) << key;
        }
    for (const char* key : {"MainPageButton", "SetupPageButton", "SetupPageButton", "MainPageButton"}) press(key);
    EXPECT_EQ(page(), "EasyPage");  // the main page still knows where it was opened from
}

TEST_F(EditorTest, AKnobMovesTheSoundAndTheHostRecordsIt) {
    QWidget* knob = find("Easy12");
    const auto parameters = editor->dispatcher().getConnectedParameters(knob);
    ASSERT_EQ(parameters.size(), 1u);
    const int index = parameters[0].index;
    const float before = root->getParameter(index);
    const QPoint centre = knob->rect().center(), top = centre + QPoint(0, -10), right = centre + QPoint(10, 0);
    QTest::mousePress(knob, Qt::LeftButton, {}, top);
    QMouseEvent drag(QEvent::MouseMove, right, Qt::NoButton, Qt::LeftButton, {});  // QTest's holds no button
    QCoreApplication::sendEvent(knob, &drag);
    QTest::mouseRelease(knob, Qt::LeftButton, {}, right);
    EXPECT_NE(root->getParameter(index), before);

    const std::string log = host.log.take(), number = std::to_string(index);
    EXPECT_EQ(log.find("touch " + number), 0u) << log;
    EXPECT_NE(log.find("edit " + number), std::string::npos) << log;
    EXPECT_EQ(log.find("release " + number), log.rfind(", ") + 2) << log;
    EXPECT_EQ(editor->headerDisplay().layer(1).text.section(':', 0, 0), root->getParameterInfo(index)->label);

    // The other way.
    const QImage dark = knob->grab().toImage();
    root->setParameter(index, before);
    plugin->idle();
    editor->idle();
    EXPECT_NE(knob->grab().toImage(), dark);
    const QPoint point = knob->mapTo(editor, centre);
    EXPECT_EQ(editor->getControlIndexFromPoint(point.x(), point.y()), index);
    EXPECT_EQ(editor->getControlIndexFromPoint(2, 60), -1);
}

TEST_F(EditorTest, KeepsItsPageInTheSessionAndRunsNothingElseFromIt) {
    press("WavePageButton");
    const QByteArray wave = state();
    press("MainPageButton");
    const QByteArray main = state();
    EXPECT_TRUE(editor->restoreState(main, main.size(), false));
    EXPECT_EQ(page(), "MainPage");  // it isn't toggled
    editor->restoreState(wave, wave.size(), true);
    EXPECT_EQ(page(), "MainPage");
    editor->restoreState(wave, wave.size(), false);
    EXPECT_EQ(page(), "WavePage");

    for (const char* action : {"ResetAssignments", "LoadAssignments", "ShowDefaultPage", "", "Nothing"}) {
        QByteArray bytes;
        QDataStreamQt43 stream(&bytes, QIODevice::WriteOnly);
        stream << QString(action) << QMap<QString, QByteArray>();
        editor->restoreState(bytes, bytes.size(), false);
        EXPECT_EQ(page(), "WavePage") << action;
    }
    for (int length = 0; length < main.size(); ++length) editor->restoreState(main, length, false);
    EXPECT_EQ(page(), "WavePage");

    std::thread([&] {
        const std::unique_ptr<QByteArray> brief(new QByteArray(main.constData(), main.size()));
        EXPECT_TRUE(editor->restoreState(*brief, brief->size(), false));
    }).join();
    EXPECT_EQ(page(), "WavePage");
    editor->idle();
    EXPECT_EQ(page(), "MainPage");
}

TEST_F(EditorTest, SurvivesItsEndOnEveryPage) {
    for (const QString& name : pages) {
        standIn::Host otherHost;
        std::unique_ptr<zovPlugin::CPlugin> other(
            zovPlugin::PluginFactory::instance().create("ZOVPluginInstance", &otherHost));
        auto* window = dynamic_cast<ZelkGUI*>(other->queryInterface(zov::InterfaceId::Editor));
        window->reparent(nullptr, 0, 0);
        window->controller().showPageByAction(name);
        window->idle();
        EXPECT_EQ(window->controller().pageName(), name);
    }
}

TEST_F(EditorTest, ShowsNoPageForSettingsThatAreTooNew) {
    editor->setSettingsCompatible(false);
    editor->idle();
    QTest::qWait(0);
    EXPECT_FALSE(editor->controller().page());
    editor->setSettingsCompatible(true);
    QTest::qWait(0);
    EXPECT_EQ(page(), "EasyPage");
    press("MainPageButton");
    editor->setSettingsCompatible(true);
    QTest::qWait(0);
    EXPECT_EQ(page(), "MainPage");
}

TEST_F(EditorTest, ExplainsAndHidesAgain) {
    QWidget* panel = find("tooltipdisplay");
    editor->showInfo("No such thing");
    EXPECT_TRUE(panel->isHidden());
    editor->showInfo("Double Wave");
    EXPECT_FALSE(panel->isHidden());
    EXPECT_FALSE(find<InfoText>("infotext")->toPlainText().isEmpty());
    QTest::mouseClick(find<InfoText>("infotext")->viewport(), Qt::LeftButton);
    EXPECT_TRUE(panel->isHidden());

    EXPECT_TRUE(editor->showsToolTips());
    press("SetupPageButton");
    find<QComboBox>("ShowTooltips")->setCurrentIndex(0);
    EXPECT_EQ(PluginSettings::value("ShowTooltips"), "false");
    find<QComboBox>("ShowTooltips")->setCurrentIndex(1);
    EXPECT_EQ(PluginSettings::value("ShowTooltips"), "true");
}

// The header's display stands in the place of the preset's name.
TEST_F(EditorTest, NamesWhatWasMovedForAMoment) {
    MultiPurposeDisplay& display = editor->headerDisplay();
    QWidget* preset = find("PresetName");
    EXPECT_TRUE(preset->isHidden());  // the product's name is there at first
    QTest::mouseClick(&display, Qt::LeftButton);
    EXPECT_FALSE(preset->isHidden());
    display.setHoldTime(10);
    display.someValueChanged(root, -1);
    EXPECT_FALSE(preset->isHidden());
    int finished = 0;
    QObject::connect(&display, &MultiPurposeDisplay::showingInfoText, [&](bool on) { finished += !on; });
    display.someValueChanged(dynamic_cast<Router*>(root)->root(), MasterVolume);
    EXPECT_TRUE(preset->isHidden());
    EXPECT_TRUE(QTest::qWaitFor([&] { return !preset->isHidden(); }, 3000));
    EXPECT_TRUE(display.isHidden());
    QTest::qWait(150);
    EXPECT_EQ(finished, 1);
}

TEST_F(EditorTest, IsQuick) {
    std::printf("built in %lld ms\n", buildTime);
    for (int round = 0; round < 2; ++round)
        for (const QString& name : pages) {
            QElapsedTimer clock;
            clock.start();
            press(name + "Button");
            editor->idle();
            const QPixmap picture = editor->grab();
            std::printf("%s in %lld ms\n", qPrintable(name), clock.elapsed());
            if (const char* folder = std::getenv("PICTURES")) picture.save(QString("%1/%2.png").arg(folder, name));
        }
}
