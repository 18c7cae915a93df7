// Sings its input at another pitch. Once an output period it measures the voice, asks its owner what to sing, and
// fades over to a grain that loops one period of the input.
#pragma once

#include "engine/modules/voice/pitch/PeriodFinder.h"

namespace Zov::N4 {

extern const kxParameterTypeString detectionType;

class AutoTuneVoiceUser {
public:
    // The frequency that a voice shall sing for the one that it heard. The answer counts only when that is voiced.
    virtual float targetFrequency(bool voiced, float frequency, float periodMs, int voice) = 0;

protected:
    ~AutoTuneVoiceUser() = default;
};

class AutoTuneVoice {
public:
    static constexpr int longestBlock = 128;  // the input keeps no more than this beyond what a voice looks back

    // May change between two blocks.
    struct Options {
        bool refine = true;          // finds the period at the full rate
        bool keepsFormants = false;  // grains play at the formant factor, not at the pitch ratio
        float formantFactor = 1;
        float pitchDrift = 0;   // share of the frequency, to either side
        float timingDrift = 0;  // seconds
    } options;

    // Both drifts follow one sawtooth of `driftRate` cycles a second.
    void prepare(float sampleRate, AutoTuneVoiceUser& user, int index = 0, float driftRate = 0);
    void setRange(int range) { finder_.setRange(range); }         // a place in voiceRangeType; needed after prepare()
    void setDetection(int detection) { detection_ = detection; }  // a place in detectionType

    // Answers the frames that were last pushed into the input.
    void process(const PeriodFinder::Input& input, float* out, int frames);

private:
    struct Grain {
        void fill(const float* sound, float fraction, float period);
        void play(float* out, int frames);

        std::vector<float> samples;
        float length = 0, seam = 0, position = 0, speed = 1;  // frames; silent without a length
        float ratio = 1;
        bool voiced = false, wrapped = false;
    };

    void newPeriod(const PeriodFinder::Input& input, PeriodFinder::Time now);
    void fadeOver(float* out, int frames);
    bool keepDistance();
    void judgeVoicing(const PeriodFinder::Result& found);
    float grainSpeed(float ratio) const;

    AutoTuneVoiceUser* user_ = nullptr;
    int index_ = 0, detection_ = 0;
    float sampleRate_ = 0;
    PeriodFinder finder_;
    int voicing_ = 0;  // periods in a row that seemed voiced

    Grain grains_[2];
    int active_ = 0;
    float fadeLength_ = 1, fadeLeft_ = 0;  // frames in which the other grain is still heard

    // All in frames, with their fractions: whole numbers would sing several cents off.
    float period_ = 0, outputPeriod_ = 0, countdown_ = 0;
    float distance_ = 0;  // from the start of an output period back to the sound that it plays

    double driftPhase_ = 0, driftStep_ = 0;
};

}  // namespace Zov::N4
