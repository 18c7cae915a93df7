#include "synth/PartialBank.h"

#include <algorithm>
#include <bit>
#include <cmath>

#include "synth/clones.h"

namespace Zov::Spectral {
namespace {

using Floats [[gnu::vector_size(32)]] = float;
using Integers [[gnu::vector_size(32)]] = std::int32_t;
using Phases [[gnu::vector_size(32)]] = std::uint32_t;

constexpr float oneTurn = 4294967296.0f;
constexpr float audible = 1e-6f;
constexpr float lowFrequency = 0.04f;  // in turns a frame
constexpr int tileFrames = 4;          // as many as keep all their sums in registers

[[gnu::always_inline]] inline Floats load(const float* from) {
    return *reinterpret_cast<const Floats*>(from);
}

// sin(2 pi u) for u in -0.25..0.25, within 4e-9.
[[gnu::always_inline]] inline Floats quarterSine(Floats u) {
    const Floats s = u * u;
    return u * (s * (s * (s * (s * 39.5367056f - 76.5497822f) + 81.6010041f) - 41.3416550f) + 6.28318516f);
}

// Cosine of a phase in 2^-32 turns.
[[gnu::always_inline]] inline Floats cosineOf(Phases phase) {
    const Floats turns = __builtin_convertvector(std::bit_cast<Integers>(phase), Floats) * (1 / oneTurn);
    return quarterSine(0.25f - (turns < 0 ? -turns : turns));
}

// Sums of neighbours. Two rounds of it and one sum of halves add up the lanes of eight vectors.
[[gnu::always_inline]] inline Floats fold(Floats a, Floats b) {
    return __builtin_shufflevector(a, b, 0, 2, 8, 10, 4, 6, 12, 14) +
           __builtin_shufflevector(a, b, 1, 3, 9, 11, 5, 7, 13, 15);
}

[[gnu::always_inline]] inline Floats sumHalves(Floats a, Floats b) {
    return __builtin_shufflevector(a, b, 0, 1, 2, 3, 8, 9, 10, 11) +
           __builtin_shufflevector(a, b, 4, 5, 6, 7, 12, 13, 14, 15);
}

[[gnu::always_inline]] inline bool anyAbove(Floats values, float limit) {
    using Pairs [[gnu::vector_size(32)]] = std::int64_t;
    const Integers above = values > limit;
    const Pairs pairs = std::bit_cast<Pairs>(above);
    return (pairs[0] | pairs[1] | pairs[2] | pairs[3]) != 0;
}

}  // namespace

struct PartialBankKernel {
    using Group = PartialBank::Group;
    using Array = PartialBank::Array;

    [[gnu::always_inline]] static inline void start(Group* first, Group* end, bool low) {
        for (Group* g = first; g < end; ++g) {
            const Floats value = cosineOf(g->phase - (1u << 30)), cosine = cosineOf(g->phase);
            g->value = value;
            g->before =
                low ? 2 * g->sine * (value * g->sine + cosine * g->cosine) : value * g->cosine - cosine * g->sine;
        }
    }

    template <bool low>
    [[gnu::always_inline]] static inline void tile(Group* first, Group* end, float* left, float* right) {
        Floats sums[2 * tileFrames] = {};
        for (Group* g = first; g < end; ++g) {
            Floats value = g->value, before = g->before;
            Floats leftLevel = g->left, rightLevel = g->right;
            for (int f = 0; f < tileFrames; ++f) {
                sums[f] += leftLevel * value;
                sums[f + tileFrames] += rightLevel * value;
                leftLevel += g->leftStep;
                rightLevel += g->rightStep;
                if (low) {
                    before += g->factor * value;
                    value += before;
                } else {
                    const Floats next = g->factor * value - before;
                    before = value;
                    value = next;
                }
            }
            g->value = value;
            g->before = before;
            g->left = leftLevel;
            g->right = rightLevel;
        }
        const Floats total = sumHalves(fold(fold(sums[0], sums[1]), fold(sums[2], sums[3])),
                                       fold(fold(sums[4], sums[5]), fold(sums[6], sums[7])));
        for (int f = 0; f < tileFrames; ++f) {
            left[f] += total[f];
            right[f] += total[f + tileFrames];
        }
    }

    [[gnu::always_inline]] static inline void render(PartialBank& bank, float* left, float* right) {
        for (int k = 0; k < bank.stretchCount_; ++k) {
            const PartialBank::Stretch stretch = bank.stretches_[k];
            Group *const first = &bank.groups_[stretch.first], *const end = first + (stretch.end - stretch.first);
            start(first, end, stretch.low);
            for (int frame = 0; frame < PartialBank::runFrames; frame += tileFrames)
                stretch.low ? tile<true>(first, end, left + frame, right + frame)
                            : tile<false>(first, end, left + frame, right + frame);
        }
        for (Group& g : bank.groups_) g.phase += g.runStep;
    }

    [[gnu::always_inline]] static inline void setFrequencies(PartialBank& bank, const Array& ratios,
                                                             double fundamental) {
        // Adding this leaves a double's whole part in its lowest bits, which is far cheaper than a conversion.
        constexpr double wholePart = 6755399441055744.0;
        const double runPhase = fundamental * PartialBank::runFrames * oneTurn;
        const float halfFundamental = static_cast<float>(fundamental / 2);
        for (int k = 0; k < PartialBank::groupCount; ++k) {
            Group& g = bank.groups_[k];
            const float* const ratio = &ratios[k * PartialBank::lanes];
            alignas(32) std::uint32_t runSteps[PartialBank::lanes];
            for (int i = 0; i < PartialBank::lanes; ++i)
                runSteps[i] = static_cast<std::uint32_t>(std::bit_cast<std::uint64_t>(ratio[i] * runPhase + wholePart));
            std::copy_n(runSteps, PartialBank::lanes, reinterpret_cast<std::uint32_t*>(&g.runStep));

            Floats half = load(ratio) * halfFundamental;
            half = half < 0.25f ? half : Floats{} + 0.25f;
            const bool low = std::min(half[0], half[PartialBank::lanes - 1]) < lowFrequency / 2;
            bank.rearrange_ |= low != bank.low_[k];
            bank.low_[k] = low;
            const Floats s = quarterSine(half), c = quarterSine(0.25f - half);
            g.sine = low ? s : 2 * s * c;
            g.cosine = low ? c : 1 - 2 * s * s;
            g.factor = low ? -4 * s * s : 2 * quarterSine(0.25f - 2 * half);
        }
    }

    [[gnu::always_inline]] static inline void setLevels(PartialBank& bank, const Array& left, const Array& right,
                                                        int runs) {
        const float perFrame = 1.0f / static_cast<float>(runs * PartialBank::runFrames);
        for (int k = 0; k < PartialBank::groupCount; ++k) {
            Group& g = bank.groups_[k];
            g.left = g.leftTarget;
            g.right = g.rightTarget;
            g.leftTarget = load(&left[k * PartialBank::lanes]);
            g.rightTarget = load(&right[k * PartialBank::lanes]);
            g.leftStep = (g.leftTarget - g.left) * perFrame;
            g.rightStep = (g.rightTarget - g.right) * perFrame;
            const bool active = anyAbove(g.left + g.right + g.leftTarget + g.rightTarget, audible);
            bank.rearrange_ |= active != bank.active_[k];
            bank.active_[k] = active;
        }
    }
};

namespace {

using Array = PartialBank::Array;
using Kernel = PartialBankKernel;

struct Work {
    void (*render)(PartialBank&, float*, float*);
    void (*setFrequencies)(PartialBank&, const Array&, double);
    void (*setLevels)(PartialBank&, const Array&, const Array&, int);
};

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
    for (Group& g : groups_) g.left = g.leftStep = g.leftTarget = g.right = g.rightStep = g.rightTarget = Floats{};
    active_.fill(false);
    rearrange_ = true;
}

void PartialBank::setPhase(int partial, float turns) {
    groups_[partial / lanes].phase[partial % lanes] =
        static_cast<std::uint32_t>(static_cast<std::int64_t>(turns * oneTurn));
}

float PartialBank::phase(int partial) const {
    return static_cast<float>(groups_[partial / lanes].phase[partial % lanes]) / oneTurn;
}

void PartialBank::setFrequencies(const Array& ratios, double fundamental) {
    work->setFrequencies(*this, ratios, fundamental);
}

void PartialBank::setLevels(const Array& left, const Array& right, int runs) {
    work->setLevels(*this, left, right, runs);
}

void PartialBank::arrange() {
    constexpr int shortGap = 3;  // silent groups that cost less than another stretch
    rearrange_ = false;
    stretchCount_ = activeGroups_ = 0;
    for (int g = 0, gap = 0; g < groupCount; ++g) {
        const bool goesOn = stretchCount_ > 0 && gap <= shortGap && low_[g] == stretches_[stretchCount_ - 1].low;
        if (!goesOn) gap = shortGap + 1;  // the last stretch has ended for good
        if (!active_[g]) {
            ++gap;
            continue;
        }
        if (!goesOn) stretches_[stretchCount_++] = {g, 0, low_[g]};
        stretches_[stretchCount_ - 1].end = g + 1;
        gap = 0;
        ++activeGroups_;
    }
}

void PartialBank::render(float* left, float* right) {
    if (rearrange_) arrange();
    work->render(*this, left, right);
}

}  // namespace Zov::Spectral
