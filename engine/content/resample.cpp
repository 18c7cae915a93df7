#include <algorithm>
#include <cmath>
#include <numbers>

#include "engine/content/Sample.h"

namespace Zov::N4 {
namespace {

// Right half of a sine cardinal that a Kaiser window ends after `width` zero crossings.
class Kernel {
public:
    static constexpr int width = 24, steps = 512;

    Kernel() : table_(width * steps + 2) {
        constexpr double beta = 9;  // what lies beyond the edge is some 90 dB down
        for (int i = 0; i < width * steps; ++i) {
            const double x = static_cast<double>(i) / steps, angle = std::numbers::pi * x, place = x / width;
            const double window =
                std::cyl_bessel_i(0, beta * std::sqrt(1 - place * place)) / std::cyl_bessel_i(0, beta);
            table_[i] = static_cast<float>((i == 0 ? 1 : std::sin(angle) / angle) * window);
        }
    }

    float at(double distance) const {  // 0..width
        const double place = distance * steps;
        const int i = static_cast<int>(place);
        return table_[i] + static_cast<float>(place - i) * (table_[i + 1] - table_[i]);
    }

private:
    std::vector<float> table_;
};

}  // namespace

std::unique_ptr<Sample> resample(const Sample& sample, float rate) {
    static const Kernel kernel;
    const int channels = sample.channels;
    const double ratio = double{rate} / sample.rate;
    const std::int64_t frames = std::max<std::int64_t>(1, std::llround(sample.frames * ratio));
    if (frames > std::numeric_limits<std::int32_t>::max() / channels - 4) return nullptr;
    Sample::Buffer audio = Sample::allocate(Sample::Float32, channels, frames);
    if (!audio) return nullptr;

    // Going down, the kernel is stretched so that nothing above the new limit remains.
    const double stretch = std::max(1.0, 1 / ratio), reach = Kernel::width * stretch;
    const float scale = sample.floats() ? 1 : 1 / 32768.f;
    std::vector<float> weights(static_cast<std::size_t>(2 * reach) + 2);
    float* out = static_cast<float*>(audio.get());
    for (std::int64_t frame = 0; frame < frames; ++frame) {
        const double centre = frame / ratio;
        const int first = std::max(0, static_cast<int>(std::ceil(centre - reach)));
        const int end = std::min(sample.frames, static_cast<int>(std::floor(centre + reach)) + 1);
        for (int i = first; i < end; ++i)
            weights[i - first] = kernel.at(std::abs(i - centre) / stretch) * scale / static_cast<float>(stretch);
        for (int channel = 0; channel < channels; ++channel) {
            const auto sum = [&](const auto* values) {
                float total = 0;
                for (int i = first; i < end; ++i)
                    total += weights[i - first] * values[std::size_t(i) * channels + channel];
                return total;
            };
            *out++ = sample.floats() ? sum(sample.floats()) : sum(sample.ints());
        }
    }

    auto result = std::make_unique<Sample>(sample.path(), std::move(audio), Sample::Float32, channels,
                                           static_cast<int>(frames), rate);
    result->bits = sample.bits;
    result->tempo = sample.tempo;
    result->setPitch(sample.rootKey(), sample.fineTune());
    if (sample.loopLength > 0)
        result->setLoop(std::llround((sample.loopEnd - sample.loopLength) * ratio),
                        std::min<std::int64_t>(frames, std::llround(sample.loopEnd * ratio)));
    return result;
}

}  // namespace Zov::N4
