#include "engine/modules/instruments/piano/ElectricPianoVoice.h"

#include "engine/dsp/sines.h"
#include "engine/dsp/standardFrames.h"

// All curves are by ear.
namespace Zov::N4::Piano {
namespace {

constexpr float inaudible = 1e-6f;

float fourthPower(float x) {
    return (x * x) * (x * x);
}
float incrementAt(float semitonesFromA, const Settings& s) {
    return std::exp2(semitonesFromA / 12) * 880 / s.sampleRate;
}
float advanced(float phase, float increment) {
    phase += increment;
    return phase > 1 ? phase - 2 : phase;
}

}  // namespace

void ElectricPianoVoice::start(const MidiEvent& event, const Settings& s, int seed) {
    const auto& x = s.values;
    const bool isHit = event.status == MidiEvent::Hit;
    const auto key = static_cast<float>(event.data1 + keyOffset);
    note = event.data1;
    retuning_ = 1;
    last_ = {};

    // The character is how far the tine swings before the pickups; the gains make up for it.
    const float strength = velocityCurve(event.data2);
    const float level = std::lerp(1.0f, strength, x[VeloToLevel]);
    const float character = std::lerp(0.5f, strength, x[VeloToCharacter]), pan = isHit ? event.pan : 0.5f;
    gains_[0] = pan * level / character;
    gains_[1] = (1 - pan) * level / character;
    activityScale_ = level / (character * character);

    const float loss = -std::expm1(-0.3f * std::exp(5.5f - 5.5f * x[Decay] * (isHit ? event.decay : 1)) / s.sampleRate);
    tine_ = {.increment = incrementAt(key - 69, s),
             .amplitude = character * character,
             .decay = 1 - loss * std::exp(0.05f * x[DecayKeytrack] * (key - 60)),
             .bend = s.bend};

    const float hardness = (1 - x[Attack]) * (1 - (1 - strength) * x[AttackVelo]) - 0.5f;
    attack_ = hardness >= 0 ? 1 + 8 * hardness : 0;
    attackStep_ = hardness >= 0 ? 0 : 1 / (fourthPower(2 * hardness) * 0.2f * s.sampleRate + 1);

    startBell(key, s);
    startPickups(key, isHit ? event.cutoff : 1, s);
    startHammer(key, seed, s);
}

void ElectricPianoVoice::startBell(float key, const Settings& s) {
    const auto& x = s.values;
    const float tilt = 2 * x[BellKeytrack] - 1;
    float level = tilt >= 0 ? 1 - tilt * (key - 24) / (key <= 24 ? 206 : 51.5f)
                            : 1 + tilt * (70 - key) / (key < 70 ? 35.0f : 140.0f);
    level = std::max(level, 0.0f);
    level *= std::min(level, 1.0f) * x[BellMix] * x[BellMix] * x[BellOn];
    bell_ = {.increment = incrementAt(x[BellKey2Tune] * (key - 69) + s.bellInterval, s),
             .decay = s.bellDecay,
             .dryGain = level * 5 * std::min(1 - x[BellPUMix], 0.5f),
             .pickupGain = level * 2 * std::min(x[BellPUMix], 0.5f)};
    bell_.amplitude = bell_.dryGain > 0.01f || bell_.pickupGain > 0.01f;
}

void ElectricPianoVoice::startPickups(float key, float nearness, const Settings& s) {
    const auto& x = s.values;
    const float distance = 1 - (1 - x[PickupDistance]) * nearness, on = x[PickupOn] * x[PickupOn];
    const float gap =
        (0.1f * distance * distance * distance + 0.002f) * std::exp(0.15f * x[PickupKeytrack] * (key - 48));
    Pickups& p = pickups_;
    p.height = 0.07f * x[PickupHeight] * x[PickupHeight];
    p.gap = std::max(gap, 3e-4f);  // a narrower one would make the lowest notes very loud
    p.magneticGain = on * p.gap * x[PickupType];
    p.staticGain = on * (0.2f * p.gap + 0.002f) * (1 - x[PickupType]);
    p.mean = -p.magneticGain / (p.height * p.height + p.gap);  // of the tine at rest
    p.meanShare = 0.01f * standardFrames(s.sampleRate);
}

void ElectricPianoVoice::startHammer(float key, int seed, const Settings& s) {
    const auto& x = s.values;
    const float share = incrementAt(x[NoiseFreqKeytrack] * (key - 69), s) * std::exp(3.3f * x[NoiseFreq]);
    hammer_ = {.noise = Noise(seed),
               .envelope = s.noiseGain > 0.01f ? 1.0f : 0.0f,
               .decay = s.noiseDecay,
               .attackStep = 1 / (fourthPower(x[NoiseAttack]) * 0.1f * s.sampleRate + 1),
               .share = std::min(share, 1.0f)};
    hammer_.gain = 1 - x[NoiseRand] * hammer_.noise.unit();
}

void ElectricPianoVoice::release(const Settings& s) {
    if (state == Stopped) return;
    state = Released;
    tine_.decay = s.release;
}

inline float ElectricPianoVoice::Pickups::process(float position, float speed) {
    const float toPlate = position + 0.7f * height, toMagnet = speed + height;
    const float sum =
        staticGain * speed / (toPlate * toPlate + 0.25f * gap) - magneticGain / (toMagnet * toMagnet + gap);
    const float output = sum - mean;
    mean += meanShare * output;
    return output;
}

inline ElectricPianoVoice::Hammer::Frame ElectricPianoVoice::Hammer::next(const Settings& s) {
    if ((gainPhase += 20 / s.sampleRate) > 1) {
        gainPhase -= 1;
        gain = 1 - s.values[NoiseRand] * noise.unit();
    }
    for (float& low : lows) low += (noise.bipolar() - low) * share;
    share *= decay;
    envelope *= decay;
    attack = std::min(attack + attackStep, 1.0f);
    const float level = envelope * attack * s.noiseGain * gain;
    return {level * (0.8f * lows[0] + 0.2f * lows[1]), level * (0.2f * lows[0] + 0.8f * lows[1])};
}

template <bool withBell, bool withHammer>
void ElectricPianoVoice::run(float* left, float* right, int frames, const Settings& s) {
    Tine tine = tine_;
    Bell bell = bell_;
    Pickups pickups = pickups_;
    Hammer hammer = hammer_;
    float attack = attack_;
    const float bendGoal = s.bend * retuning_, bendShare = 200 / s.sampleRate, bellTracking = s.values[BellKey2Tune];
    for (int i = 0; i < frames; ++i) {
        if (tine.bend != bendGoal)
            tine.bend =
                std::abs(bendGoal - tine.bend) < 1e-5f ? bendGoal : tine.bend + (bendGoal - tine.bend) * bendShare;
        tine.phase = advanced(tine.phase, std::min(tine.bend * tine.increment, 0.9f));
        float position = tine.amplitude * quinticSine(tine.phase);
        tine.amplitude *= tine.decay;
        float speed = tine.amplitude * quinticSine(advanced(tine.phase, 0.5f)), dry = 0;

        if constexpr (withBell) {
            const float increment = bell.increment * (1 + (tine.bend - 1) * bellTracking);
            if (increment > 1) bell.amplitude = 0;  // above half the sample rate
            bell.phase = advanced(bell.phase, std::min(increment, 1.0f));
            const float ring = quinticSine(bell.phase) * tine.amplitude * bell.amplitude;
            bell.amplitude *= bell.decay;
            position += ring * bell.pickupGain;
            speed += ring * bell.pickupGain;
            dry = ring * bell.dryGain;
        }

        if (attack != 1)
            attack = attack > 1 ? std::max(attack * s.peakDecay, 1.0f) : std::min(attack + attackStep_, 1.0f);
        const float tone = (pickups.process(position, speed) + dry) * attack;
        LastFrame frame{tone, tone};
        if constexpr (withHammer) {
            const auto [noiseLeft, noiseRight] = hammer.next(s);
            const float level = tine.amplitude * std::min(attack, 1.0f);
            frame = {tone + noiseLeft * level, tone + noiseRight * level};
        }
        left[i] += last_.left = frame.left * gains_[0];
        right[i] += last_.right = frame.right * gains_[1];
    }
    tine_ = tine;
    bell_ = bell;
    pickups_ = pickups;
    hammer_ = hammer;
    attack_ = attack;
}

bool ElectricPianoVoice::render(float* left, float* right, int frames, const Settings& s) {
    if (state == Stopped) return last_.fadeOut(left, right, frames, s.sampleRate);
    if (hammer_.envelope >= inaudible)
        bell_.amplitude >= inaudible ? run<true, true>(left, right, frames, s)
                                     : run<false, true>(left, right, frames, s);
    else
        bell_.amplitude >= inaudible ? run<true, false>(left, right, frames, s)
                                     : run<false, false>(left, right, frames, s);
    score = tine_.amplitude + priority;
    return tine_.amplitude > inaudible;
}

float ElectricPianoVoice::activity() const {
    const float rest = 1 - std::min(tine_.amplitude * activityScale_ * attack_, 1.0f);
    return state == Stopped ? 0 : 1 - rest * rest;
}

}  // namespace Zov::N4::Piano
