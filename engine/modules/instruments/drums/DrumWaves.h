// The recorded noises and cymbals that all sound modules but the membranes play from.
#pragma once

#include <array>
#include <cstring>

#include "engine/content/content.h"
#include "engine/dsp/Lanes.h"

namespace Zov::N4 {

struct DrumWaves : content::RetireNode {
    static constexpr int densities = 12;  // waves of a noise set, from the thinnest to the densest

    struct Wave {
        const std::int16_t* values = nullptr;
        int frames = 0;
        bool loops = false;
    };

    // From the folder "Noises/" below the root. Null unless all 44 are 16-bit waves with their channels and frames.
    static std::unique_ptr<DrumWaves> load(content::Store* store, const std::string& root);

    Wave rumble;  // mono; the others are stereo
    std::array<std::array<Wave, densities>, 3> noiseSets;
    std::array<Wave, 7> cymbals;
    std::vector<content::Ref<N4ContentItem>> items;
};

// Goes through a wave, or through all waves of a noise set together.
class WaveCursor {
public:
    void start(const DrumWaves::Wave& wave, double position) {
        frames_ = wave.frames;
        loops_ = wave.loops;
        end_ = wave.frames - (wave.loops ? 0 : 1);
        position_ = position;
        advance(0);
    }
    void advance(float step) {
        position_ += step;
        while (position_ >= end_ && loops_) position_ -= end_;
    }
    bool finished() const { return position_ >= end_; }

    // Between the two nearest frames, -1..1. Only while it hasn't finished.
    float mono(const DrumWaves::Wave& wave) const {
        const auto [frame, next, fraction] = place();
        const float first = wave.values[frame];
        return (first + (wave.values[next] - first) * fraction) / 32768;
    }
    // Left and right in the first two lanes, and in the others swapped.
    Lanes stereo(const DrumWaves::Wave& wave) const {
        using Shorts = std::int16_t __attribute__((vector_size(16)));
        using Ints = std::int32_t __attribute__((vector_size(16)));
        const auto read = [&wave](int frame) {
            std::int32_t both;
            std::memcpy(&both, wave.values + 2 * frame, sizeof both);
            const auto values = reinterpret_cast<Shorts>(Ints{both});
            const auto twice = reinterpret_cast<Ints>(__builtin_shufflevector(values, values, 0, 0, 1, 1, 2, 2, 3, 3));
            return __builtin_convertvector(__builtin_shufflevector(twice, twice, 0, 1, 1, 0) >> 16, Lanes);
        };
        const auto [frame, next, fraction] = place();
        const Lanes first = read(frame);
        return (first + (read(next) - first) * fraction) / 32768;
    }

private:
    struct Place {
        int frame, next;
        float fraction;
    };
    Place place() const {
        const int frame = static_cast<int>(position_);
        return {frame, frame + 1 == frames_ ? 0 : frame + 1, static_cast<float>(position_ - frame)};
    }

    double position_ = 0, end_ = 0;
    int frames_ = 0;
    bool loops_ = false;
};

}  // namespace Zov::N4
