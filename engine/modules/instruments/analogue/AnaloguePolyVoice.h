// One note of AnaloguePoly.
#pragma once

#include <optional>

#include "engine/core/N4Voice.h"
#include "engine/modules/instruments/analogue/DoublingDelay.h"
#include "engine/modules/instruments/analogue/analogueModulators.h"
#include "engine/modules/instruments/analogue/analogueOscillators.h"
#include "engine/modules/instruments/analogue/analogueStages.h"
#include "engine/modules/instruments/synths/voiceParts.h"

namespace Zov::N4::Analogue {

class AnaloguePolyVoice : public N4Voice {
public:
    explicit AnaloguePolyVoice(const Settings& settings) : settings_(settings) {}
    void prepare(float sampleRate) { doubling_.prepare(sampleRate); }

    void start(const MidiEvent& event, std::optional<int> glideFrom, const SharedLfo (&lfos)[2],
               const kxStreamInfo& stream, int seed);
    void legato(const MidiEvent& event);
    void release();
    void stop() { state = Stopped; }
    void retune(float semitones) { note_.retuning += semitones * semitone; }
    void locate(const kxStreamInfo& stream);  // the song has jumped

    bool render(float* left, float* right, int frames);  // false when it has ended
    float amplitude() const { return amplifier_.gain.value; }

private:
    using Sums = std::array<float, To::Count>;

    // What the settings are for this voice: it follows them smoothly, tick by tick.
    struct Followed {
        float bend, pitches[2], shapes[2], envelopeToShape[2];
        float cutoff, filterAmount, keytrack, poles;
        float lfoDepths[2], modDepth, level, width;
    };
    struct Note {
        float gain = 1, pan = 0.5f, brightness = 0, retuning = 0;
        float decay = 1, decayed = 1;  // a factor each tick, and all so far
        float strength = 1, velocityToCutoff = 0;
        float targetPitch = 0, pitch = 0;  // from MIDI note 84
        bool doubles = false, isNew = true, tunesNow = true;
        int countdown = 0;
        Envelope envelopes[2];
        SlopeEnvelope envelope3;
        Lfo lfos[2];
        float shape1 = 0;  // before modulation at the audio rate
    };
    struct Sources {
        Noise noise;
        Lanes frequencies[2] = {};
        float outputs[2] = {}, earlierOutput = 0;  // of the oscillators; of the one that modulates
    };
    struct Piece {  // frames of one tick on their way through the voice
        static constexpr int longest = 64;
        int frames;
        float sound[longest], second[longest], noise[longest], cutoffFactors[longest];
    };

    void aimAt(const MidiEvent& event, float velocityOffset);
    float pitchOf(int key, const MidiEvent& event) const;
    float levelGoal() const;

    void tick();
    void follow(float share);
    Sums modulate(float share);
    void tuneOscillators(const Sums& sums);
    void shapeAndMix(const Sums& sums, float share);
    void aimAmplifier(const Sums& sums, float share);
    template <bool atAudioRate>
    void oscillate(Piece& piece);
    void colour(Piece& piece);
    void spread(const Piece& piece, float* left, float* right);

    const Settings& settings_;
    Followed followed_{};
    Note note_;
    Sources sources_;
    AnalogueOsc1 osc1_;
    AnalogueOsc2 osc2_;
    Mixer mixer_;
    Filter filter_;
    Amplifier amplifier_;
    DoublingDelay doubling_;
    Ramp pan_;
    LastFrame last_;
};

}  // namespace Zov::N4::Analogue
