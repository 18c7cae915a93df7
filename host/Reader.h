// Reads bytes, and numbers with the high byte first, on from the front; past the end it throws as readFile() expects
// it.
#pragma once

#include "host/files.h"

class Reader {
public:
    explicit Reader(Bytes bytes) : rest_(bytes) {}
    bool atEnd() const { return rest_.empty(); }
    std::size_t left() const { return rest_.size(); }
    Bytes take(std::size_t length) {
        if (length > rest_.size()) throw std::runtime_error("is cut short or damaged");
        const Bytes taken = rest_.first(length);
        rest_ = rest_.subspan(length);
        return taken;
    }
    std::uint8_t byte() { return take(1)[0]; }
    std::uint8_t next() const { return rest_.empty() ? 0 : rest_[0]; }
    std::uint32_t number(int length) {
        std::uint32_t value = 0;
        for (const std::uint8_t b : take(length)) value = value << 8 | b;
        return value;
    }
    std::uint32_t variableLength() {
        std::uint32_t value = 0;
        for (int i = 0; i < 4; ++i) {
            const std::uint8_t b = byte();
            value = value << 7 | (b & 0x7F);
            if (b < 0x80) return value;
        }
        throw std::runtime_error("is damaged");
    }

private:
    Bytes rest_;
};
