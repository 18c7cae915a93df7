// The test tone, the FM synthesizer, the string, the organ, the scratch player and the input synthesizer.
#include <gtest/gtest.h>

#include <cmath>
#include <numbers>

#include "engine/core/patchParameters.h"
#include "engine/modules/instruments/players/PlayerContent.h"
#include "engine/modules/instruments/scratch/ScratchCurve.h"
#include "framework/keyedData.h"
#include "presets/madeContent.h"
#include "tests/engine/content/contentFiles.h"
#include "tests/engine/content/makeAudio.h"
#include "tests/engine/modules/instruments/playing.h"

namespace Zov::N4 {
namespace {

constexpr int second = 48000;

std::string sineFile(double hertz, int frames) {
    const std::string name = "sine" + std::to_string(static_cast<int>(hertz)) + ".wav";
    writeContent(name, makeAudio({.rate = second, .frames = frames}, [=](int i, int) {
                     return 0.5 * std::sin(2 * std::numbers::pi * hertz * i / second);
                 }));
    return name;
}

std::string burstFile() {
    const auto burst = noise(second / 200)[0];
    writeContent("burst.wav",
                 makeAudio({.rate = second, .frames = second / 200}, [&](int i, int) { return burst[i]; }));
    return "burst.wav";
}

std::string wheelsFile() {
    return madeContent("tonewheels/organ.bin");
}

std::vector<float> settled(RunningModule& module, int frames = second / 4) {
    module.render(second / 10);
    return module.render(frames)[0];
}

TEST(TestSynth, PlaysOnlyTheEnginesNoteStarts) {
    RunningModule synth("TestSynth");
    MidiEvent sequenced = hit(69), plain = midiMessage(MidiEvent::NoteOn, 69, 127);
    EXPECT_FALSE(synth->midiIn(sequenced));
    EXPECT_TRUE(synth->midiIn(plain));
    EXPECT_EQ(peakOf(synth.render(512)), 0);
    EXPECT_EQ(ask<std::int32_t>(*synth, fourCharCode("nRen")), 1);

    synth.noteOn(69, 127);
    const auto tone = synth.render(second / 4)[0];
    EXPECT_NEAR(pitchOf(tone), 440, 0.01);
    EXPECT_NEAR(peakOf(tone), 0.62, 0.005);
    synth->midiIn(plain);
    EXPECT_LE(synth.ringOut(second)[0].size(), 2048u);

    MidiEvent high = midiMessage(MidiEvent::NoteStart, 127, 127);
    high.gain = 1;
    high.transposition = 24;
    synth.midi(high);
    EXPECT_LT(peakOf(synth.render(second / 4)), 0.63f);
}

TEST(TestSynth, TellsOfItsBlocksInTheIdleCall) {
    struct Counter : kxObserver {
        void notify(kxDSP*, int kind, int key, float, const void*, int) override {
            count += kind == DataChanged && key == fourCharCode("nRen");
        }
        int count = 0;
    } counter;
    RunningModule synth("TestSynth");
    kxDSPProxy proxy(&*synth, &counter);
    proxy.attach();
    synth.render(2048);
    EXPECT_EQ(counter.count, 0);
    synth.poll();
    synth.poll();
    EXPECT_EQ(counter.count, 1);
}

TEST(FMSynth, ABellDiesAwayOnASteadyTone) {
    RunningModule synth("FMSynth");
    synth.noteOn(57, 127);
    const auto sound = synth.render(second)[0];
    const auto part = [&sound](int first) { return std::span(sound).subspan(first, second / 20); };
    EXPECT_GT(toneDb(part(0), 15 * 220, second), toneDb(part(second / 2), 15 * 220, second) + 20);
    EXPECT_NEAR(levelDb(part(second / 2)), levelDb(part(second * 9 / 10)), 0.05);
    EXPECT_GT(toneDb(part(second / 2), 3 * 220, second), -30);

    synth.set("M1Ratio", 0);
    const auto carrier = settled(synth);
    EXPECT_NEAR(pitchOf(carrier), 220, 0.01);
    EXPECT_LT(toneDb(carrier, 3 * 220, second), -50);
}

TEST(FMSynth, TheHighestKeysStayInBounds) {
    RunningModule synth("FMSynth");
    for (int key = 103; key < 128; ++key) {
        synth.reset();
        synth.noteOn(key, 127);
        EXPECT_LE(peakOf(synth.render(second / 10)), 1) << key;
    }
}

TEST(SmallInstruments, AllNotesOffReleasesThoughItIsNotTaken) {
    for (const std::string type : {"FMSynth", "PhysicalModel"}) {
        RunningModule synth(type);
        if (type == "PhysicalModel") synth.setText("Content", burstFile());
        synth.midi(hit(60, 127));
        EXPECT_GT(peakOf(synth.render(1000)), 0.01f) << type;
        MidiEvent off = midiMessage(MidiEvent::Controller, MidiController::AllNotesOff, 0);
        EXPECT_FALSE(synth->midiIn(off));
        EXPECT_LT(synth.ringOut(second)[0].size(), second / 2u) << type;
    }
}

TEST(SmallInstruments, SoundAlikeAtHighRates) {
    for (const std::string type : {"FMSynth", "PhysicalModel", "ElectricPianoModel"}) {
        const auto harmonics = [&type](float rate) {
            Played synth(type, {}, rate);
            if (type == "PhysicalModel") synth.setText("Content", burstFile());
            synth.noteOn(type == "ElectricPianoModel" ? 84 : 60);
            synth.hear(1.5);
            const auto sound = synth.hear(0.25);
            std::array<double, 5> levels;
            for (int i = 0; i < 5; ++i) levels[i] = toneDb(sound, (i + 1) * hertzOfNote(60), rate);
            return levels;
        };
        const auto usual = harmonics(48000);
        for (const float rate : {96000, 192000})
            for (int i = 0; i < 5; ++i) EXPECT_NEAR(harmonics(rate)[i], usual[i], 2) << type << ' ' << rate << ' ' << i;
    }
}

TEST(PhysicalModel, IsInTuneWithinACent) {
    RunningModule string("PhysicalModel");
    ASSERT_TRUE(string.setText("Content", burstFile()));
    for (int key = 24; key <= 96; key += 6) {
        string.reset();
        string.noteOn(key, 127);
        const auto sound = string.render(key < 60 ? second : second / 4)[0];
        const auto levelAt = [&](double cents) {
            return toneDb(std::span(sound).subspan(480), hertzOfNote(key + cents / 100), second);
        };
        EXPECT_GT(levelAt(0), std::max(levelAt(-2), levelAt(2))) << key;  // so the peak is nearer to 0 than to those
    }
}

TEST(PhysicalModel, NeverRunsAway) {
    struct Case {
        std::string file;
        int key;
        float damping, inharmonic, bound;
    };
    for (const Case& test :
         {Case{burstFile(), 112, 0, 0, 1}, {burstFile(), 60, 0.95f, 1, 2}, {sineFile(440, 2 * second), 69, 1, 0, 6}}) {
        RunningModule string("PhysicalModel");
        string.setText("Content", test.file);
        string.set("Damping", test.damping);
        string.set("Inharmonic", test.inharmonic);
        string.noteOn(test.key, 127);
        const float peak = peakOf(string.render(2 * second));
        EXPECT_GT(peak, 0.01f) << test.key;
        EXPECT_LT(peak, test.bound) << test.key;
    }
}

TEST(SmallInstruments, RememberAMissingFileAndTakeItsReplacement) {
    struct Case {
        const char* type;
        std::string file;
        bool keepsTheOld;
    };
    for (const Case& test : {Case{"PhysicalModel", burstFile(), false},
                             {"Scratcher", sineFile(1000, second), true},
                             {"TonewheelOrgan", wheelsFile(), true}}) {
        SCOPED_TRACE(test.type);
        RunningModule player(test.type);
        const auto sounds = [&player] {
            player.reset();
            player.noteOn(60);
            const float peak = peakOf(player.render(second / 10));
            player.poll();
            return peak > 0.01f;
        };
        EXPECT_FALSE(sounds());
        EXPECT_TRUE(player.setText("Content", test.file));
        EXPECT_TRUE(sounds());
        EXPECT_FALSE(player.setText("Content", "gone.wav"));
        EXPECT_EQ(sounds(), test.keepsTheOld);
        EXPECT_NE(player.save().find("gone.wav"), std::string::npos);

        FileRecord* missing = nullptr;
        appendFileRecords(&missing, *player.patch, PatchKey::MissingFiles);
        ASSERT_TRUE(missing);
        EXPECT_STREQ(missing->path, "gone.wav");
        freeFileRecords(missing);

        EXPECT_TRUE(tell(*player.patch, PatchKey::FileReplaced, FileChange{"gone.wav", test.file.c_str()}));
        EXPECT_TRUE(sounds());
        EXPECT_TRUE(tell(*player.patch, PatchKey::FileRemoved, FileChange{test.file.c_str(), nullptr}));
        EXPECT_FALSE(sounds());
    }
}

TEST(PhysicalModel, ANotePlaysOnFromAFileThatIsReplaced) {
    RunningModule changed("PhysicalModel"), kept("PhysicalModel");
    for (RunningModule* string : {&changed, &kept}) {
        string->setText("Content", sineFile(300, second));
        string->noteOn(60);
    }
    changed.setText("Content", burstFile());
    for (int i = 0; i < 4; ++i) {
        EXPECT_EQ(changed.render(512), kept.render(512));
        changed.poll();
    }
}

TEST(TonewheelOrgan, DrawbarsAddTheirWheelsThreeDecibelsAStep) {
    RunningModule organ("TonewheelOrgan");
    ASSERT_TRUE(organ.setText("Content", wheelsFile()));
    organ.set("Drawbar3", 0);
    organ.noteOn(57);
    const int intervals[] = {-12, 7, 0, 12, 19, 24, 28, 31, 36};
    for (int bar = 0; bar < 9; ++bar) {
        organ->setParameter(bar, 1);
        const auto full = settled(organ);
        EXPECT_NEAR(pitchOf(full) / hertzOfNote(57 + intervals[bar]), 1, 0.0003) << bar;
        organ->setParameter(bar, 6 / 8.0f);
        EXPECT_NEAR(levelDb(full) - levelDb(settled(organ)), 6, 0.1) << bar;
        organ->setParameter(bar, 0);
    }
    organ.set("Drawbar9", 1);
    organ.noteOff(57);
    organ.noteOn(93);
    EXPECT_NEAR(pitchOf(settled(organ)), hertzOfNote(117), 2) << "beyond the highest wheel it falls back by octaves";
}

TEST(TonewheelOrgan, KeepsItsPitchAtEveryRateAndFollowsThePatch) {
    RunningModule organ("TonewheelOrgan", 44100);
    organ.setText("Content", wheelsFile());
    organ.patch->setParameter(PatchParameter::Octave, patchParameters[PatchParameter::Octave].type->valueOfStep(1));
    for (const float rate : {44100.0f, 96000.0f, 22050.0f}) {
        organ.setSampleRate(rate);
        organ.noteOn(69);
        EXPECT_NEAR(pitchOf(settled(organ), rate), 880, 0.3) << rate;
    }
    organ.midi(MidiEvent::PitchBend, 0, 0);
    EXPECT_NEAR(pitchOf(settled(organ, second), 22050), 0.01 * hertzOfNote(79), 0.02);
}

TEST(TonewheelOrgan, KeysClickOnlyWhenAskedToAndLeakageNeedsNone) {
    const auto beginning = [](float click) {
        RunningModule organ("TonewheelOrgan");
        organ.setText("Content", wheelsFile());
        organ.set("KeyClick", click);
        organ.noteOn(93);
        const auto sound = organ.render(480)[0];
        EXPECT_NEAR(peakOf(std::span(sound).subspan(240)), 0.065, 0.003);

        organ.set("Leakage", 1);
        organ.midi(MidiEvent::Controller, MidiController::AllNotesOff, 0);
        EXPECT_NEAR(toneDb(settled(organ, second), 1760, second), -50.6, 0.7);
        return peakOf(std::span(sound).first(24));
    };
    EXPECT_LT(beginning(0), 0.007f);
    EXPECT_GT(beginning(1), 0.06f);
}

TEST(TonewheelOrgan, RefusesWheelsThatLieOutsideTheirFile) {
    const auto file = [](float logRate, std::int32_t start, std::int32_t length) {
        std::string bytes = little(0) + little(logRate) + little(0.0);
        for (const std::int32_t word : {start, length})
            for (int group = 0; group < 12; ++group) bytes += little(word);
        static int count = 0;
        return writeContent(std::to_string(++count) + ".bin", bytes + std::string(32, '\x7F'));
    };
    RunningModule organ("TonewheelOrgan");
    for (const std::string& bad : {file(0, 56, 24), file(0, -8, 16), file(0, 56, 0), file(0, 56, 12),
                                   file(0, INT32_MAX, 8), file(NAN, 56, 16), file(100, 56, 16)})
        EXPECT_FALSE(organ.setText("Content", bad)) << bad;
    EXPECT_TRUE(organ.setText("Content", file(60, 56, 16)));
    organ.noteOn(60);
    EXPECT_LT(peakOf(organ.render(512)), 1);
}

TEST(Scratcher, TheRecordMovesWithTheCurve) {
    struct Case {
        const char* key;
        float value;
        int velocity;
        double hertz, seconds;
    };
    const std::string file = sineFile(1000, 9 * second);
    for (const Case& test : {Case{"Start", 0, 64, 1000, 2},
                             {"Speed", 1, 64, 1000, 0.7071},
                             {"Pitch", 1, 64, 4000, 2},
                             {"VelPitch", 1, 96, 2000, 2}})
        for (const double tempo : {120, 240}) {
            SCOPED_TRACE(test.key);
            RunningModule record("Scratcher");
            record.setTempo(tempo);
            record.setText("Content", file);
            ASSERT_TRUE(record.setText("Pos_010", "2\n0, 0, 0\n4, 4, 0"));
            record.set(test.key, test.value);
            record.noteOn(10, test.velocity);
            EXPECT_EQ(peakOf(record.render(512)), 0) << "without a fader curve";
            ASSERT_TRUE(record.setText("Fade010", "1\n0, 1, 0"));
            record.noteOn(10, test.velocity);
            const int length = static_cast<int>(test.seconds * 120 / tempo * second);
            EXPECT_NEAR(pitchOf(record.render(length - 480)[0]), test.hertz, 0.5);
            EXPECT_GT(peakOf(record.render(480)), 0.2f);
            EXPECT_LT(peakOf(settled(record, 480)), 1e-4f) << "the hand has stopped";
        }
}

TEST(Scratcher, HasThreeGesturesThatAnyNoteOffEnds) {
    RunningModule record("Scratcher");
    record.setText("Content", sineFile(1000, second));
    for (const int key : {60, 61, 62, 64}) {
        record.reset();
        record.noteOn(key);
        EXPECT_EQ(peakOf(record.render(second / 4)) > 0.1f, key != 61) << key;
        record.noteOff(0);
        EXPECT_LT(record.ringOut(second)[0].size(), second / 5u);
    }
    EXPECT_EQ(askText(*record, record.indexOf("Name062")), "Scratch 2");
    EXPECT_TRUE(
        askText(*record, record.indexOf("Pos_060")).starts_with("22\n0.0, 0.0011, 0.0\r\n0.1575, 0.1383, 0.0074\r\n"));
    EXPECT_TRUE(askText(*record, record.indexOf("Fade064")).ends_with("\r\n1.8163, 1.0, 0.0\r\n0.0, 0.0, 0.0"));
}

TEST(ScratchCurve, BendsBetweenItsPointsAndKeepsOnlyNumbers) {
    const auto curve = ScratchCurve::parse("3.2\n0,1,0\r\n\t2, 3, 4\n4, nan, 1e39");
    EXPECT_EQ(curve->text(), "3\n0.0, 1.0, 0.0\r\n2.0, 3.0, 4.0\r\n4.0, 0.0, 0.0");
    int segment = 0;
    EXPECT_EQ(curve->valueAt(1, segment), 3);
    EXPECT_EQ(curve->valueAt(3, segment), 1.5);
    EXPECT_EQ(curve->valueAt(4, segment), std::nullopt);
    for (const char* text : {"", "0", "10001", "nan"}) EXPECT_FALSE(ScratchCurve::parse(text)) << text;
}

TEST(Scratcher, TakesABlockOverOnlyWhenItIsSound) {
    struct Change {
        std::int32_t slot, side;
        void* block;
    };
    RunningModule record("Scratcher");
    const std::string bytes = little(1) + little(0.0f) + little(0.5f) + little(0.0f);
    auto* const block = static_cast<std::int32_t*>(std::memcpy(std::malloc(16), bytes.data(), 16));
    for (const Change& bad : {Change{-1, 0, block}, {128, 0, block}, {5, 2, block}, {5, 1, nullptr}})
        EXPECT_FALSE(tell(*record, 392, bad));
    *block = 0;
    EXPECT_FALSE(tell(*record, 392, Change{5, 1, block}));
    *block = 1;
    EXPECT_TRUE(tell(*record, 392, Change{5, 1, block}));
    EXPECT_EQ(askText(*record, record.indexOf("Fade005")), "1\n0.0, 0.5, 0.0");
    EXPECT_EQ((ask<std::array<const void*, 256>>(*record, 391).value()[11]), block);
}

// The rig's signal stands before the module too; this is what the module adds to it.
StereoSignal added(RunningModule& synth, const StereoSignal& input) {
    StereoSignal output = synth.process(input);
    for (int side = 0; side < 2; ++side)
        for (std::size_t i = 0; i < input[side].size(); ++i) output[side][i] -= input[side][i];
    return output;
}

StereoSignal constant(int frames, float left, float right) {
    return {std::vector(frames, left), std::vector(frames, right)};
}

TEST(AudioInputSynth, RingsAtTheNoteAndFollowsTheWheel) {
    RunningModule synth("AudioInputSynth");
    synth.set("Thru", 0);
    synth.choose("Mode", "Ring");
    synth.reset();
    synth.noteOn(69, 127);
    const auto ring = added(synth, constant(second / 4, 1, 1))[0];
    EXPECT_NEAR(pitchOf(ring), 440, 0.02);
    EXPECT_NEAR(peakOf(ring), 0.5, 0.02);
    synth.midi(MidiEvent::PitchBend, 0, 0);
    EXPECT_NEAR(pitchOf(added(synth, constant(second / 4, 1, 1))[0]), hertzOfNote(67), 0.1);

    synth.set("Pitch", 1);
    synth.noteOn(127, 127);
    EXPECT_LT(peakOf(added(synth, constant(second / 4, 1, 1))), 1.1f);
}

TEST(AudioInputSynth, GatesAndResonates) {
    for (const auto& [mode, hertz, gainDb] :
         {std::tuple{"Gate", 440, -6.0}, {"Reso", 440, 28.0}, {"Reso", 880, -15.5}}) {
        RunningModule synth("AudioInputSynth");
        synth.set("Thru", 0);
        synth.choose("Mode", mode);
        synth.reset();
        EXPECT_EQ(peakOf(added(synth, sine(512, hertz))), 0);
        synth.piece = 100;
        synth.noteOn(69, 127);
        const auto sound = added(synth, sine(2 * second, hertz, 0.1f))[1];
        EXPECT_NEAR(toneDb(std::span(sound).last(second / 4), hertz, second) + 20, gainDb, 0.3) << mode << hertz;
    }
}

TEST(AudioInputSynth, PassesItsChosenInputUntilThePatchIsDisabled) {
    RunningModule synth("AudioInputSynth");
    for (const auto& [input, left, right] : {std::tuple{"Left", 1, 1}, {"Right", 2, 2}, {"Stereo", 1, 2}}) {
        synth.choose("Input", input);
        EXPECT_EQ(added(synth, constant(64, 1, 2)), constant(64, left, right)) << input;
    }
    synth.set("Thru", 1);
    const auto rising = added(synth, constant(2048, 1, 1))[0];
    for (int i = 1; i < 2048; ++i) ASSERT_NEAR(rising[i] - rising[i - 1], 0.001, 0.00101) << i;

    synth.patch->setParameter(PatchParameter::Disabled, 1);
    synth.render(second);
    synth.patch->setParameter(PatchParameter::Disabled, 0);
    synth.set("Thru", 0.5f);
    EXPECT_EQ(peakOf(added(synth, noise(512))), 0);
}

TEST(AudioInputSynth, MetersItsNoiseWhichEndsWithoutAnInput) {
    kxStreamInfo stream;
    N4Instance instance(nullptr, nullptr, &stream);
    kxDSP& synth =
        *instance.createPatch(parseXml("<N4Patch><N4Part Type='AudioInputSynth'/></N4Patch>").value())->part(0);
    const auto peakWith = [&](float input) {
        synth.setParameter(3, input);
        StereoSignal out = silence(2048);
        float* const channels[] = {out[0].data(), out[1].data()};
        int flags = zovPlugin::ProcessFlags::ClearOutputs;
        instance.process(nullptr, channels, 2048, flags, 0);
        return peakOf(out);
    };
    EXPECT_NEAR(peakWith(1), 0.25, 0.01);
    const float meter = ask<float>(synth, 14).value();
    EXPECT_NEAR(meter, 1 + 0.1 * std::log(0.25), 0.01);
    EXPECT_NEAR(ask<float>(synth, 14).value(), meter + 0.1 * std::log(0.5), 1e-5);
    EXPECT_EQ(peakWith(0), 0);
}

TEST(AudioInputSynth, AChordReleasesTheOneBeforeButNotItself) {
    RunningModule synth("AudioInputSynth");
    for (const int root : {60, 65}) {
        for (const int interval : {0, 7}) {
            MidiEvent event = hit(root + interval, 127);
            event.releaseHeld = 1;
            synth.midi(event);
        }
        synth.render(second / 4);
        EXPECT_EQ(synth.instance->context().voices->activeCount(), 2);
    }
}

}  // namespace
}  // namespace Zov::N4
