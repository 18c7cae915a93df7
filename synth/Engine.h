// The spectral synthesizer without any host around it: notes and parameter values in, sound out.
#pragma once

#include <array>
#include <atomic>
#include <memory>
#include <vector>

#include "engine/dsp/Upsampler.h"
#include "framework/realtime.h"
#include "synth/Voice.h"
#include "synth/macros.h"

namespace Zov::Spectral {

// Any thread sets parameters and shaper kinds. Everything else belongs to the thread that renders.
class Engine {
public:
    Engine();

    void prepare(float sampleRate);  // while nothing renders

    void setParameter(int parameter, float value);  // normalised, by root number
    const ParameterValues& values() const { return values_; }
    float blended(int parameter) const { return blendedValue(values_, macros(), parameter); }  // as the voices use it
    void setShaper(int slot, const Shaper* kind);                                              // null empties the slot
    void setWaves(std::unique_ptr<const WaveFiles> files) { waves_.publish(std::move(files)); }  // one thread only
    const WaveFiles& waves() const { return *waves_.current(); }                                 // the same
    void reclaimWaves() { waves_.reclaim(); }                       // the same, now and then
    void setUserTarget(int parameter) { userTarget_ = parameter; }  // of the last macro; -1 for none
    int userTarget() const { return userTarget_; }
    // A factor behind the voices and their limit: a sound's own, or left by a gain macro that was applied for good.
    void setPreGain(float gain) { preGain_ = gain; }
    float preGain() const { return preGain_; }
    // Around all changes that make up another sound: held notes keep the old one until it is complete.
    void startLoading() { ++loadingSteps_; }
    void endLoading() { ++loadingSteps_; }

    void noteOn(const NoteStart& note);
    void noteOff(int note);
    void controller(int number, int value);  // modulation wheel, expression, pedal, all notes off, all sound off
    void touch(float position) { wheels_.touch = position; }  // 0..1
    void bend(float position) { wheels_.bend = position; }    // -1..1

    // Adds to both outputs. The beat is the song position at the first frame.
    void render(float* left, float* right, int frames, double beat, double beatsPerFrame);

    bool sounding() const { return anyVoice() || upsampler_.ringing(); }  // in the coming block
    int soundingPartials() const { return soundingPartials_; }            // any thread

    SpectrumShot shot;  // for the displays

private:
    bool anyVoice() const;
    Voice& takeVoice();
    void releaseOrHold(Voice& voice);
    MacroState macros() const;
    void absorbChanges();
    void applyBlended(int parameter, bool atOnce);
    void renderPart(float* left, float* right, int frames);

    ParameterValues values_;
    GlidingSettings settings_;
    MacroState macros_;  // what the settings were made with
    float gain_ = 1;     // of the gain macro; the performance follows it
    RtParked changes_{ParameterCount};
    std::array<std::atomic<const Shaper*>, slotCount> kinds_{};
    std::atomic<int> userTarget_{-1};
    Relaxed<float> preGain_ = 1.0f;
    std::atomic<unsigned> loadingSteps_{0};  // odd while a sound is loaded
    unsigned seenLoadingSteps_ = 0;          // when changes were last absorbed
    float seenPreGain_ = 1;                  // at that time too
    RtPublished<const WaveFiles> waves_{std::make_unique<const WaveFiles>()};

    Performance performance_;
    Wheels wheels_;  // as they stand; the performance follows them
    std::shared_ptr<const NoiseBands> noiseBands_;
    Upsampler upsampler_;
    Spectrum spectrum_;
    // More than notes can sound, so that a stolen one has time to fade.
    static constexpr int voiceCount = mostVoices + 8;
    std::array<Voice, voiceCount> voices_;
    std::vector<float> memory_;
    std::uint64_t notesPlayed_ = 0;
    std::array<std::uint64_t, 128> heldSince_{};  // for each key its place in the order of notes, 0 when it is up
    std::array<NoteStart, 128> lastStart_{};
    float lastPitch_ = -1;
    bool pedal_ = false;
    Relaxed<int> soundingPartials_ = 0;
};

}  // namespace Zov::Spectral
