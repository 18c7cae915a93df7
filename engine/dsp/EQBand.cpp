#include "engine/dsp/EQBand.h"

#include <algorithm>
#include <cmath>
#include <complex>
#include <numbers>

namespace {

using std::numbers::pi;

float usableGain(float dB) {
    return std::abs(dB) < 0.1f ? 0 : std::clamp(dB, -48.0f, 48.0f);
}

void scale(float* samples, int frames, float gain) {
    int i = 0;
    for (; i + 4 <= frames; i += 4)  // one vector
        for (int lane = 0; lane < 4; ++lane) samples[i + lane] *= gain;
    for (; i < frames; ++i) samples[i] *= gain;
}

}  // namespace

void EQGlide::init(float sampleRate) {
    ahead_ = 0;
    coefficient_ = 89.37601f / std::max(sampleRate, 32000.0f);  // about ln 6 / 20 ms
}

float EQGlide::next() {
    return ahead_ = std::max(ahead_ + (-0.2f - ahead_) * coefficient_, 0.0f);
}

void EQBand::init(float sampleRate) {
    sampleRate_ = sampleRate;
    glide_.init(sampleRate);
    wanted_ = {};
    wasGliding_ = false;
    states_ = {};
    settle();
}

void EQBand::design(float frequency, float width, float gain, Type type, bool on) {
    gain = usableGain(gain);
    wanted_ = {std::clamp(frequency, 0.0001f, 0.999f), std::clamp(width, 0.0004f, 5.0f), gain, type,
               on && type < Flat && (type < Bell || gain != 0)};
}

void EQBand::settle() {
    heading_ = wanted_;
    from_ = to_ = calculate(heading_);
    glide_.stop();
}

EQBand::Coefficients EQBand::calculate(const Design& design) {
    const double angle = pi * design.frequency, width = design.width, cosine = std::cos(angle);
    Coefficients k = {1, 0, 0, 0, 0};
    switch (design.type) {
        case LowPass1:
        case HighPass1: {
            const double c = std::cos(angle / 2), s = std::sin(angle / 2), pole = (c - s) / (c + s);
            const double sign = design.type == LowPass1 ? 1 : -1, gain = (1 - sign * pole) / 2;
            k = {gain, sign * gain, 0, pole, 0};
            break;
        }
        case LowPass2:
        case HighPass2: {
            const double damping = width * std::sin(angle), c2 = (damping - 2) / (damping + 2), c1 = cosine * (1 - c2);
            const double sign = design.type == LowPass2 ? 1 : -1, gain = (1 - sign * c1 - c2) / 4;
            k = {gain, sign * 2 * gain, gain, c1, c2};
            break;
        }
        case Bell: {  // the input plus a share of its difference to an all-pass; a cut mirrors the boost
            const double gain = std::pow(10, design.gain / 20.0), damping = width * std::sin(angle / 2);
            const double cut = std::min(gain, 1.0), c2 = (damping - cut) / (damping + cut), c1 = (1 - c2) * cosine;
            const double share = (1 + c2) * (gain - 1) / 2;
            k = {1 + share, -c1, -(share + c2), c1, c2};
            break;
        }
        case LowShelf:
        case HighShelf: {  // one is the other with the frequency axis turned round
            const double sign = design.type == LowShelf ? 1 : -1, c = sign * cosine;
            const double half = std::pow(10, design.gain / 40.0), slope = std::sqrt(half) * width * std::sin(angle);
            const double sum = half + 1, difference = half - 1, scale = 1 / (sum + difference * c + slope);
            k = {half * (sum - difference * c + slope) * scale, sign * 2 * half * (difference - sum * c) * scale,
                 half * (sum - difference * c - slope) * scale, sign * 2 * (difference + sum * c) * scale,
                 -(sum + difference * c - slope) * scale};
            break;
        }
        case Flat: break;
    }
    // Off, the zeros cancel the poles: switching is a glide like any other.
    return design.on ? k : Coefficients{1, -k.c1, -k.c2, k.c1, k.c2};
}

double EQBand::magnitude(double frequency) const {
    if (!wanted_.on) return 1;
    const float scale = sampleRate_ <= 96000 ? 0.5f : 1;
    Design design = wanted_;
    design.frequency *= scale;
    const Coefficients k = calculate(design);
    const std::complex<double> delay = std::polar(1.0, -pi * frequency * scale);
    return std::abs((k.b0 + (k.b1 + k.b2 * delay) * delay) / (1.0 - (k.c1 + k.c2 * delay) * delay));
}

inline EQBand::Pair EQBand::State::process(Pair x, const Coefficients& k) {
    const Pair y = k.b0 * x + first;
    first = k.c1 * y + (k.b1 * x + second);
    second = k.c2 * y + k.b2 * x;
    return y;
}

// Each filter waits for its own last result; with several in one loop the others work meanwhile. A channel without a
// partner fills both lanes.
template <int BandCount>
void EQBand::runSteady(EQBand* const* bands, const Block& block) {
    for (int channel = 0; channel < block.count; channel += 2) {
        float *const left = block.channels[channel], *const right =
                                                         block.channels[std::min(channel + 1, block.count - 1)];
        State states[BandCount];
        for (int band = 0; band < BandCount; ++band) states[band] = bands[band]->states_[channel / 2];
        for (int i = block.begin; i < block.end; ++i) {
            Pair x = {left[i], right[i]};
#pragma GCC unroll 4
            for (int band = 0; band < BandCount; ++band) x = states[band].process(x, bands[band]->to_);
            left[i] = static_cast<float>(x[0]);
            right[i] = static_cast<float>(x[1]);
        }
        for (int band = 0; band < BandCount; ++band) bands[band]->states_[channel / 2] = states[band];
    }
}

void EQBand::runGliding(const Block& block) {
    for (int i = block.begin; i < block.end; ++i) {
        const double ahead = glide_.next();
        const auto now = [&](double Coefficients::*k) { return to_.*k + ahead * (from_.*k - to_.*k); };
        const Coefficients k = {now(&Coefficients::b0), now(&Coefficients::b1), now(&Coefficients::b2),
                                now(&Coefficients::c1), now(&Coefficients::c2)};
        for (int channel = 0; channel < block.count; channel += 2) {
            float &left = block.channels[channel][i],
                  &right = block.channels[std::min(channel + 1, block.count - 1)][i];
            const Pair y = states_[channel / 2].process(Pair{left, right}, k);
            left = static_cast<float>(y[0]);
            right = static_cast<float>(y[1]);
        }
    }
}

void EQBand::process(std::span<EQBand> bands, float* const* channels, int count, int frames, int offset) {
    static constexpr std::array run = {runSteady<1>, runSteady<2>, runSteady<3>, runSteady<4>};
    const Block block = {channels, count, offset, offset + frames};
    std::array<EQBand*, run.size()> steady;
    std::size_t waiting = 0;
    const auto runWaiting = [&] {
        if (waiting > 0) run[waiting - 1](steady.data(), block);
        waiting = 0;
    };
    for (EQBand& band : bands) {
        band.wasGliding_ = band.glide_.isRunning();
        if (band.wasGliding_) {
            runWaiting();
            band.runGliding(block);
        } else if (band.heading_.on) {
            steady[waiting++] = &band;
            if (waiting == steady.size()) runWaiting();
        }
    }
    runWaiting();
    for (EQBand& band : bands) band.endBlock();
}

void EQBand::endBlock() {
    const bool running = heading_.on || glide_.isRunning();
    for (State& state : states_)
        for (Pair* value : {&state.first, &state.second})
            *value = running ? (*value * *value >= 1e-30 ? *value : 0) : Pair{};
    if (!wasGliding_ && heading_ != wanted_) startGlide();
}

void EQBand::startGlide() {
    if (!heading_.on && !wanted_.on) return settle();
    // The straight way between two filters that lie far apart leads through loud ones. Octaves are counted on the scale
    // on which half the sample rate is as far away as 0.
    const double warped = std::tan(pi / 2 * heading_.frequency);
    const auto shifted = [&](double factor) { return static_cast<float>(std::atan(warped * factor) * 2 / pi); };
    const float frequency = std::clamp(wanted_.frequency, shifted(0.25), shifted(4));
    heading_ = wanted_;
    heading_.frequency = frequency;
    from_ = to_;
    to_ = calculate(heading_);
    glide_.start();
}

void EQGain::init(float sampleRate) {
    *this = {};
    glide_.init(sampleRate);
}

void EQGain::setGain(float dB) {
    wanted_ = std::pow(10.0f, usableGain(dB) / 20);
}

void EQGain::settle() {
    to_ = wanted_;
    glide_.stop();
}

void EQGain::process(float* const* channels, int count, int frames, int offset) {
    if (glide_.isRunning()) {
        for (int i = offset; i < offset + frames; ++i) {
            const float gain = to_ + glide_.next() * (from_ - to_);
            for (int channel = 0; channel < count; ++channel) channels[channel][i] *= gain;
        }
        return;
    }
    if (to_ != 1)
        for (int channel = 0; channel < count; ++channel) scale(channels[channel] + offset, frames, to_);
    if (to_ == wanted_) return;
    from_ = to_;
    to_ = wanted_;
    glide_.start();
}
