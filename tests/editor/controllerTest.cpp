// The controller on a DSP root that writes down what it is sent.
#include <gtest/gtest.h>
#include <sys/resource.h>

#include <QtCore/QDir>
#include <QtWidgets/QApplication>
#include <QtWidgets/QPushButton>
#include <csignal>

#include "editor/CFenwrightController.h"
#include "editor/PluginSettings.h"
#include "editor/ZelkController.h"
#include "editor/registerEditor.h"
#include "platform/os/system.h"
#include "synth/Morph.h"
#include "synth/dataKeys.h"
#include "synth/shapers/Shaper.h"
#include "tests/editor/User.h"
#include "tests/plugin/StandIn.h"
#include "tests/support/TemporaryHome.h"

namespace {

constexpr int product = fourCharCode("Zelk"), state = fourCharCode("Kxlm"), chnk = fourCharCode("chnk");

struct ControllerTest : testing::Test {
    ControllerTest() {
        seatUser();
        folder = QString::fromStdString(Os::shellFolder(Os::ShellFolder::ProgramFiles)) + "/Zovantic/Zelk/";
        QCoreApplication::setOrganizationName("ZovanticCo");
        QCoreApplication::setApplicationName("Zelk");
    }
    ~ControllerTest() override { editorCreators = {}; }

    void start() {
        registerEditor();
        plugin = std::make_unique<standIn::Plugin>(&host, 314);
        root = plugin->root;
        controller = dynamic_cast<ZelkController*>(plugin->queryInterface(zov::InterfaceId::Controller));
        ASSERT_TRUE(controller);
        root->sent.take();
    }
    // What the root was sent meanwhile, without the values that a preset brings.
    std::string run(const char* action) {
        QPushButton button;
        button.setObjectName("Button");
        auto* found = dynamic_cast<Action*>(zov::findAttribute(root, std::string("./ZelkController/") + action));
        EXPECT_TRUE(found) << action;
        QObject::connect(&button, SIGNAL(clicked()), found, SLOT(trigger()));
        button.click();
        return root->sent.take();
    }
    QString makePreset(const QString& name, zovTfxData data = {.controls = {0.5f}}) {
        const QString path = folder + "Presets/" + name + ".tfx";
        QDir().mkpath(QFileInfo(path).path());
        EXPECT_TRUE(zovTfxWriter(product).write(data, path));
        return path;
    }
    QByteArray content(const QString& path) {
        QFile file(path);
        return file.open(QIODevice::ReadOnly) ? file.readAll() : QByteArray();
    }

    int count = 0;
    QApplication application{count, nullptr};
    TemporaryHome home;
    QString folder;
    standIn::Host host;
    std::unique_ptr<standIn::Plugin> plugin;
    standIn::Root* root = nullptr;
    ZelkController* controller = nullptr;
};

std::string code(const char* text) {
    return std::to_string(fourCharCode(text));
}

TEST_F(ControllerTest, SendsOneItemForASimpleButton) {
    start();
    EXPECT_EQ(run("ApplyEasy"), "317");
    EXPECT_EQ(run("ClearPath"), "352");
    EXPECT_EQ(run("ClearMorphButtonsIfNotUsed"), "381");
    EXPECT_EQ(run("ClearWave21"), "337=1, 378, 337=0");
    EXPECT_EQ(run("ClearWave22"), "337=1, 379, 337=0");
    EXPECT_EQ(run("AssignUserMorph"), "374");
    user.held = Qt::ShiftModifier;
    EXPECT_EQ(run("AssignUserMorph"), "375");

    QString shown;
    QObject::connect(controller, &ZelkController::showInfo, [&](const QString& name) { shown = name; });
    run("ShowInfo");
    EXPECT_EQ(shown, "Button");
    auto* needsButton = dynamic_cast<Action*>(controller->getAttribute("ShowInfo"));
    EXPECT_FALSE(needsButton->trigger());
    EXPECT_FALSE(controller->getAttribute("ClearWave"));
    EXPECT_TRUE(controller->hasAttribute("ShowShaper10Menu"));
}

TEST_F(ControllerTest, MovesToACornerStoresOrClearsIt) {
    start();
    const struct {
        const char* action;
        Qt::KeyboardModifiers held;
        bool autoMorph;
        const char* sent;
        float x, y;
    } cases[] = {
        {"MorphStateA", {}, false, "", 0, 0},
        {"MorphStateB", {}, false, "", 0, 1},
        {"MorphStateC", {}, false, "", 1, 1},
        {"MorphStateD", Qt::ShiftModifier, false, "338=3", 1, 0},
        {"MorphStateC", Qt::AltModifier, false, "339=2", 0.5f, 0.5f},
        {"MorphStateC", Qt::AltModifier | Qt::ShiftModifier, false, "338=2", 0.5f, 0.5f},
        {"MorphStateC", {}, true, "", 0.5f, 0.5f},
        {"MorphStateC", Qt::ShiftModifier, true, "338=2", 0.5f, 0.5f},
    };
    using namespace Zov::Spectral;
    for (const auto& each : cases) {
        root->setParameter(MorphStateX, 0.5f);
        root->setParameter(MorphStateY, 0.5f);
        root->setParameter(AutoMorphOn, each.autoMorph);
        user.held = each.held;
        EXPECT_EQ(run(each.action), each.sent);
        EXPECT_EQ(root->getParameter(MorphStateX), each.x) << each.action;
        EXPECT_EQ(root->getParameter(MorphStateY), each.y) << each.action;
    }
}

TEST_F(ControllerTest, StepsInTheDirectionOfAProgramChange) {
    for (const char* name : {"A", "B", "C"}) makePreset(name);
    start();
    std::string steps;
    for (const int program : {0, 5, 3, 3, 127, 0, 127}) {
        controller->programChange(program);
        const std::string sent = root->sent.take();
        steps += sent.empty() ? '-' : sent[sent.find("316=") + 4];
    }
    EXPECT_EQ(steps, "ABA-BCB");
    EXPECT_EQ(run("PresetRight"), "337=1, 316=C, 337=0, " + code("plfi"));
    EXPECT_EQ(run("PresetLeft"), "337=1, 316=B, 337=0, " + code("plfi"));

    makePreset("B2");
    root->report(kxObserver::DataChanged, ZelkRootData::StateRead);
    EXPECT_EQ(run("PresetRight"), "337=1, 316=B2, 337=0, " + code("plfi"));
}

TEST_F(ControllerTest, LoadsAPresetWholeOrNotAtAll) {
    standIn::Plugin other(nullptr);
    other.root->data[chnk] = "sound";
    const std::vector<char> sound = other.getChunk(chnk);
    std::vector<float> values(247, 0.25f);
    const QString path = makePreset("Good", {.chunks = {{state, sound}}, .controls = values});
    start();
    root->setParameter(300, 0.75f);
    EXPECT_TRUE(controller->loadPreset("Good.tfx"));
    EXPECT_EQ(root->sent.take(), "337=1, 377, " + code("chnk") + "=sound, " + "316=Good, 337=0, " + code("plfi"));
    EXPECT_EQ(root->getParameter(246), 0.25f);
    const std::string told = host.log.take();
    EXPECT_NE(told.find("value 246 0.25"), std::string::npos);
    EXPECT_NE(told.find("value 300 0.75"), std::string::npos);

    const QByteArray good = content(path);
    for (int i = 0; i < 247; ++i) root->setParameter(i, 0.5f);
    const auto refuses = [&](const QByteArray& bytes) {
        QFile(path).resize(0);
        QFile file(path);
        if (file.open(QIODevice::WriteOnly)) file.write(bytes);
        file.close();
        const bool loaded = controller->loadPreset("Good.tfx");
        const std::string sent = root->sent.take();
        return !loaded && sent.find("316") == std::string::npos && root->getParameter(0) == 0.5f;
    };
    for (int length = 0; length < good.size(); length += 64) EXPECT_TRUE(refuses(good.left(length))) << length;
    EXPECT_TRUE(refuses(QByteArray(good).replace("ZelkZelk", "OthrOthr")));
    const QByteArray version = QByteArray::fromHex("006b00000000");
    EXPECT_TRUE(refuses(QByteArray(good).replace(version, QByteArray::fromHex("006b7fffffff"))));
    EXPECT_FALSE(controller->loadPreset("None.tfx"));
    root->accepts = false;
    EXPECT_TRUE(refuses(good));
}

TEST_F(ControllerTest, BringsOldPresetsUpToDate) {
    using namespace Zov::Spectral;
    standIn::Plugin other(nullptr);
    const std::vector<char> sound = other.getChunk(chnk);
    makePreset("Old", {.chunks = {{state, sound}}, .controls = std::vector<float>(247, 0.3f)});
    start();
    for (const char generation : {0, 1, 2}) {
        root->data[fourCharCode("crFl")] = std::string{generation, 0, 0, 0};
        EXPECT_TRUE(controller->loadPreset("Old.tfx"));
        const auto value = [&](int index) { return root->getParameter(index); };
        EXPECT_FLOAT_EQ(value(104), generation ? 0.2f : 0.3f);  // the nearest of five, now one of six
        EXPECT_FLOAT_EQ(value(AutoMorphMode), generation ? 0.25f : 0.3f);
        EXPECT_FLOAT_EQ(value(EasySpectralStyle), generation ? 0.5f : 0.3f);
        EXPECT_FLOAT_EQ(value(MorphSpectralStyle), generation ? 0.3f : 0);
        EXPECT_FLOAT_EQ(value(312), generation == 0 ? 0 : generation == 1 ? 0.3f : 0.5f);
        EXPECT_FLOAT_EQ(value(RealNoiseLevel), generation == 1 ? 0.6f : 0.3f);
    }
}

TEST_F(ControllerTest, SavesAPresetAndFindsItAgain) {
    makePreset("Vol. 2/Deep");
    start();
    root->data[chnk] = "sound";
    root->data[316] = "/Default";
    user.file = folder + "Presets/Vol. 2/Bass 1.2";
    EXPECT_EQ(run("SavePatch"), "316=User/Vol. 2/Bass 1.2, " + code("plfi"));
    EXPECT_EQ(user.takeAsked(), "Save Setting ");
    const auto saved = zovTfxReader(product).read(user.file + ".tfx");
    ASSERT_TRUE(saved);
    EXPECT_EQ(saved->controls.size(), 247u);
    EXPECT_EQ(saved->chunks.at(state), plugin->getChunk(chnk));

    // The root reports its new name.
    root->data[316] = "User/Vol. 2/Bass 1.2";
    root->report(kxObserver::DataChanged, 316);
    user.held = Qt::ShiftModifier;
    run("SavePatch");
    EXPECT_EQ(user.takeAsked(), "overwrite");
    user.held = {};
    EXPECT_NE(run("PresetRight").find("316=Vol. 2/Deep"), std::string::npos);

    user.file = folder + "Presets/my.TFX";
    EXPECT_EQ(run("SavePatch").substr(0, 11), "316=User/my");
    EXPECT_TRUE(QFileInfo::exists(user.file + ".tfx"));
    user.takeAsked();
    user.overwrites = false;
    EXPECT_EQ(run("SavePatch"), "");
    EXPECT_EQ(user.takeAsked(), "Save Setting Bass 1.2.tfx, overwrite");

    root->data[316] = "Vol/Deep";  // as an older session calls "Vol. 2/Deep", or one that is gone
    root->report(kxObserver::DataChanged, 316);
    user.held = Qt::ShiftModifier;
    run("SavePatch");
    EXPECT_EQ(user.takeAsked(), "Save Setting Deep.tfx, overwrite");
}

TEST_F(ControllerTest, KeepsTheOldPresetOnAFullDisk) {
    user.file = makePreset("Old");
    const QByteArray old = content(user.file);
    start();
    root->data[316] = "Before";
    rlimit before{};
    getrlimit(RLIMIT_FSIZE, &before);
    const rlimit small{100, before.rlim_max};
    const auto handler = std::signal(SIGXFSZ, SIG_IGN);
    setrlimit(RLIMIT_FSIZE, &small);
    const std::string sent = run("SavePatch");
    setrlimit(RLIMIT_FSIZE, &before);
    std::signal(SIGXFSZ, handler);
    EXPECT_EQ(sent, "316=User/Old, 316=Before");
    EXPECT_EQ(content(user.file), old);
    EXPECT_EQ(user.takeAsked(), "Save Setting , overwrite, warned");
}

TEST_F(ControllerTest, StepsThroughWaveFiles) {
    start();
    const QString waves = QString::fromStdString(home.path.string()) + "/waves/";
    QDir().mkpath(waves);
    for (const char* name : {"a.wav", "b.aif", "c.aiff", "D.WAV", "e.txt"})
        QFile(waves + name).open(QIODevice::WriteOnly);
    const auto step = [&](const char* action, const char* from) {
        root->data[336] = (waves + from).toStdString() + '\0';
        const std::string sent = run(action);
        const auto start = sent.rfind('/') + 1;
        return sent.empty() ? "" : sent.substr(start, sent.find(',', start) - start);
    };
    EXPECT_EQ(step("NextWave", "c.aiff"), "D.WAV");
    EXPECT_EQ(step("PrevWave", "a.wav"), "D.WAV");
    EXPECT_EQ(step("NextWave", "D.WAV"), "a.wav");
    EXPECT_EQ(step("NextWave", "e.txt"), "D.WAV");
    EXPECT_EQ(step("PrevWave", "e.txt"), "c.aiff");
    EXPECT_EQ(step("NextWave", "gone.wav"), "");

    root->accepts = false;  // unreadable: once round, then enough
    root->data[336] = (waves + "a.wav").toStdString();
    const std::string sent = run("NextWave");
    EXPECT_EQ(std::count(sent.begin(), sent.end(), '/') / std::count(waves.begin(), waves.end(), '/'), 4);
    root->accepts = true;

    user.file = waves + "b.aif";
    EXPECT_EQ(run("LoadWave22"), "335, 337=1, 320=" + user.file.toStdString() + ", 337=0");
    EXPECT_EQ(PluginSettings::value("Wave Path"), waves.chopped(1));
    user.file.clear();
    EXPECT_EQ(run("LoadWave"), "335");
    EXPECT_EQ(user.asked.last(), "Load Wavefile waves");

    user.marked = user.file = waves + "a.wav";
    root->accepts = false;
    EXPECT_TRUE(run("LoadWave").starts_with("337=1, 335=" + user.marked.toStdString() + ", 337=0, 335, "));
    EXPECT_EQ(user.asked.last(), "warned");
}

TEST_F(ControllerTest, OffersEveryModule) {
    start();
    root->data[363] = "Blur";
    root->data[333] = std::string(4, '\0');
    run("ShowShaper3Menu");
    auto* menu = qobject_cast<QMenu*>(QApplication::activePopupWidget());
    ASSERT_TRUE(menu);
    QString marked, disabled;
    std::size_t modules = 0;
    for (const QAction* group : menu->actions()) {
        if (group->isChecked()) marked += group->text() + "/";
        if (!group->menu()) continue;
        for (QAction* entry : group->menu()->actions()) {
            ++modules;
            if (entry->isChecked()) marked += entry->text();
            if (!entry->isEnabled()) disabled += entry->text();
            if (entry->text() == "Tail") entry->trigger();
        }
    }
    EXPECT_EQ(modules, Zov::Spectral::allShapers().size());
    EXPECT_EQ(marked, "Effect Modules/Blur");
    EXPECT_EQ(disabled, "Wave");
    EXPECT_EQ(root->sent.take(), "325=Tail");
    menu->actions().first()->trigger();
    EXPECT_EQ(root->sent.take(), "325=None");
}

TEST_F(ControllerTest, KeepsMorphPathsInFiles) {
    using Zov::Spectral::MorphBlock;
    start();
    const auto block = [](float corner, float x) {
        MorphBlock result;
        result.corners[0][0] = corner;
        result.x[0] = x;
        return std::string(reinterpret_cast<const char*>(&result), sizeof result);
    };
    root->data[376] = block(0.1f, 0.2f);
    user.file = folder + "Morph/Slow.Sweep";
    controller->saveMorphPoints();
    EXPECT_EQ(content(user.file + ".mrph").toStdString(), root->data[376]);

    root->data[376] = block(0.7f, 0.8f);
    run("ShowMorphDiscMenu");
    auto* menu = qobject_cast<QMenu*>(QApplication::activePopupWidget());
    ASSERT_TRUE(menu);
    ASSERT_EQ(menu->actions().last()->text(), "Slow");
    menu->actions().last()->trigger();
    EXPECT_EQ(root->received[376], block(0.7f, 0.2f));

    root->received.clear();
    QFile(user.file + ".mrph").resize(579);
    controller->loadMorphPoints(user.file + ".mrph");
    EXPECT_TRUE(root->received.empty());
}

TEST_F(ControllerTest, TheFamilyControllerLoadsWholePresetsToo) {
    start();
    CFenwrightController family(root, *plugin);
    const QString file = makePreset("Bass", {.chunks = {{state, {'s'}}}, .controls = {0.25f, 0.75f}});
    family.loadItem(0, file, 0);
    EXPECT_EQ(root->received[chnk], "s");
    EXPECT_EQ(root->getParameter(1), 0.75f);
    EXPECT_EQ(root->received[3188], (folder + "Presets/Bass").toStdString() + '\0');
    EXPECT_TRUE(root->received.contains(fourCharCode("plfi")));

    root->received.clear();
    ASSERT_TRUE(QFile::resize(file, 100));
    family.loadItem(0, file, 0);
    family.loadItem(0, "nowhere.tfx", 0);
    EXPECT_TRUE(root->received.empty());
}

}  // namespace
