// One sounding note: its modulators, its path through the shaper slots, its sines and its noise.
#pragma once

#include <array>

#include "synth/Displays.h"
#include "synth/Envelopes.h"
#include "synth/Lfo.h"
#include "synth/Noise.h"
#include "synth/PartialBank.h"
#include "synth/Settings.h"
#include "synth/Spectrum.h"
#include "synth/WaveReader.h"
#include "synth/shapers/Shaper.h"

namespace Zov::Spectral {

struct Wheels {
    float bend = 0;                                   // -1..1
    float modulation = 0, touch = 0, expression = 1;  // 0..1
};

// What all voices share: how the instrument is played at this moment.
struct Performance {
    const Settings* settings = nullptr;
    std::array<const Shaper*, slotCount> kinds{};  // null: the slot is empty
    float sampleRate = 44100;                      // of the voices
    float gain = 1;
    Wheels wheels;
    double seconds = 0;                  // since the instrument was switched on
    double beat = 0, beatsPerFrame = 0;  // at the start of the block
    float lfoPhase[3] = {};              // where free LFOs stand
    const NoiseBands* noiseBands = nullptr;
    const WaveFiles* waves = nullptr;
    std::uint64_t newestNote = 0;                   // the Voice::age of the newest that sounds
    std::array<float, waveSlotCount> waveTravel{};  // where the newest note is in the files
    SpectrumShot* shot = nullptr;                   // filled by the newest note when it is wanted
    Spectrum* scratch = nullptr;                    // for whichever voice is at work
};

struct NoteStart {
    int note = 60;
    float velocity = 1;  // 0..1
    float gain = 1;
    float fineTune = 0;  // semitones
};

class Voice {
public:
    enum State { Idle, Held, Sustained, Released, Fading };

    // Memory of all slots, slotCount * shaperMemory floats.
    void setMemory(float* memory) { memory_ = memory; }

    void start(const NoteStart& note, const Performance& performance, float glideFrom, std::uint32_t seed);
    void retarget(const NoteStart& note, const Performance& performance);  // legato
    void sustain() { state_ = Sustained; }
    void release();
    void fade();  // to silence within 3 ms
    void stop() { state_ = Idle; }
    void forgetEchoes();  // shapers that go on after the note start anew

    // Adds to both outputs; false when the note has ended.
    bool render(Performance& performance, float* left, float* right, int frames);

    State state() const { return state_; }
    int note() const { return note_.note; }
    bool plays(const NoteStart& note) const { return note.note == note_.note && note.fineTune == note_.fineTune; }
    float pitch() const { return pitch_; }  // MIDI note, with glide
    std::uint64_t age = 0;                  // rises from note to note
    int soundingPartials() const { return bank_.soundingPartials(); }

private:
    void setPhases(const Performance& performance);
    bool nextRun(Performance& performance, double beat);
    void tick(Performance& performance, double beat);
    void moveModulators(const Performance& performance, double beat);
    void movePitch(const Performance& performance);
    void runSlots(const Performance& performance, double beat, Spectrum& spectrum, SpectrumShot* shot);
    void moveWaves(const Performance& performance);
    void moveFrequencies(const Performance& performance, Spectrum& spectrum);
    void setLevels(const Performance& performance, const Spectrum& spectrum, SpectrumShot* shot);
    int heardPartials(const Performance& performance, int partials) const;
    float modulated(float base, const int* sources, const float* depths) const;

    State state_ = Idle;
    NoteStart note_;
    std::uint32_t seed_ = 0;
    float seconds_ = 0, tickSeconds_ = 0;
    int tickRuns_ = 0, run_ = 0, frame_ = 0;  // runs of the tick, those done, frames read from the last one
    bool silent_ = false;                     // the current tick ends in silence

    AhdsrEnvelope envelopes_[3];
    SlopeEnvelope slope_;
    Lfo lfos_[3];
    // In the order of the lists that the player chooses from; the first entry is "Off".
    float envelopeSources_[5] = {}, lfoSources_[7] = {}, controllerSources_[6] = {};
    float loudness_ = 0;

    float pitch_ = 60, glideTarget_ = 60, glideStep_ = 0;  // MIDI notes; notes a second
    double fundamental_ = 0, fundamentalStep_ = 0;         // turns a frame; what each run adds
    float driftPosition_ = 0;
    // Partials that have left their harmonics return a tick later than their levels: a loud one must not be heard
    // there.
    int retunedTicks_ = 0;
    bool newRatios_ = false;  // the oscillators don't know them yet

    std::array<const Shaper*, slotCount> kinds_{};  // whose memories are in use
    float* memory_ = nullptr;

    PartialBank bank_;
    NoiseVoice noise_;
    WaveReader waves_;
    PartialBank::Array ratios_{};
    alignas(32) float left_[PartialBank::runFrames] = {}, right_[PartialBank::runFrames] = {};
};

}  // namespace Zov::Spectral
