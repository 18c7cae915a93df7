// Memory of a delay line or a scratch block, with a position that its user moves.
#pragma once

#include <algorithm>
#include <vector>

class WorkBuffer {
public:
    // `guard` cells stand behind the end for reads that run over it. Always clears; allocates only for a new size.
    void resize(int length, int guard = 0) {
        const auto size = static_cast<std::size_t>(length + guard);
        if (size != cells_.size()) cells_ = std::vector<float>(size);
        length_ = length;
        clear();
    }
    void clear() {
        std::fill(cells_.begin(), cells_.end(), 0.0f);
        position = 0;
    }
    int length() const { return length_; }
    float* data() { return cells_.data(); }
    float& operator[](int index) { return cells_[static_cast<std::size_t>(index)]; }

    int position = 0;

private:
    std::vector<float> cells_;
    int length_ = 0;
};
