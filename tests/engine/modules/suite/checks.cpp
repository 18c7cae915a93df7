#include "tests/engine/modules/suite/checks.h"

#include <fnmatch.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <filesystem>
#include <map>
#include <set>
#include <thread>

#include "engine/core/N4Voice.h"
#include "engine/core/patchParameters.h"
#include "tests/engine/modules/suite/Subject.h"

using namespace Zov::N4;

namespace {

constexpr float tooLoud = 5000;  // equalisers with all gains up reach 1,300

// Events may lie so many frames apart, and with them what the listeners make of them.
void expectAlike(const Subject& subject, const Take& a, const Take& b, int frames, float share) {
    EXPECT_EQ(firstDifference(a.events, b.events, frames), "");
    if (frames > 0 && subject.playsOthers() && !firstDifference(a.events, b.events, 0).empty()) return;
    EXPECT_LT(distance(a.sound, b.sound), share * std::max(peakOf(a.sound), 1.0f));
}

std::string dataOf(kxDSP& module, int key) {
    int length = 0;
    const auto* bytes = static_cast<const char*>(module.getData(key, length));
    return bytes && length > 0 ? std::string(bytes, length) : std::string();
}

// What an editor could show, but for one parameter's own value: answers by their keys, and parameters after them.
std::map<std::int64_t, std::string> displayOf(Subject& subject, int leftOut) {
    subject.poll();
    std::map<std::int64_t, std::string> display;
    for (const int key : subject.dataKeys) display[key] = dataOf(*subject, key);
    for (const int index : subject.values)
        if (index != leftOut)
            display[(std::int64_t{1} << 32) + index] =
                subject->getParameterInfo(index)->type->getValueText(subject->getParameter(index));
    return display;
}

void renderQuietly(Subject& subject, int frames) {
    for (int done = 0; done < frames; done += 4800) subject.render(4800);
}

// Whether a note goes on of itself. What has no voices tells only by its sound.
bool holdsANote(Subject& subject) {
    if (auto* const voices = dynamic_cast<N4VoiceUser*>(subject.module))
        return voices->findVoice([](const N4Voice& voice) { return voice.state > N4Voice::Released; });
    return subject.isInstrument() && !subject.has(NeverRests) && !subject.isSilent();
}

}  // namespace

void hasASoundTable(const std::string& type) {
    Subject subject(type);
    EXPECT_LE(subject->getParameterCount(false), subject->getParameterCount(true));
    std::set<std::string> keys;
    for (const int i : subject.values) {
        const ParameterRecord& record = *subject->getParameterInfo(i);
        SCOPED_TRACE(record.key);
        EXPECT_EQ(record.index, i);
        EXPECT_TRUE(keys.insert(record.key).second);
        EXPECT_TRUE(record.defaultValue >= 0 && record.defaultValue <= 1);
        EXPECT_TRUE(record.label);
        for (const float x : {0.0f, 0.3f, 1.0f}) {
            const std::string text = record.type->getValueText(x) + record.type->getUnitText(x);
            EXPECT_TRUE(!text.empty() || record.type->getStepCount() > 0) << x;  // a list may have an empty place
            EXPECT_EQ(text.find("nan"), text.npos) << text;
        }
    }
}

void staysFinite(const std::string& type) {
    std::minstd_rand random(7);
    for (const float rate : {8000.0f, 22050.0f, 32000.0f, 44100.0f, 96000.0f, 192000.0f}) {
        SCOPED_TRACE(rate);
        Subject subject(type, rate, rate == 32000 ? 6 : 2);
        const auto play = [&](int steps, int frames) {
            float peak = 0;
            for (int i = 0; i < steps; ++i) peak = std::max(peak, subject.playAtRandom(random, frames));
            subject.letGo();
            subject.heard.clear();
            return peak;
        };
        for (const int index : subject.values) {
            const float before = subject->getParameter(index);
            for (const float x : {0.0f, 1.0f}) {
                subject.setLive(index, x);
                subject.noteOn(subject.habits.note, 127);
                ASSERT_LT(play(1, subject.values.size() > 60 ? 256 : 2048), tooLoud)
                    << subject.keyOf(index) << " at " << x;
                subject.noteOff(subject.habits.note);
            }
            subject.setLive(index, before);
        }
        for (int round = 0; round < 16; ++round) {
            for (const int index : subject.values)
                subject.setLive(index, round < 2 ? static_cast<float>(round) : static_cast<float>(random() % 5) / 4);
            subject.patch->setParameter(PatchParameter::Octave, static_cast<float>(round % 3) / 2);
            subject.setBarLength(round == 5 ? 0.125 : 2 + round % 4);
            ASSERT_LT(play(8, round < 2 ? 3000 : 750), tooLoud) << "mixed settings " << round;
            subject.poll();
        }
        if (subject.kind == EffectModule) continue;
        for (const int round : {0, static_cast<int>(rate)}) {
            Subject player(type, rate);
            player.setRound(round);
            for (int note = 0; note < 256; ++note) {
                MidiEvent event = midiMessage(note % 2 ? MidiEvent::NoteStart : MidiEvent::Hit, note, 127);
                event.gain = event.cutoff = event.decay = 1;
                event.pan = 0.5f;
                player.midi(event);
                ASSERT_LT(peakOf(player.process(noise(128))), tooLoud) << "note " << note << " in round " << round;
                player.noteOff(note);
            }
        }
    }
}

void ignoresHowBlocksAreCut(const std::string& type) {
    for (int round = 0; round < 5; ++round) {
        SCOPED_TRACE(round);
        Subject whole(type, 48000, channelsIn(round)), cut(type, 48000, channelsIn(round));
        if (whole.has(FollowsBlocks)) {  // then the same blocks, once at the start of their buffers and once inside
            cut.piece = 100;
            constexpr int small[] = {100}, large[] = {500};
            whole.setRound(round);
            cut.setRound(round);
            const Take expected = whole.play(second / 2, small);
            expectAlike(whole, expected, cut.play(second / 2, large), 2, 1e-3f);
            continue;
        }
        for (Subject* subject : {&whole, &cut}) {
            subject->setRound(round);
            if (subject->isEffect()) subject->process(noise(second));  // until all has faded in
        }
        constexpr int blocks[] = {1, 64, 7, 512, 200, 3};
        cut.piece = round % 2 ? 100 : 0;
        const Take expected = whole.play(second);
        expectAlike(whole, expected, cut.play(second, blocks), 2, 1e-3f);
    }
}

void forgetsAllButItsValues(const std::string& type) {
    for (int round = 0; round < 6; ++round) {
        const bool newRate = round >= 3;
        SCOPED_TRACE(std::to_string(round) + (newRate ? ", a new rate" : ", a reset"));
        Subject used(type, !newRate ? 48000 : round % 2 ? 44100 : 96000), fresh(type);
        if (used.has(KeepsPast) && !newRate) continue;
        used.setRound(round % 3);
        fresh.setRound(round % 3);
        used.play(second / 2);
        used.noteOn(55);
        used.process(noise(1000));
        for (Subject* subject : {&used, &fresh}) {
            subject->stream.setPosition(0);
            if (newRate)
                subject->setSampleRate(48000);
            else
                subject->reset();
            subject->noteOff(55);
        }
        const Take expected = fresh.play(second / 2);
        expectAlike(fresh, expected, used.play(second / 2), 0, 1e-4f);
    }
}

// Many a parameter only works at certain values of others, so each is tried in one setting after the other until it
// has shown itself: at first in short takes, then in a few long ones.
void usesEveryParameter(const std::string& type) {
    Subject table(type);
    std::vector<int> left = table.free;
    std::erase_if(left, [&](int index) {
        const auto matches = [&](auto& pattern) {
            return fnmatch(pattern.c_str(), table.keyOf(index).c_str(), 0) == 0;
        };
        return std::ranges::any_of(table.habits.unheard, matches);
    });
    struct Answer {
        Take take;
        std::map<std::int64_t, std::string> display;
        std::unique_ptr<Subject> subject;  // still there, so that no other's addresses are the same
    };
    for (int round = 0; round < 40 && !left.empty(); ++round) {
        const auto play = [&](int changed) {
            auto subject = std::make_unique<Subject>(type, 44100, channelsIn(round));
            subject->setRound(round);
            subject->setTempo(240);
            if (changed >= 0) {
                const float value = (*subject)->getParameter(changed), margin = round % 4 < 2 ? 0 : 0.2f;
                subject->setLive(changed, value < 0.5f ? 1 - margin : margin);
                if (round % 2 == 0) subject->reset();
            }
            Take take = subject->play(round % 10 == 9 ? 2 * second : second / 4);
            auto display = displayOf(*subject, changed);
            return Answer{std::move(take), std::move(display), std::move(subject)};
        };
        const Answer expected = play(-1), twin = play(-1);  // answers that hold addresses differ anyway
        std::erase_if(left, [&](int index) {
            const Answer changed = play(index);
            if (distance(expected.take.sound, changed.take.sound) > 1e-5f) return true;
            if (!firstDifference(expected.take.events, changed.take.events, 0).empty()) return true;
            if (table.isInstrument()) return false;  // it has to be heard: an answer may merely repeat the values
            return std::ranges::any_of(changed.display, [&](const auto& entry) {
                const std::string& shown = expected.display.at(entry.first);
                return entry.second != shown && shown == twin.display.at(entry.first);
            });
        });
    }
    std::string unused;
    for (const int index : left) unused += table.keyOf(index) + " ";
    EXPECT_EQ(unused, "");
}

void usesBothChannels(const std::string& type) {
    if (const Subject subject(type); subject.playsOthers() || subject.has(LeavesSoundAlone)) return;
    bool changed[2] = {}, listens[2] = {};
    for (int round = 0; round < 12 && !(changed[0] && changed[1] && listens[0] && listens[1]); ++round) {
        const auto play = [&](const StereoSignal& input) {
            Subject subject(type, 48000, channelsIn(round));
            subject.setRound(round);
            subject.noteOn(subject.habits.note);
            return subject.process(input);
        };
        const StereoSignal input = noise(second, 1.5f), output = play(input);
        for (int side = 0; side < 2; ++side) {
            StereoSignal halved = input;
            std::ranges::fill(halved[side], 0.0f);
            changed[side] |= output[side] != input[side];
            listens[side] |= play(halved) != output;
        }
    }
    EXPECT_TRUE(changed[0] && changed[1]) << "left " << changed[0] << ", right " << changed[1];
    EXPECT_TRUE(listens[0] && listens[1]) << "left " << listens[0] << ", right " << listens[1];
}

void restsAndWakes(const std::string& type) {
    Subject subject(type);
    if (subject.isInstrument() && !subject.has(PlaysNoNotes) && !subject.has(LeavesSoundAlone)) {
        subject.noteOn(subject.habits.note);  // before the first block
        EXPECT_GT(peakOf(subject.render(second / 2)), 1e-3f);
        subject.noteOff(subject.habits.note);
    }
    subject.play(second);
    if (!subject.has(NeverRests) && !subject.has(LeavesNotesOn)) {
        if (subject.playsOthers()) subject.midi(MidiEvent::Controller, MidiController::AllNotesOff, 0);
        EXPECT_LT(subject.ringOut(60 * second)[0].size(), 60u * second) << "it rings on and on";
        EXPECT_EQ(subject.instance->context().voices->activeCount(), 0);
    }
    if (subject.isInstrument() && subject.isSilent()) {
        EXPECT_EQ(subject.process(noise(512)), noise(512)) << "the parts before it have to be heard as they are";
    }
    EXPECT_GT(peakOf(subject.play(second / 2).sound), 1e-3f);
    subject.process(noise(512));
    EXPECT_FALSE(subject.isSilent());
    EXPECT_LT(subject.loudestInSilence, 1e-4f) << "sound in a block that was flagged as silent";
    if (!subject.isEffect() || subject.has(NeverRests)) return;

    // What rests must have nothing left to say: it would say it with the next note.
    for (int round = 0; round < 4; ++round) {
        Subject used(type), fresh(type);
        used.setRound(round);
        fresh.setRound(round);
        used.process(silence(second / 2));
        used.process(noise(480));
        used.ringOut(15 * second);
        EXPECT_LT(used.loudestInSilence, 1e-4f) << "round " << round;
        if (!used.isSilent()) continue;
        const float own = peakOf(fresh.process(silence(2 * second)));
        EXPECT_LT(peakOf(used.process(silence(2 * second))), 0.01f + 2 * own) << "a late echo in round " << round;
    }
}

void leavesNoNoteHanging(const std::string& type) {
    for (int round = 0; round < 40; ++round) {
        Subject subject(type, 22050);
        if (subject.kind == EffectModule || subject.has(LeavesNotesOn)) return;
        if (!subject.playsOthers() && round == 8) return;
        std::minstd_rand random(round + 1);
        subject.setRound(round);
        for (int step = 0; step < 100; ++step) {
            if (step % 4 == 0) subject.turnAtRandom(random, 4);
            if (step % 8 == 0) subject.poll();
            subject.playAtRandom(random, 1 + static_cast<int>(random() % 700));
        }
        // What is meant to hold notes without keys goes off.
        for (const int index : subject.values)
            if (const std::string key = subject.keyOf(index); key == "Latch" || key == "Hold")
                subject.setLive(index, 0);
        subject.setFixed();
        subject.setTempo(240);
        subject.render(64);
        subject.letGo();
        if (subject.playsOthers()) {
            for (int seconds = 0; seconds < 30 && (seconds == 0 || subject.heldNotes() > 0); ++seconds) {
                subject.poll();
                renderQuietly(subject, 22050);
            }
            subject.heard.clear();
            renderQuietly(subject, 22050);
            EXPECT_EQ(subject.heldNotes(), 0) << "round " << round;
            EXPECT_EQ(subject.noteStarts().size(), 0u) << "it plays on in round " << round;
        } else {
            // One that plays to its end may take its time, but a held bass note would have died away in 24 seconds.
            for (int seconds = 0; seconds < 10 && holdsANote(subject); ++seconds) renderQuietly(subject, 22050);
            EXPECT_FALSE(holdsANote(subject)) << "round " << round;
            subject.midi(MidiEvent::Controller, MidiController::AllSoundOff, 0);
            renderQuietly(subject, 22050);
            EXPECT_EQ(subject.instance->context().voices->activeCount(), 0) << "round " << round;
            if (subject.isInstrument() && !subject.has(NeverRests)) {
                EXPECT_LT(peakOf(subject.render(512)), 1e-4f) << "round " << round;
            }
        }
        EXPECT_LT(subject.loudestInSilence, 1e-4f) << "round " << round;
    }
}

void isSavedAndLoaded(const std::string& type) {
    for (int round = 0; round < 3; ++round) {
        SCOPED_TRACE(round);
        Subject saved(type), loaded(type);
        saved.setRound(round);
        const std::string text = saved.save();
        EXPECT_EQ(loaded.load(text), "");
        const std::string again = loaded.save();
        const auto same = std::ranges::mismatch(text, again).in1 - text.begin();
        const auto from = static_cast<std::size_t>(std::max<std::ptrdiff_t>(same - 60, 0));
        EXPECT_EQ(again.substr(from, 120), text.substr(from, 120));
        loaded.poll();
        loaded.reset();
        const Take expected = saved.play(second / 2);
        expectAlike(saved, expected, loaded.play(second / 2), 2, 1e-3f);
    }
}

void survivesDamagedData(const std::string& type) {
    // Some bytes are taken for the name of a file to write.
    const auto folder = std::filesystem::current_path();
    std::filesystem::current_path(std::getenv("HOME"));

    std::minstd_rand random(5);
    Subject subject(type);
    subject.noteOn(36);
    for (const int key : subject.dataKeys) {
        if (std::ranges::count(subject.habits.keysWithAddresses, key)) continue;
        const std::string own = dataOf(*subject, key);
        std::vector<std::string> damaged;
        for (const std::size_t length : {0, 1, 3, 4, 8, 12, 16, 20, 64, 300, static_cast<int>(own.size())})
            for (const int fill : {0, 1, 0x7F, 0xFF, -1}) {
                damaged.emplace_back(length, static_cast<char>(fill));
                if (fill < 0) std::ranges::generate(damaged.back(), [&] { return static_cast<char>(random()); });
            }
        for (int i = 0; i < 8 && !own.empty(); ++i) {
            damaged.push_back(own.substr(0, random() % own.size()));
            damaged.push_back(own);
            for (int hit = 0; hit < 1 + 4 * i; ++hit)  // heads hold the counts and lengths
                damaged.back()[random() % std::min(own.size(), i % 2 ? own.size() : 64)] = static_cast<char>(random());
        }
        bool taken = subject->setData(key, nullptr, 0);
        for (const std::string& bytes : damaged) {
            const std::vector<char> exact(bytes.begin(), bytes.end());  // so that the sanitizer sees reads behind it
            if (!subject->setData(key, exact.data(), static_cast<int>(exact.size()))) continue;
            taken = true;
            subject.noteOn(subject.habits.note);
            EXPECT_LT(peakOf(subject.process(noise(600))), tooLoud)
                << "key " << key << ", " << exact.size() << " bytes";
            subject.noteOff(subject.habits.note);
            subject.poll();
            if (testing::Test::HasFailure()) break;
        }
        if (!taken) continue;
        displayOf(subject, -1);
        EXPECT_LT(peakOf(subject.play(second / 4).sound), tooLoud) << "key " << key;
        if (testing::Test::HasFailure()) break;
        subject.noteOn(36);
    }
    std::filesystem::current_path(folder);
}

// The rig itself watches for allocations and locks, in all checks.
void neitherAllocatesNorPrints(const std::string& type) {
    std::minstd_rand random(3);
    Subject subject(type);
    testing::internal::CaptureStdout();
    testing::internal::CaptureStderr();
    for (int step = 0; step < 200; ++step) {
        subject.turnAtRandom(random, 100);
        if (step % 50 == 49) subject.midi(MidiEvent::Controller, MidiController::AllSoundOff, 0);
        subject.patch->setParameter(PatchParameter::Disabled, step % 70 == 69);
        subject.playAtRandom(random, 512);
    }
    EXPECT_EQ(testing::internal::GetCapturedStderr(), "");
    EXPECT_EQ(testing::internal::GetCapturedStdout(), "");
}

void isEditedWhileItRenders(const std::string& type) {
    Subject subject(type);
    std::atomic<int> edits{0};
    std::atomic<bool> done{false};
    float peak = 0;
    std::thread audio([&] {
        std::minstd_rand random(9);
        for (int step = 0; step < 100 || edits < 30; ++step) {
            if (step % 4 == 0) subject.turnAtRandom(random, 10);
            peak = std::max(peak, subject.playAtRandom(random, 256));
            subject.heard.clear();
        }
        done = true;
    });
    for (std::minstd_rand random(11); !done; ++edits) {
        for (int i = 0; i < 8 && !subject.values.empty(); ++i) {
            const int index = subject.values[random() % subject.values.size()];
            subject->setParameter(index, static_cast<float>(random() % 11) / 10);
            subject->getParameterInfo(index)->type->getValueText(subject->getParameter(index));
        }
        // Answers may be live memory, which only their own readers know how to read; what is saved is whole.
        int length = 0;
        for (const int key : subject.dataKeys) subject->getData(key, length);
        for (int index = 0; index < subject->getParameterCount(true) && edits % 8 == 0; ++index)
            if (const ParameterRecord* record = subject->getParameterInfo(index); record && record->isDataSlot()) {
                const auto saved = subject->savedData(index);
                const std::vector<char> bytes(saved.begin(), saved.end());
                if (!bytes.empty()) subject->setData(index, bytes.data(), static_cast<int>(bytes.size()));
            }
        subject.poll();
    }
    audio.join();
    EXPECT_LT(peak, tooLoud);
}
