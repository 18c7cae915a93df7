// The sines of one voice: up to 512 harmonics and two subharmonics, rendered in runs of 32 frames.
#pragma once

#include <array>
#include <cstdint>

namespace Zov::Spectral {

// Phases are whole fractions of a turn and never drift; within a run each sine goes on by a recurrence that costs one
// or two operations a frame. Levels glide in straight lines.
class PartialBank {
public:
    static constexpr int lanes = 8;  // partials are handled in groups of this size
    static constexpr int harmonics = 512;
    static constexpr int subharmonics = 2;  // in a group of their own
    static constexpr int capacity = harmonics + lanes;
    static constexpr int groupCount = capacity / lanes;
    static constexpr int runFrames = 32;
    static constexpr int subharmonic(int i) { return harmonics + i; }

    struct alignas(32) Array : std::array<float, capacity> {};  // one value for each partial

    void silence();
    void setPhase(int partial, float turns);
    float phase(int partial) const;  // 0..1 turns, at the start of the coming run

    // From the next run on; the product of both is in turns a frame. A partial above half a turn must be silent.
    void setFrequencies(const Array& ratios, double fundamental);
    // The levels to reach within `runs` runs. Groups that are quiet at both ends are skipped.
    void setLevels(const Array& left, const Array& right, int runs);
    // Adds one run.
    void render(float* left, float* right);

    int soundingPartials() const { return activeGroups_ * lanes; }

    // The same work in vectors as wide as the processor's or plainly; for tests and benchmarks.
    enum class Width { Plain, Avx2, Avx512 };
    static Width bestWidth();
    static void useWidth(Width width);

private:
    friend struct PartialBankKernel;
    using Floats [[gnu::vector_size(4 * lanes)]] = float;
    using Phases [[gnu::vector_size(4 * lanes)]] = std::uint32_t;  // 2^32 is one turn

    // What belongs together stands together: arrays at even distances would slow each other down in the cache.
    struct Group {
        Floats value, before;  // this frame and the one before, or in low groups the difference between them
        Floats factor;         // of the recurrence
        Floats left, leftStep, right, rightStep;  // levels of this frame, and what each frame adds
        Phases phase, runStep;                    // at the start of the coming run, and what a run adds
        Floats sine, cosine;                      // of the angle that a frame adds, of half of it in low groups
        Floats leftTarget, rightTarget;
    };

    // Neighbouring groups that are rendered together.
    struct Stretch {
        int first, end;
        bool low;
    };
    void arrange();

    std::array<Group, groupCount> groups_{};
    // The recurrence x'' = 2 cos(w) x' - x loses precision at low frequencies w. Groups with any of these carry the
    // difference of x' and x instead, which changes by -4 sin(w/2)^2 x'.
    std::array<bool, groupCount> low_{}, active_{};
    std::array<Stretch, groupCount> stretches_{};
    int stretchCount_ = 0, activeGroups_ = 0;
    bool rearrange_ = true;
};

}  // namespace Zov::Spectral
