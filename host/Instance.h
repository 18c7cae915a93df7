// One instance of a plug-in with what it needs from its host: transport, notes, a session to keep its state in.
#pragma once

#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "host/MidiFeed.h"
#include "host/Module.h"
#include "host/Transport.h"

// A chunk as sessions keep it: an aax::ChunkRecord and its data.
using Chunk = std::vector<char>;

class Instance final : private aax::Controller {
public:
    // Throws a std::runtime_error when the plug-in can't be set up.
    Instance(const Module& module, const aax::InstrumentSetup& variant, float sampleRate);
    ~Instance() override;

    const Module& module() const { return module_; }
    aax::AAX_CInstrumentParameters& parameters() const { return *parameters_; }
    float sampleRate() const { return sampleRate_; }
    int channelCount() const { return aax::channelCount(variant_.outputStem); }
    std::int32_t latency() const { return latency_; }

    Transport transport;
    MidiFeed midi;
    void play(const Song& song);  // from its start; between render calls

    // On the audio thread: the next frames, into as many channels as the instance has.
    void render(float* const* outputs, int frames);
    bool audioThreadRuns = false;  // render() is called on a thread of its own; set while it isn't

    void idle();  // user-interface thread, every 50 ms or so

    std::vector<Chunk> save();
    void restore(const std::vector<Chunk>& chunks);
    bool isModified() const { return modified_; }  // since then, as far as idle() has seen

    std::function<void(const std::string& id, Gesture gesture, double value)> onGesture;  // what a host would record

private:
    aax::Result GetSampleRate(float& rate) override;
    aax::Result GetOutputStemFormat(aax::Stem& stem) override;
    aax::Result SetSignalLatency(std::int32_t samples) override;
    void ParameterGesture(const std::string& id, Gesture gesture, double value) override;

    const Module& module_;
    const aax::InstrumentSetup variant_;
    const float sampleRate_;
    std::int32_t latency_ = 0;
    std::unique_ptr<aax::AAX_CInstrumentParameters> parameters_;
    std::vector<TempoChange> tempos_;  // of the song
    std::size_t nextTempo_ = 0;
    std::int64_t rendered_ = 0;  // frames since the song's start
    std::vector<Chunk> saved_;
    bool compareWaits_ = false, modified_ = false;
};
