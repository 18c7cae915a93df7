// Plays an instance live: sound through RtAudio, notes from every MIDI device through RtMidi.
#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "host/Instance.h"

class RtAudio;
class RtMidiIn;

class Player {
public:
    static float preferredSampleRate();  // of the sound device; 44100 without one

    explicit Player(Instance& instance);
    ~Player();

    std::string report;  // a sentence about sound and one about notes
    bool isHeard() const { return instance_.audioThreadRuns; }
    // The computer's keys that are down and play too: bit 0 is middle C.
    std::atomic<std::uint32_t> keys{0};
    void idle();  // user-interface thread, every 50 ms or so

private:
    static int callback(void* output, void* input, unsigned frames, double time, unsigned status, void* self);
    void render(float* output, int frames);
    void openMidi();
    void openAudio();

    Instance& instance_;
    std::unique_ptr<RtAudio> audio_;
    std::vector<std::unique_ptr<RtMidiIn>> midi_;
    std::vector<unsigned char> message_;
    std::uint32_t soundingKeys_ = 0;
    std::vector<float*> channels_;
    bool usesServer_ = false;  // JACK, PulseAudio or PipeWire, which may end and return
    int ticks_ = 0;            // of idle() while no server calls
};
