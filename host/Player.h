// Plays an instance live: sound through RtAudio, notes from every MIDI device through RtMidi.
#pragma once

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

private:
    static int callback(void* output, void* input, unsigned frames, double time, unsigned status, void* self);
    void render(float* output, int frames);
    void openMidi();
    void openAudio();

    Instance& instance_;
    std::unique_ptr<RtAudio> audio_;
    std::vector<std::unique_ptr<RtMidiIn>> midi_;
    std::vector<unsigned char> message_;
    std::vector<float*> channels_;
};
