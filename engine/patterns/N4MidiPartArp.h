// Base of the parts that play patterns. Their process() posts what falls into the block, then calls renderBlock().
#pragma once

#include <bitset>

#include "engine/core/N4MidiPart.h"
#include "engine/dsp/TempoFollower.h"
#include "engine/patterns/MidiOutQueue.h"

namespace Zov::N4 {

class N4MidiPartArp : public N4MidiPart {
public:
    using N4MidiPart::N4MidiPart;

    bool prepare(kxStreamInfo* stream) override;  // what waits in the queue is dropped

protected:
    static constexpr int atOnce = 0x80;  // as the velocity of a note-off: without a release

    // A key going down or up. Hits come from other sequencers and are none.
    static bool isKey(const MidiEvent& event) {
        return event.status != MidiEvent::Hit && (startsNote(event) || endsNote(event));
    }
    // A key on the second channel changes the pattern without a look at the song.
    static bool keepsPosition(const MidiEvent& key) { return key.status == 0x91 || key.channel == 1; }

    // To the children. They get the end of such a note too, though its note-off looks like one of the part's own keys:
    // passOnEnd() takes all keys, and lets only that through.
    void passOn(MidiEvent& event);
    void passOnEnd(MidiEvent& key) {
        if (endsNote(key) && passedOn_[key.data1]) passOn(key);
    }

    // Moves all that waits to its place in the song at a new tempo. Comes before the first post() of a block.
    void followTempo() { queue_.stretch(tempo_.takeStretch(*stream_)); }
    void post(const QueuedEvent& entry);
    // Renders the children in pieces between the queue's events. Answers the time of the newest note start.
    int renderBlock(float* const* in, float* const* out, int frames, int& flags, int offset);

    // An event whose time has come, already taken out of the queue; never a cancelled one. `offset` counts from the
    // start of the block; what is posted for now or earlier follows at once. The default sends notes, bends and MIDI to
    // the children.
    virtual void handleQueuedEvent(QueuedEvent& entry, int offset);
    // A piece of the block.
    virtual void renderSpan(float* const* in, float* const* out, int frames, int& flags, int offset) {
        N4MidiPart::process(in, out, frames, flags, offset);
    }

    MidiOutQueue queue_;
    TempoFollower tempo_;
    std::bitset<256> passedOn_;  // notes whose ends the children wait for
};

}  // namespace Zov::N4
