// One note of the electric piano: a tine and its bell partial before two pickups, and the noise of the hammer.
#pragma once

#include "engine/core/N4Voice.h"
#include "engine/dsp/Noise.h"
#include "engine/modules/instruments/piano/pianoParameters.h"
#include "engine/modules/instruments/synths/voiceParts.h"

namespace Zov::N4::Piano {

class ElectricPianoVoice : public N4Voice {
public:
    static constexpr int keyOffset = -24;  // from a MIDI note to the key that all curves count in

    void start(const MidiEvent& event, const Settings& settings, int seed);
    void release(const Settings& settings);
    void retune(float semitones) { retuning_ *= std::exp(semitones * semitone); }

    bool render(float* left, float* right, int frames, const Settings& settings);  // false when it has ended
    float activity() const;                                                        // 0..1

private:
    struct Tine {
        float phase = 0.5f, increment = 0;  // a cycle runs from -1 to 1
        float amplitude = 0, decay = 0;
        float bend = 1;
    };
    struct Bell {
        float phase = 0, increment = 0, amplitude = 0, decay = 0;  // the amplitude is a share of the tine's
        float dryGain = 0, pickupGain = 0;
    };
    // Each sees the tine across a gap, which bends large swings: the bark.
    struct Pickups {
        float process(float position, float speed);

        float height = 0, gap = 0;
        float magneticGain = 0, staticGain = 0;
        float mean = 0, meanShare = 0;  // of their sum; how much of it a frame counts
    };
    struct Hammer {
        struct Frame {
            float left, right;
        };
        Frame next(const Settings& settings);

        Noise noise;
        float envelope = 0, decay = 0, attack = 0, attackStep = 0;
        float share = 0, lows[2] = {};  // a low-pass that closes
        float gain = 1, gainPhase = 0;  // the gain is drawn anew 20 times a second
    };

    void startBell(float key, const Settings& settings);
    void startPickups(float key, float nearness, const Settings& settings);
    void startHammer(float key, int seed, const Settings& settings);
    template <bool withBell, bool withHammer>
    void run(float* left, float* right, int frames, const Settings& settings);

    Tine tine_;
    Bell bell_;
    Pickups pickups_;
    Hammer hammer_;
    float attack_ = 1, attackStep_ = 0;  // falls to 1 when hard; rises to it by the step when soft
    float retuning_ = 1, gains_[2] = {};
    float activityScale_ = 0;
    LastFrame last_;
};

}  // namespace Zov::N4::Piano
