// The last stretch of a mono sound, oldest first, for readers that want many frames of it in a row.
#pragma once

#include <bit>
#include <cstdint>
#include <vector>

namespace Zov::N4 {

class SoundRing {
public:
    using Time = std::uint32_t;  // counts frames, and wraps

    // Keeps `frames` at least. Always clears.
    void resize(int frames, int longestRead) {
        length_ = std::bit_ceil(static_cast<Time>(frames));
        overhang_ = static_cast<Time>(longestRead);
        samples_.assign(length_ + overhang_, 0);
        now_ = 0;
    }

    void push(float x) {
        const Time at = now_++ & (length_ - 1);
        samples_[at] = x;
        if (at < overhang_) samples_[at + length_] = x;
    }

    Time now() const { return now_; }  // of the next frame to come
    const float* from(Time time) const { return &samples_[time & (length_ - 1)]; }

private:
    std::vector<float> samples_;  // its start stands once more behind its end
    Time length_ = 0, overhang_ = 0, now_ = 0;
};

}  // namespace Zov::N4
