// What a musician does with the instrument, from the first click to the sound.
#include <QtCore/QDir>
#include <cmath>
#include <cstring>
#include <set>

#include "editor/ModuleUI.h"
#include "editor/MorphControl.h"
#include "editor/MultiPurposeDisplay.h"
#include "host/WavFile.h"
#include "host/presets.h"
#include "kxQtGUI/kxPushButton.h"
#include "platform/os/system.h"
#include "synth/StateBlock.h"
#include "synth/ZelkDSP.h"
#include "synth/dataKeys.h"
#include "synth/macros.h"
#include "tests/editor/User.h"
#include "tests/stories/Desk.h"
#include "tests/support/signals.h"

using namespace Zov::Spectral;

namespace {

constexpr int second = 44100;
constexpr int morphTone = int{MorphSpectralStyle} + Tone, morphSpeed = int{MorphSpectralStyle} + Speed;

std::vector<TimedMidi> keys(int status, double seconds = 0) {
    std::vector<TimedMidi> events;
    for (const std::uint8_t note : {60, 64, 67})
        events.push_back({std::lround(seconds * second), {static_cast<std::uint8_t>(status), note, 100}});
    return events;
}
const std::vector<TimedMidi> chordDown = keys(0x90), chordUp = keys(0x80);
// Two seconds of a chord, then its release.
const std::vector<TimedMidi> chord = [] {
    std::vector<TimedMidi> events = chordDown;
    for (const TimedMidi& event : keys(0x80, 2)) events.push_back(event);
    return events;
}();

std::vector<TimedMidi> controller(std::uint8_t number, std::uint8_t value) {
    return {{0, {0xB0, number, value}}};
}

std::span<const float> part(const std::vector<float>& sound, double from, double to) {
    return std::span(sound).subspan(std::lround(from * second), std::lround((to - from) * second));
}

StateBlock stateOf(Desk& desk) {
    int length = 0;
    const auto* bytes = static_cast<const char*>(desk.root().getData(fourCharCode("chnk"), length));
    return StateBlock::read({bytes, static_cast<std::size_t>(length)}).value();
}

struct Story : testing::Test {
    Story() { seatUser(); }
    const QString folder = QString::fromStdString(Os::shellFolder(Os::ShellFolder::ProgramFiles)) + "/Zovantic/Zelk/";
};

TEST_F(Story, Knob) {
    Desk desk;
    std::string log;
    desk.instance.onGesture = [&](const std::string& id, aax::Controller::Gesture gesture, double) {
        const std::string entry = id + " " + "tsru"[static_cast<int>(gesture)];
        if (!log.ends_with(entry)) log += (log.empty() ? "" : ", ") + entry;
    };
    const Sound before = desk.play(chordDown, 1);
    log.clear();

    QWidget* knob = desk.find("Easy17");
    const QPoint centre = knob->rect().center();
    QTest::mousePress(knob, Qt::LeftButton, {}, centre);
    for (int i = 1; i <= 30; ++i) Desk::move(knob, centre + QPoint(0, 2 * i));
    QTest::mouseRelease(knob, Qt::LeftButton, {}, centre + QPoint(0, 60));
    const QString shown = desk.editor->headerDisplay().layer(1).text;
    const Sound after = desk.play({}, 1);

    EXPECT_EQ(log, "MasterVolume t, MasterVolume s, MasterVolume r");
    EXPECT_LT(levelDb(part(after.left, 0.5, 1)), levelDb(part(before.left, 0.5, 1)) - 3);
    EXPECT_TRUE(shown.startsWith("Master Volume: -")) << shown.toStdString();
    EXPECT_TRUE(desk.find("PresetName")->isHidden());
    EXPECT_TRUE(QTest::qWaitFor([&] { return !desk.find("PresetName")->isHidden(); }, 5000));
}

// A dull tone, a damaged file and a bright tone; answers their folder.
QString writeWaves() {
    const QString waves = QDir::homePath() + "/";
    for (const auto& [name, overtones] : {std::pair("a.wav", 0.03f), {"c.wav", 0.15f}}) {
        WavFile file((waves + name).toStdString(), 1, second);
        std::vector<float> tone(second);
        for (int i = 0; i < second; ++i)
            for (int n = 1; n <= 5; ++n)
                tone[i] += (n == 1 ? 0.3f : overtones) * std::sin(6.2831853f * 220 * n * i / second);
        const float* const channels[] = {tone.data()};
        file.write(channels, second);
        file.close();
    }
    QFile damaged(waves + "b.wav");
    EXPECT_TRUE(damaged.open(QIODevice::WriteOnly) && damaged.write("RIFF, but nothing else") > 0);
    return waves;
}

TEST_F(Story, Wave) {
    const QString waves = writeWaves();
    Desk desk;
    const Sound plain = desk.play(chord, 3);
    desk.click("MainPageButton");
    const auto openSlot = [&](int slot) {
        desk.click(desk.editor->modulePanel(slot).findChild<QWidget*>("ShaperType"));
        return Desk::menu();
    };
    openSlot(2);
    desk.choose("Wave-Based Modules/Wave");
    for (int slot = 0; slot < slotCount; ++slot) {
        EXPECT_FALSE(openSlot(slot).at("Wave-Based Modules/Wave")->isEnabled()) << slot;
        QApplication::activePopupWidget()->close();
    }

    user.file = waves + "a.wav";
    const ModuleUI& panel = desk.editor->modulePanel(2);
    desk.click(panel.findChild<QWidget*>("LoadWave"));
    const auto* name = panel.findChild<kxPushButton*>("WaveName");
    EXPECT_EQ(name->layer(1).text, "a.wav");
    const Sound low = desk.play(chord, 3);
    EXPECT_FALSE(soundAlike(part(plain.left, 0.5, 2), part(low.left, 0.5, 2), second));

    desk.click(panel.findChild<QWidget*>("NextWave"));
    EXPECT_EQ(name->layer(1).text, "c.wav");
    const Sound high = desk.play(chord, 3);
    const auto fourth = [](const Sound& sound) {  // over the first harmonic of the lowest note
        const auto settled = part(sound.left, 0.5, 2);
        return toneDb(settled, 4 * 261.63, second) - toneDb(settled, 261.63, second);
    };
    EXPECT_GT(fourth(high), fourth(low) + 10);
}

TEST_F(Story, WavePicturesInSilence) {
    user.file = writeWaves() + "a.wav";
    Desk desk;
    desk.click("MainPageButton");
    const ModuleUI& panel = desk.editor->modulePanel(0);
    desk.click(panel.findChild<QWidget*>("ShaperType"));
    desk.choose("Wave-Based Modules/Wave");
    const auto picture = [](QWidget* display) { return display->grab({0, 0, 160, 30}).toImage(); };  // without the name
    auto* display = panel.findChild<QWidget*>("Display");
    const QImage empty = picture(display);
    desk.click(panel.findChild<QWidget*>("LoadWave"));
    EXPECT_NE(picture(display), empty);

    desk.click("WavePageButton");
    desk.act("LoadWave21");
    display = desk.find("Wave2Display1");
    const QImage whole = picture(display);
    desk.root().setParameter(DoubleWaveStartPos1, 0.5f);
    desk.wait();
    EXPECT_NE(picture(display), whole) << "the part in use";
}

TEST_F(Story, Pages) {
    std::vector<Chunk> session;
    {
        Desk desk;
        const struct {
            const char *button, *page;
            int height;
        } steps[] = {{"EasyPageButton", "EasyPage", 585},
                     {"MainPageButton", "MainPage", 585},
                     {"WavePageButton", "WavePage", 403},
                     {"SetupPageButton", "SetupPage", 403},
                     {"SetupPageButton", "WavePage", 403}};
        for (const auto& step : steps) {
            desk.click(step.button);
            EXPECT_EQ(desk.page(), step.page);
            EXPECT_EQ(desk.width, 1175);
            EXPECT_EQ(desk.height, step.height) << step.page;

            const QColor nothing(255, 0, 255);
            QImage picture(desk.editor->size(), QImage::Format_RGB32);
            picture.fill(nothing);
            desk.editor->render(&picture, {}, {}, QWidget::DrawChildren);
            int unpainted = 0;
            for (int y = 0; y < picture.height(); ++y)
                for (int x = 0; x < picture.width(); ++x) unpainted += picture.pixelColor(x, y) == nothing;
            EXPECT_EQ(unpainted, 0) << step.page;
        }
        session = desk.instance.save();
    }
    Desk next(session);
    EXPECT_EQ(next.page(), "WavePage");
    EXPECT_EQ(next.height, 403);
    EXPECT_TRUE(next.find<QPushButton>("WavePageButton")->isChecked());
}

TEST_F(Story, EnlargedEditor) {
    qputenv("QT_SCALE_FACTOR", "2");
    Desk desk;
    qunsetenv("QT_SCALE_FACTOR");
    desk.click("WavePageButton");
    EXPECT_EQ(QSize(desk.width, desk.height), 2 * QSize(1175, 403));
}

TEST_F(Story, SpectrumEmptiesWithTheSound) {
    Desk desk;
    const auto isEmpty = [&] {
        const Zelk::View view = dynamic_cast<ZelkDSP&>(*desk.root().root()).synth().mainView();
        return std::ranges::all_of(view.columns, [](DisplayColumn column) { return column.total == 0; });
    };
    desk.root().setParameter(Env1Release, 0);
    desk.play(chordDown, 0.3);
    EXPECT_FALSE(isEmpty());
    desk.wait();
    desk.play(chordUp, 0.3);
    EXPECT_TRUE(isEmpty());
}

TEST_F(Story, Preset) {
    installPresets(ZELK_PRESETS);
    Desk desk;
    ASSERT_TRUE(desk.root().setData(ZelkRootData::SetShaper + 0, "Odd/Even", 9));
    ASSERT_TRUE(desk.root().setData(ZelkRootData::SetShaper + 4, "Blur", 5));
    desk.root().setParameter(Env1Attack, 0.3f);
    desk.root().setParameter(Env2Sustain, 0.1f);
    desk.root().setParameter(AutoMorphTimeMode, 1);  // in the state only
    user.held = Qt::ShiftModifier;
    desk.click("StoreMorphStateC");
    user.held = {};
    const StateBlock before = stateOf(desk);
    const Sound sound = desk.play(chord, 3);

    user.file = folder + "Presets/Pads/My Pad 1.2";
    desk.click("PresetSaveButton");
    EXPECT_TRUE(QFile::exists(user.file + ".tfx"));
    desk.click("PresetName");
    desk.choose("Default");
    EXPECT_NE(stateOf(desk).values, before.values);
    desk.click("PresetName");
    desk.choose("Pads/My Pad 1");

    const StateBlock after = stateOf(desk);
    EXPECT_EQ(after.values, before.values);
    EXPECT_EQ(after.shapers, before.shapers);
    EXPECT_EQ(std::memcmp(&after.morph, &before.morph, sizeof after.morph), 0);
    EXPECT_TRUE(soundAlike(sound.left, desk.play(chord, 3).left, second));
    for (int i = 0; i < ParameterCount; ++i) {
        const std::string id = desk.root().getParameterInfo(i)->key;
        EXPECT_NEAR(desk.instance.parameters().GetParameter(id)->GetNormalizedValue(), after.values[i], 1e-6) << id;
    }
    desk.click("PresetName");
    for (const auto& [name, entry] : Desk::menu())
        EXPECT_EQ(entry->isChecked(), name == "Pads" || name == "Pads/My Pad 1") << name.toStdString();
    QApplication::activePopupWidget()->close();

    user.takeAsked();
    user.held = Qt::ShiftModifier;
    desk.click("PresetSaveButton");
    EXPECT_EQ(user.takeAsked(), "overwrite");
}

// Menus show a name up to its first dot, so that some look alike.
TEST_F(Story, SavingAgainMeansTheLoadedPreset) {
    const QStringList names = {"Keys/Deep",   "Pads/Deep", "User/Pads/Deep", "User/Bass", "Vol. 1/Deep",
                               "Vol. 2/Deep", "Bass",      "Lead 1.0",       "Lead 1.1",  "Lead 1"};
    const auto fileOf = [&](const QString& name) { return folder + "Presets/" + name + ".tfx"; };
    const auto contents = [&] {
        std::vector<QByteArray> all;
        for (const QString& name : names) {
            QFile file(fileOf(name));
            all.push_back(file.open(QIODevice::ReadOnly) ? file.readAll() : QByteArray());
        }
        return all;
    };
    for (const QString& name : names) QDir().mkpath(QFileInfo(fileOf(name)).path());
    Desk desk;
    user.file = fileOf(names[0]);
    desk.click("PresetSaveButton");
    for (const QString& copy : names.mid(1)) ASSERT_TRUE(QFile::copy(user.file, fileOf(copy)));
    desk.instance.save();  // looks for new files
    Desk reopened;
    for (int step = 1; step <= names.size(); ++step) {
        desk.click("PresetRightButton");
        reopened.instance.restore(desk.instance.save());
        reopened.wait();
        reopened.editor->editRootParameter(Env1Attack, 0.1 * step);
        const auto before = contents();
        user.held = Qt::ShiftModifier;
        reopened.click("PresetSaveButton");
        user.held = {};
        const auto after = contents();
        for (int i = 0; i < names.size(); ++i)
            EXPECT_EQ(after[i] != before[i], i == step % names.size()) << step << ": " << names[i].toStdString();
    }
}

TEST_F(Story, DamagedPreset) {
    Desk desk;
    for (const char* name : {"a", "b", "c"}) {
        user.file = folder + "Presets/" + name;
        desk.click("PresetSaveButton");
    }
    ASSERT_TRUE(QFile::resize(folder + "Presets/b.tfx", 100));
    user.takeAsked();
    desk.click("PresetLeftButton");
    EXPECT_EQ(stateOf(desk).presetPath, "a");
    EXPECT_EQ(user.takeAsked(), "");
    for (const auto& [entry, asked] : {std::pair("b", "warned"), {"c", ""}}) {
        desk.click("PresetName");
        desk.choose(entry);
        EXPECT_EQ(user.takeAsked(), asked);
    }
}

TEST_F(Story, RandomKeepsTheName) {
    installPresets(ZELK_PRESETS);
    Desk desk;
    tell(desk.root(), ZelkRootData::PresetPath, std::string("Mine"));
    desk.act("Randomize");
    EXPECT_EQ(stateOf(desk).presetPath, "Mine");
}

// One project all the way: each change follows the saving of the one before.
TEST_F(Story, ChangesMarkTheProjectAndSavingUnmarksIt) {
    const QString waves = writeWaves();
    Desk desk(Desk().instance.save());
    for (int i = 0; i < 4; ++i) desk.wait();  // what follows a restore at once isn't the user's
    const auto act = [&](const char* action, Qt::KeyboardModifiers held = {}, const QString& file = {}) {
        return [=, &desk] {
            user.held = held;
            user.file = file;
            desk.act(action);
        };
    };
    const auto send = [&](int key, auto... value) { return [=, &desk] { tell(desk.root(), key, value...); }; };
    act("SavePatch", {}, folder + "Presets/Without waves")();
    desk.instance.save();
    act("SavePatch", Qt::ShiftModifier)();  // the name stays
    EXPECT_FALSE(desk.instance.isModified());
    const std::pair<const char*, std::function<void()>> changes[] = {
        {"preset's new name", act("SavePatch", {}, folder + "Presets/Without waves either")},
        {"wave", act("LoadWave21", {}, waves + "a.wav")},
        {"next wave", act("NextWave21")},
        {"preset that differs in its wave", act("PresetRight")},
        {"other wave", act("LoadWave22", {}, waves + "a.wav")},
        {"no wave", act("ClearWave22")},
        {"corner", act("MorphStateC")},
        {"stored corner", act("MorphStateB", Qt::ShiftModifier)},
        {"module", send(ZelkRootData::SetShaper, std::string("Blur"))},
        {"path", send(ZelkRootData::AppendPoint, MorphPoint{0.5f, 0.5f})},
        {"forgotten controller", [&] { desk.editor->assignments().forget(desk.root().root(), MasterVolume); }},
        {"wheel", send(ZelkRootData::ToggleWheelToMorph)},
        {"unused switches", act("ClearMorphButtonsIfNotUsed")},
        {"random", act("Randomize", Qt::ShiftModifier)},
        {"knob", [&] { desk.editor->editRootParameter(int{EasySpectralStyle} + Tone, 0.9); }},
        {"applied macros", act("ApplyEasy")},
    };
    for (const auto& [name, change] : changes) {
        for (const Chunk& chunk : desk.instance.save()) {
            bool equal = false;
            // The counter is left out: comparing it would prepare the instance for the next change.
            if (const auto* record = reinterpret_cast<const aax::ChunkRecord*>(chunk.data());
                record->chunk != static_cast<std::uint32_t>(fourCharCode("mdfy"))) {
                desk.instance.parameters().CompareActiveChunk(record, equal);
                EXPECT_TRUE(equal) << "before " << name;
            }
        }
        desk.wait();
        EXPECT_FALSE(desk.instance.isModified()) << "before " << name;
        change();
        desk.wait();
        EXPECT_TRUE(desk.instance.isModified()) << name;
    }
}

TEST_F(Story, MidiLearn) {
    std::vector<Chunk> session;
    const auto reverb = [](Desk& desk) {
        const auto host = desk.instance.parameters().GetParameter("ReverbMix")->GetNormalizedValue();
        EXPECT_FLOAT_EQ(static_cast<float>(host), desk.root().getParameter(ReverbMix));
        return host;
    };
    const auto openMenu = [](Desk& desk) {
        Desk::rightClick(desk.find("Easy15"));
        return Desk::menu();
    };
    {
        Desk desk;
        openMenu(desk);
        desk.choose("Learn MIDI CC");
        desk.instance.save();
        EXPECT_FALSE(desk.instance.isModified());
        desk.play(controller(20, 127), 0.3);
        EXPECT_EQ(reverb(desk), 1);
        EXPECT_TRUE(desk.instance.isModified());
        EXPECT_TRUE(openMenu(desk).contains("Forget MIDI CC 20"));
        QApplication::activePopupWidget()->close();
        session = desk.instance.save();
    }
    {
        Desk next;
        next.play(controller(20, 0), 0.3);
        EXPECT_EQ(reverb(next), 0);
    }
    ASSERT_TRUE(QFile::remove(folder + "MIDIAssignments/Last.zovMIDI"));
    Desk restored(session);
    EXPECT_EQ(reverb(restored), 1);
    restored.play(controller(20, 0), 0.3);
    EXPECT_EQ(reverb(restored), 0);
}

TEST_F(Story, MorphPath) {
    Desk desk;
    QWidget* field = desk.find("MorphField");
    ASSERT_EQ(field->size(), QSize(264, 264));
    for (const QPoint place : {QPoint(72, 192), QPoint(132, 132), QPoint(192, 72), QPoint(102, 162)}) {
        QTest::mouseClick(field, Qt::LeftButton, {}, place);
        QTest::mouseDClick(field, Qt::LeftButton, {}, place);
        desk.wait();
    }
    const auto path = [&] {
        const MorphBlock block = stateOf(desk).morph;
        std::vector<float> places;
        for (int i = 0; i < block.pointCount; ++i) {
            EXPECT_NEAR(block.x[i], block.y[i], 1e-6);
            places.push_back(std::round(block.x[i] * 1000) / 1000);
        }
        return places;
    };
    const std::vector<float> drawn{0.25f, 0.375f, 0.5f, 0.75f};
    EXPECT_EQ(path(), drawn);

    user.file = folder + "Morph/Diagonal";
    desk.click("LoadPointsButton");
    desk.choose("Save Points..");
    EXPECT_EQ(QFileInfo(user.file + ".mrph").size(), 580);
    desk.click("ClearPath");
    EXPECT_TRUE(path().empty());
    const auto storeCorner = [&](const char* button, float tone) {
        desk.root().setParameter(morphTone, tone);
        user.held = Qt::ShiftModifier;
        desk.click(button);
        user.held = {};
    };
    storeCorner("StoreMorphStateA", 0.2f);
    desk.click("LoadPointsButton");
    desk.choose("Diagonal");
    EXPECT_EQ(path(), drawn);
    const MorphBlock block = stateOf(desk).morph;
    EXPECT_EQ(std::vector(block.marks, block.marks + 4), (std::vector{1, 0, 0, 0}));

    storeCorner("StoreMorphStateC", 0.9f);
    desk.root().setParameter(int{MorphSpectralStyleOn} + Speed, 0);
    const float speed = desk.root().getParameter(morphSpeed);
    desk.click("AutoMorphOnBut");
    std::set<float> tones, markers;
    for (int i = 0; i < 10; ++i) {
        desk.play({}, 0.15);
        tones.insert(desk.root().getParameter(morphTone));
        markers.insert(static_cast<float>(static_cast<MorphControl*>(field)->layer(6).pixmapOffset.x()));
    }
    EXPECT_GT(tones.size(), 5u);
    EXPECT_GE(*tones.begin(), 0.2f);
    EXPECT_LE(*tones.rbegin(), 0.9f);
    EXPECT_GT(markers.size(), 5u);
    EXPECT_EQ(desk.root().getParameter(morphSpeed), speed);
}

TEST_F(Story, FactoryPresets) {
    installPresets(ZELK_PRESETS);
    Desk desk;
    const StateBlock fresh = stateOf(desk);
    std::size_t count = 0;
    for (const auto& entry : std::filesystem::recursive_directory_iterator(ZELK_PRESETS "/Presets"))
        count += entry.is_regular_file();
    std::set<QString> names;
    for (std::size_t i = 0; i < count; ++i) {
        desk.click("PresetRightButton");
        const StateBlock state = stateOf(desk);
        const QString name = QString::fromStdString(state.presetPath);
        SCOPED_TRACE(name.toStdString());
        names.insert(name);
        if (name == "Default") {
            EXPECT_EQ(state.values, fresh.values);
            EXPECT_EQ(state.shapers, fresh.shapers);
        }
        const Sound sound = desk.play(chord, 17);
        float peak = 0;
        bool finite = true;
        for (const auto* side : {&sound.left, &sound.right})
            for (const float x : *side) {
                finite &= std::isfinite(x);
                peak = std::max(peak, std::abs(x));
            }
        EXPECT_TRUE(finite);
        EXPECT_GT(20 * std::log10(peak), -24);
        EXPECT_LT(20 * std::log10(peak), -3);
        EXPECT_LT(levelDb(part(sound.left, 16, 17)), -90);

        desk.click("StoreMorphStateC");
        EXPECT_FALSE(soundAlike(part(sound.left, 0, 3), desk.play(chord, 3).left, second));
        desk.click("StoreMorphStateA");
    }
    EXPECT_EQ(names.size(), count);
}

TEST_F(Story, HostOpensWithAFactorySound) {
    installPresets(ZELK_PRESETS);
    Desk opened(openingSession(ZELK_PRESETS)), chosen;
    chosen.click("PresetName");
    chosen.choose("Pads/Northern Lights");
    EXPECT_EQ(stateOf(opened).values, stateOf(chosen).values);
    EXPECT_TRUE(stateOf(opened).presetPath.ends_with(stateOf(chosen).presetPath));
    EXPECT_TRUE(soundAlike(opened.play(chord, 3).left, chosen.play(chord, 3).left, second));
    EXPECT_TRUE(openingSession("/nowhere").empty());
}

// As some hosts do when the user quits.
TEST_F(Story, ProcessEndsWithAnInstanceAlive) {
    EXPECT_EXIT(
        {
            new Desk;
            std::exit(0);
        },
        testing::ExitedWithCode(0), "");
}

}  // namespace
