#include "engine/modules/instruments/synths/SuperOscillators.h"

#include <cmath>
#include <numbers>
#include <utility>

#include "engine/dsp/Fourier.h"

namespace Zov::N4 {
namespace {

constexpr float periodOffsets[] = {-0.2775f, 0.04995f, 0.17205f, -0.06105f, 0.2775f, -0.160025f};  // by ear
constexpr int length = SuperOscillators::impulseLength, points = length * impulsePhases;

// The impulse with the same magnitudes that is over soonest: its cepstrum is folded onto the positive times.
void makeMinimumPhase(std::vector<Fourier::Complex>& values) {
    const auto size = static_cast<float>(values.size());
    Fourier fourier(values.size());
    fourier.forward(values);
    for (auto& value : values) value = std::log(std::max(std::abs(value), 1e-6f)) / size;
    fourier.back(values);
    for (std::size_t i = 1; i < values.size() / 2; ++i) values[i] += std::exchange(values[values.size() - i], 0);
    fourier.forward(values);
    for (auto& value : values) value = std::exp(value) / size;
    fourier.back(values);
}

ImpulseTable<length> makeTable() {
    std::vector<Fourier::Complex> impulse(16 * points);  // room for the cepstrum to die away
    for (int i = 0; i < points; ++i) {
        const double angle = std::numbers::pi * (i + 0.5 - points / 2) / impulsePhases;
        const double blackman = 0.42 + 0.5 * std::cos(2 * angle / length) + 0.08 * std::cos(4 * angle / length);
        impulse[i] = static_cast<float>(std::sin(angle) / angle * blackman);
    }
    makeMinimumPhase(impulse);

    ImpulseTable<length> table{};
    for (int phase = 0; phase <= impulsePhases; ++phase) {
        float sum = 0;
        for (int i = phase == 0; i < length; ++i)
            sum += table[phase][i] = impulse[i * impulsePhases + phase - 1].real();
        for (float& value : table[phase]) value /= sum;
    }
    return table;
}

}  // namespace

const ImpulseTable<length>& SuperOscillators::impulseTable() {
    static const ImpulseTable<length> table = makeTable();
    return table;
}

void SuperOscillators::start(Noise& noise) {
    impulses_.clear();
    level_ = -3;
    phase_ = nextEdge_ = 1;
    next_ = centre;
    for (float& edge : edges_) edge = static_cast<float>(noise.next()) / 32768;
    heights_.fill(0.707f);
    heights_[centre] = 1;
    subHeights_ = heights_;
}

void SuperOscillators::set(float increment, float detune, float shape, float sub) {
    increment_ = std::clamp(increment, 1e-6f, 0.4f);
    spread_ = detune > 0 ? std::min(detune * detune / 4, 2.0f) : 0;
    saw_ = 1 - shape;
    sub_ = sub;
    leakOffset_ = (0.2243f * spread_ * spread_ + 7) * saw_;  // close to what the saws' edges add
}

void SuperOscillators::passEdge() {
    impulses_.add(table_, (phase_ - nextEdge_) / increment_, subHeights_[next_] * sub_ + heights_[next_] + saw_);
    heights_[next_] = -heights_[next_];
    if (heights_[next_] > 0) subHeights_[next_] = -subHeights_[next_];
    if (next_ == centre) {
        for (float& edge : edges_) edge -= edge >= 1;
        phase_ -= 1;
    }
    const auto earliest = std::ranges::min_element(edges_);
    nextEdge_ = std::min(*earliest, 1.0f);
    next_ = *earliest < 1 ? static_cast<int>(earliest - edges_.begin()) : centre;
    if (next_ != centre) *earliest += 1 + periodOffsets[next_] * spread_;
}

}  // namespace Zov::N4
