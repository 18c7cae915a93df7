// The sines of one voice: up to 512 harmonics and two subharmonics, rendered in runs of 32 frames.
#pragma once

#include <array>
#include <cstdint>

namespace Zov::Spectral {

// Phases are whole fractions of a turn and never drift; within a run each sine goes on by a recurrence of one
// multiply-add and one addition a frame. Levels glide in straight lines.
class PartialBank {
public:
    static constexpr int lanes = 8;  // partials are handled in groups of this size
    static constexpr int harmonics = 512;
    static constexpr int subharmonics = 2;  // in a group of their own
    static constexpr int capacity = harmonics + lanes;
    static constexpr int groups = capacity / lanes;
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

    int activeGroups() const { return plainCount_ + mirroredCount_; }

    // The same work in vectors as wide as the processor's or plainly; for tests and benchmarks.
    enum class Width { Plain, Avx2 };
    static Width bestWidth();
    static void useWidth(Width width);

private:
    friend struct PartialBankKernel;

    std::array<std::uint32_t, capacity> phase_{};    // 2^32 is one turn
    std::array<std::uint32_t, capacity> runStep_{};  // what one run adds
    Array sine_{}, cosine_{}, bend_{};               // of half the angle that one frame adds; -4 sine^2
    Array left_{}, right_{};                         // levels at the start of the coming run
    Array leftStep_{}, rightStep_{};                 // what one frame adds to them
    Array leftTarget_{}, rightTarget_{};
    // Near half a turn the recurrence loses precision. Groups above a quarter turn run at their mirrored frequency and
    // change sign on every other frame.
    std::array<bool, groups> mirror_{};
    std::array<std::uint8_t, groups> plain_{}, mirrored_{};  // the groups to render
    int plainCount_ = 0, mirroredCount_ = 0;
};

}  // namespace Zov::Spectral
