// One note of the slice player: a slice, played once.
#pragma once

#include "engine/core/N4Voice.h"
#include "engine/modules/instruments/players/PlayerSettings.h"
#include "engine/modules/instruments/players/SampleReader.h"
#include "engine/modules/instruments/players/SliceList.h"
#include "engine/modules/instruments/players/playerFilter.h"

namespace Zov::N4 {

// What the module tells its voices. Any thread may set what is Relaxed.
struct SliceSettings : PlayerSettings {
    Relaxed<bool> useRootNote = false;
    Relaxed<float> pitchEnvDepth = 0.0f;
    Relaxed<float> start = 0.0f;      // of each slice
    Relaxed<float> extension = 1.0f;  // -1..1: cut short .. lengthened
    bool reverseHeld = false;         // the audio thread's
};

class SliceVoice final : public N4Voice {
public:
    explicit SliceVoice(SliceSettings& settings) : settings_(settings) {}

    void start(const MidiEvent& event, const SliceList& list, int index, const kxStreamInfo& stream);
    bool render(float* left, float* right, int frames);  // adds to both; false when the slice is over
    void release(bool killed);

    const SliceList* list() const { return list_; }
    // Notes that release others spare those that don't do so themselves, and those that have only just begun.
    bool yields() const { return state > Released && guard_ < 0; }

private:
    float pitchRatio() const;  // of the module
    void control();
    void read(int done, int frames);

    SliceSettings& settings_;
    const SliceList* list_ = nullptr;
    SampleReader reader_;
    int version_ = 0;
    int guard_ = 0;  // frames until it yields, then -1; 0 for a voice that never does
    int preDelay_ = 0, tailFrames_ = 0;
    float baseRate_ = 1, rate_ = 1;  // source frames for each output frame

    EnvelopeState filterEnv_, ampEnv_;
    PlayerFilter filter_;
    PlayerFilter::Memory memory_[2];
    float dc_[2] = {}, dcCoefficient_ = 0;
    float cutoffOffset_ = 0, reso_ = 0;
    float level_ = 0, pan_ = 0.5f;  // of this slice
    float gains_[2] = {}, gainSteps_[2] = {};
    int countdown_ = 0;
};
static_assert(sizeof(SliceVoice) <= 27944);

}  // namespace Zov::N4
