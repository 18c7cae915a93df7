// One note of the time-stretching player: grains of the sample, read at the note's pitch around a position that moves
// at a speed of its own.
#pragma once

#include "engine/content/BeatAnalysis.h"
#include "engine/content/Exchanged.h"
#include "engine/content/PitchAnalysis.h"
#include "engine/content/WarpMap.h"
#include "engine/core/N4Voice.h"
#include "engine/dsp/Noise.h"
#include "engine/modules/instruments/players/PlayerSettings.h"
#include "engine/modules/instruments/players/SampleReader.h"
#include "engine/modules/instruments/players/playerFilter.h"
#include "framework/MidiEvent.h"

namespace Zov::N4 {

// A loaded sample with its analyses, replaced as a whole.
struct StretchContent : content::RetireNode {
    content::Ref<N4ContentItem> item;
    Sample* sample = nullptr;
    const BeatAnalysis* beats = nullptr;
    const PitchAnalysis* pitch = nullptr;
    int rootNote = 60;  // 52..67
};

// What the module tells its voices. Any thread may set what is Relaxed.
struct StretchSettings : PlayerSettings {
    enum Mode : int { Polyphonic, Monophonic, Vocoder, Cyclic, Varispeed };

    Relaxed<int> mode = Polyphonic, keyPan = 0;
    Relaxed<bool> looped = false;
    Relaxed<float> speedRatio = 1.0f;  // of the file's time to the stream's
    Relaxed<float> grainRate = 50.0f;  // Hz
    Relaxed<float> start = 0.0f, transients = 0.75f, randomDepth = 0.0f, keytrack = 0.0f;
    Relaxed<float> formantShift = 0.0f, formantKeyscale = 0.0f;  // natural logarithm, for each semitone
    // Shares of the file; those of the loop count in the view.
    Relaxed<double> viewStart = 0.0, viewEnd = 1.0, loopLength = 0.0, loopEnd = 1.0;
    content::Exchanged<StretchContent> content;
    content::Exchanged<WarpMap> levelCurve{std::make_unique<WarpMap>()}, panCurve{std::make_unique<WarpMap>()};
    // The audio thread's.
    float alternatePan = 0.5f;
    Noise random;
};

class StretchVoice final : public N4Voice {
public:
    explicit StretchVoice(StretchSettings& settings) : settings_(settings) {}

    void start(const MidiEvent& event, const StretchContent& content, double position, bool caughtUp);
    bool render(float* left, float* right, int frames);  // adds to both; false when the note is over
    void release(bool killed);
    void glideTo(int newNote);
    void retune(float semitones);

    const StretchContent* content() const { return content_; }
    double position() const;  // frame of the sample

    bool releasesOthers = false;

private:
    struct Channel {
        PlayerFilter::Memory filter;
        float dc1 = 0, dc2 = 0;
    };
    // What one block is read with.
    struct Speeds {
        float pitch;     // of the note, 1 for the sample's own
        float formants;  // the same for the colour of the sound, where that is free
        float rate;      // source frames for each output frame
    };

    bool followsModule() const;
    void takeLoop();
    void setSpeed(float ratio);
    void moveStart();
    double fold(double frame) const;  // back into the loop
    double period(double frame) const { return content_->pitch->pitchAt(frame); }
    void read(int frames, const Speeds& speeds);
    void planGrain(const Speeds& speeds);
    void planPolyphonic(const Speeds& speeds);
    void planPitched(const Speeds& speeds);
    void placeGrain(double frame, double length);
    void control(double position, float rate);
    float shape(Channel& channel, float x) const;  // filter and DC blocker

    StretchSettings& settings_;
    const StretchContent* content_ = nullptr;
    SampleReader reader_;
    int mode_ = 0, version_ = 0;
    bool looped_ = false;
    int loopEnd_ = 0, loopLength_ = 0;  // frames
    double loopLengthSeen_ = 0, loopEndSeen_ = 0;
    float startSeen_ = 0;

    float semis_ = 0, retuned_ = 0;   // above the sample's root
    float rateRatio_ = 1;             // of the sample's rate to the stream's
    float speedRatio_ = 1;            // of the file's time to the stream's
    double advance_ = 1;              // source frames for each output frame
    double position_ = 0, mark_ = 0;  // in the sample; the pitch period that sounds
    int slice_ = 0;
    bool nearsSlice_ = false;  // this grain ends where the next slice starts
    float formantShift_ = 0;

    EnvelopeState filterEnv_, ampEnv_;
    Channel channels_[2];
    PlayerFilter filter_;
    float dcCoefficient_ = 0, cutoffOffset_ = 0;
    float eventGain_ = 1, gain_ = 0, gainStep_ = 0, pan_ = 0.5f, panOffset_ = 0;
    int countdown_ = 0;
    WarpMapCursor levelCursor_, panCursor_;
};
static_assert(sizeof(StretchVoice) <= 27944);

}  // namespace Zov::N4
