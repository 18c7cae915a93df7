// The playing side of the polyphonic sequencer: keys and pedal, the next note, fills, recording.
#pragma once

#include "engine/modules/midi/polyPhrase/PhraseRecorder.h"
#include "engine/modules/midi/polyPhrase/PlayedPhrase.h"
#include "engine/patterns/PhrasePart.h"
#include "engine/patterns/PublishedPatterns.h"

namespace Zov::N4::polyPhrase {

// The sustain pedal and the editor's Play are one hold: either begins it, either ends it.
class PolyPhrasePlayer : public PhrasePart {
public:
    // clang-format off
    enum {
        GrooveDepth = SyncMode + 1, Groove, HumanizeVelo, HumanizeTime, Scale, Dummy1, Dummy2,
        Grid, Range,
        RandDepth, RandPhrase, RandLevel, RandFilter, RandDecay, RandPan,
        FirstPhrase,
        FirstName = FirstPhrase + patternSlots,
        FirstFillMode = FirstName + patternSlots,
        MaxNoteLength = FirstFillMode + patternSlots, NoteRepeat, NoteRepeatMode, NoteRepeatDepth,
        VeloOffset, Dynamics, Accentuate, AccentuateMode,
        ParameterCount,
    };
    // clang-format on

    PolyPhrasePlayer(kxDSP* owner, kxStreamInfo* stream) : PhrasePart(owner, stream, {GrooveDepth, Groove, Range}) {}

    void process(float* const* in, float* const* out, int frames, int& flags, int offset) override;

    // Any thread.
    double grid() const;  // of edits, in units
    int playedPitch(int pitch) const { return pitchInScale(pitch, transposition_, stepOf(Scale)); }
    double tempo() const { return stream_->tempo(); }
    void dropTransposition();
    void requestPad(int slot);  // the editor's: selects that phrase and starts it

protected:
    enum OwnNotice : unsigned {
        ScaleChanged = FirstOwnNotice,
        PhraseTriggered = FirstOwnNotice << 1,
        KeyPressed = FirstOwnNotice << 2,
        StartedWithFill = FirstOwnNotice << 3,
    };

    PublishedPatterns<PlayedPhrase> played_;
    PhraseRecorder recorder_;
    Relaxed<int> lastPlace_ = -1;      // of the note whose turn it was last
    Relaxed<int> transposeKey_ = 0;    // counted from firstNoteKey
    Relaxed<float> fillBegin_ = 0.0f;  // where the newest fill has its first note

private:
    enum class Fill { None, Scheduled, Playing };
    enum FillMark { FillStarts = 99, FillEnds = 101 };  // ids in the queue
    struct Origin {
        float start;
        int pitch;
    };

    std::optional<Loop> followPattern(int slot) override;
    void keyDown(MidiEvent& event) override;
    void keyUp(MidiEvent& event) override;
    bool otherEvent(MidiEvent& event) override;
    void locate() override;
    void settingsChanged() override;
    void stopped() override;
    void handleQueuedEvent(QueuedEvent& entry, int offset) override;

    void recordKey(MidiEvent& event);
    void pressTriggerKey(int slot, bool keepPosition);
    void pressTransposeKey(int key);

    void startWithFill(int slot, double first, const Loop& loop);
    void scheduleFill(int slot, double first, const Loop& loop);
    void postMark(FillMark mark, double units);
    void reachMark(int mark);

    RepeatSettings repeatSettings() const;
    bool isLongChord() const;
    int numberOf(const Note& note) const;
    void plan(const Step& step, bool isTakenUp = false);
    void playPlanned(QueuedEvent& entry);
    int shapedVelocity(int velocity, double start);

    RepeatSettings repeats_;                 // as of the last relocation, and so is the first step
    std::optional<Step> first_, following_;  // the second is none when the planned step is the last of its pass
    Step planned_{};
    std::array<Origin, 256> origins_{};  // of the sounding notes, by number

    Fill fill_ = Fill::None;
    int fillSlot_ = 0, returnSlot_ = 0;
    double fillDue_ = 0;  // the position on which the first note of the scheduled fill falls

    bool erasing_ = false;  // a trigger key is down while it records
    bool pedalPassedOn_ = false;
};

}  // namespace Zov::N4::polyPhrase
