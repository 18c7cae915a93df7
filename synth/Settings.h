// What the voices read: every parameter turned into seconds, hertz, factors and positions in lists.
#pragma once

#include <array>
#include <cstdint>

#include "synth/Envelopes.h"
#include "synth/Lfo.h"
#include "synth/parameters.h"

namespace Zov::Spectral {

struct SlotSettings {
    bool on = true;
    float main = 0.5f, adjust[4] = {};
    int source[3] = {};   // positions in the lists of envelopes, LFOs and controllers
    float depth[3] = {};  // -1..1
};

// The wave page; normalised values, so that modulation can be added to them.
struct WaveSettings {
    float depth = 1, morph = 0.5f, fundamental = 0.5f, smooth = 0.25f, width = 1;
    struct File {
        float level = 0.5f, shift = 0.5f, speed = 0.75f, acceleration = 0.5f, start = 0, end = 1;
    } files[2];

    enum StartMode { Restart, Continue, Shared };
    int startMode = Restart;
    bool sides = false;     // one file left, the other right
    bool formants = false;  // the spectrum stays where it is when the note moves
    bool manualFundamental = false;
    int bands = 1;  // position in the list
};

struct Settings {
    int polyphony = mostVoices, partials = 512;
    float glideSeconds = 0.02f;
    int bendRange = 2, octave = 0, tuning = 0;
    float tuneCents = 0;

    int distortion = 0;  // position in the list
    float distortionDepth = 0, distortionStart = 0, driftDepth = 0, driftSpeed = 0, driftStart = 0;
    bool detunePartials = false;
    int frequencySource[3] = {}, frequencyAim[3] = {};
    float frequencyDepth[3] = {};

    int pitchEnvelope = 0, pitchLfo = 0;
    float pitchEnvelopeSemitones = 0, pitchLfoSemitones = 0;

    AhdsrSettings envelopes[3];
    float velocityToAttack[3] = {};
    SlopeSettings slope;
    LfoSettings lfos[3];

    float subLevel[2] = {};
    enum Phases { Synced, Random, Free };
    int phases = Synced;  // of the partials when a note starts
    float phaseSpread = 1;

    float noise = 0, noiseDamping = 0, noiseLevel = 1, noiseThreshold = 0, noiseLowCut = 0, noiseXMod = 0;
    int noiseSource[3] = {};
    float noiseDepth[3] = {};

    SlotSettings shapers[slotCount];

    WaveSettings waves;
    int waveSource[4] = {}, waveAim[4] = {};
    float waveDepth[4] = {};

    bool eco = false;

    // value is the normalised one after the macros; raw parameters outside the synth part change nothing.
    void apply(int parameter, float value);

private:
    void applySlot(int slot, int offset, float value);
    void applyLfo(int lfo, int offset, float value);
};

// Settings that follow the set values within some milliseconds, so that no turn of a knob clicks.
class GlidingSettings {
public:
    const Settings& settings() const { return settings_; }
    void set(int parameter, float value, bool atOnce);
    void advance(float share);  // of the way that remains

private:
    Settings settings_;
    std::array<float, ParameterCount> values_{}, aims_{};
    std::array<bool, ParameterCount> moves_{};
    std::array<std::int16_t, ParameterCount> moving_{};  // the parameters on their way
    int movingCount_ = 0;
};

}  // namespace Zov::Spectral
