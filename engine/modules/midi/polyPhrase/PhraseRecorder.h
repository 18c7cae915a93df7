// Played keys on their way from the audio thread into the phrases. A note is known by its start and pitch: indices may
// move on the way.
#pragma once

#include "engine/modules/midi/polyPhrase/PolyPhrase.h"
#include "engine/patterns/PatternEdits.h"

namespace Zov::N4::polyPhrase {

class PhraseRecorder {
public:
    // Audio thread. Positions may lie in any pass of the loop.

    float startFor(double position, const Loop& loop) const;  // of a note that is played there
    void keyDown(int slot, int pitch, int velocity, double position, const Loop& loop);
    void keyUp(int pitch);
    // After a block that brought playback so many units on. The loop's end, a jump or another phrase end the notes.
    void advance(double units, int slot, double position, const Loop& loop);
    void endAll();
    void erase(int slot, const Note& note);

    bool isHeld(int pitch) const { return isKeyPitch(pitch) && held_[pitch]; }
    bool isHeld(const Note& note) const { return isHeld(note.pitch) && held_[note.pitch]->entry.start == note.start; }

    // Editing side.

    void setQuantum(double units) { quantum_ = units; }
    void enterInto(PatternEdits<PolyPhrase>& phrases);  // also what the notes of held keys have grown

private:
    static constexpr int ringSize = 1024;
    static constexpr int keyCount = highestKeyPitch + 1;
    static bool isKeyPitch(int pitch) { return pitch >= 0 && pitch < keyCount; }

    struct Entry {
        enum Kind : std::uint8_t { Began, Ended, Erased };
        Kind kind;
        std::uint8_t slot, pitch, velocity;
        float start, end;
    };
    struct HeldNote {
        Entry entry;
        double reached;  // the position, counted in the pass of the note's start
    };
    struct alignas(8) Span {  // threads share it as one word
        float start, end;
    };

    void enter(const Entry& entry, PatternEdits<PolyPhrase>& phrases);

    Relaxed<double> quantum_ = 0.25;
    SpscRing<Entry, ringSize> entries_;
    std::array<Relaxed<Span>, keyCount> grown_;  // beside the ring, which growing notes would flood

    std::array<std::optional<HeldNote>, keyCount> held_;  // the audio thread's
    int heldCount_ = 0;
    std::vector<Entry> open_;  // the editing side's: entered, and not yet ended
};

}  // namespace Zov::N4::polyPhrase
