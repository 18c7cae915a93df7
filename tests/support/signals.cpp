#include "tests/support/signals.h"

#include <algorithm>
#include <cmath>
#include <complex>
#include <numbers>

namespace {

constexpr double pi = std::numbers::pi;

double decibels(double power) {
    return 10 * std::log10(std::max(power, 1e-20));
}

double hann(size_t i, size_t size) {
    return 0.5 - 0.5 * std::cos(2 * pi * i / size);
}

// In place; the size is a power of two.
void fourier(std::span<std::complex<double>> x) {
    const size_t half = x.size() / 2;
    if (half == 0) return;
    std::vector<std::complex<double>> even(half), odd(half);
    for (size_t i = 0; i < half; ++i) even[i] = x[2 * i], odd[i] = x[2 * i + 1];
    fourier(even);
    fourier(odd);
    for (size_t i = 0; i < half; ++i) {
        const auto turned = std::polar(1.0, -pi * i / half) * odd[i];
        x[i] = even[i] + turned;
        x[i + half] = even[i] - turned;
    }
}

}  // namespace

double levelDb(std::span<const float> signal) {
    double sum = 0;
    for (double x : signal) sum += x * x;
    return decibels(signal.empty() ? 0 : sum / signal.size());
}

double toneDb(std::span<const float> signal, double hz, double sampleRate) {
    std::complex<double> sum = 0;
    for (size_t i = 0; i < signal.size(); ++i)
        sum += signal[i] * hann(i, signal.size()) * std::polar(1.0, -2 * pi * hz / sampleRate * i);
    return decibels(std::norm(sum * 4.0 / std::max<double>(signal.size(), 1)));
}

float largestStep(std::span<const float> signal) {
    float largest = 0;
    for (size_t i = 1; i < signal.size(); ++i) {
        const float step = std::abs(signal[i] - signal[i - 1]);
        if (std::isnan(step)) return INFINITY;
        largest = std::max(largest, step);
    }
    return largest;
}

// The first lag at which the signal differs much less from itself than at those before, made finer at its multiples.
double fundamentalOf(std::span<const float> signal, double sampleRate) {
    const auto difference = [&](size_t lag) {
        double sum = 0;
        for (size_t i = 0; i < signal.size() / 2; ++i) sum += std::pow(signal[i] - signal[i + lag], 2);
        return sum;
    };
    const size_t longest = signal.size() / 2;
    const auto bottomNear = [&](size_t lag) {
        while (lag + 1 < longest && difference(lag + 1) < difference(lag)) ++lag;
        while (lag > 1 && difference(lag - 1) < difference(lag)) --lag;
        const double before = difference(lag - 1), at = difference(lag), after = difference(lag + 1);
        return lag + (before - after) / (2 * (before - 2 * at + after));
    };
    double total = 0;
    for (size_t lag = 1; lag < longest; ++lag) {
        const double here = difference(lag);
        total += here;
        if (here * lag >= 0.1 * total) continue;
        double period = bottomNear(lag);
        for (int count = 2; count * period < 0.9 * longest; count *= 2)
            period = bottomNear(std::lround(count * period)) / count;
        return sampleRate / period;
    }
    return 0;
}

std::vector<Band> bands(std::span<const float> signal, double sampleRate) {
    // Whole frames only, spread evenly: a tone that is cut off would sound in every band.
    constexpr size_t size = 8192;
    const size_t length = std::min(size, signal.size()), rest = signal.size() - length;
    const size_t frames = 1 + (rest + size / 2 - 1) / (size / 2);
    std::vector<double> power(size / 2);
    for (size_t frame = 0; frame < frames; ++frame) {
        const float* start = signal.data() + (frames > 1 ? rest * frame / (frames - 1) : 0);
        std::vector<std::complex<double>> x(size);
        for (size_t i = 0; i < length; ++i) x[i] = start[i] * hann(i, length);
        fourier(x);
        for (size_t i = 0; i < power.size(); ++i) power[i] += std::norm(x[i]);
    }
    // The window keeps 3/8 of the power, and a real signal has two sides.
    const double scale = 2 / (0.375 * size * std::max<double>(length, 1) * frames);

    std::vector<Band> result;
    for (double hz = 50; hz < sampleRate / 2; hz *= std::cbrt(2)) {
        const auto bin = [&](double edge) {
            return std::min<size_t>(std::lround(edge * size / sampleRate), power.size());
        };
        double sum = 0;
        for (size_t i = bin(hz * std::pow(2, -1 / 6.0)); i < bin(hz * std::pow(2, 1 / 6.0)); ++i) sum += power[i];
        result.push_back({hz, decibels(sum * scale)});
    }
    return result;
}

testing::AssertionResult soundAlike(std::span<const float> a, std::span<const float> b, double sampleRate,
                                    double toleranceDb) {
    const double levelA = levelDb(a), levelB = levelDb(b);
    const auto differ = [&](double x, double y) { return !(std::abs(x - y) <= toleranceDb); };  // also when NaN
    if (differ(levelA, levelB))
        return testing::AssertionFailure() << "the level is " << levelA << " dB against " << levelB << " dB";

    const auto bandsA = bands(a, sampleRate), bandsB = bands(b, sampleRate);
    testing::AssertionResult result = testing::AssertionFailure();
    bool alike = true;
    for (size_t i = 0; i < bandsA.size(); ++i) {
        const double x = bandsA[i].db, y = bandsB[i].db;
        if (std::max(x, y) < std::max(levelA, levelB) - 60 || !differ(x, y)) continue;
        alike = false;
        result << "around " << std::lround(bandsA[i].hz) << " Hz it is " << x << " dB against " << y << " dB\n";
    }
    return alike ? testing::AssertionSuccess() : result;
}
