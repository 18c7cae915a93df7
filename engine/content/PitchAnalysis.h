// The pitch of a sample through time.
#pragma once

#include <span>

#include "engine/content/Sample.h"
#include "framework/interfaces.h"

namespace Zov::N4 {

class PitchAnalysis final : public Sample::Metadata {
public:
    static constexpr std::int32_t tag = fourCharCode("PitA");
    static constexpr int entryFrames = 256;

    struct Entry {
        float period;      // in frames, always within rate / 5000 .. rate / 25
        float confidence;  // 0..1; negative: unvoiced, the period is the last voiced one
    };

    explicit PitchAnalysis(const Sample& sample);
    explicit PitchAnalysis(std::vector<Entry> stored);  // see valid()

    // Whether stored entries fit a sample of this length and keep the promises above.
    static bool valid(std::span<const Entry> entries, int frames, float rate);

    float pitchAt(double frame) const;  // period in frames; outside the sample that of its start
    std::span<const Entry> entries() const { return {entries_.data(), entries_.size() - 1}; }

private:
    std::vector<Entry> entries_;  // one for each 256 frames begun, and a copy of the last as a guard
};

}  // namespace Zov::N4
