// The sample players and the audition, in a patch of their own.
#include <gtest/gtest.h>

#include <cmath>
#include <functional>
#include <numbers>
#include <thread>

#include "engine/content/WaveformOverview.h"
#include "engine/core/FileRecord.h"
#include "engine/core/N4Instance.h"
#include "engine/core/registry.h"
#include "engine/modules/instruments/SlicePlayer.h"
#include "engine/modules/instruments/Stretcher.h"
#include "framework/keyedData.h"
#include "tests/engine/content/contentFiles.h"
#include "tests/engine/content/makeAudio.h"
#include "tests/engine/modules/instruments/playing.h"
#include "tests/support/RealTimeGuard.h"
#include "tests/support/signals.h"

namespace Zov::N4 {
namespace {

constexpr int rate = 44100;

class Player {
public:
    explicit Player(const std::string& type) {
        stream.setSampleRate(rate);
        stream.setMaxBlockSize(512);
        stream.setTempo(120);
        instance = std::make_unique<N4Instance>(nullptr, nullptr, &stream);
        instance->prepare(&stream);
        patch = instance->createPatch(XmlElement{
            .name = "N4Patch", .children = {{.name = "N4Part", .attributes = {{"Type", type}, {"Name", "Player"}}}}});
        module = patch->part(0);
    }
    void set(int index, float x) { module->setParameter(index, x); }
    bool load(int key, const std::string& path) {
        return module->setData(key, path.c_str(), static_cast<int>(path.size()) + 1);
    }
    void note(int note, int velocity) {
        MidiEvent event = midiMessage(velocity > 0 ? MidiEvent::NoteStart : MidiEvent::NoteOff, note, velocity);
        event.gain = 1;
        module->midiIn(event);
    }
    StereoSignal render(int frames) {
        StereoSignal signal{std::vector<float>(frames), std::vector<float>(frames)};
        float* const channels[] = {signal[0].data(), signal[1].data()};
        for (int done = 0; done < frames; done += 512) {
            int flags = 0;
            const int count = std::min(512, frames - done);
            const RealTimeGuard guard;
            const RenderScope rendering;
            instance->process(channels, channels, count, flags, done);
            if (stream.playing()) stream.advance(count);
        }
        return signal;
    }

    kxStreamInfo stream;
    std::unique_ptr<N4Instance> instance;
    N4Patch* patch;
    kxDSP* module;
};

std::string makeTone(double hz, double seconds, const Chunks& chunks = {}) {
    const std::string name = "tone" + std::to_string(static_cast<int>(hz)) + ".wav";
    writeContent(name, makeAudio(
                           {Container::Wav, 16, false, 1, rate, static_cast<int>(seconds * rate)},
                           [&](int i, int) { return 0.5 * std::sin(2 * std::numbers::pi * hz / rate * i); }, chunks));
    return name;
}

// Four beats at 100 bpm, each a decaying tone of its own pitch.
std::string makeLoop() {
    const int beat = rate * 60 / 100;
    writeContent("loop.wav", makeAudio({Container::Wav, 32, true, 2, rate, 4 * beat},
                                       [&](int i, int) {
                                           const int age = i % beat;
                                           const double hz = 300 * (1 + i / beat);
                                           return 0.5 * std::exp(-age / 4000.) *
                                                  std::sin(2 * std::numbers::pi * hz / rate * age);
                                       },
                                       {{"acid", tempoChunk(100)}}));
    return "loop.wav";
}

TEST(Stretcher, KeepsPitchAtAnySpeedAndSpeedAtAnyPitch) {
    const std::string file = makeTone(440, 2);
    for (int mode = 0; mode < 4; ++mode)
        for (const float speed : {0.25f, 0.5f, 0.8f}) {
            SCOPED_TRACE("mode " + std::to_string(mode) + ", speed " + std::to_string(2 * speed));
            Player player("Stretcher");
            player.set(Stretcher::TempoSync, 0);
            player.set(Stretcher::Speed, speed);
            player.set(Stretcher::Mode, static_cast<float>(mode) / 4);
            ASSERT_TRUE(player.load(Stretcher::Content, file));
            player.note(60 + 7, 127);
            const auto sound = player.render(rate / 2);
            EXPECT_LT(peakOf(sound[0]), 2);
            EXPECT_GT(peakOf(sound[0]), 0.05f);
            // Where it has got to after half a second.
            EXPECT_NEAR(dynamic_cast<Stretcher&>(*player.module).playPosition(), 0.25 * 2 * speed, 0.01);
            const std::span<const float> middle = std::span(sound[0]).subspan(rate / 8, rate / 4);
            const double hz = 440 * std::exp2(7 / 12.);
            if (mode >= 2) continue;  // the other two have a pitch of their own, and sidebands
            EXPECT_GT(toneDb(middle, hz, rate), levelDb(middle) + 1) << "hardly anything but the fifth";
        }
}

TEST(Stretcher, PlaysAtItsOwnSpeedAndEnds) {
    const std::string file = makeTone(1000, 0.25);
    Player player("Stretcher");
    player.set(Stretcher::TempoSync, 0);
    player.set(Stretcher::Mode, 1);
    ASSERT_TRUE(player.load(Stretcher::Content, file));
    player.note(72, 127);  // an octave up: half as long
    const auto sound = player.render(rate / 4);
    EXPECT_GT(toneDb(std::span(sound[0]).subspan(1000, 4000), 2000, rate), -30);
    EXPECT_GT(peakOf(std::span(sound[0]).subspan(0, rate / 8 - 600)), 0.05f);
    EXPECT_LT(peakOf(std::span(sound[0]).subspan(rate / 8 + 2000)), 0.001f);
    EXPECT_LT(dynamic_cast<Stretcher&>(*player.module).playPosition(), 0);
}

TEST(Stretcher, LeavesSoundingNotesAloneWhenTheFileChanges) {
    const std::string tone = makeTone(441, 1, {{"smpl", samplerChunk(60, 0, 0, rate - 1)}}), other = makeLoop();
    Player player("Stretcher");
    player.set(Stretcher::TempoSync, 0);
    player.set(Stretcher::Mode, 1);
    ASSERT_TRUE(player.load(Stretcher::Content, tone));
    player.note(60, 127);
    float last = player.render(rate / 10)[0].back(), steepest = 0;
    for (int i = 0; i < 200; ++i) {
        player.load(Stretcher::Content, i % 2 ? tone : other);
        const StereoSignal sound = player.render(700);
        for (const float x : sound[0]) {
            steepest = std::max(steepest, std::abs(x - last));
            last = x;
        }
    }
    EXPECT_GT(steepest, 0.002f);
    EXPECT_LT(steepest, 0.012f) << "a click: the tone's own slope is 0.008";
}

TEST(Stretcher, RemembersMissingFilesAndPutsOthersInTheirPlace) {
    Player player("Stretcher");
    EXPECT_FALSE(player.load(Stretcher::Content, "gone.wav"));
    int length = 0;
    EXPECT_STREQ(static_cast<const char*>(player.module->getData(Stretcher::Content, length)), "gone.wav");
    auto* missing = static_cast<FileRecord*>(const_cast<void*>(player.module->getData(PatchKey::MissingFiles, length)));
    ASSERT_TRUE(missing);
    EXPECT_STREQ(missing->path, "gone.wav");
    freeFileRecords(missing);

    const std::string found = makeTone(500, 1, {{"smpl", samplerChunk(72, 0, 1000, 20999)}});
    const FileChange move{"gone.wav", found.c_str()};
    EXPECT_TRUE(player.module->setData(PatchKey::FileReplaced, &move, sizeof move));
    EXPECT_EQ(player.module->getData(PatchKey::MissingFiles, length), nullptr);
    EXPECT_STREQ(static_cast<const char*>(player.module->getData(Stretcher::Content, length)), found.c_str());
    EXPECT_EQ(player.module->getParameter(Stretcher::LoopMode), 1);
    player.note(60, 100);
    EXPECT_GT(peakOf(player.render(2 * rate)[0]), 0.01f);
    EXPECT_GE(dynamic_cast<Stretcher&>(*player.module).playPosition(), 0) << "it loops";

    const std::string other = makeTone(700, 0.5);
    const FileChange change{found.c_str(), other.c_str()};
    EXPECT_TRUE(player.instance->setData(PatchKey::FileReplaced, &change, sizeof change));
    const auto* const info = static_cast<const char*>(player.module->getData(Stretcher::ContentInfo, length));
    EXPECT_TRUE(std::string(info).find("(22050 frames)") != std::string::npos) << info;
}

TEST(Stretcher, TakesUpALateNoteRetunesItAndEndsItAfterThePedal) {
    RunningModule rig("Stretcher", rate);
    rig.choose("Mode", "Varispeed");
    ASSERT_TRUE(rig.setText("Content", makeLoop()));
    rig.setTempo(100);
    const auto sounds = [&](double hz) {
        const auto sound = rig.render(4000)[0];
        return levelDb(sound) > -50 && toneDb(sound, hz, rate) > levelDb(sound);
    };
    MidiEvent late = hit(60), retune = midiMessage(MidiEvent::Retune, 60, 0);
    late.start = -2;
    rig.midi(late);
    EXPECT_TRUE(sounds(900)) << "the third beat";
    retune.pitch = -12;
    rig.midi(retune);
    rig.midi(MidiEvent::Controller, MidiController::Sustain, 127);
    rig.midi(MidiEvent::Controller, MidiController::AllNotesOff, 0);
    EXPECT_TRUE(sounds(450));
    rig.midi(MidiEvent::Controller, MidiController::Sustain, 0);
    rig.render(rate / 4);
    EXPECT_TRUE(rig.isSilent());
}

TEST(Stretcher, IsSavedAlikeWhileItPlays) {
    RunningModule rig("Stretcher", rate);
    const std::string bare = rig.save();
    EXPECT_EQ(rig.load(bare), "");
    EXPECT_EQ(rig.save(), bare);

    ASSERT_TRUE(rig.setText("Content", makeLoop()));
    const std::string loaded = rig.save();
    rig.noteOn(60);
    rig.render(4000);
    ASSERT_GT(dynamic_cast<Stretcher&>(*rig).playPosition(), 0);
    EXPECT_EQ(rig.save(), loaded);
}

TEST(SlicePlayer, PlaysANoteThatIsALittleLateOnly) {
    for (const auto& [start, sounds] : {std::pair{-0.02f, true}, {-0.03f, false}}) {
        Player player("SlicePlayer");
        ASSERT_TRUE(player.load(SlicePlayer::Content, makeLoop()));
        MidiEvent hit = midiMessage(MidiEvent::Hit, 48, 100);
        hit.slice = 1;
        hit.gain = hit.cutoff = hit.decay = 1;
        hit.pan = 0.5f;
        hit.start = start;
        player.module->midiIn(hit);
        EXPECT_EQ(peakOf(player.render(2000)[0]) > 0.05f, sounds) << start;
    }
}

TEST(SlicePlayer, ItsPreviewFollowsTheTempoWithinASlice) {
    double (*const tempos[])(double beat) = {[](double beat) { return beat < 0.5 ? 120. : 60.; },
                                             [](double beat) { return 120 - 15 * beat; }};
    for (const auto tempoAt : tempos) {
        RunningModule player("SlicePlayer");
        ASSERT_TRUE(player.setText("Content", makeLoop()));
        player.noteOn(SlicePlayer::PreviewAll);
        for (int beat = 0; beat < 4; ++beat) {
            for (float peak = 0; player.stream.position() < beat - 0.1 || peak < 0.02f;) {
                player.setTempo(tempoAt(player.stream.position()));
                peak = peakOf(player.render(8));
            }
            const double late = (player.stream.position() - beat) * player.stream.samplesPerQuarterNote();
            EXPECT_NEAR(late, 10, 10) << "frames";
        }
    }
}

// Middle C plays the file's root key.
TEST(SlicePlayer, TransposesByTheRootNoteWhenAsked) {
    Player player("SlicePlayer");
    ASSERT_TRUE(player.load(SlicePlayer::Content, makeTone(440, 1, {{"smpl", samplerChunk(55, 0, 0, 0)}})));
    for (const int semitones : {0, 5}) {
        player.set(SlicePlayer::UseRootNote, semitones > 0);
        player.note(48, 100);
        const auto sound = player.render(rate / 4)[0];
        EXPECT_GT(toneDb(sound, 440 * std::exp2(semitones / 12.), rate), levelDb(sound)) << semitones;
        player.note(48, 0);
        player.render(rate);
    }
}

TEST(SlicePlayer, PlaysEachSliceOnItsKey) {
    Player player("SlicePlayer");
    ASSERT_TRUE(player.load(SlicePlayer::Content, makeLoop()));
    int length = 0;
    EXPECT_EQ(*static_cast<const int*>(player.module->getData(fourCharCode("keyr"), length)), 4);
    for (int slice = 0; slice < 4; ++slice) {
        player.note(48 + slice, 100);
        const auto sound = player.render(8192);
        const auto part = std::span(sound[0]).subspan(500, 4000);
        EXPECT_GT(toneDb(part, 300 * (1 + slice), rate), levelDb(part)) << slice;
        player.note(48 + slice, 0);
        player.render(rate);
    }
    player.note(52, 100);
    EXPECT_LT(peakOf(player.render(4096)[0]), 1e-4f) << "there is no fifth slice";
}

TEST(SlicePlayer, PlaysBackwardsUpToTheEndOfTheSlot) {
    Player player("SlicePlayer");
    ASSERT_TRUE(player.load(SlicePlayer::Content, makeLoop()));
    player.stream.setTempo(80);  // the slots are longer than the sound
    const int beat = rate * 60 / 80;
    player.note(SlicePlayer::Reverse, 100);
    player.note(49, 100);
    player.note(SlicePlayer::Reverse, 0);
    const auto sound = player.render(2 * beat);
    const auto loudest = std::ranges::max_element(sound[0], {}, [](float x) { return std::abs(x); }) - sound[0].begin();
    EXPECT_NEAR(loudest, beat, 200) << "the hit itself comes last";
    EXPECT_EQ(peakOf(std::span(sound[0]).first(beat / 5)), 0);
    EXPECT_LT(peakOf(std::span(sound[0]).subspan(beat + 1000)), 0.01f);
}

TEST(SlicePlayer, KeepsItsSlicesAsText) {
    Player player("SlicePlayer");
    ASSERT_TRUE(player.load(SlicePlayer::Content, makeLoop()));
    const auto text = [&] {
        int length = 0;
        const void* data = player.module->getData(SlicePlayer::SliceInfo, length);
        return data ? std::string(static_cast<const char*>(data)) : "";
    };
    const auto edit = [&](int key, auto value) { return player.module->setData(key, &value, sizeof value); };
    EXPECT_TRUE(edit(45, 0.5 / 4));  // in the middle of the first
    const std::string saved = text();
    EXPECT_TRUE(
        saved.starts_with("v30 5 slices 4000000 uBeats: uBeat cue start end rev tail tag lev mute path\r\n"
                          "       0      0      0  13230 "))
        << saved;
    EXPECT_TRUE(edit(48, 0.9));
    EXPECT_TRUE(text().starts_with("v30 4 slices"));
    EXPECT_TRUE(player.load(SlicePlayer::SliceInfo, saved));
    EXPECT_EQ(text(), saved);

    const std::array<double, 2> places = {0.25, 0.75};
    EXPECT_TRUE(edit(52, places));
    EXPECT_TRUE(text().starts_with("v30 2 slices 2000000 ")) << text();
    EXPECT_EQ(ask<float>(*player.module, 37), 16) << "the file's own length";
    EXPECT_TRUE(player.load(SlicePlayer::SliceInfo, "v30 1 slices 4096000000 uBeats"));  // half an hour
    EXPECT_TRUE(text().starts_with("v30 1 slices 4096000000 ")) << text();

    // Once the first slice was deleted, it stays silent there, and edits find the others where they are.
    EXPECT_TRUE(
        player.load(SlicePlayer::SliceInfo,
                    "v30 3 slices 4000000 uBeats\r\n0 0 0 26460 26460 0 0 500 0\t\r\n"
                    "1000000 26460 26460 52920 52920 0 0 500 0\t\r\n2000000 52920 52920 105840 105840 0 0 500 0\t"));
    EXPECT_TRUE(edit(48, 0.0));
    const auto expectRow = [&](const char* row) { EXPECT_TRUE(text().find(row) != std::string::npos) << text(); };
    EXPECT_TRUE(edit(52, std::array{0.0, 0.75}));
    expectRow("\r\n 1000000  26460  26460  52920 ");
    EXPECT_TRUE(edit(45, 2.5 / 3));
    expectRow("\r\n 2500000  66150  66150  79380 ");
    EXPECT_TRUE(edit(52, std::array{0.5, 1.0}));
    expectRow("\r\n       0  39690  39690  52920 ");

    // Damaged texts: refused, or brought into bounds that can be played.
    for (const char* refused : {"v29 1 slices 1 uBeats", "v40 1 slices 1 uBeats", "v30 0 slices 1 uBeats",
                                "v30 1001 slices 1 uBeats", "v30", "slices"})
        EXPECT_FALSE(player.load(SlicePlayer::SliceInfo, refused)) << refused;
    for (const char* odd :
         {"v30 1 slices 0 uBeats", "v30 9 slices 99 uBeats\r\n-5 -6 -7 2000000000 -3 9999 9 -1 0\tx"}) {
        EXPECT_TRUE(player.load(SlicePlayer::SliceInfo, odd));
        player.note(SlicePlayer::PreviewAll, 100);
        EXPECT_LT(peakOf(player.render(20000)[0]), 10);
        player.note(SlicePlayer::PreviewAll, 0);
    }
}

TEST(SlicePlayer, DrawsChangesAndMovesItsSlices) {
    RunningModule rig("SlicePlayer", rate);
    ASSERT_TRUE(rig.setText("Content", makeLoop()));
    int length = 0;
    auto& view = *static_cast<SlicePlayer::View*>(const_cast<void*>(rig->getData(44, length)));
    view.viewStart = 0.375;
    view.viewLength = 0.5;
    view.viewCells = 8;
    std::array<WaveformOverview::Range, 8> cells;
    ASSERT_TRUE(rig->setData(40, cells.data(), sizeof cells));
    for (int i = 0; i < 8; ++i) EXPECT_EQ(cells[i].high > 12000, i % 4 == 2) << "a hit in cell " << i;

    rig.noteOn(49);
    Slice changed = view.slices[0];
    changed.mute = 1;
    EXPECT_TRUE(tell(*rig, 49, changed));
    EXPECT_TRUE(view.slices[1].mute && !view.slices[0].mute) << "the one that was played last";
    EXPECT_NEAR(view.slices[1].position, 1, 0.01);

    rig.set("OriginalTempo", 0.2f);
    tell(*rig, 43);
    EXPECT_NEAR(view.slices[1].position, 2, 0.01);
    EXPECT_EQ(ask<float>(*rig, 37), 32);

    const std::string shorter = makeTone(700, 1);
    EXPECT_TRUE(tell(*rig, PatchKey::FileReplaced, FileChange{"loop.wav", shorter.c_str()}));
    ASSERT_EQ(view.count, 4);
    EXPECT_EQ(view.slices[3].end, rate);
}

TEST(SlicePlayer, KeepsTheSlicesOfAMissingFileUntilItIsFound) {
    const std::string loop = makeLoop(), slices = "v30 2 slices 4000000 uBeats: uBeat\r\n";
    Player player("SlicePlayer");
    const auto text = [&] {
        int length = 0;
        const void* data = player.module->getData(SlicePlayer::SliceInfo, length);
        return data ? std::string(static_cast<const char*>(data)) : "";
    };
    const auto replace = [&](const char* path) {
        const FileChange change{"gone.wav", path};
        return player.module->setData(PatchKey::FileReplaced, &change, sizeof change);
    };
    const auto miss = [&] {
        EXPECT_FALSE(player.load(SlicePlayer::Content, "gone.wav"));
        EXPECT_TRUE(player.load(SlicePlayer::SliceInfo, slices));
    };
    miss();
    EXPECT_TRUE(replace("gone too.wav"));
    EXPECT_EQ(text(), slices);
    EXPECT_TRUE(replace(loop.c_str()));
    EXPECT_TRUE(text().starts_with("v30 2 slices 4000000 uBeats: uBeat cue")) << text();

    miss();
    EXPECT_TRUE(replace("gone too.wav"));
    EXPECT_EQ(text(), slices) << "another file is loaded meanwhile";
    EXPECT_TRUE(player.load(SlicePlayer::Content, loop));  // the user takes another one
    EXPECT_TRUE(text().starts_with("v30 4 slices")) << text();
}

TEST(SlicePlayer, PlaysAllSlicesInTimeWithTheSong) {
    Player player("SlicePlayer");
    ASSERT_TRUE(player.load(SlicePlayer::Content, makeLoop()));
    player.stream.setTempo(150);
    player.note(SlicePlayer::PreviewAll, 100);
    const int beat = rate * 60 / 150;
    const auto sound = player.render(5 * beat);
    for (int i = 0; i < 5; ++i) {
        const auto part = std::span(sound[0]).subspan(i * beat + 1000, 4000);
        EXPECT_GT(toneDb(part, 300 * (1 + i % 4), rate), levelDb(part) - 1) << i;
    }
}

TEST(SlicePlayer, ItsPreviewEndsWithAllOthers) {
    Player player("SlicePlayer");
    ASSERT_TRUE(player.load(SlicePlayer::Content, makeLoop()));
    const auto sendToModule = [&](int controller) {
        MidiEvent event = midiMessage(MidiEvent::Controller, controller, 0);
        player.module->midiIn(event);
    };
    const std::function<void()> ends[] = {[&] { sendToModule(MidiController::AllNotesOff); },
                                          [&] { sendToModule(MidiController::AllSoundOff); },
                                          [&] { dynamic_cast<SlicePlayer&>(*player.module).resetAllVoices(); }};
    for (const auto& end : ends) {
        player.note(SlicePlayer::PreviewAll, 100);
        player.render(1000);
        end();
        player.render(4 * rate);
        EXPECT_EQ(player.instance->context().voices->activeCount(), 0);
    }
}

TEST(Preview, BeginsInASongThatCyclesThroughOneBar) {
    RunningModule preview("Preview");
    tell(*preview, 1090, 0);  // into the part's own output
    preview.render(512);
    ASSERT_TRUE(preview.setText("Content", makeTone(440, 3)));
    EXPECT_EQ(peakOf(preview.render(96000 - 512)), 0);
    preview.jumpTo(0);
    EXPECT_GT(peakOf(preview.render(12000)), 0.02f);
}

TEST(Preview, PlaysFilesInTimeAndStopsThem) {
    enum { Play, Pitch, Level, Sync, Duck, Out, Content };
    const std::string first = makeTone(440, 3), second = makeTone(660, 3);
    Player player("Preview");
    const auto playing = [&] { return player.module->getParameter(Play) >= 0.5f; };
    ASSERT_TRUE(player.load(Content, first));
    EXPECT_TRUE(playing());
    EXPECT_GT(peakOf(player.render(rate / 4)[0]), 0.02f);

    // A file that can't be had stops what still sounds, however often it is asked for.
    for (int i = 0; i < 2; ++i) {
        EXPECT_FALSE(player.load(Content, "none.wav"));
        EXPECT_FALSE(playing());
    }
    player.render(rate / 2);
    EXPECT_LT(peakOf(player.render(rate / 4)[0]), 1e-3f);

    // With the song running it waits for the next bar.
    player.stream.setPosition(1);
    player.stream.setPlaying(true);
    player.render(512);
    ASSERT_TRUE(player.load(Content, second));
    EXPECT_LT(peakOf(player.render(rate / 2)[0]), 1e-3f);
    EXPECT_GT(peakOf(player.render(3 * rate / 2)[0]), 0.02f);
    EXPECT_TRUE(player.load(Content, "")) << "no file is a way to say stop";
    EXPECT_FALSE(playing());
    player.render(rate / 2);
    EXPECT_LT(peakOf(player.render(rate / 4)[0]), 1e-3f);
}

// What users do while browsing, with the audio running.
TEST(Players, TakeNewFilesWhileTheyPlayOnOtherThreads) {
    const std::string files[] = {makeTone(440, 0.3), makeLoop(),
                                 makeTone(660, 0.2, {{"smpl", samplerChunk(60, 0, 100, 4000)}})};
    for (const std::string type : {"Stretcher", "SlicePlayer", "Preview"}) {
        SCOPED_TRACE(type);
        const int content = type == "Stretcher" ? Stretcher::Content : type == "Preview" ? 6 : SlicePlayer::Content;
        Player player(type);
        std::atomic<bool> done = false;
        float loudest = 0;
        std::thread audio([&] {
            for (int i = 0; !done; ++i) {
                if (type != "Preview") player.note(48 + i % 16, 100);
                loudest = std::max(loudest, peakOf(player.render(1024)[0]));
                if (type != "Preview") player.note(48 + i % 16, 0);
            }
        });
        for (int i = 0; i < 100; ++i) {
            player.load(content, files[i % 3]);
            if (type == "Stretcher") player.load(Stretcher::LevelCurve, "");
            if (type == "SlicePlayer") {
                const double place = (i % 10) / 10.;
                player.module->setData(45, &place, sizeof place);
            }
            player.instance->pollObserver();
        }
        done = true;
        audio.join();
        EXPECT_LT(loudest, 20);
    }
}

}  // namespace
}  // namespace Zov::N4
