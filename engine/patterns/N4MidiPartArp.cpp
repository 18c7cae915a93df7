#include "engine/patterns/N4MidiPartArp.h"

#include <algorithm>

namespace Zov::N4 {

bool N4MidiPartArp::prepare(kxStreamInfo* stream) {
    queue_.reset();
    passedOn_.reset();
    return N4MidiPart::prepare(stream);
}

void N4MidiPartArp::passOn(MidiEvent& event) {
    if (endsAll(event)) passedOn_.reset();
    if (startsNote(event) || endsNote(event)) passedOn_[event.data1] = startsNote(event);
    N4MidiPart::midiIn(event);
}

void N4MidiPartArp::post(const QueuedEvent& entry) {
    QueuedEvent lost = queue_.insert(entry);
    if (lost.isNoteOff()) N4MidiPart::midiIn(lost.event);  // or its note would sound for ever
}

void N4MidiPartArp::handleQueuedEvent(QueuedEvent& entry, int) {
    if (entry.kind != QueuedEvent::Own) N4MidiPart::midiIn(entry.event);
}

int N4MidiPartArp::renderBlock(float* const* in, float* const* out, int frames, int& flags, int offset) {
    queue_.takeRequests();
    const double position = stream_->position();
    // Events that post others for now could go on for ever; the rest has to wait for the next block.
    int handled = 0;
    for (int done = 0; done < frames;) {
        const int end = handled < 4096 ? std::clamp(queue_.nextEventTime(), done, frames) : frames;
        if (end > done) {
            renderSpan(in, out, end - done, flags, offset + done);
            stream_->advance(end - done);
            done = end;
            continue;
        }
        QueuedEvent next = queue_.takeNext();
        if (next.kind != QueuedEvent::Cancelled) handleQueuedEvent(next, done);
        ++handled;
    }
    stream_->setPosition(position);
    queue_.endBlock(frames);
    return queue_.newestNoteStart();
}

}  // namespace Zov::N4
