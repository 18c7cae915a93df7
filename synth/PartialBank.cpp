#include "synth/PartialBank.h"

#include <algorithm>
#include <bit>
#include <cmath>

#include "synth/clones.h"

namespace Zov::Spectral {

using Floats [[gnu::vector_size(32)]] = float;
using Integers [[gnu::vector_size(32)]] = std::int32_t;

namespace {

constexpr float oneTurn = 4294967296.0f;
constexpr float audible = 1e-6f;
constexpr int tileFrames = 4;  // as many as keep all their sums in registers

[[gnu::always_inline]] inline Floats load(const float* from) {
    return *reinterpret_cast<const Floats*>(from);
}
[[gnu::always_inline]] inline void store(float* to, Floats values) {
    *reinterpret_cast<Floats*>(to) = values;
}

// sin(2 pi u) for u in -0.25..0.25, within 4e-9.
template <typename T>
[[gnu::always_inline]] inline T quarterSine(T u) {
    const T s = u * u;
    return u * (s * (s * (s * (s * 39.5367056f - 76.5497822f) + 81.6010041f) - 41.3416550f) + 6.28318516f);
}

// Cosine of a phase in 2^-32 turns.
[[gnu::always_inline]] inline Floats cosineOf(Integers phase) {
    const Floats turns = __builtin_convertvector(phase, Floats) * (1 / oneTurn);
    return quarterSine(0.25f - (turns < 0 ? -turns : turns));
}

// Sums of neighbours. Two rounds of it and one sum of halves add up the lanes of eight vectors.
[[gnu::always_inline]] inline Floats fold(Floats a, Floats b) {
    return __builtin_shuffle(a, b, Integers{0, 2, 8, 10, 4, 6, 12, 14}) +
           __builtin_shuffle(a, b, Integers{1, 3, 9, 11, 5, 7, 13, 15});
}

[[gnu::always_inline]] inline Floats sumHalves(Floats a, Floats b) {
    return __builtin_shuffle(a, b, Integers{0, 1, 2, 3, 8, 9, 10, 11}) +
           __builtin_shuffle(a, b, Integers{4, 5, 6, 7, 12, 13, 14, 15});
}

[[gnu::always_inline]] inline bool anyAbove(Floats values, float limit) {
    const Integers above = values > limit;
    using Pairs [[gnu::vector_size(32)]] = std::int64_t;
    const Pairs pairs = std::bit_cast<Pairs>(above);
    return (pairs[0] | pairs[1] | pairs[2] | pairs[3]) != 0;
}

}  // namespace

struct PartialBankKernel {
    struct Sine {
        PartialBank::Array value, slope;  // slope: the value minus the one before
    };

    [[gnu::always_inline]] static inline void start(PartialBank& bank, const std::uint8_t* list, int count,
                                                    Sine& sine) {
        for (int k = 0; k < count; ++k) {
            const int i = list[k] * PartialBank::lanes;
            const Integers phase = *reinterpret_cast<const Integers*>(&bank.phase_[i]);
            const Floats s = load(&bank.sine_[i]);
            const Floats value = cosineOf(phase - (1 << 30));
            store(&sine.value[i], value);
            store(&sine.slope[i], 2 * s * (value * s + cosineOf(phase) * load(&bank.cosine_[i])));
        }
    }

    template <bool mirrored>
    [[gnu::always_inline]] static inline void tile(PartialBank& bank, const std::uint8_t* list, int count, Sine& sine,
                                                   int frame, float* left, float* right) {
        Floats sums[2 * tileFrames] = {};
        const float past = static_cast<float>(frame);
        for (int k = 0; k < count; ++k) {
            const int i = list[k] * PartialBank::lanes;
            Floats value = load(&sine.value[i]), slope = load(&sine.slope[i]);
            const Floats bend = load(&bank.bend_[i]);
            const Floats leftStep = load(&bank.leftStep_[i]), rightStep = load(&bank.rightStep_[i]);
            Floats leftLevel = load(&bank.left_[i]) + past * leftStep;
            Floats rightLevel = load(&bank.right_[i]) + past * rightStep;
            for (int f = 0; f < tileFrames; ++f) {
                sums[f] += leftLevel * value;
                sums[f + tileFrames] += rightLevel * value;
                leftLevel += leftStep;
                rightLevel += rightStep;
                slope += bend * value;
                value += slope;
            }
            store(&sine.value[i], value);
            store(&sine.slope[i], slope);
        }
        Floats total = sumHalves(fold(fold(sums[0], sums[1]), fold(sums[2], sums[3])),
                                 fold(fold(sums[4], sums[5]), fold(sums[6], sums[7])));
        if (mirrored) total *= Floats{1, -1, 1, -1, 1, -1, 1, -1};
        for (int f = 0; f < tileFrames; ++f) {
            left[frame + f] += total[f];
            right[frame + f] += total[f + tileFrames];
        }
    }

    template <bool mirrored>
    [[gnu::always_inline]] static inline void run(PartialBank& bank, const std::uint8_t* list, int count, float* left,
                                                  float* right) {
        if (!count) return;
        Sine sine;
        start(bank, list, count, sine);
        for (int frame = 0; frame < PartialBank::runFrames; frame += tileFrames)
            tile<mirrored>(bank, list, count, sine, frame, left, right);
    }

    [[gnu::always_inline]] static inline void render(PartialBank& bank, float* left, float* right) {
        run<false>(bank, bank.plain_.data(), bank.plainCount_, left, right);
        run<true>(bank, bank.mirrored_.data(), bank.mirroredCount_, left, right);
        for (int i = 0; i < PartialBank::capacity; ++i) {
            bank.phase_[i] += bank.runStep_[i];
            bank.left_[i] += PartialBank::runFrames * bank.leftStep_[i];
            bank.right_[i] += PartialBank::runFrames * bank.rightStep_[i];
        }
    }

    [[gnu::always_inline]] static inline void setFrequencies(PartialBank& bank, const PartialBank::Array& ratios,
                                                             double fundamental) {
        // Adding this leaves a double's whole part in its lowest bits, which is far cheaper than a conversion.
        constexpr double wholePart = 6755399441055744.0;
        const double runPhase = fundamental * PartialBank::runFrames * oneTurn;
        for (int i = 0; i < PartialBank::capacity; ++i)
            bank.runStep_[i] =
                static_cast<std::uint32_t>(std::bit_cast<std::uint64_t>(ratios[i] * runPhase + wholePart));

        const float halfFundamental = static_cast<float>(fundamental / 2);
        for (int g = 0; g < PartialBank::groups; ++g) {
            const int i = g * PartialBank::lanes;
            Floats half = load(&ratios[i]) * halfFundamental;
            half = half < 0.25f ? half : Floats{} + 0.25f;
            const Floats sine = quarterSine(half), cosine = quarterSine(0.25f - half);
            bank.mirror_[g] = half[0] + half[PartialBank::lanes - 1] > 0.25f;
            store(&bank.sine_[i], bank.mirror_[g] ? -cosine : sine);
            store(&bank.cosine_[i], bank.mirror_[g] ? sine : cosine);
            store(&bank.bend_[i], -4 * load(&bank.sine_[i]) * load(&bank.sine_[i]));
        }
    }

    [[gnu::always_inline]] static inline void setLevels(PartialBank& bank, const PartialBank::Array& left,
                                                        const PartialBank::Array& right, int runs) {
        const float perFrame = 1.0f / static_cast<float>(runs * PartialBank::runFrames);
        bank.plainCount_ = bank.mirroredCount_ = 0;
        for (int g = 0; g < PartialBank::groups; ++g) {
            const int i = g * PartialBank::lanes;
            const Floats fromLeft = load(&bank.leftTarget_[i]), fromRight = load(&bank.rightTarget_[i]);
            const Floats toLeft = load(&left[i]), toRight = load(&right[i]);
            store(&bank.left_[i], fromLeft);
            store(&bank.right_[i], fromRight);
            store(&bank.leftTarget_[i], toLeft);
            store(&bank.rightTarget_[i], toRight);
            store(&bank.leftStep_[i], (toLeft - fromLeft) * perFrame);
            store(&bank.rightStep_[i], (toRight - fromRight) * perFrame);
            if (!anyAbove(fromLeft + fromRight + toLeft + toRight, audible)) continue;
            if (bank.mirror_[g])
                bank.mirrored_[bank.mirroredCount_++] = static_cast<std::uint8_t>(g);
            else
                bank.plain_[bank.plainCount_++] = static_cast<std::uint8_t>(g);
        }
    }
};

namespace {

using Array = PartialBank::Array;

struct Work {
    void (*render)(PartialBank&, float*, float*);
    void (*setFrequencies)(PartialBank&, const Array&, double);
    void (*setLevels)(PartialBank&, const Array&, const Array&, int);
};

using Kernel = PartialBankKernel;
constexpr Work plainWork = {Kernel::render, Kernel::setFrequencies, Kernel::setLevels};
constexpr Work avx2Work = {Avx2<Kernel::render>::call, Avx2<Kernel::setFrequencies>::call,
                           Avx2<Kernel::setLevels>::call};

const Work* workFor(PartialBank::Width width) {
    return width == PartialBank::Width::Avx2 ? &avx2Work : &plainWork;
}
const Work* work = workFor(PartialBank::bestWidth());

}  // namespace

PartialBank::Width PartialBank::bestWidth() {
    return hasAvx2() ? Width::Avx2 : Width::Plain;
}

void PartialBank::useWidth(Width width) {
    work = workFor(width);
}

void PartialBank::silence() {
    for (Array* array : {&left_, &right_, &leftStep_, &rightStep_, &leftTarget_, &rightTarget_}) array->fill(0);
    plainCount_ = mirroredCount_ = 0;
}

void PartialBank::setPhase(int partial, float turns) {
    phase_[partial] = static_cast<std::uint32_t>(static_cast<std::int64_t>(turns * oneTurn));
}

float PartialBank::phase(int partial) const {
    return static_cast<float>(phase_[partial]) / oneTurn;
}

void PartialBank::setFrequencies(const Array& ratios, double fundamental) {
    work->setFrequencies(*this, ratios, fundamental);
}

void PartialBank::setLevels(const Array& left, const Array& right, int runs) {
    work->setLevels(*this, left, right, runs);
}

void PartialBank::render(float* left, float* right) {
    work->render(*this, left, right);
}

}  // namespace Zov::Spectral
