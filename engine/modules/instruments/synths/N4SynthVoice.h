// What the voices of N4Synth's instruments share: envelopes, LFOs, glide, matrix and pan, every 32 frames.
#pragma once

#include "engine/core/N4Voice.h"
#include "engine/modules/instruments/players/envelopes.h"
#include "engine/modules/instruments/synths/synthParameters.h"

namespace Zov::N4 {

// What the voices read of their instrument; audio thread. Pitches and cutoffs are natural logarithms.
struct SynthSettings {
    static constexpr int tickFrames = 32;

    float sampleRate = 44100;
    float pitch = 0, pitchKeytrack = 1, glide = 1;                  // glide: share of the way each tick
    float cutoff = 0, filterEnvelopeAmount = 0, gain = 0, pan = 0;  // smoothed; pan: -1..1, 0.5 to a side
    float resonance = 0, filterKeytrack = 0, filterVelocity = 0;
    float delay = 0, delayUnit = 0;  // normalised; the frames of what its curve calls a second
    float detune = 0, shape = 0, sub = 0;
    int oneShotAbove = 0;
    std::array<float, ModSource::Count> sources{};  // those that all voices share: controllers and knobs

    EnvelopeParams filterEnvelope, ampEnvelope;
    ModulatorParams* lfos[4] = {};  // the first two are the patch's, or null
    const PatchState* patch = nullptr;
    ModMatrix matrix;
};

class N4SynthVoice : public N4Voice {
public:
    explicit N4SynthVoice(SynthSettings& settings) : settings_(settings) {}

    struct Start {
        const MidiEvent& event;  // its gain includes that of the zones
        bool isOnlyNote;
        int alternation;
        const float* glideFrom;  // null: no glide
    };
    void startVoice(const Start& start);
    virtual void retargetVoice(int newNote, bool glides);
    void releaseVoice(bool quick, int velocity = -1);
    void setPressure(float pressure) { sources_[ModSource::PolyPressure] = pressure; }
    float targetPitch() const { return targetPitch_; }

    bool renderVoice(float* left, float* right, int frames);  // false when it has ended

protected:
    struct Controls {
        float pitch;   // from middle C
        float cutoff;  // radians a frame
        float resonance, detune;
    };
    virtual void control(const Controls& controls) = 0;                // at each tick
    virtual void generate(float* left, float* right, int frames) = 0;  // fills both, for a tick at most
    virtual bool hasRunOut() const { return false; }

    SynthSettings& settings_;
    Noise noise_;  // its own, so that the sound doesn't depend on the order in which voices draw

private:
    static constexpr int patchRows = std::extent_v<decltype(PatchState::rows)>;

    const float* sourcePointer(int source) const;
    float* destinationPointer(int destination) { return &destinations_[destination]; }
    void refreshVoice();
    void updateVoice();
    void readEnvelopes();
    void modulate();
    std::array<float, 2> gains() const;

    EnvelopeState filterEnvelope_, ampEnvelope_;
    StepCycle lfos_[4];
    std::array<float, ModSource::Count> sources_{};
    std::array<float, synthDestinationCount> destinations_{};
    std::array<ModMatrixEntry, patchRows + ModMatrix::rowCount> entries_;
    int entryCount_ = 0, matrixGeneration_ = 0;

    float targetPitch_ = 0, pitch_ = 0, cutoffOffset_ = 0, eventGain_ = 1;
    std::array<float, 2> gains_{}, gainSteps_{};  // left, right
    int countdown_ = 0;
    std::int64_t delay_ = 0;  // frames
};

}  // namespace Zov::N4
