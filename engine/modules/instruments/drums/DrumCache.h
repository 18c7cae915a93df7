// The recording of one hit, which later hits of the same sound replay instead of calculating it.
#pragma once

#include <mutex>
#include <span>
#include <vector>

#include "engine/modules/instruments/drums/DrumHit.h"

namespace Zov::N4 {

// The audio thread records a hit while it sounds. When that is choked, the idle call continues a copy of it to its end.
// One atomic says whose the recording is; a voice that gives its recording up just stops writing.
class DrumCache {
public:
    struct Frame {
        float left, right;
    };
    // What has to be the same for a replay.
    struct Sound {
        unsigned edits = 0;
        int pitchStep = 0;
        bool operator==(const Sound&) const = default;
    };

    void prepare(float sampleRate);  // empties it
    void continueRecording();        // idle call: some 2,000 frames further

    // The rest is the audio thread's.
    bool holds(const Sound& sound) const { return owner() == Complete && sound == sound_; }
    // Of a complete recording. The next one writes over it from the start, no faster than it is played.
    std::span<const Frame> frames() const { return std::span(frames_).first(length_); }

    bool isContinuing() const { return owner() == IdleCall; }
    bool uses(const DrumWaves* waves) const { return isContinuing() && continuedWaves_ == waves; }

    void beginRecording(const Sound& sound);  // not while it is continuing
    // Records the hit's next frames as DrumHit::render() gives them. The hit's end completes the recording, as does a
    // length of ten seconds, at which the hit has to end: `goesOn` tells.
    struct Recorded {
        int frames;
        bool goesOn;
    };
    Recorded record(DrumHit& hit, Lanes (&out)[DrumHit::tickFrames], int frames);
    void handOver(const DrumHit& hit);  // not while anybody replays

private:
    enum Owner { AudioThread, IdleCall, Complete };
    Owner owner() const { return owner_.load(std::memory_order_acquire); }

    std::atomic<Owner> owner_{AudioThread};
    std::vector<Frame> frames_;
    int length_ = 0;
    DrumHit continuation_;
    Sound sound_;
    const DrumWaves* continuedWaves_ = nullptr;
    std::mutex preparing_;  // hosts prepare on a thread of their choice
};

}  // namespace Zov::N4
