#include "framework/controls.h"

#include <bit>
#include <cstdint>
#include <cstring>

namespace {

constexpr char start[] = {1, 1, 1, 1};
constexpr char recordStart[] = {'d', '_', 0};  // then a blank byte and the value, the highest byte first
constexpr std::size_t recordLength = 12, valueOffset = 4;

}  // namespace

std::vector<char> encodeControls(std::span<const float> values) {
    std::vector<char> data(sizeof start + recordLength * values.size());
    std::memcpy(data.data(), start, sizeof start);
    char* record = data.data() + sizeof start;
    for (const float value : values) {
        std::memcpy(record, recordStart, sizeof recordStart);
        const auto bits = std::bit_cast<std::uint64_t>(static_cast<double>(value));
        for (int i = 0; i < 8; ++i) record[valueOffset + i] = static_cast<char>(bits >> (56 - 8 * i));
        record += recordLength;
    }
    return data;
}

std::vector<float> decodeControls(std::span<const char> data) {
    std::vector<float> values;
    if (data.size() < sizeof start || std::memcmp(data.data(), start, sizeof start)) return values;
    for (data = data.subspan(sizeof start); data.size() >= recordLength; data = data.subspan(recordLength)) {
        if (std::memcmp(data.data(), recordStart, sizeof recordStart)) break;
        std::uint64_t bits = 0;
        for (int i = 0; i < 8; ++i) bits = bits << 8 | static_cast<std::uint8_t>(data[valueOffset + i]);
        values.push_back(static_cast<float>(std::bit_cast<double>(bits)));
    }
    return values;
}
