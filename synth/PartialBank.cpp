#include "synth/PartialBank.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <span>

#include "synth/clones.h"

namespace Zov::Spectral {
namespace {

using Floats [[gnu::vector_size(32)]] = float;
using Integers [[gnu::vector_size(32)]] = std::int32_t;
using WideFloats [[gnu::vector_size(64)]] = float;

// Two groups side by side, for the time of a run.
struct GroupPair {
    WideFloats value, before, factor, left, leftStep, right, rightStep;
};

constexpr float oneTurn = 4294967296.0f;
constexpr float audible = 1e-6f;
constexpr float lowFrequency = 0.04f;  // in turns a frame
// `Sines` is a group or a pair. As many frames as keep all their sums in registers, of which AVX-512 has twice as many.
template <typename Sines>
constexpr int tileFrames = sizeof(Sines::value) / 8;

[[gnu::always_inline]] inline Floats load(const float* from) {
    return *reinterpret_cast<const Floats*>(from);
}

template <typename Vector>
[[gnu::always_inline]] inline auto join(Vector a, Vector b) {
    return __builtin_shufflevector(a, b, 0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15);
}

[[gnu::always_inline]] inline Floats firstHalf(WideFloats both) {
    return __builtin_shufflevector(both, both, 0, 1, 2, 3, 4, 5, 6, 7);
}

[[gnu::always_inline]] inline Floats secondHalf(WideFloats both) {
    return __builtin_shufflevector(both, both, 8, 9, 10, 11, 12, 13, 14, 15);
}

// Eight lanes with the same sum.
[[gnu::always_inline]] inline Floats narrow(Floats values) {
    return values;
}

[[gnu::always_inline]] inline Floats narrow(WideFloats values) {
    return firstHalf(values) + secondHalf(values);
}

// sin(2 pi u) for u in -0.25..0.25, within 4e-9.
template <typename Vector>
[[gnu::always_inline]] inline Vector quarterSine(Vector u) {
    const Vector s = u * u;
    return u * (s * (s * (s * (s * 39.5367056f - 76.5497822f) + 81.6010041f) - 41.3416550f) + 6.28318516f);
}

// Cosine of a phase in 2^-32 turns.
template <typename Vector, typename Phases>
[[gnu::always_inline]] inline Vector cosineOf(Phases phase) {
    using Signed [[gnu::vector_size(sizeof(Phases))]] = std::int32_t;
    const Vector turns = __builtin_convertvector(std::bit_cast<Signed>(phase), Vector) * (1 / oneTurn);
    return quarterSine(0.25f - (turns < 0 ? -turns : turns));
}

// Sums of neighbours. Two rounds of it and one sum of halves add up the lanes of eight vectors.
[[gnu::always_inline]] inline Floats fold(Floats a, Floats b) {
    return __builtin_shufflevector(a, b, 0, 2, 8, 10, 4, 6, 12, 14) +
           __builtin_shufflevector(a, b, 1, 3, 9, 11, 5, 7, 13, 15);
}

template <typename Vector>
[[gnu::always_inline]] inline Floats foldFour(const Vector* v) {
    return fold(fold(narrow(v[0]), narrow(v[1])), fold(narrow(v[2]), narrow(v[3])));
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

    template <typename Sines, typename Phases, typename Vector>
    [[gnu::always_inline]] static inline void start(Sines& g, Phases phase, Vector stepSine, Vector stepCosine,
                                                    bool low) {
        const Vector value = cosineOf<Vector>(phase - (1u << 30)), cosine = cosineOf<Vector>(phase);
        g.value = value;
        g.before =
            low ? 2 * stepSine * (value * stepSine + cosine * stepCosine) : value * stepCosine - cosine * stepSine;
    }

    template <bool low, typename Sines>
    [[gnu::always_inline]] static inline void tile(Sines* first, Sines* end, float* left, float* right) {
        using Vector = decltype(Sines::value);
        constexpr int frames = tileFrames<Sines>;
        Vector sums[2 * frames] = {};
        for (Sines* g = first; g < end; ++g) {
            Vector value = g->value, before = g->before;
            Vector leftLevel = g->left, rightLevel = g->right;
            for (int f = 0; f < frames; ++f) {
                sums[f] += leftLevel * value;
                sums[f + frames] += rightLevel * value;
                leftLevel += g->leftStep;
                rightLevel += g->rightStep;
                if (low) {
                    before += g->factor * value;
                    value += before;
                } else {
                    const Vector next = g->factor * value - before;
                    before = value;
                    value = next;
                }
            }
            g->value = value;
            g->before = before;
            g->left = leftLevel;
            g->right = rightLevel;
        }
        for (int f = 0; f < frames; f += 4) {
            const Floats total = sumHalves(foldFour(sums + f), foldFour(sums + frames + f));
            for (int i = 0; i < 4; ++i) left[f + i] += total[i];
            for (int i = 0; i < 4; ++i) right[f + i] += total[4 + i];
        }
    }

    template <typename Sines>
    [[gnu::always_inline]] static inline void run(Sines* first, Sines* end, bool low, float* left, float* right) {
        for (int frame = 0; frame < PartialBank::runFrames; frame += tileFrames<Sines>)
            low ? tile<true>(first, end, left + frame, right + frame)
                : tile<false>(first, end, left + frame, right + frame);
    }

    [[gnu::always_inline]] static inline void runSingly(Group* groups, int count, bool low, float* left, float* right) {
        for (Group& g : std::span(groups, count)) start(g, g.phase, g.sine, g.cosine, low);
        run(groups, groups + count, low, left, right);
    }

    // An odd group at the end stands beside a silent one.
    [[gnu::always_inline]] static inline void runInPairs(Group* groups, int count, bool low, float* left,
                                                         float* right) {
        static constexpr Group silent{};
        GroupPair pairs[(PartialBank::groupCount + 1) / 2];
        for (int k = 0; k < count; k += 2) {
            const Group &a = groups[k], &b = k + 1 < count ? groups[k + 1] : silent;
            GroupPair& pair = pairs[k / 2];
            start(pair, join(a.phase, b.phase), join(a.sine, b.sine), join(a.cosine, b.cosine), low);
            pair.factor = join(a.factor, b.factor);
            pair.left = join(a.left, b.left);
            pair.leftStep = join(a.leftStep, b.leftStep);
            pair.right = join(a.right, b.right);
            pair.rightStep = join(a.rightStep, b.rightStep);
        }
        run(pairs, pairs + (count + 1) / 2, low, left, right);
        for (int k = 0; k < count; ++k) {
            const GroupPair& pair = pairs[k / 2];
            groups[k].left = k % 2 ? secondHalf(pair.left) : firstHalf(pair.left);
            groups[k].right = k % 2 ? secondHalf(pair.right) : firstHalf(pair.right);
        }
    }

    template <auto runStretch>
    [[gnu::always_inline]] static inline void render(PartialBank& bank, float* left, float* right) {
        for (int k = 0; k < bank.stretchCount_; ++k) {
            const PartialBank::Stretch stretch = bank.stretches_[k];
            runStretch(&bank.groups_[stretch.first], stretch.end - stretch.first, stretch.low, left, right);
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

constexpr Work plainWork = {Kernel::render<Kernel::runSingly>, Kernel::setFrequencies, Kernel::setLevels};
constexpr Work avx2Work = {Avx2<Kernel::render<Kernel::runSingly>>::call, Avx2<Kernel::setFrequencies>::call,
                           Avx2<Kernel::setLevels>::call};
constexpr Work avx512Work = {Avx512<Kernel::render<Kernel::runInPairs>>::call, avx2Work.setFrequencies,
                             avx2Work.setLevels};

const Work* workFor(PartialBank::Width width) {
    if (width == PartialBank::Width::Avx512) return &avx512Work;
    return width == PartialBank::Width::Avx2 ? &avx2Work : &plainWork;
}
const Work* work = workFor(PartialBank::bestWidth());

}  // namespace

PartialBank::Width PartialBank::bestWidth() {
    if (hasAvx512()) return Width::Avx512;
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
