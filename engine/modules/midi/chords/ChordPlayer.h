// The playing side of the chord sequencer: from keys to a chord, to its voicing, to the notes of each step.
#pragma once

#include "engine/modules/midi/chords/chordFiles.h"
#include "engine/patterns/PhrasePart.h"
#include "engine/patterns/PublishedPatterns.h"

namespace Zov::N4::chords {

class ChordPlayer : public PhrasePart {
public:
    // clang-format off
    enum {
        ChordMode = SyncMode + 1, Scale, Root, Add76, Add9, Spread, Transpose, Mode, ChordTime, Groove, GrooveDepth,
        HumanizeDepth, HumanizeMode, CorrectMode, BassLimit, AutoInversion, Dummy1, Dummy2,
        FirstPhrase,
        RandDepth = FirstPhrase + patternSlots, RandArpeggio, RandVelocity, RandStrum, Grid,
        ParameterCount,
    };
    // clang-format on
    enum Definition { Detect, Create, DetectAndCorrect };

    ChordPlayer(kxDSP* owner, kxStreamInfo* stream);

    bool prepare(kxStreamInfo* stream) override;
    void process(float* const* in, float* const* out, int frames, int& flags, int offset) override;

    // Any thread.
    double speed() const { return phraseSpeeds[stepOf(Speed)]; }
    Performance performance();

protected:
    static constexpr unsigned ChordDefined = FirstOwnNotice, Stopped = FirstOwnNotice << 1,
                              ScaleSet = FirstOwnNotice << 2;

    void publish(int slot, const ChordPattern& pattern);  // editing side

    // Any thread.
    Chord chord() const { return chord_; }
    ScaleMessage scale() const { return {stepOf(Scale), stepOf(Root)}; }
    int keySpread() const { return keySpread_; }  // frames from the first key of a chord to its latest

private:
    struct Played {
        Loop loop;
        boost::container::static_vector<Step, ChordPattern::capacity> steps;  // none when it can't be played
    };
    struct Sounding {
        int code, number;
        int voice;  // of the chord that it was struck in; -1 when that was over by then
        int pitch;  // where it stands now, before Transpose
    };

    std::optional<Loop> followPattern(int slot) override;
    void keyDown(MidiEvent& event) override;
    void locate() override;
    void settingsChanged() override;
    void stopped() override;
    void handleQueuedEvent(QueuedEvent& entry, int offset) override;

    std::int64_t frame() const { return framesBefore_ + now(); }
    int triggerWindow() const;  // frames that the other keys of a chord may take
    void defineChord();
    void triggerChord();
    void revoice();
    Voicing nextVoicing() const;
    void ageVoiceLeading();
    void treatWrongNotes();

    Touch touch();
    double humanizedTiming();  // the longest delay, in units
    int dueFrame(double time);
    void scheduleStep(int index);
    void playStep(const Step& step);
    void playStepNote(int code, int pitch, int velocity);
    void endStep(int code);
    void endEverywhere(int number);

    PublishedPatterns<Played> played_;
    std::int64_t framesBefore_ = 0;  // this block

    Relaxed<Chord> chord_;
    std::optional<int> createKey_;
    Relaxed<int> keyVelocity_ = 0;  // the highest since all keys were up
    std::optional<std::int64_t> firstKeyAt_;
    Relaxed<int> keySpread_ = 0;
    std::optional<std::int64_t> triggerAt_;  // the frame that takes the chord of the keys that are coming in
    bool stepWaits_ = false;                 // for that chord
    std::array<int, 9> voicedWith_{};        // the settings that change the chord or its voicing

    Voicing voicing_{};
    std::array<Relaxed<int>, voiceCount> sharedVoicing_;
    std::optional<Voicing> ledFrom_;  // the first chord that was held for a while after a pause
    std::optional<std::int64_t> voicedAt_, stoppedAt_;

    StepPicker picker_;
    int strummedCode_ = -1;  // whose notes may still wait in the queue
    boost::container::static_vector<Sounding, 512> notes_;
};

}  // namespace Zov::N4::chords
