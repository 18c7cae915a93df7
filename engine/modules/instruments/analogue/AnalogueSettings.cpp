#include "engine/modules/instruments/analogue/AnalogueSettings.h"

#include <numbers>

#include "engine/modules/instruments/synths/voiceParts.h"

namespace Zov::N4::Analogue {
namespace {

constexpr float pi = std::numbers::pi_v<float>, octave = std::numbers::ln2_v<float>;
constexpr float thousandfold = 3 * std::numbers::ln10_v<float>;

struct Route {
    int destination;
    float scale;
};
constexpr Route env3Routes[] = {{To::Nowhere, 0}, {To::Pitch, 4},      {To::Pitch2, 4}, {To::Rate1, 1},
                                {To::Rate2, 1},   {To::QuadDetune, 2}, {To::Shape1, 2}, {To::Shape2, 2},
                                {To::Mix1, 1},    {To::Mix2, 1},       {To::MixRing, 1}};
constexpr Route lfo1Routes[] = {
    {To::Nowhere, 0}, {To::Pitch, octave}, {To::Cutoff, thousandfold}, {To::Level, 1}, {To::Pan, 1}};
constexpr Route modRoutes[] = {{To::Pitch, thousandfold},
                               {To::Shape1, 3},
                               {To::Shape2, 1},
                               {To::Pitch1, thousandfold},
                               {To::Pitch2, thousandfold},
                               {To::Cutoff, 2 * thousandfold},
                               {To::QuadDetune, 1}};

float squared(float x) {
    return x * x;
}
float signedSquare(float x) {  // -1..1 for 0..1, fine around the centre
    return std::abs(2 * x - 1) * (2 * x - 1);
}
float shareOfTime(float x) {
    return -std::expm1(-std::exp(2.5f * std::numbers::ln10_v<float> * (1 - signedSquare(x))) / 44100);
}

Settings::Slope slopeOf(float x, float longest, float shortest) {
    const float ticks = longest * squared(1 - std::abs(2 * x - 1)) + shortest;
    return {ticks >= longest ? 0.0f : x >= 0.5f ? 1.0f : -1.0f, ticks};
}

}  // namespace

Settings::Settings(const Values& stored, float rate, double quarterNotesAMinute)
    : sampleRate(rate), tempo(static_cast<float>(quarterNotesAMinute)) {
    const Values x = effectiveValues(stored);
    tickFrames = std::max(static_cast<int>(rate / 1000), 2);

    doubles = x[Doubling] > 0.5f;
    doublingShift = 0.1f * x[DoublingDetune];
    doublingSpeed = std::exp2(-0.2f * x[DoublingDetune] / 12);
    glide = shareOfTime(x[GlideTime]);

    for (int i = 0; i < 2; ++i) {
        const int first = i * (Osc2Range - Osc1Range);
        const auto range = static_cast<float>(stepIn(x, first + Osc1Range));
        const float middleC = std::log(261.62558f / rate), fine = x[first + Osc1Fine];
        Oscillator& oscillator = oscillators[i];
        if (range > 0)  // Osc 2 lies a cent and a half lower
            oscillator.pitch = middleC + octave * (range - (i == 0 ? 3 : 3.00123f) + signedSquare(fine));
        else if (i == 0)
            oscillator.pitch = middleC + 70 * semitone * (2 * fine - 1);
        else
            oscillator.pitch = std::log((0.9995f * fine * fine + 0.0005f) * 20 / rate);
        oscillator.shape = 2.99f * x[first + Osc1Shape] - 0.9986f;
        oscillator.envelopeToShape = 3 * signedSquare(x[first + Osc1EnvShape]);
        oscillator.quad = x[first + Osc1Quad] > 0.8f;
        oscillator.quadDetune = x[first + Osc1QuadDetune];
    }
    osc2IsLow = stepIn(x, Osc2Range) == 0;
    syncs = x[Osc2Sync] > 0.8f;
    osc2Phase = x[Osc2Phase];

    levels[0] = squared(x[MixOsc1]) + 1e-8f;
    levels[1] = squared(x[MixOsc2]) + 1e-8f;
    levels[2] = 2 * squared(x[MixRing]);
    drive = 4 * squared(x[MixDrive]);
    driveBias = 0.8f * std::max(x[MixDrive] - 0.5f, 0.0f);

    cutoff = std::log(2 * pi * 10 / rate) + std::log(2000.0f) * x[LpfCutoff];
    damping = squared(1 - x[LpfReso]);
    poles = 3.999999f * x[LpfSlope];
    resonatorDrive = 5 * x[LpfDrive] + 1.021f;
    cascadeFactor = (x[LpfDrive] + 2) / pi;
    filterAmount = thousandfold * signedSquare(x[LpfEnv]);
    keytrack = x[LpfKey];

    for (int i = 0; i < 2; ++i) {
        const int first = i * (Env2Att - Env1Att);
        envelopes[i] = {.attack = 0.5f * shareOfTime(x[first + Env1Att]),
                        .decay = shareOfTime(x[first + Env1Dec]),
                        .release = shareOfTime(x[first + Env1Rel]),
                        .sustain = squared(x[first + Env1Sus]) + 1e-8f};
    }
    env3Start = 2 * x[Env3StartLevel] - 1;
    env3StartTicks = 5000 * squared(x[Env3AttackTime]);
    env3Slopes[0] = slopeOf(x[Env3Slope1], 30000, 100);
    env3Slopes[1] = slopeOf(x[Env3Slope2], 10000, 20);
    const Route env3 = env3Routes[stepIn(x, Env3Dest)];
    env3Destination = env3.destination;
    env3Scale = env3.scale;

    const Route lfo1 = lfo1Routes[stepIn(x, Lfo1Dest)];
    const Route mod1 = modRoutes[stepIn(x, Mod1Dest)], lfo2 = modRoutes[stepIn(x, Mod2Dest)];
    for (int i = 0; i < 2; ++i)
        lfos[i] = {.synced = x[Lfo1Mode + i] > 0.1f,
                   .drifts = x[Lfo1Mode + i] > 0.8f,
                   .rate = x[Lfo1Rate + i],
                   .fade = x[Lfo1DepthFade + i],
                   .depth = i == 0 ? squared(x[Lfo1Depth]) + 1e-8f : squared(x[Mod2Depth]) * lfo2.scale,
                   .destination = (i == 0 ? lfo1 : lfo2).destination};
    lfo1Scale = lfo1.scale;
    modSource = stepIn(x, Mod1Source);
    modDestination = mod1.destination;
    modDepth = signedSquare(x[Mod1Depth]) * mod1.scale;

    ampShape = x[AmpShape];
    level = squared(x[AmpLevel]);
    width = x[Width];
    velocityToAmp = x[Velo2Amp];
    velocityToCutoff = x[Velo2Lpf];
}

}  // namespace Zov::N4::Analogue
