#include <gtest/gtest.h>

#include <cmath>
#include <cstring>
#include <functional>
#include <numbers>
#include <set>
#include <thread>

#include "engine/core/registry.h"
#include "framework/N4File_QT.h"
#include "resources/config/PluginConfig.h"
#include "synth/ZelkDSP.h"
#include "tests/support/RealTimeGuard.h"
#include "tests/support/signals.h"

namespace {

using namespace Zov::Spectral;

struct Change {
    int kind, index;
    float value;
};

class Root : public testing::Test, public kxObserver {
protected:
    static void SetUpTestSuite() {
        registerPluginConfig();
        N4FileOpenHook = openFileWithQt;
        Zov::N4::addModuleCreator("Zelk", createZelk, Zov::N4::InstrumentModule);
        Zov::N4::addModuleCreator("ZelkFXGroup", createZelkFXGroup, Zov::N4::GroupModule);
    }

    void SetUp() override {
        stream.setMaxBlockSize(1536);
        root = make();
    }
    std::unique_ptr<ZelkDSP> make() { return std::make_unique<ZelkDSP>(nullptr, nullptr, &stream); }

    void notify(kxDSP*, int kind, int index, float value, const void*, int) override {
        changes.push_back({kind, index, value});
    }

    // Renders blocks and answers the loudest sample of the last one.
    float render(int blocks, int frames = 512) {
        float loudest = 0;
        for (int i = 0; i < blocks; ++i) {
            float* const out[] = {left.data(), right.data()};
            int flags = zovPlugin::ProcessFlags::ClearOutputs;
            {
                const RealTimeGuard guard;
                root->process(nullptr, out, frames, flags, 0);
            }
            loudest = 0;
            for (int k = 0; k < frames; ++k) loudest = std::max({loudest, std::abs(left[k]), std::abs(right[k])});
            stream.advance(frames);
        }
        return loudest;
    }
    void midi(int status, int data1, int data2) {
        MidiEvent event = midiMessage(status, data1, data2);
        const RealTimeGuard guard;
        root->midiIn(event);
    }
    void switchEffectsOff() {
        root->setParameter(ReverbOn, 0);  // the only one that a new instance runs
        render(10);
    }
    template <typename T>
    bool send(int key, const T& value) {
        return root->setData(key, &value, sizeof value);
    }
    bool text(int key, const std::string& value) {
        return root->setData(key, value.c_str(), static_cast<int>(value.size()) + 1);
    }
    std::string text(int key, kxDSP* node = nullptr) {
        int length = 0;
        const void* bytes = (node ? node : root.get())->getData(key, length);
        return bytes ? std::string(static_cast<const char*>(bytes), length - 1) : "";
    }
    template <typename T>
    T get(int key) {
        int length = 0;
        const void* bytes = root->getData(key, length);
        T value{};
        EXPECT_EQ(length, static_cast<int>(sizeof value)) << key;
        if (bytes) std::memcpy(&value, bytes, std::min<std::size_t>(length, sizeof value));
        return value;
    }

    std::vector<char> state() {
        int length = 0;
        const auto* bytes = static_cast<const char*>(root->getData(fourCharCode("chnk"), length));
        return {bytes, bytes + length};
    }

    kxStreamInfo stream;
    std::unique_ptr<ZelkDSP> root;
    std::vector<float> left = std::vector<float>(8192), right = std::vector<float>(8192);
    std::vector<Change> changes;
};

TEST_F(Root, PublishesEveryParameterOnce) {
    ASSERT_EQ(root->getParameterCount(true), 314);
    ASSERT_EQ(root->getParameterCount(false), 314);
    std::set<std::string> keys;
    for (int i = 0; i < 314; ++i) {
        const ParameterRecord* record = root->getParameterInfo(i);
        ASSERT_TRUE(record && record->key && record->type && record->label) << i;
        EXPECT_EQ(record->index, i);
        EXPECT_TRUE(keys.insert(record->key).second) << record->key;
        const auto* attribute = dynamic_cast<kxDSP::kxParameter*>(root->getAttribute(record->key));
        ASSERT_TRUE(attribute) << record->key;
        EXPECT_EQ(attribute->index, i);
        EXPECT_TRUE(root->isAutomatable(i));
        EXPECT_EQ(root->getParameter(i), record->defaultValue);
    }
    // Numbers that stored presets and sessions rely on.
    const std::pair<int, const char*> fixed[] = {
        {4, "MasterVolume"},       {31, "FreqDistType"},       {50, "Env1Attack"},       {81, "EasySpectralStyle"},
        {97, "Shaper1Main"},       {206, "Shaper10ModDepth3"}, {207, "Shaper1On"},       {217, "MorphStatePath"},
        {229, "ModWheelToMorph"},  {246, "DoubleWaveMorph"},   {254, "MorphEditGrid"},   {267, "MorphWave2MorphOn"},
        {274, "MorphMasterVolOn"}, {300, "AutoMorphTimeMode"}, {313, "MorphUserAssign"},
    };
    for (const auto& [index, key] : fixed) EXPECT_STREQ(root->getParameterInfo(index)->key, key);
}

// Hosts read step counts once, before the first poll.
TEST_F(Root, TypesFollowTheirSwitches) {
    const int rates[] = {DelayTime, ModLfoRate, AutoMorphSpeed}, switches[] = {DelaySync, ModLfoSync, AutoMorphSync};
    for (const int rate : rates) EXPECT_EQ(root->getParameterInfo(rate)->type->getStepCount(), 0) << rate;
    root->pollObserver();
    EXPECT_GT(root->getParameterInfo(DelayTime)->type->getStepCount(), 0);  // it is in sync at first
    for (int i = 0; i < 3; ++i) {
        const ParameterRecord* record = root->getParameterInfo(rates[i]);
        for (const float on : {1.0f, 0.0f}) {
            root->setParameter(switches[i], on);
            EXPECT_EQ(record->type->getStepCount() > 0, on > 0) << rates[i];
        }
    }
}

TEST_F(Root, TheModulationsSpeedReadsAsItSounds) {
    const auto shown = [this] { return root->getParameterInfo(ModRate)->type->getValueText(0.25f); };
    EXPECT_EQ(shown(), "0.50");
    root->setParameter(ModType, 0.5f);
    auto* phaser = dynamic_cast<kxDSP*>(zov::findNode(root.get(), "patch/phaser"));
    EXPECT_EQ(shown(), phaser->getParameterInfo(0)->type->getValueText(0.25f));
}

TEST_F(Root, NoteSoundsAndFallsSilent) {
    switchEffectsOff();
    EXPECT_EQ(render(2), 0);
    midi(0x90, 60, 100);
    EXPECT_GT(render(8), 0.01f);
    midi(0x80, 60, 0);
    EXPECT_EQ(render(100), 0);
}

TEST_F(Root, KeyboardInTheEditorPlaysAndLosesNoNoteOff) {
    switchEffectsOff();
    const std::uint8_t on[] = {0x90, 60, 100}, off[] = {0x80, 60, 0};
    EXPECT_TRUE(root->send(on));
    EXPECT_GT(render(8), 0.01f);
    while (root->send(on)) {
    }
    EXPECT_FALSE(root->send(off));
    EXPECT_EQ(render(200), 0);
}

TEST_F(Root, ResetOfTheControllersCentresTheShownWheel) {
    midi(MidiEvent::PitchBend, 127, 127);
    EXPECT_EQ(get<float>(fourCharCode("ptwl")), 1);
    midi(MidiEvent::Controller, MidiController::ResetControllers, 0);
    EXPECT_EQ(get<float>(fourCharCode("ptwl")), 0.5f);
}

TEST_F(Root, OutputNeverPassesTheCeiling) {
    root->setParameter(MasterVolume, 1);
    for (int note = 30; note < 38; ++note) midi(0x90, note, 127);
    for (int i = 0; i < 40; ++i) EXPECT_LE(render(1), 0.9661f);
    EXPECT_EQ(get<std::int32_t>(344), 1);
    midi(0xB0, 120, 0);
    render(100);
    EXPECT_EQ(get<std::int32_t>(344), 0);
}

TEST_F(Root, LimiterLeavesABassWaveItsShape) {
    switchEffectsOff();
    text(323, "Linear Lowpass");  // the fundamental alone
    root->setParameter(slotParameter(0, Main), 0);
    root->setParameter(slotParameter(0, Adjust1), 0);
    text(324, "Gain");
    root->setParameter(slotParameter(1, Main), 1);
    root->setParameter(MasterVolume, 1);
    root->setParameter(Env1Sustain, 1);
    midi(0x90, 28, 127);
    EXPECT_GT(render(30, 1536), 0.96f);
    // In a sine the neighbours at any one distance add up to the same multiple of the frame between them.
    const auto twice = static_cast<float>(2 * std::cos(2 * std::numbers::pi * 41.2034 * 200 / 44100));
    for (int i = 200; i < 1336; ++i) ASSERT_NEAR(left[i - 200] + left[i + 200], twice * left[i], 1e-3f) << i;
}

TEST_F(Root, VolumeTurnedDownInSilenceHoldsForTheNextNote) {
    switchEffectsOff();
    root->setParameter(MasterVolume, 0);
    midi(0x90, 60, 127);
    EXPECT_EQ(render(1), 0);
}

// However extreme: finite, and below the ceiling.
TEST_F(Root, VolumeHoldsForTheBlockInWhichTheLastNoteEnds) {
    switchEffectsOff();
    root->setParameter(MasterVolume, 0.1f);
    midi(0x90, 72, 100);
    const float held = render(20);
    midi(0xB0, 120, 0);  // all sound off
    const float fading = render(1);
    EXPECT_GT(fading, 0);
    EXPECT_LT(fading, 1.1f * held);
}

TEST_F(Root, SurvivesRandomSettings) {
    const auto chance = [](int count) { return engineRand() % count; };
    for (int setting = 0; setting < 2000; ++setting) {
        const int slot = chance(slotCount);
        const auto& kinds = allShapers();
        text(323 + slot, chance(3) ? kinds[chance(static_cast<int>(kinds.size()))]->name : "None");
        const bool extreme = chance(4) == 0;
        for (int i = 0; i < 314; ++i) {
            if (chance(3)) continue;
            const float value = static_cast<float>(chance(101)) / 100;
            root->setParameter(i, extreme ? std::round(value) : value);
        }
        midi(0x90, chance(128), 1 + chance(127));
        midi(0xE0, chance(128), chance(128));
        const float loudest = render(1, 64 + chance(448));
        ASSERT_TRUE(loudest <= 0.9661f) << "setting " << setting;
        for (int i = 0; i < 64; ++i) ASSERT_TRUE(std::isfinite(left[i]) && std::isfinite(right[i])) << setting;
        if (chance(8) == 0) root->pollObserver();
    }
}

// For the thread sanitizer: one thread plays while this one does everything that an editor does.
TEST_F(Root, ThreadsShareTheInstrument) {
    std::atomic<bool> playing{true};
    std::thread audio([&] {
        for (int block = 0; playing; ++block) {
            MidiEvent event = midiMessage(block % 2 ? 0x90 : 0x80, 40 + block / 2 % 40, 100);
            root->midiIn(event);
            MidiEvent wheel = midiMessage(0xB0, 1, block % 128);
            root->midiIn(wheel);
            root->setParameter(FreqDistDepth, static_cast<float>(block % 100) / 100);
            float* const out[] = {left.data(), right.data()};
            int flags = zovPlugin::ProcessFlags::ClearOutputs;
            root->process(nullptr, out, 256, flags, 0);
        }
    });
    const auto& kinds = allShapers();
    const float points[3][2] = {{0, 0}, {1, 0.5f}, {0.2f, 1}};
    for (const auto& point : points) send(348, point);
    root->setParameter(AutoMorphOn, 1);
    root->setParameter(ModWheelToMorph, 1);
    for (int round = 0; round < 100; ++round) {
        text(323 + round % slotCount, kinds[round % kinds.size()]->name);
        root->setParameter(ModLfoSync, static_cast<float>(round % 3) / 2);
        root->setParameter(MorphStateX, static_cast<float>(round % 10) / 10);
        send(338, std::int32_t{round % 4});
        root->synth().setWave(
            round % 3,
            std::make_shared<WaveSpectrum>(WaveSpectrum{.frames = 1, .levels = std::vector<std::uint8_t>(256, 99)}),
            "a");
        int length = 0;
        const auto* bytes = static_cast<const char*>(root->getData(fourCharCode("chnk"), length));
        const std::vector<char> state(bytes, bytes + length);
        const bool loaded = round % 10 != 0 || root->setData(fourCharCode("chna"), state.data(), length);
        EXPECT_TRUE(loaded);
        const std::uint8_t note[] = {0x90, 60, 100};
        root->send(note);
        root->pollObserver();
    }
    playing = false;
    audio.join();
}

// One sound is silent by its gain, the other by its wave; between them there would be a sawtooth.
TEST_F(Root, HeldNotesPlayNothingOfAHalfLoadedPreset) {
    switchEffectsOff();
    text(323, "Gain");
    root->setParameter(slotParameter(0, Main), 0);
    const std::vector<char> silentGain = state();
    text(323, "Wave");
    root->setParameter(slotParameter(0, Main), 1);
    const WaveSpectrum silence{.frames = 1, .levels = std::vector<std::uint8_t>(WaveSpectrum::harmonics)};
    root->synth().setWave(0, std::make_shared<WaveSpectrum>(silence), "a");
    const std::vector<char> silentWave = state();
    midi(0x90, 60, 100);
    render(10);

    struct : kxObserver {
        void notify(kxDSP*, int, int, float, const void*, int) override { loudest = std::max(loudest, play()); }
        std::function<float()> play;
        float loudest = 0;
    } listener;
    listener.play = [this] { return render(1); };
    kxDSPProxy proxy(&root->synth(), &listener);
    proxy.attach();
    for (const std::vector<char>& next : {silentGain, silentWave})
        EXPECT_TRUE(root->setData(fourCharCode("chnk"), next.data(), static_cast<int>(next.size())));
    EXPECT_LT(listener.loudest, 1e-4f);
}

// The audio thread may lose its processor in the middle of a morph, and go on when another sound is there.
TEST_F(Root, ThreadsThatMorphLeaveALoadedSoundAlone) {
    struct : kxObserver {
        bool takesValuesOffThread() const override { return true; }
        void notify(kxDSP*, int, int index, float, const void*, int) override {
            if (std::this_thread::get_id() == loader || index != MorphStateX) return;
            sleeps = true;
            std::this_thread::sleep_for(std::chrono::milliseconds(50));
        }
        const std::thread::id loader = std::this_thread::get_id();
        std::atomic<bool> sleeps{false};
    } sleeper;
    const std::vector<char> still = state();
    send(338, std::int32_t{0});
    root->setParameter(MasterVolume, 0.2f);
    send(338, std::int32_t{2});
    for (const float place : {0.0f, 1.0f}) send(348, std::array{place, place});
    root->setParameter(AutoMorphOn, 1);

    kxDSPProxy proxy(root.get(), &sleeper);
    proxy.attach();
    std::thread audio([this] { render(1); });
    while (!sleeper.sleeps) std::this_thread::yield();
    EXPECT_TRUE(root->setData(fourCharCode("chnk"), still.data(), static_cast<int>(still.size())));
    audio.join();
    EXPECT_TRUE(state() == still);
}

TEST_F(Root, EffectsFollowTheRootsParameters) {
    const auto child = [this](const char* id) {
        return dynamic_cast<kxDSP*>(zov::findNode(root.get(), std::string("patch/") + id));
    };
    root->setParameter(DistDrive, 0.9f);
    root->setParameter(ModDepth, 0.05f);
    root->setParameter(ModType, 1);
    root->setParameter(DelayMix, 0.6f);
    root->setParameter(ReverbMode, 1.0f / 3);
    const struct {
        const char *id, *key;
        float value;
    } expected[] = {{"distortion", "Drive", 0.9f}, {"distortion", "Stereo", 1},   {"chorus", "Depth", 0.05f},
                    {"phaser", "Depth", 0.5f},     {"phaser", "Feedback", 0.05f}, {"phaser", "Model", 1},
                    {"delay", "Mix", 0.3f},        {"reverb", "RoomSize", 1},     {"reverb", "ERGain", 0.4f}};
    for (const auto& [id, key, value] : expected) {
        const auto* attribute = dynamic_cast<kxDSP::kxParameter*>(child(id)->getAttribute(key));
        ASSERT_TRUE(attribute) << key;
        EXPECT_FLOAT_EQ(child(id)->getParameter(attribute->index), value) << id << ' ' << key;
    }

    // With all of them off the voices are heard as they are.
    switchEffectsOff();
    midi(0x90, 60, 100);
    const auto engine = std::make_unique<Engine>();
    engine->prepare(stream.sampleRate());
    engine->noteOn({60, 100.0f / 127});
    std::vector<float> plain(512), other(512);
    engine->render(plain.data(), other.data(), 512, 0, 0);
    render(1);
    for (int i = 0; i < 512; ++i) ASSERT_NEAR(left[i], plain[i], 1e-6f) << i;
}

TEST_F(Root, EffectsThatWereOffGoOnWhereTheyStopped) {
    root->setParameter(ReverbMix, 0.8f);
    root->setParameter(ReverbTime, 0.8f);
    midi(0x90, 60, 127);
    render(50);
    midi(0xB0, 120, 0);
    const auto heardAgain = [this](int parameter, float off) {
        root->setParameter(parameter, off);
        EXPECT_LT(render(300), 1e-4f);
        root->pollObserver();
        root->setParameter(parameter, 1 - off);
        return render(8);
    };
    EXPECT_GT(heardAgain(ReverbOn, 0), 1e-3f);
    EXPECT_LT(heardAgain(MuteFX, 1), 1e-4f);
}

TEST_F(Root, EffectsComeBackUnderAHeldNoteWithoutATick) {
    switchEffectsOff();
    text(323, "Linear Lowpass");  // the fundamental alone
    root->setParameter(slotParameter(0, Main), 0);
    root->setParameter(slotParameter(0, Adjust1), 0);
    root->setParameter(Env1Sustain, 1);
    midi(0x90, 40, 127);
    render(50);
    for (const int effect : {ModOn, ReverbOn})
        for (int times = 0; times < 3; ++times) {
            root->setParameter(effect, 1);
            for (int i = 0; i < 40; ++i) {
                render(1);
                ASSERT_LT(largestStep(std::span(left).first(512)), 0.006f) << effect << ", block " << i;
            }
            root->setParameter(effect, 0);
            render(40);
        }
}

TEST_F(Root, AnEchoShowsSecondsOrNoteLengths) {
    ASSERT_TRUE(text(323, "Repeater"));
    const auto shown = [&](float sync) {
        root->setParameter(slotParameter(0, 2), sync);
        root->pollObserver();
        const kxParameterType& type = *root->getParameterInfo(Shaper1Main)->type;
        return type.getValueText(1) + type.getUnitText(1);
    };
    EXPECT_EQ(shown(1), "8/4");
    EXPECT_EQ(shown(0), "2.00s");
}

TEST_F(Root, ShapersComeWithTheirControls) {
    root->observers();
    EXPECT_TRUE(text(325, "Lowpass Filter"));
    EXPECT_EQ(text(363), "Lowpass Filter");
    EXPECT_EQ(text(1024, &root->synth()), "Lowpass Filter");
    EXPECT_STREQ(root->getParameterInfo(slotParameter(2, 0))->label, "Cutoff");
    EXPECT_FLOAT_EQ(root->getParameter(slotParameter(2, 0)), 0.6f);
    EXPECT_FALSE(text(325, "No such module"));
    EXPECT_EQ(text(363), "Lowpass Filter");

    EXPECT_EQ(get<std::int32_t>(333), -1);
    EXPECT_TRUE(text(323, "Wave"));
    EXPECT_FALSE(text(324, "Wave"));  // one file, one shaper
    EXPECT_TRUE(text(324, "Double Wave"));
    EXPECT_EQ(get<std::int32_t>(333), 0);
    EXPECT_EQ(get<std::int32_t>(334), 1);
    EXPECT_TRUE(text(323, "None"));
    EXPECT_EQ(get<std::int32_t>(333), -1);
}

TEST_F(Root, StateReturnsWhole) {
    text(323, "Brenn");
    text(332, "Double Wave");
    for (int i = 0; i < 314; ++i) root->setParameter(i, static_cast<float>((i * 37) % 101) / 100);
    send(338, std::int32_t{2});
    const float point[] = {0.25f, 0.75f};
    send(348, point);
    text(316, "/User/Deep");
    auto wave = std::make_shared<WaveSpectrum>();
    wave->frames = 3;
    wave->levels.assign(3 * WaveSpectrum::harmonics, 200);
    root->synth().setWave(1, wave, "/a/b.wav");

    int length = 0;
    const auto* bytes = static_cast<const char*>(root->getData(fourCharCode("chnk"), length));
    const std::vector<char> saved(bytes, bytes + length);

    const std::unique_ptr<ZelkDSP> other = make();
    for (std::size_t cut = 0; cut < saved.size(); cut += cut < 2500 ? 1 : 97)
        ASSERT_FALSE(other->setData(fourCharCode("chna"), saved.data(), static_cast<int>(cut))) << cut;
    ASSERT_TRUE(other->setData(fourCharCode("chna"), saved.data(), length));
    for (int i = 0; i < 314; ++i) EXPECT_EQ(other->getParameter(i), root->getParameter(i)) << i;
    bytes = static_cast<const char*>(other->getData(fourCharCode("chnk"), length));
    EXPECT_EQ(std::vector<char>(bytes, bytes + length), saved);
}

TEST_F(Root, MorphBlendsStoredCorners) {
    const auto store = [this](int corner, float value) {
        root->setParameter(MorphSpectralStyle, value);
        root->setParameter(DelayMix, value);
        EXPECT_TRUE(send(338, std::int32_t{corner}));
    };
    root->setParameter(MorphDelayMixOn, 0);  // stays as it is
    store(0, 0.2f);
    store(3, 0.8f);
    EXPECT_FALSE(send(338, std::int32_t{4}));
    EXPECT_EQ(get<std::int32_t>(340), 1);
    EXPECT_EQ(get<std::int32_t>(341), 0);
    root->setParameter(DelayMix, 0.5f);
    root->setParameter(MorphStateX, 0.5f);
    EXPECT_FLOAT_EQ(root->getParameter(MorphSpectralStyle), 0.5f);
    EXPECT_EQ(root->getParameter(DelayMix), 0.5f);

    // Nothing moves while a preset is loaded, nor when the position is only set again.
    send(337, char{1});
    root->setParameter(MorphStateX, 1);
    root->setParameter(MorphSpectralStyle, 0.1f);
    send(337, char{0});
    root->setParameter(MorphStateX, 1);
    EXPECT_EQ(root->getParameter(MorphSpectralStyle), 0.1f);
}

TEST_F(Root, MorphBlockFromOutsideIsMadeSafe) {
    MorphBlock block;
    block.pointCount = 1000;
    block.x[3] = NAN;
    block.corners[1][1] = 7;
    EXPECT_TRUE(send(376, block));
    const auto stored = get<MorphBlock>(376);
    EXPECT_EQ(stored.pointCount, pathCapacity);
    EXPECT_EQ(stored.x[3], 0);
    EXPECT_EQ(stored.corners[1][1], 1);
    EXPECT_FALSE(root->setData(376, &block, 579));
    const float point[] = {0, 0.5f, 0.5f};
    EXPECT_FALSE(send(349, point));  // it is full
}

TEST_F(Root, MorphPathIsEditedPointByPoint) {
    for (const float x : {0.0f, 0.5f, 1.0f}) send(348, std::array{x, 0.0f});
    EXPECT_TRUE(send(351, std::array{2.1f, 0.75f, 1.0f}));
    EXPECT_TRUE(send(355, std::array{1.1f, -0.5f}));
    EXPECT_TRUE(send(350, std::int32_t{0}));
    EXPECT_FALSE(send(350, std::int32_t{2}));
    const auto path = get<MorphBlock>(376);
    EXPECT_EQ(path.pointCount, 2);
    EXPECT_EQ((std::array{path.x[0], path.x[1], path.y[1], path.speeds[0]}), (std::array{0.5f, 0.75f, 1.0f, 0.25f}));
}

TEST_F(Root, TravelThatWentOnceStartsAgainWithItsSwitch) {
    const float from[] = {0, 0}, to[] = {1, 1};
    send(348, from);
    send(348, to);
    root->setParameter(AutoMorphMode, 0.75f);  // once
    root->setParameter(AutoMorphSpeed, 1);     // in a tenth of a second
    for (int round = 0; round < 2; ++round) {
        root->setParameter(AutoMorphOn, 1);
        render(1);
        EXPECT_LT(root->getParameter(MorphStateX), 0.2f);
        render(20);
        EXPECT_EQ(root->getParameter(MorphStateX), 1);
        root->setParameter(AutoMorphOn, 0);
        render(1);
    }
}

TEST_F(Root, UserMacroTakesOnlyWhatItCanMove) {
    for (const int byItself : {317, 357}) {
        for (int macro = 0; macro < 10; ++macro) root->setParameter(EasySpectralStyle + macro, 0.7f);
        root->setData(374, nullptr, 0);
        root->setData(byItself, nullptr, 0);
        EXPECT_EQ(root->synth().engine().userTarget(), -1) << byItself;
    }
    root->setData(374, nullptr, 0);
    for (const int parameter : {EasySpectralStyle + 2, MorphStateX + 0, Polyphony + 0, FreqDistDepth + 0})
        root->setParameter(parameter, 0.3f);
    EXPECT_EQ(root->synth().engine().userTarget(), FreqDistDepth);
    EXPECT_EQ(text(1057, &root->synth()), "Spectral Dist Depth");

    text(323, "Octaver");
    root->synth().setUserTarget(slotParameter(0, Main));
    text(323, "Detuned");
    EXPECT_EQ(text(1057, &root->synth()), "Detune");
    root->synth().setUserTarget(slotParameter(0, Adjust1 + 3));
    text(323, "Gain");
    EXPECT_EQ(text(1057, &root->synth()), "Slot 1 Control 4");
}

TEST_F(Root, ChanceBringsPreGainBackLikeTheGains) {
    root->synth().engine().setPreGain(0.1f);
    for (int i = 0; i < 50; ++i) root->setData(357, nullptr, 0);
    EXPECT_NEAR(root->synth().engine().preGain(), 1, 0.5f);
}

TEST_F(Root, MacrosAppliedForGoodLeaveTheSound) {
    text(323, "Lowpass Filter");
    root->setParameter(MorphSpectralStyle + 2, 0.8f);  // tone
    root->setParameter(EasySpectralStyle + 10, 0.6f);  // gain
    std::vector<float> before(220), after(220);
    int length = 0;
    std::memcpy(before.data(), root->synth().getData(1000, length), 880);
    EXPECT_NE(before[slotParameter(0, 0) - 27], root->getParameter(slotParameter(0, 0)));
    EXPECT_TRUE(root->setData(317, nullptr, 0));
    std::memcpy(after.data(), root->synth().getData(1000, length), 880);
    for (int i = 0; i < 220; ++i)
        if (i < 54 || i > 66) {
            EXPECT_FLOAT_EQ(after[i], before[i]) << i;
        }
    EXPECT_EQ(root->getParameter(MorphSpectralStyle + 2), 0.5f);
    EXPECT_NEAR(root->synth().engine().preGain(), 1.3183f, 1e-3f);
}

}  // namespace
