// The playing side of the piano roll: keys, the next note, recording.
#pragma once

#include "engine/modules/midi/pianoRoll/PhraseEditor.h"
#include "engine/patterns/PhrasePart.h"
#include "engine/patterns/PublishedPatterns.h"

namespace Zov::N4::pianoRoll {

class PianoRollPlayer : public PhrasePart {
public:
    // clang-format off
    enum {
        GrooveDepth = SyncMode + 1, Groove, HumanizeVelo, HumanizeTime, Scale, Dummy1, Dummy2,
        Grid, KeyFollow, PosFollow, ViewPhrase, ViewKey, ViewBar, ViewPage, Range, EditTool,
        RandDepth, RandPhrase, RandLevel, RandFilter, RandDecay, RandPan, RandGlide,
        FirstPhrase,
        FirstName = FirstPhrase + patternSlots,
        FirstFillMode = FirstName + patternSlots,
        ResetView = FirstFillMode + patternSlots,
        ParameterCount,
    };
    // clang-format on

    PianoRollPlayer(kxDSP* owner, kxStreamInfo* stream) : PhrasePart(owner, stream, {GrooveDepth, Groove, Range}) {}

    void process(float* const* in, float* const* out, int frames, int& flags, int offset) override;

protected:
    static constexpr unsigned ViewStale = FirstOwnNotice;

    virtual void phraseTriggered() = 0;  // by its own key; audio thread

    double grid() const { return editGrids[stepOf(Grid)]; }
    void showPhrase(int slot) { setParameter(ViewPhrase, static_cast<float>(slot) / (patternSlots - 1)); }
    int lastStruck() const { return lastStruck_; }
    float recordedLength(float start) const;  // of a note whose key is down since then
    void forgetRecordingKeys();               // any thread

    PublishedPatterns<Phrase> played_;
    SpscRing<Recorded, 256> recorded_;

private:
    std::optional<Loop> followPattern(int slot) override;
    void keyDown(MidiEvent& event) override;
    void keyUp(MidiEvent& event) override;
    void locate() override;
    void stopped() override;
    void handleQueuedEvent(QueuedEvent& entry, int offset) override;
    int editedPattern() const override { return stepOf(ViewPhrase); }

    bool transpose(int semitones);
    bool isSustained() const;
    int numberOf(const Note& note) const;
    void scheduleNext(int index, bool isTakenUp = false);
    void beginRecordedNote(MidiEvent& key);
    void endRecordedNote();

    Relaxed<int> lastStruck_ = -1;
    Relaxed<int> recordedKey_ = -1;
    Relaxed<bool> erasing_ = false;  // a trigger key is down while it records
    Recorded recordedNote_;
    Relaxed<double> recordedUntil_ = 0.0;  // beyond the loop's end when the key is held so long
};

}  // namespace Zov::N4::pianoRoll
