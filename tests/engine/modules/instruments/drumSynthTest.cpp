// The drum synthesizer: its sounds and their files, its notes and its cache.
#include <gtest/gtest.h>

#include <cmath>
#include <thread>

#include "engine/modules/instruments/drums/DrumLadderFilter.h"
#include "engine/modules/instruments/drums/drumSoundFiles.h"
#include "framework/keyedData.h"
#include "presets/madeContent.h"
#include "tests/engine/content/contentFiles.h"
#include "tests/engine/content/makeAudio.h"
#include "tests/engine/modules/instruments/playing.h"

namespace Zov::N4 {
namespace {

using Settings = std::vector<std::pair<std::string, float>>;
constexpr int second = 48000;

// As a patch gives it: only the values that are named, and no sound file on top of them.
std::string partWith(const Settings& settings) {
    std::string part = "<N4Part Type='DrumSynth'>";
    if (!settings.empty()) part += "<KOn>0</KOn><MK9On>0</MK9On>";
    for (const auto& [key, value] : settings) part += "<" + key + ">" + std::to_string(value) + "</" + key + ">";
    return part + "</N4Part>";
}

struct Drums : RunningModule {
    explicit Drums(const Settings& settings = {}, float rate = second) : RunningModule(partWith(settings), rate) {
        linkContent("drums", madeContent("drums"));
        poll();
    }
    std::vector<float> hit(int frames, int key = 48, int velocity = 100) {
        noteOn(key, velocity);
        noteOff(key);
        return render(frames)[0];
    }
    float get(std::string_view key) { return module->getParameter(indexOf(key)); }
    // Gives it a root of its own with this one sound, as the second kick.
    void loadOwn(const std::string& sound, const std::string& macros) {
        writeContent("own/Content/Kick/Trancy.zdss", sound);
        writeContent("own/Content/Kick/Trancy.zdsm", macros);
        tell(*module, 283, std::string("own/"));
        choose("Model", "Trancy");
        poll();
    }
};

struct Reports : kxObserver {
    explicit Reports(kxDSP& node) : proxy(&node, this) { proxy.attach(); }
    void notify(kxDSP*, int kind, int index, float, const void*, int) override { all.emplace_back(kind, index); }
    bool has(int kind, int index) const { return std::ranges::count(all, std::pair(kind, index)) > 0; }
    std::vector<std::pair<int, int>> all;
    kxDSPProxy proxy;
};

std::span<const float> stretch(const std::vector<float>& sound, double from, double seconds, double rate = second) {
    return std::span(sound).subspan(static_cast<std::size_t>(from * rate), static_cast<std::size_t>(seconds * rate));
}

// Its modulator is noise, so two hits are only the same when the second is a replay.
const Settings noisyMembrane = {{"MKtOn", 1}, {"MKtDecay", 0.2f}, {"MKtFM2", 0.3f}, {"MKtFM2ModShape", 1}};

TEST(DrumSynth, TheKickSettlesAtItsKeyAndDecaysEvenly) {
    for (const auto& [key, hertz] : {std::pair{48, 45.0}, {60, 90.0}, {100, 180.0}}) {
        const auto sound = Drums({{"KOn", 1}}).hit(3 * second / 2, key);
        EXPECT_NEAR(pitchOf(stretch(sound, 0.2, 1)), hertz, 0.25) << key;
        EXPECT_NEAR(levelDb(stretch(sound, 0.2, 0.2)) - levelDb(stretch(sound, 1.2, 0.2)), 40.7, 0.15) << key;
    }
}

TEST(DrumSynth, AMembraneHasItsPartialsAndTheRightOnesAreDetuned) {
    Drums drums({{"MKtOn", 1},
                 {"MKtFreq", 370 / 970.f},
                 {"MKtPitch", 0},
                 {"MKtSpectrum", 1},
                 {"MKtHarmWidth", 1},
                 {"MKtDecay", 1}});
    drums.noteOn(48);
    const auto sound = drums.render(second / 2);
    for (const auto& [left, right] : {std::pair{400.0, 400.0}, {650.2, 663.2}, {969.2, 949.8}, {2690.7, 2717.7}}) {
        EXPECT_GT(toneDb(sound[0], left, second), -52) << left;
        EXPECT_NEAR(toneDb(sound[0], left, second), toneDb(sound[1], right, second), 0.3) << left;
    }
    EXPECT_LT(toneDb(sound[0], 2717.7, second), -65);
}

TEST(DrumSynth, AClapHasItsCountOfGrains) {
    const auto sound = Drums({{"MGnOn", 1},
                              {"MGnGrainMode", 0},
                              {"MGnGrainSpeed", 0.3705f},
                              {"MGnGrainSpeedVari", 0},  // 20 Hz
                              {"MGnGrainSpeedEnvDepth", 0.34f},
                              {"MGnGrainDecay", 0},
                              {"MGnGrainSpeedDecay", 0},
                              {"MGnHold", 1}})
                           .hit(second / 2);
    for (int grain = 0; grain < 8; ++grain) {
        EXPECT_EQ(peakOf(stretch(sound, 0.05 * grain, 0.005)) > 0.01f, grain < 4) << grain;
        EXPECT_LT(peakOf(stretch(sound, 0.05 * grain + 0.03, 0.015)), 1e-4f) << grain;
    }
}

TEST(DrumSynth, NoiseKeepsItsLengthAtHighRates) {
    const auto secondsOfHat = [](float rate) {
        const auto sound = Drums({{"MGnOn", 1}, {"MGnSpektrum", 0.2f}, {"MGnDecay", 1}, {"MGnMidFreq", 1}}, rate)
                               .hit(static_cast<int>(rate));
        const auto last = std::find_if(sound.rbegin(), sound.rend(), [](float x) { return std::abs(x) > 1e-4f; });
        return static_cast<float>(sound.rend() - last) / rate;
    };
    EXPECT_NEAR(secondsOfHat(48000), 45061 / 1.2 / 48000, 0.03);  // its wave fades out
    EXPECT_NEAR(secondsOfHat(96000), secondsOfHat(48000), 0.005);
}

TEST(DrumSynth, AMembraneIsModulatedAsDeeplyAtHighRates) {
    const auto sideband = [](float rate) {  // of 400 Hz, modulated by 50
        const Settings modulated = {
            {"MKtOn", 1}, {"MKtFreq", 370 / 970.f}, {"MKtPitch", 0}, {"MKtFM", 0.07f}, {"MKtFMModFreq", 0}};
        return toneDb(Drums(modulated, rate).hit(static_cast<int>(rate / 2)), 450, rate);
    };
    EXPECT_NEAR(sideband(96000), sideband(48000), 0.2);
}

TEST(DrumSynth, DangerousCornersStayInBounds) {
    const Settings corners[] = {
        {{"MSm1On", 1}, {"MSm1Clip", 1}},
        {{"MSm1On", 1}, {"MSm1Clip", 1}, {"MSm1Release", 0}, {"MSm1ClipLPReso", 0}},
        {{"MSm1On", 1}, {"MSm1Clip", 1}, {"MSm1ClipLPFreq", 1}, {"MSm1FilterFreq", 1}},
        {{"MKtOn", 1},
         {"MKtFreq", 1},
         {"MKtFreqX10", 1},
         {"MKtFM", 1},
         {"MKtFM2", 1},
         {"MKtFM2ModFreq", 1},
         {"MKtFM2ModShape", 1}},
    };
    for (const Settings& corner : corners)
        for (const float rate : {22050.0f, 192000.0f})
            EXPECT_LT(peakOf(Drums(corner, rate).hit(10000, 72)), 10) << partWith(corner);
}

TEST(DrumLadderFilter, IsItsPlainStagesInARow) {
    const float w = 0.3f, away = (w - 0.366f) * (w - 0.366f);
    const float g = (1 + 0.8f * (1 - w)) * w, k = ((20 * away + 7) * away + 2.5f) * (1 - w) * 1.06f * 0.5f;
    const auto input = noise(500, 8);
    for (int tap = 0; tap < 6; ++tap) {
        DrumLadderFilter filter(static_cast<DrumLadderFilter::Tap>(tap), w, 0.5f, 0.75f);
        std::array<float, 5> y{};
        for (const float x : input[0]) {
            const auto old = y;
            const float u = std::clamp(0.3166368f * x - k * y[4], -2.0f, 2.0f);
            y[0] = u - u * u * u * 0.083333f;
            for (int i = 1; i < 5; ++i) y[i] += g * (y[i - 1] + old[i - 1] - 2 * y[i]);
            const float taps[] = {y[4], y[3], y[2], y[1], y[4] - y[2], y[1] - y[0]};
            ASSERT_NEAR(filter.next(Lanes{0, x})[1], 0.25f * x + 0.75f * taps[tap], 1e-4f) << tap;
        }
    }
}

TEST(DrumSynth, EverySoundOfTheKitSoundsAndEveryMacroBendsIt) {
    Drums drums;
    int sounds = 0;
    for (int category = 0; category < 8; ++category) {
        drums.set("Instrument", static_cast<float>(category) / 7);
        const kxParameterType& models = *drums->getParameterInfo(1)->type;
        for (int model = 0; model <= models.getStepCount(); ++model, ++sounds) {
            SCOPED_TRACE(std::to_string(category) + " " + models.getValueText(models.valueOfStep(model)));
            drums.set("Model", models.valueOfStep(model));
            drums.poll();
            const auto play = [&drums] {
                drums.reset();
                return drums.hit(second / 3);
            };
            const auto plain = play();
            EXPECT_GT(peakOf(plain), 0.2f);
            EXPECT_LT(peakOf(plain), 1);
            for (int macro = 8; macro < 16; ++macro) {
                const auto bends = [&](float knob) { return drums->setParameter(macro, knob), play() != plain; };
                EXPECT_TRUE(bends(1) || bends(0)) << askText(*drums, 1040 + macro - 8);
                drums->setParameter(macro, 0.5f);
            }
        }
    }
    EXPECT_EQ(sounds, 54);
}

TEST(DrumSynth, HitsAreAlikeHoweverTheirNotesEnd) {
    const std::function<void(Drums&)> endings[] = {
        [](Drums& drums) { drums.midi(MidiEvent::NoteOff, 48, 0x80); },
        [](Drums& drums) { drums.midi(MidiEvent::NoteOff, 48, 64); },
        [](Drums& drums) { drums.midi(MidiEvent::Controller, MidiController::AllNotesOff, 0); },
        [](Drums& drums) { drums.reset(); },
    };
    for (const auto& end : endings) {
        Drums drums({{"MK9On", 1}});
        MidiEvent hit = midiMessage(MidiEvent::Hit, 48, 100);
        hit.gain = 1;
        std::vector<double> levels;
        for (int i = 0; i < 5; ++i) {
            drums.midi(hit);
            levels.push_back(levelDb(stretch(drums.render(second / 2)[0], 0.01, 0.4)));
            end(drums);
            EXPECT_NEAR(levels.back(), levels.front(), 0.1);
        }
        EXPECT_GT(levels.front(), -30);
        hit.start = -0.5f;
        drums.reset();
        drums.midi(hit);
        EXPECT_EQ(peakOf(drums.render(1000)), 0) << "it came too late";
    }
}

TEST(DrumSynth, AKeyStruckWhileAnotherIsHeldGlidesTheKick) {
    Drums drums({{"MK9On", 1}, {"MK9Decay", 1}});
    drums.noteOn(48);
    drums.render(second / 2);
    drums.noteOn(60);
    EXPECT_NEAR(pitchOf(stretch(drums.render(second / 2)[0], 0.1, 0.4)), 90, 0.3);
    EXPECT_EQ(drums.instance->context().voices->activeCount(), 1);
}

TEST(DrumSynth, EveryKickOfADrumSequencerSounds) {
    RunningModule beat("<N4Part Type='SimpleDrumSequencer' Children='1'><Solo1>1</Solo1><Solo2>1</Solo2></N4Part>" +
                       partWith({{"MK9On", 1}, {"MK9Decay", 0}, {"MK9Hold", 0}}));
    linkContent("drums", madeContent("drums"));
    beat.poll();
    for (const int key : {36, 36, 60, -1, -1}) {  // a pad twice, then three beats of the first pattern
        if (key > 0) beat.noteOn(key);
        EXPECT_GT(peakOf(stretch(beat.render(second / 2)[0], 0.01, 0.02)), 0.01f) << beat.now;
    }
}

TEST(DrumSynth, AKeyThatComesUpUnderAnotherHitIsNoLongerHeld) {
    Drums drums({{"MK9On", 1}, {"MK9Decay", 0}, {"MK9Hold", 0}, {"MKtDecay", 1}});
    drums.noteOn(48);
    drums.render(second / 2);
    drums.set("MK9On", 0);
    drums.set("MKtOn", 1);
    drums.hit(100, 50);
    drums.noteOff(48);
    drums.set("MK9On", 1);
    drums.set("MKtOn", 0);
    EXPECT_GT(peakOf(stretch(drums.hit(second / 10), 0.03, 0.02)), 0.01f);
    EXPECT_LT(peakOf(stretch(drums.render(second / 2)[0], 0.4, 0.1)), 1e-4f);
}

TEST(DrumSynth, ReplaysAHitUntilAnythingChanges) {
    Drums drums(noisyMembrane);
    const auto first = drums.hit(second);
    EXPECT_EQ(drums.hit(second), first);
    EXPECT_NEAR(levelDb(drums.hit(second, 48, 50)), levelDb(first) - 12.04, 0.01);
    EXPECT_NE(drums.hit(second, 49), first);
    const auto again = drums.hit(second);
    drums.set("MKtReserved2", 1);
    EXPECT_NE(drums.hit(second), again);
}

TEST(DrumSynth, TheIdleCallFinishesARecordingThatWasChoked) {
    Drums drums(noisyMembrane);
    const auto whole = drums.hit(second);
    drums.reset();
    drums.hit(1001);
    drums.hit(second);
    for (int i = 0; i < 24; ++i) drums.poll();
    EXPECT_EQ(drums.hit(second), whole);
}

TEST(DrumSynth, ARecordingThatWasCutShortIsNotReplayed) {
    const std::function<void(Drums&)> cuts[] = {
        [](Drums& drums) { drums.midi(MidiEvent::Controller, MidiController::AllNotesOff, 0); },
        [](Drums& drums) { drums.patch->freeAllVoices(); },
    };
    for (const auto& cut : cuts) {
        Drums drums({{"KOn", 1}, {"KDecay", 0}});
        const auto whole = drums.hit(second);
        drums.reset();
        drums.hit(100);
        cut(drums);
        drums.render(1000);
        EXPECT_EQ(drums.hit(second), whole);
    }
}

TEST(DrumSynth, AChokedReplayFadesOutWhileTheNextHitIsRecorded) {
    Drums drums({{"KOn", 1}, {"KDecay", 0}, {"KHold", 0}});
    const auto whole = drums.hit(second);
    drums.hit(100);
    drums.set("KLevel", 0);
    const auto fade = drums.hit(512);
    for (const int i : {0, 50, 300}) EXPECT_NEAR(fade[i], whole[100 + i] * std::pow(0.99, i), 1e-5) << i;
}

TEST(DrumSynth, WithoutOneshotEachHitHasItsRelease) {
    Drums drums({{"MKtOn", 1}, {"MKtDecay", 0.4f}, {"MKtRelease", 0.5f}, {"Oneshot", 0}});
    drums.noteOn(48);
    const auto held = drums.render(2 * second)[0];
    for (int i = 0; i < 2; ++i) {
        const auto released = drums.hit(second);
        EXPECT_NEAR(levelDb(stretch(held, 0.1, 0.01)) - levelDb(stretch(released, 0.1, 0.01)), 12.1, 0.5);
    }
}

TEST(DrumSynth, ARecordedHitEndsAfterTenSeconds) {
    Drums drums({{"KOn", 1}, {"KDecay", 1}}, 22050);
    drums.noteOn(48);
    EXPECT_NEAR(static_cast<double>(drums.ringOut(12 * 22050)[0].size()), 10 * 22050, 1024);
}

TEST(DrumSynth, ThreadsShareTheCacheAndTheWaves) {
    Drums drums({{"MGnOn", 1}, {"MGnHold", 0}, {"MGnDecay", 0.1f}});
    const auto whole = drums.hit(second / 8);
    std::atomic<bool> done{false};
    std::thread idle([&] {
        for (int i = 1; !done; ++i) {
            if (i % 100 == 0) tell(*drums, 283, std::string("drums/"));
            drums.poll();
        }
    });
    for (int i = 0; i < 100; ++i) {
        if (i % 2) drums.set("MGnUnused", 0);
        drums.hit(50 + i);
        drums.hit(second / 8);
        EXPECT_EQ(drums.hit(second / 8), whole);
    }
    done = true;
    idle.join();
}

TEST(DrumSynth, LoadsASoundWithItsMacrosAndPitch) {
    Drums drums;
    drums.set("Velo", 0);
    Reports reports(*drums);
    drums.loadOwn("Param 28: 1\nParam 30: 0.9\r\nParam 29: 7\nParam 31: nan\nParam -16: 1\nParam 999: 1\nnonsense",
                  "ParamOffset\t16\nMacro\t1\tParam\t30\t0.2\t0.6\t0\tDef\t0.5\tTune\nPitch\t30\n"
                  "ParamOffset\t0\nMacro\t0\tParam\t8\t0\t1\t0\tDef\t0.1\tItself\nPitch\t5000\n");
    const Settings expected = {{"KOn", 0},        {"MKtOn", 1},      {"MKtLevel", 1}, {"MKtFreqX10", 0},
                               {"MKtFreq", 0.4f}, {"Instrument", 0}, {"Velo", 1},     {"Macro1", 0.5f}};
    for (const auto& [key, value] : expected) EXPECT_FLOAT_EQ(drums.get(key), value) << key;
    EXPECT_EQ(askText(*drums, 1040), "");
    EXPECT_EQ(askText(*drums, 1041), "Tune");
    EXPECT_EQ(askText(*drums, 1050), "Ab + 11 cents");
    EXPECT_TRUE(reports.has(kxObserver::DataChanged, 1050));
    EXPECT_EQ(ask<bool>(*drums, 282), true);
    EXPECT_EQ(ask<bool>(*drums, 282), false);

    drums.set("MKtFreq", 410 / 970.0f);
    EXPECT_EQ(askText(*drums, 1050), "A");
    drums.set("MKtFreqX10", 1);
    EXPECT_EQ(askText(*drums, 1050), "Db - 14 cents");  // 4400 Hz
    EXPECT_TRUE(reports.has(kxObserver::ParameterChanged, drums.indexOf("MKtFreq")));
    EXPECT_EQ(Drums()->getParameterInfo(drums.indexOf("MKtFreq"))->type->realValue(1), 1000);

    drums.choose("Velo2Target", "Param 2");
    drums.set("Velo2", 1);
    reports.proxy.detach();
    for (const auto& [velocity, value] : {std::pair{127, 0.6f}, {102, 0.406f}, {1, 0.2f}}) {
        drums.hit(10, 48, velocity);
        EXPECT_NEAR(drums.get("MKtFreq"), value, 0.001f) << velocity;
    }

    drums.choose("Model", "Ninish");  // this root hasn't got it
    drums.poll();
    EXPECT_EQ(drums.get("MKtOn"), 1);
    EXPECT_EQ(askText(*drums, 1041), "");
}

TEST(DrumMacros, FollowTheirCurvesAndTakeSevenTargets) {
    std::string text;
    for (int curve = 0; curve < 8; ++curve)
        text += "Macro\t7\tParam\t20\t0.2\t1\t" + std::to_string(curve) + "\tDef\t0\t" + std::string(40, 'a' + curve) +
                "\n";
    const MacroSlot slot = DrumMacros::parse(text + "Macro\t8\tParam\t20\t0\t1\t0\tDef\t0\tNinth").slots[7];
    ASSERT_EQ(slot.targets.size(), 7u);
    EXPECT_EQ(slot.name, std::string(31, 'a'));
    const float expected[][2] = {{0.4f, 0.8f}, {0.6f, 1}, {0.2f, 0.6f}, {0.55f, 0.95f}, {0, 0}};
    for (int curve = 0; curve < 5; ++curve) {
        EXPECT_FLOAT_EQ(slot.targets[curve].valueAt(0.25f), expected[curve][0]) << curve;
        EXPECT_FLOAT_EQ(slot.targets[curve].valueAt(0.75f), expected[curve][1]) << curve;
    }
}

TEST(DrumSynth, ASavedSoundKeepsItsValuesAndGetsItsMacros) {
    Drums saved, opened;
    saved.choose("Instrument", "Snare");
    saved.choose("Model", "Ringy");
    saved.poll();
    for (const char* key : {"Macro2", "Velo", "Velo2", "Velo2Target", "MKtFreq"}) saved.set(key, 0.25f);
    opened.load(saved.save());
    opened.poll();
    EXPECT_EQ(opened.save(), saved.save());
    EXPECT_EQ(askText(*opened, 1041), "Decay");

    Reports reports(*opened);
    opened.choose("Instrument", "Clap");
    opened.poll();
    EXPECT_TRUE(reports.has(kxObserver::ParameterChanged, 1));
    EXPECT_EQ(opened->getParameterInfo(1)->type->getValueText(opened.get("Model")), "Noisy");
    EXPECT_EQ(saved->getParameterInfo(1)->type->getValueText(1), "Bandpass");
    EXPECT_EQ(opened.get("MKtOn"), 0);
    EXPECT_EQ(opened.get("Macro2"), 0.5f);

    RunningModule named("<N4Part Type='DrumSynth'><Model>1</Model><Velo>0</Velo><Macro1>1</Macro1></N4Part>");
    named.poll();
    EXPECT_EQ(named->getParameter(1), 1);
    EXPECT_EQ(named.shown("Velo"), "0%");
    EXPECT_EQ(named.shown("MKtFreq"), "78.0Hz") << "54 Hz, tuned up by the macro";
    EXPECT_EQ(named->getParameter(named.indexOf("MKtOn")), 1);

    for (const char* order :
         {"<Instrument>0.14</Instrument><Model>1</Model>", "<Model>1</Model><Instrument>0.14</Instrument>"}) {
        RunningModule snare("<N4Part Type='DrumSynth'>" + std::string(order) + "</N4Part>");
        snare.poll();
        EXPECT_EQ(snare->getParameter(1), 1) << order;
    }
}

TEST(DrumSynth, ItsChunkCarriesThePathAndMarksTheSoundAsRestored) {
    Drums first, next;
    EXPECT_EQ(askText(*first, 1030), "Default");
    EXPECT_TRUE(tell(*first, 1031, "kits\\" + std::string(300, 'x')));
    const auto chunk = askBytes(*first, DataKey::State);
    ASSERT_EQ(chunk.size(), 260u);
    next.set("Model", 1);
    EXPECT_TRUE(next->setData(DataKey::AlternativeState, chunk.data(), 260));
    EXPECT_EQ(askText(*next, 1030), std::string(250, 'x'));
    next.set("Instrument", 1);
    next.poll();
    EXPECT_EQ(next.get("Model"), 1);
}

TEST(DrumSynth, OneWaveThatDoesNotFitLeavesOnlyTheMembranes) {
    const AudioLayout misfits[] = {{.channels = 2, .frames = 45060},
                                   {.channels = 1, .frames = 91000},
                                   {.bits = 32, .isFloat = true, .channels = 2, .frames = 45061}};
    for (const auto& wave : std::filesystem::directory_iterator(madeContent("drums/Noises")))
        if (const std::string name = wave.path().filename(); name != "OP07.wav")
            linkContent("odd/Noises/" + name, wave.path());
    const auto sounds = [](const char* key) {
        RunningModule drums(partWith({{key, 1}}));
        tell(*drums, 283, std::string("odd/"));
        drums.noteOn(48);
        return peakOf(drums.render(1000)) > 0;
    };
    for (const AudioLayout& layout : misfits) {
        writeContent("odd/Noises/OP07.wav", makeAudio(layout, [](int, int) { return 0.5; }));
        EXPECT_FALSE(sounds("KOn"));
        EXPECT_TRUE(sounds("MKtOn"));
    }
    writeContent("odd/Noises/OP07.wav", makeAudio({.channels = 2, .frames = 45061}, [](int, int) { return 0.5; }));
    EXPECT_TRUE(sounds("KOn"));
}

}  // namespace
}  // namespace Zov::N4
