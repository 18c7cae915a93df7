// Base of the parts that play twelve MIDI files in loops at the song's tempo, whether the song runs or not. A track
// plays one file at a time and keeps one tick in the queue, for its next event.
#pragma once

#include <algorithm>
#include <span>

#include "engine/patterns/MidiPhrase.h"
#include "engine/patterns/N4MidiPartArp.h"
#include "engine/patterns/phraseLists.h"

namespace Zov::N4 {

class FilePlayer : public N4MidiPartArp {
public:
    // The table's values end with the swing's depth and mode; the files and their names follow from `firstPhrase` on.
    FilePlayer(kxDSP* owner, kxStreamInfo* stream, std::span<const ParameterRecord> table, int firstPhrase,
               unsigned kinds, int trackCount);

    bool prepare(kxStreamInfo* stream) override;
    void process(float* const* in, float* const* out, int frames, int& flags, int offset) override;
    bool midiIn(MidiEvent& event) override;
    void tempoChanged(int flags, double jump) override;
    void patchDisabled() override { stop(); }
    bool setData(int key, const void* bytes, int length) override;
    const void* getData(int key, int& length) override { return phrases_.getData(key, length); }

protected:
    // All on the audio thread.

    virtual bool keyDown(const MidiEvent& key) = 0;  // false: it goes to the children
    virtual bool keyUp(const MidiEvent& key) = 0;
    virtual void forgetKeys() = 0;
    virtual void settingsChanged() = 0;
    virtual void playNext(MidiPhraseCursor& cursor) = 0;
    virtual void ranEmpty() {}  // a track was given a file without events, and doesn't play
    virtual void stop();        // all tracks, by controller 123

    // Between blocks. The first two end the track's notes.
    void start(int track, int slot, double position);
    void end(int track);
    void endNotesOf(int track, int key);

    bool isPlaying(int track) const { return tracks_[track].playing; }
    bool isAnyPlaying() const { return std::ranges::any_of(tracks_, &Track::playing); }
    double position(int track) const { return tracks_[track].cursor.position(clock_); }
    const PhraseClock& clock() const { return clock_; }
    auto toChildren() {
        return [this](MidiEvent& event) { N4MidiPart::midiIn(event); };
    }

private:
    struct Track {
        MidiPhraseCursor cursor;
        int slot = 0;
        bool playing = false;
    };

    void handleQueuedEvent(QueuedEvent& entry, int offset) override;
    void takeRequests();
    void postTick(int track, int frame);

    const int swingDepth_, swingMode_;  // indices of parameters
    MidiPhrases phrases_;

    std::vector<Track> tracks_;
    PhraseClock clock_;
    bool ticksAreStale_ = false;
};

}  // namespace Zov::N4
