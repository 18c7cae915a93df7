// What sequencers and arpeggiators have to hold alike.
#include <cmath>
#include <functional>

#include "engine/modules/midi/chords/ChordPattern.h"
#include "engine/modules/midi/pianoRoll/MonoPianoRollPhrase.h"
#include "engine/modules/midi/polyPhrase/PolyPhrase.h"
#include "engine/modules/midi/slices/SlicePattern.h"
#include "engine/patterns/PhrasePart.h"
#include "tests/engine/modules/midi/sequencerChecks.h"

using namespace Zov::N4;

namespace {

// Parts that play a step every so many quarter notes from the key on.
struct SteppingPart {
    const char* type;
    int key;
    double step;
    int note = -1;  // of many
};
constexpr SteppingPart steppingParts[] = {
    {"MonoStepSequencer", 36, 0.5}, {"SimpleDrumSequencer", 60, 0.25, 52},
    {"MonoPianoRoll", 36, 0.5},     {"PolyPhraseSeq", 36, 0.5},
    {"ChordProcessor", 60, 0.5},    {"SliceSequencer", 36, 0.5},
    {"RexPlayer", 60, 0.25},        {"Arpeggiator", 60, 0.25},
    {"PolyArp", 60, 0.25},
};

// For those that come without any.
void loadSteps(RunningModule& rig, const std::string& type) {
    pianoRoll::Phrase line{{0, 4}, {}};
    polyPhrase::PolyPhrase phrase{{0, 4}, {}};
    chords::ChordPattern strums{{0, 4}, {}};
    slices::SlicePattern slices{{0, 4}, {}};
    for (float start = 0; start < 4; start += 0.5f) {
        line.notes.push_back({.start = start, .length = 0.4f});
        phrase.notes.push_back({start, 0.4f});
        strums.steps.push_back({start, start + 0.4f, 8});
        slices.events.push_back({.position = start});
    }
    if (type == "MonoPianoRoll") setImage(*rig, 27, line.image());
    if (type == "PolyPhraseSeq") setImage(*rig, 19, phrase.image());
    if (type == "SliceSequencer") setImage(*rig, 29, slices.image());
    if (type == "ChordProcessor") {
        rig.choose("ChordMode", "Create");
        setImage(*rig, 22, strums.image());
    }
    if (type == "RexPlayer") {
        rig.choose("HostSync", "On");
        tell(*rig, 23);
    }
}

}  // namespace

// A slow sample rate makes it quick; positions in single precision would be many frames off.
TEST(Sequencers, AreOnTimeAfterTenMinutesOfSmallBlocks) {
    constexpr int rate = 2000, tempo = 127;
    constexpr double quarter = rate * 60.0 / tempo;
    for (const char* type : {"MonoStepSequencer", "SimpleDrumSequencer", "MonoPianoRoll"}) {
        RunningModule rig(type, rate);
        const bool isDrums = type == std::string("SimpleDrumSequencer");
        if (type == std::string("MonoPianoRoll")) setImage(*rig, 27, pianoRoll::Phrase{{0, 1}, {{0, 0.5f}}}.image());
        rig.setTempo(tempo);
        rig.noteOn(isDrums ? 60 : 36);
        for (int seconds = 0; seconds < 600; seconds += 4) {
            rig.heard.clear();
            rig.render(4 * rate, 16);
        }
        const Numbers frames = startFrames(rig, isDrums ? 48 : -1);
        ASSERT_GE(frames.size(), 8u) << type;
        for (const int frame : frames) EXPECT_NEAR(std::remainder(frame, quarter / 2), -0.5, 0.52) << type;
    }
}

TEST(Sequencers, KeepToTheBeatWhateverTheTempoDoes) {
    const std::function<double(double)> tempos[] = {
        [](double seconds) { return std::fmod(seconds, 1.4) < 0.7 ? 30 : 240; },
        [](double seconds) { return 60 + 15 * seconds; },
    };
    for (const auto& [type, key, step, note] : steppingParts)
        for (const auto& tempoAt : tempos) {
            RunningModule rig(type);
            loadSteps(rig, type);
            rig.setTempo(tempoAt(0));
            rig.noteOn(key);
            std::size_t steps = 0;
            while (rig.now < 8 * 48000) {
                const double frame = static_cast<double>(rig.now), position = rig.stream.position();
                rig.render(32);
                for (const Numbers starts = startFrames(rig, note); steps < starts.size(); ++steps) {
                    const double due = frame + (steps * step - position) * rig.stream.samplesPerQuarterNote();
                    ASSERT_NEAR(starts[steps], due, 8) << type << ", step " << steps;
                }
                rig.setTempo(tempoAt(static_cast<double>(rig.now) / 48000));
            }
            EXPECT_NEAR(steps * step, rig.stream.position(), step) << type;
        }
}

TEST(Sequencers, ALateKeyReplacesALongNoteAndACycleInStepDoesNot) {
    for (const std::string type : {"MonoPianoRoll", "PolyPhraseSeq"}) {
        RunningModule rig(type);
        for (const int pitch : {0, 7})
            if (type == "MonoPianoRoll")
                setImage(*rig, 27 + pitch / 7, pianoRoll::Phrase{{0, 4}, {{0, 4, pitch}}}.image());
            else
                setImage(*rig, 19 + pitch / 7, polyPhrase::PolyPhrase{{0, 4}, {{0, 4, pitch}}}.image());
        rig.choose("NoteRange", "Transpose Phrase");
        rig.noteOn(36);
        rig.render(24000);
        rig.noteOn(62);  // bends it
        rig.render(3 * 24000 + 720);
        rig.noteOn(37);
        rig.render(24000);
        EXPECT_EQ(startedNotes(rig), (Numbers{48, 50, 57})) << type;
        EXPECT_EQ(rig.heldNotes(), 1) << type;
        rig.jumpTo(rig.stream.position() - 4.005);  // after a ritardando it isn't exact
        rig.render(24000);
        EXPECT_EQ(startedNotes(rig).size(), 3u) << type;
        EXPECT_EQ(rig.heldNotes(), 1) << type;
    }
}

TEST(Sequencers, AFingerThatSlipsDoesNotSilenceALongNote) {
    RunningModule rig("PolyPhraseSeq");
    for (const int pitch : {0, 7})
        setImage(*rig, 19 + pitch / 7, polyPhrase::PolyPhrase{{0, 4}, {{0, 4, pitch}}}.image());
    rig.noteOn(36);
    rig.render(4 * 24000 + 240);
    for (const int key : {37, 36}) {
        rig.noteOn(key);
        rig.render(480);
    }
    EXPECT_EQ(rig.heldNotes(), 1);
}

// A host tells of the jump with the block that follows it.
TEST(Sequencers, PlayOnWhereTheSongCyclesInStep) {
    for (const auto& [type, key, step, note] : steppingParts)
        for (const int beyondTheEnd : {0, 10, 400, 4000}) {
            Numbers starts[2];
            for (const bool cycles : {false, true}) {
                RunningModule rig(type);
                loadSteps(rig, type);
                if (type == std::string("MonoPianoRoll")) rig.choose("GrooveMode", "Random");
                rig.noteOn(key);
                rig.render(4 * 24000 + beyondTheEnd);
                if (cycles) rig.jumpTo(rig.stream.position() - 4);
                rig.render(24000);
                starts[cycles] = startFrames(rig, note);
            }
            EXPECT_EQ(starts[true], starts[false]) << type << ", " << beyondTheEnd;
        }
}

TEST(Sequencers, KeepTheChosenPatternAtANewSampleRate) {
    for (const char* type : {"PolyPhraseSeq", "ChordProcessor"}) {
        RunningModule rig(type);
        rig.noteOn(38);
        rig.noteOff(38);
        rig.setSampleRate(96000);
        EXPECT_EQ(ask<int>(*rig, SequencerKey::Pattern), 2) << type;
    }
}

TEST(Sequencers, EndTheHitsThatTheyPassOn) {
    for (const char* type : {"MonoStepSequencer", "SimpleDrumSequencer", "MonoPianoRoll", "PolyPhraseSeq",
                             "ChordProcessor", "SliceSequencer", "RexPlayer", "PhrasePlayer", "TestArp"}) {
        RunningModule rig(type);
        rig.midi(MidiEvent::Hit, 72, 100);
        EXPECT_EQ(rig.heldNotes(), 1) << type;
        rig.noteOff(72);
        EXPECT_EQ(rig.heldNotes(), 0) << type;
        EXPECT_EQ(rig.noteEnds().size(), 1u) << type;
    }
}

TEST(Sequencers, EndAnAuditionThoughOtherRequestsAreDropped) {
    RunningModule rig("MonoPianoRoll");
    auto& part = dynamic_cast<PhrasePart&>(*rig);
    part.requestAudition(5);
    rig.render(100);
    EXPECT_EQ(rig.heldNotes(), 1);
    part.requestAuditionEnd();
    tell(*rig, SequencerKey::PreRender, true);
    rig.render(100);
    EXPECT_EQ(rig.heldNotes(), 0);
}

TEST(Sequencers, StandAnyBar) {
    for (const char* type : {"MonoStepSequencer", "SimpleDrumSequencer", "MonoPianoRoll"})
        for (const double bar : {0.0, HUGE_VAL}) {
            RunningModule rig(type);
            tell(*rig, 90, 4.0f);  // gives the piano roll a note
            rig.setBarLength(bar);
            rig.noteOn(36);
            rig.noteOn(60);
            rig.render(64);
            EXPECT_FALSE(rig.noteStarts().empty()) << type;
        }
}
