// What the tests of sequencers say about the events that a rig has heard.
#pragma once

#include <gtest/gtest.h>

#include <algorithm>

#include "engine/patterns/sequenceFile.h"
#include "engine/patterns/sequencerKeys.h"
#include "framework/keyedData.h"
#include "tests/engine/modules/rig/RunningModule.h"

using Numbers = std::vector<int>;

template <typename Read>
Numbers numbersOf(const std::vector<HeardEvent>& events, Read read, int note = -1) {
    Numbers numbers;
    for (const HeardEvent& heard : events)
        if (note < 0 || heard.event.data1 == note) numbers.push_back(static_cast<int>(read(heard)));
    return numbers;
}
inline Numbers startFrames(const RunningModule& rig, int note = -1) {
    return numbersOf(
        rig.noteStarts(), [](const HeardEvent& heard) { return heard.frame; }, note);
}
inline Numbers startedNotes(const RunningModule& rig) {
    return numbersOf(rig.noteStarts(), [](const HeardEvent& heard) { return heard.event.data1; });
}
inline Numbers velocities(const RunningModule& rig, int note = -1) {
    return numbersOf(
        rig.noteStarts(), [](const HeardEvent& heard) { return heard.event.data2; }, note);
}
// Of the note-offs that end a note which sounds.
inline Numbers endFrames(const RunningModule& rig) {
    Numbers frames;
    bool sounds[256] = {};
    for (const HeardEvent& heard : rig.heard) {
        if (startsNote(heard.event)) sounds[heard.event.data1] = true;
        if (endsNote(heard.event) && std::exchange(sounds[heard.event.data1], false))
            frames.push_back(static_cast<int>(heard.frame));
    }
    return frames;
}

inline Zov::N4::Image imageAt(kxDSP& part, int key) {
    const auto bytes = std::as_bytes(askBytes(part, key));
    return {bytes.begin(), bytes.end()};
}
inline bool setImage(kxDSP& part, int key, Zov::N4::ImageView image) {
    return part.setData(key, image.data(), static_cast<int>(image.size()));
}
struct TimedMessage {
    double time;  // quarter notes from the file's start
    int status, data1, data2;
};
inline Zov::N4::Image fileOf(std::vector<TimedMessage> messages) {
    std::ranges::stable_sort(messages, {}, &TimedMessage::time);
    auto writer = Zov::N4::beginSequenceFile("Test", 120);
    for (double written = 0; const TimedMessage& message : messages) {
        writer.advance(message.time - written);
        written = message.time;
        writer.writeEvent(message.status, message.data1, message.data2);
    }
    return finishSequenceFile(writer);
}

template <typename Model>
Model& modelAt(kxDSP& part, int key) {
    int length = 0;
    return *static_cast<Model*>(const_cast<void*>(part.getData(key, length)));
}
inline Zov::N4::TransportDisplay transportOf(kxDSP& part) {
    return ask<Zov::N4::TransportDisplay>(part, Zov::N4::SequencerKey::Transport).value();
}

// The data keys that a part reports as changed.
class ReportedKeys : kxObserver {
public:
    explicit ReportedKeys(kxDSP& part) : proxy_(&part, this) { proxy_.attach(); }
    bool take(int key) { return std::erase(keys_, key) > 0; }

private:
    void notify(kxDSP*, int kind, int index, float, const void*, int) override {
        if (kind == DataChanged) keys_.push_back(index);
    }
    Numbers keys_;
    kxDSPProxy proxy_;
};
