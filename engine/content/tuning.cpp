// Tunings: how far each step of a scale lies from equal temperament.
#include <algorithm>
#include <array>
#include <charconv>
#include <cmath>
#include <cstring>

#include "engine/content/readers.h"
#include "framework/text.h"

namespace Zov::N4::content {
namespace {

constexpr int mostSteps = 4096;

class Tuning final : public N4ContentItem {
public:
    Tuning(std::string path, const std::vector<float>& deviations, std::string_view description)
        : N4ContentItem(Kind::tuning, std::move(path)) {
        description = description.substr(0, 127);
        const std::size_t floats = deviations.size() * sizeof(float);
        bytes_.resize(sizeof(TuningRecord) + floats + description.size() + 1);
        const TuningRecord head{static_cast<std::int32_t>(deviations.size()) - 1};
        std::memcpy(bytes_.data(), &head, sizeof head);
        std::memcpy(bytes_.data() + sizeof head, deviations.data(), floats);
        std::ranges::copy(description, bytes_.data() + sizeof head + floats);
        data_ = bytes_.data();
        size_ = bytes_.size();
    }

private:
    std::vector<char> bytes_;
};

std::vector<std::string_view> linesOf(std::string_view text) {
    std::vector<std::string_view> lines;
    while (!text.empty()) {
        const std::size_t length = std::min(text.find('\n'), text.size());
        lines.push_back(trimmed(text.substr(0, length)));
        text.remove_prefix(std::min(length + 1, text.size()));
    }
    return lines;
}

// Semitones above the root from "701.955" (cents, told by the point), "3/2" or "2"; what follows is a remark.
std::optional<double> pitchIn(std::string_view line) {
    line = line.substr(0, line.find_first_of(" \t"));
    if (line.find('.') != line.npos) {
        const auto cents = parseNumber(line);
        if (!cents || !(std::abs(*cents) < 1e6)) return {};
        return *cents / 100;
    }
    const std::size_t slash = line.find('/');
    const auto above = parseNumber(line), below = slash == line.npos ? 1.0 : parseNumber(line.substr(slash + 1));
    const double ratio = above.value_or(0) / below.value_or(0);
    if (!(above > 0 && ratio > 0 && std::isfinite(ratio))) return {};
    return 12 * std::log2(ratio);
}

// Scala: "!" begins a comment; description, number of steps, then a pitch in each line.
std::unique_ptr<N4ContentItem> readScala(std::string_view text, const std::string& path) {
    std::vector<std::string_view> lines = linesOf(text);
    std::erase_if(lines, [](std::string_view line) { return line.starts_with('!'); });
    if (lines.size() < 2) return nullptr;
    const double count = parseNumber(lines[1]).value_or(-1);
    if (!(count >= 0 && count <= mostSteps) || lines.size() < 2 + static_cast<std::size_t>(count)) return nullptr;

    std::vector<float> deviations{0};
    for (int step = 1; step <= static_cast<int>(count); ++step) {
        const auto pitch = pitchIn(lines[1 + step]);
        if (!pitch) return nullptr;
        deviations.push_back(static_cast<float>(*pitch - step));
    }
    return std::make_unique<Tuning>(path, deviations, lines[0]);
}

// "note 69 = 6900.0" in cents for each of the 128 notes, in the section [Exact Tuning] or, rounded, [Tuning].
std::unique_ptr<N4ContentItem> readNoteTable(std::string_view text, const std::string& path) {
    constexpr int notes = 128;
    std::array<double, notes> cents{};
    for (int note = 0; note < notes; ++note) cents[note] = 100 * note;
    int best = 0, section = 0;  // 1 rounded, 2 exact
    for (const std::string_view line : linesOf(text)) {
        if (line.starts_with('[')) {
            section = line.starts_with("[Exact Tuning]") ? 2 : line.starts_with("[Tuning]") ? 1 : 0;
            continue;
        }
        const std::size_t equals = line.find('=');
        if (section < std::max(best, 1) || !line.starts_with("note ") || equals == line.npos) continue;
        const auto note = parseNumber(line.substr(5, equals - 5)), value = parseNumber(line.substr(equals + 1));
        if (!note || !value || !(*note >= 0 && *note < notes) || !(std::abs(*value) < 1e6)) continue;
        cents[static_cast<int>(*note)] = *value;
        best = section;
    }
    if (best == 0) return nullptr;

    // The scale ends where its steps begin to repeat.
    const auto step = [&](int note) { return cents[note + 1] - cents[note]; };
    const auto repeatsAfter = [&](int length) {
        for (int note = 0; note + length + 1 < notes; ++note)
            if (std::abs(step(note + length) - step(note)) > 0.01) return false;
        return true;
    };
    int length = 1;
    while (length < notes - 1 && !repeatsAfter(length)) ++length;

    std::vector<float> deviations;
    for (int note = 0; note <= length; ++note)
        deviations.push_back(static_cast<float>((cents[note] - cents[0]) / 100 - note));
    return std::make_unique<Tuning>(path, deviations, path.substr(path.rfind('/') + 1));
}

}  // namespace

std::unique_ptr<N4ContentItem> readTuning(N4File& file, const std::string& path) {
    const auto text = readAll(file, 1 << 20);
    if (!text) return nullptr;
    return endingOf(path) == "scl" ? readScala(*text, path) : readNoteTable(*text, path);
}

}  // namespace Zov::N4::content
