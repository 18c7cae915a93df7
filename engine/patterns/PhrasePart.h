// Base of the sequencers that play one of twelve lists of notes in a loop while a key is held: keys and what stands in
// for them, the place in the loop, groove, and what editors and children ask of all of them.
//
// One note is planned ahead. A subclass
//   - hands its patterns over in followPattern(),
//   - tells in keyDown() what a key does, by hold(), trigger() and relocate(),
//   - in locate() cancels what it had planned, and posts the note that findNext() names,
//   - in handleQueuedEvent() plays it, and posts the one that stepOn() names.
// MonoPianoRoll is the example. README.md in this folder tells who may touch what.
#pragma once

#include <algorithm>
#include <functional>

#include "engine/dsp/Noise.h"
#include "engine/patterns/HeldKeys.h"
#include "engine/patterns/N4MidiPartArp.h"
#include "engine/patterns/PhraseClock.h"
#include "engine/patterns/SoundingNotes.h"
#include "engine/patterns/groove.h"
#include "engine/patterns/phraseLists.h"
#include "engine/patterns/requests.h"
#include "framework/keyedData.h"

namespace Zov::N4 {

class PhrasePart : public N4MidiPartArp {
public:
    enum { Active, Latch, Speed, SyncMode };  // every table begins with these

    static constexpr int firstTriggerKey = 36;
    static constexpr int firstNoteKey = 48;  // also the note of pitch 0

    struct Layout {
        int grooveDepth, grooveMode;     // indices of parameters
        int noteRange = -1;              // where the part has one
        int releaseFrames = 0;           // from the last key's release to the stop
        bool tellsBeat = true;           // answers `grve`, `beat` and `keyr`, and sends `strt`
        bool grooveFollowsSpeed = true;  // else it counts in quarter notes, four to the bar
    };

    PhrasePart(kxDSP* owner, kxStreamInfo* stream, const Layout& layout);

    bool prepare(kxStreamInfo* stream) override;
    void process(float* const* in, float* const* out, int frames, int& flags, int offset) override;
    bool midiIn(MidiEvent& event) override;
    void tempoChanged(int flags, double jump) override;
    void patchDisabled() override;
    // A subclass leaves isAudioThreadKey() to these two before it touches anything, and all else that it doesn't know.
    bool setData(int key, const void* bytes, int length) override;
    const void* getData(int key, int& length) override;
    void pollObserver() override;  // a subclass takes its notices first

    // Requests, from any thread: the next block or event carries them out.
    void requestStart(int slot);       // as its trigger key would, in place of the one requested before
    void requestStartAlone(int slot);  // the same, after forgetting the keys that are held
    void requestRelease();             // of that key; the editor's Play or a pedal holds on
    void requestPlay(int slot);        // the editor's Play: starts alone, and holds until `stop`
    void requestStop();
    void requestAudition(int what);
    void requestAuditionEnd() { requests_.raise(EndAudition); }
    void requestRelocation() { requests_.raise(Relocate); }  // as after an edit

    // Any thread.
    bool isRunning() const { return running_; }
    bool isRecording() const { return recording_ > 0; }
    int currentPattern() const { return pattern_; }
    int transposition() const { return transposition_; }
    Loop loop() const { return {loopStart_, loopEnd_}; }  // of the pattern that plays
    double loopPosition() const;                          // in the loop, or up to PhraseClock::catchUp before it
    float playPosition() const { return running_ ? static_cast<float>(loop().fold(position_)) : -1; }
    float playFraction() const;  // 0..1 of the loop, -1 while stopped
    const SoundingNotes& soundingNotes() const { return sounding_; }

    // Editing side.
    int keyRange();           // the instance's, or 127
    float defaultVelocity();  // the owner's, or 1

protected:
    enum Notice : unsigned {
        TransportChanged = 1,  // the base's poll takes these two
        Started = 2,
        PatternSelected = 4,
        SoundingChanged = 8,
        FirstOwnNotice = 16,
    };
    // After a key, a start or a jump a note that began up to PhraseClock::catchUp ago is still played, after a key also
    // one that was struck already; after an edit only what is still to come.
    enum class Relocation { AfterKey, AfterJump, AfterEdit };

    static bool isAudioThreadKey(int key);

    // What a subclass fills in; all on the audio thread.

    // Makes the subclass's copy the newest pattern of that slot. Its loop, of a length above 0, when the copy changed.
    virtual std::optional<Loop> followPattern(int slot) = 0;
    virtual void keyDown(MidiEvent& event) = 0;  // of any number; see isPressedByEditor()
    virtual void keyUp(MidiEvent& event);        // releases it; an override may keep it from here by dropKey()
    virtual void locate() = 0;                   // only while running
    virtual bool otherEvent(MidiEvent& event);   // no key, or any while Active is off: to the children
    virtual void settingsChanged() {}            // after any parameter has, before what the base makes of it
    virtual void stopped() {}                    // also after a stop of a part that didn't run
    virtual void audition(int pitch);            // plays it as a note, until its end is requested
    virtual double quantized(double time) const { return time; }  // before the groove; by less than half a unit
    virtual int editedPattern() const { return pattern_; }        // what `play` starts; editing side

    // Keys.

    bool isPressedByEditor() const { return pressedByEditor_; }
    bool editorHolds() const { return editorHolds_; }
    void setEditorHold(bool hold);  // any thread
    NoteRange noteRange() const;
    // Counts the key as held, with that note, and calls off a stop. The key that the editor's Play presses isn't held.
    void hold(const MidiEvent& event, int note);
    void dropKey(MidiEvent& event);  // a release that doesn't stop anything
    void stopUnlessHeld();           // by a key, Latch or editorHolds()

    // Running.

    // What a key does: starts that pattern in step with the song, changes to it, or finds the place in it again.
    void trigger(int slot, bool keepPosition = false);
    void select(int slot);              // only makes it the current one; relocate() has to follow while running
    void selectWhileStopped(int slot);  // any thread
    void startAt(double position);      // relocate() has to follow
    void resync();                      // to the song's place, as after a jump
    void relocate(Relocation way);      // folds the position into the loop and calls locate()
    bool isAfterKey() const { return keyFrame_ == now_; }  // an edit in the frame of a key keeps the key's way
    void stop();
    void setRecording(bool on);  // editing side; its end stops what only ran for it

    // Time. Positions are those of the running frame, also in the middle of a block; frames count from its start.

    const PhraseClock& clock() const { return clock_; }
    int now() const { return now_; }
    double position() const { return position_; }  // a pass less while the planned note lies in the next one
    void jumpTo(double position);                  // relocate() has to follow
    double syncedPosition(bool fresh, bool keep = false);
    int frameAt(double time) const { return now_ + clock_.framesOf(time - position_); }  // may lie in the past
    double shifted(double time);  // by quantized() and the groove; "Random" draws anew

    // The next note, of a list in order of its starts: -1 when the loop has none. Both move position() into that note's
    // pass. `behind` are units that a note may be late beyond the relocation's own.
    template <typename Notes, typename StartOf>
    int findNext(const Notes& notes, StartOf startOf, double behind = 0);
    template <typename Notes, typename StartOf>
    int stepOn(const Notes& notes, StartOf startOf, int struck);
    // With which each pass begins: -1 when the first one in the loop lies in its last 0.05 units.
    template <typename Notes, typename StartOf>
    int firstInLoop(const Notes& notes, StartOf startOf) const;
    // What those are made of, for a part whose notes aren't a list. `start` is a straight time in the loop; `pass`
    // counts from that of position().
    bool isToCome(double start, int pass = 0, double behind = 0);
    void markStruck(double start) { struck_ = start; }
    TriggerGuard::Answer checkRepeat(int guardKey, int number);  // of a note that is struck now
    void turnPasses(int count);                                  // 1: position() now counts towards the next pass
    // A key may begin a long note in its middle, but just before its end or the loop's it was meant for what follows.
    // One that was struck since the last key or jump goes on.
    bool canBeTakenUp(double start, double end);
    // Ends what sounds, such as another pattern's long notes, but for the notes that can be taken up.
    template <typename Notes, typename NumberOf>
    void endReplaced(const Notes& notes, NumberOf numberOf);

    // Notes with an end, as hits.

    struct PlannedNote {
        int place;             // in the edited pattern
        int guardKey;          // the same key doesn't sound twice within 50 ms
        double start, end;     // straight times
        int number, velocity;  // velocity 0: it only takes its turn, and ends that number
        float pan, cutoff, decay;
        bool glides = false;     // into this note
        bool overlaps = false;   // the next one glides in where this one ends
        bool isTakenUp = false;  // a long note that began before: the instrument is told by how much
    };
    // Posts a NoteStart entry with the note's place as its id, and a note-off.
    void postNote(const PlannedNote& note);
    void strike(QueuedEvent& entry);  // the first, when it is due
    void endNote(int number, int velocity = 0);
    int humanized(float velocity, float amount);  // 0..1 to 0..127
    void retuneAll(int semitones);

    // Editing side.

    zovPlugin::IDSPParentInterface* engineOwner();  // may be null
    // At the poll: tells the owner of a scale that isn't the one last told or received.
    void tellScale(const std::optional<ScaleMessage>& scale);
    void takeScale(const void* bytes, int length, int parameter);  // setData() of `scal`, into a list of scales
    void receiveScale(const ScaleMessage& scale) { knownScale_ = scale; }

    HeldKeys held_;
    SoundingNotes sounding_;
    Relaxed<int> transposition_ = 0;  // back to 0 when the note range isn't "Transpose"
    PendingBits notices_;
    Noise noise_;      // the audio thread's
    Answers answers_;  // the editing side's

private:
    enum Request : unsigned {
        Stop = 1,
        StopAfterRecording = 2,
        ForgetKeys = 4,
        ReleaseKey = 8,
        EndAudition = 16,
        Relocate = 32,
    };
    struct LiveAnswers {
        float position;
        std::int32_t framesLeft;
        GrooveTable groove;
    };

    void renderSpan(float* const* in, float* const* out, int frames, int& flags, int offset) final;
    void takeRequests();
    void dropRequests();
    void takeSettings();
    bool takePattern();
    void pressForEditor(int slot);
    void releaseForEditor();
    void endAudition();
    void forgetKeys();
    void setPosition(double position);  // the same moment, counted in another pass
    double speed() const { return phraseSpeeds[stepOf(Speed)]; }
    GrooveMode grooveMode() const { return static_cast<GrooveMode>(stepOf(layout_.grooveMode)); }
    double longestShift(double time);  // any thread
    const void* answerLive(int key, int& length);

    const Layout layout_;

    PendingBits requests_;
    PendingValue requestedStart_, requestedAudition_;

    Relaxed<bool> running_ = false, editorHolds_ = false;
    Relaxed<int> recording_ = -1;  // until it was first switched
    Relaxed<int> pattern_ = 0;
    Relaxed<double> position_ = 0.0;
    Relaxed<float> loopStart_ = 0.0f, loopEnd_ = 4.0f, startedAt_ = 0.0f;

    PhraseClock clock_;
    TriggerGuard guard_{0.05f};
    bool active_ = true, latch_ = false;
    NoteRange range_ = NoteRange::Trigger;
    int now_ = 0;
    int keyFrame_ = -1;      // of this block's last relocation after a key
    double struck_ = 0;      // straight time of the last note that was played
    bool isLocated_ = true;  // since the position or the pattern was last set
    std::optional<int> framesToStop_;
    bool pressedByEditor_ = false;
    bool stopsAtRelease_ = false;  // the patch was disabled under held keys
    int triggerVelocity_ = 100;
    std::optional<int> editorKey_, auditioned_;

    LiveAnswers liveAnswers_[2] = {};  // for the editing side, for the audio thread
    std::int32_t beat_ = -1;
    bool toldRunning_ = false;
    std::optional<ScaleMessage> knownScale_;
};

template <typename Notes, typename StartOf>
int PhrasePart::firstInLoop(const Notes& notes, StartOf startOf) const {
    const Loop played = loop();
    for (int i = 0; i < static_cast<int>(notes.size()); ++i)
        if (const double start = std::invoke(startOf, notes[i]); start >= played.start)
            return start < played.end - 0.05 ? i : -1;
    return -1;
}

template <typename Notes, typename StartOf>
int PhrasePart::findNext(const Notes& notes, StartOf startOf, double behind) {
    const Loop played = loop();
    // The groove may hold a note of the last pass back into this one, or have brought the next one's forward.
    for (const int pass : {-1, 0, 1, 2}) {
        if (pass == 1 && firstInLoop(notes, startOf) < 0) break;
        for (int i = 0; i < static_cast<int>(notes.size()); ++i) {
            const double start = std::invoke(startOf, notes[i]);
            if (!played.contains(start) || !isToCome(start, pass, behind)) continue;
            turnPasses(pass);
            return i;
        }
    }
    return -1;
}

template <typename Notes, typename StartOf>
int PhrasePart::stepOn(const Notes& notes, StartOf startOf, int struck) {
    markStruck(std::invoke(startOf, notes[struck]));
    const int next = struck + 1;
    if (next < static_cast<int>(notes.size()) && std::invoke(startOf, notes[next]) < loop().end) return next;
    turnPasses(1);
    return firstInLoop(notes, startOf);
}

template <typename Notes, typename NumberOf>
void PhrasePart::endReplaced(const Notes& notes, NumberOf numberOf) {
    for (int i = sounding_.count() - 1; i >= 0; --i) {
        const int number = sounding_[i].number;
        const auto staysOn = [&](const auto& note) {
            return numberOf(note) == number && canBeTakenUp(note.start, note.end());
        };
        if (std::ranges::any_of(notes, staysOn)) continue;
        endNote(number);
        guard_.forget(number);
    }
}

}  // namespace Zov::N4
