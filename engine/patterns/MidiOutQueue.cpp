#include "engine/patterns/MidiOutQueue.h"

#include <algorithm>
#include <cmath>

namespace Zov::N4 {

void MidiOutQueue::moveToPlace(int i) {
    for (; i > 0 && at(i).time < at(i - 1).time; --i) std::swap(at(i), at(i - 1));
}

void MidiOutQueue::dropCancelled() {
    int kept = 0;
    for (int i = 0; i < count_; ++i)
        if (at(i).kind != QueuedEvent::Cancelled) at(kept++) = at(i);
    count_ = kept;
}

QueuedEvent MidiOutQueue::insert(const QueuedEvent& entry) {
    if (count_ == capacity) dropCancelled();
    const QueuedEvent lost = count_ == capacity ? takeNext() : QueuedEvent{};
    at(count_++) = entry;
    moveToPlace(count_ - 1);
    if (entry.kind == QueuedEvent::NoteStart) newestNoteStart_ = entry.time;
    return lost;
}

QueuedEvent MidiOutQueue::takeNext() {
    const QueuedEvent next = at(0);
    head_ = (head_ + 1) % capacity;
    --count_;
    return next;
}

template <typename Matches>
void MidiOutQueue::cancel(Matches matches) {
    for (int i = 0; i < count_; ++i)
        if (matches(at(i))) at(i).kind = QueuedEvent::Cancelled;
}

void MidiOutQueue::releaseNoteOffsNow() {
    for (int i = 0; i < count_; ++i) {
        QueuedEvent& noteOff = at(i);
        if (!noteOff.isNoteOff()) continue;
        // A note that is still to start has to end after that.
        noteOff.time = 0;
        for (int j = 0; j < i; ++j)
            if (at(j).isNoteOn() && at(j).event.data1 == noteOff.event.data1) noteOff.time = std::max(0, at(j).time);
        moveToPlace(i);
    }
}

void MidiOutQueue::execute(Command command, int argument) {
    const auto isNoteOffOf = [&](const QueuedEvent& entry) {
        return entry.isNoteOff() && entry.event.data1 == argument;
    };
    switch (command) {
        case Clear: head_ = count_ = 0; break;
        case CancelId: cancel([&](const QueuedEvent& entry) { return entry.id == argument; }); break;
        case CancelAllButNoteOffs:
        case StopNotes: cancel([](const QueuedEvent& entry) { return !entry.isNoteOff(); }); break;
        case CancelNoteOffs: cancel(isNoteOffOf); break;
        case CancelNewNoteOffs:
            cancel([&](const QueuedEvent& entry) { return isNoteOffOf(entry) && entry.time >= newestNoteStart_; });
            break;
        case CancelNonMidi:
        case StopMidi: cancel([](const QueuedEvent& entry) { return entry.kind != QueuedEvent::Midi; }); break;
        case CancelMidi:
            cancel([&](const QueuedEvent& entry) { return entry.kind == QueuedEvent::Midi && entry.id == argument; });
            break;
    }
    if (command == StopNotes || command == StopMidi) releaseNoteOffsNow();
}

void MidiOutQueue::reset() {
    takeRequests();
    execute(Clear);
    newestNoteStart_ = -1;
}

void MidiOutQueue::takeRequests() {
    for (Request request; requests_.pop(request);) execute(request.command, request.argument);
}

void MidiOutQueue::endBlock(int frames) {
    for (int i = 0; i < count_; ++i) at(i).time -= frames;
    if (newestNoteStart_ > 0) newestNoteStart_ -= frames;
}

void MidiOutQueue::stretch(double factor) {
    if (factor == 1) return;
    for (int i = 0; i < count_; ++i) {
        QueuedEvent& entry = at(i);
        if (entry.time > 0 && !entry.ignoresTempo) {
            const double time = std::min((entry.time + entry.rest) * factor, 1e9), whole = std::floor(time + 0.5);
            entry.time = static_cast<int>(whole);
            entry.rest = time - whole;
        }
        moveToPlace(i);
    }
    if (newestNoteStart_ > 0) newestNoteStart_ = static_cast<int>(std::min(newestNoteStart_ * factor + 0.5, 1e9));
}

TriggerGuard::Answer TriggerGuard::check(float time, int key, int id, float* nearest) {
    if (nearest) *nearest = 100;
    for (int i = 0; i < count_; ++i) {
        Entry& entry = entries_[(head_ + i) % entries_.size()];
        if (entry.key != key) continue;
        const float distance = time + entry.age;
        if (nearest) *nearest = std::min(*nearest, distance);
        if (distance >= guardTime_) continue;
        const bool isSame = entry.id == id;
        entry.id = id;
        entry.age = -time;
        return isSame ? SameId : OtherId;
    }
    const int size = static_cast<int>(entries_.size());
    if (count_ == size) {
        head_ = (head_ + 1) % size;
        --count_;
    }
    entries_[(head_ + count_++) % size] = {key, id, -time};
    return Accepted;
}

void TriggerGuard::advance(float elapsed) {
    const int size = static_cast<int>(entries_.size());
    for (int i = 0; i < count_; ++i) entries_[(head_ + i) % size].age += elapsed;
    while (count_ > 0 && entries_[head_].age >= guardTime_) {
        head_ = (head_ + 1) % size;
        --count_;
    }
}

void TriggerGuard::forget(int id) {
    for (int i = 0; i < count_; ++i)
        if (Entry& entry = entries_[(head_ + i) % entries_.size()]; entry.id == id) entry.age = guardTime_;
}

}  // namespace Zov::N4
