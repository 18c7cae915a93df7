// Sample maps: which sample each key and velocity plays.
#include <algorithm>
#include <cmath>
#include <map>

#include "engine/content/readers.h"
#include "framework/log.h"
#include "framework/text.h"

namespace Zov::N4::content {
namespace {

struct Region {
    std::string sample;
    int lowKey = 0, highKey = 127, lowVelocity = 0, highVelocity = 127, rootKey = 60;
    float transpose = 0, tune = 0, volume = 0;  // semitones, cents, dB
};

float numberIn(std::string_view text, float low, float high) {
    const double value = parseNumber(text).value_or(0);
    return std::isnan(value) ? 0 : static_cast<float>(std::clamp<double>(value, low, high));
}

// 0..127, or a name such as "c#4", which is 61. -1, which some files use for "none", stays outside every range.
int keyIn(std::string_view text) {
    constexpr std::string_view names = "c d ef g a b";
    const std::size_t step = text.empty() ? names.npos : names.find(static_cast<char>(text[0] | 0x20));
    if (step == names.npos) return static_cast<int>(numberIn(text, -1, 127));
    text.remove_prefix(1);
    int key = static_cast<int>(step);
    if (text.starts_with('#')) ++key;
    if (text.starts_with('b')) --key;
    if (text.starts_with('#') || text.starts_with('b')) text.remove_prefix(1);
    return std::clamp(key + 12 * (static_cast<int>(numberIn(text, -1, 9)) + 1), 0, 127);
}

void setOpcode(Region& region, std::string_view name, std::string_view value) {
    if (name == "sample") region.sample = withSlashes(std::string(value).c_str());
    if (name == "key") region.lowKey = region.highKey = keyIn(value);
    if (name == "lokey") region.lowKey = keyIn(value);
    if (name == "hikey") region.highKey = keyIn(value);
    if (name == "lovel") region.lowVelocity = static_cast<int>(numberIn(value, 0, 127));
    if (name == "hivel") region.highVelocity = static_cast<int>(numberIn(value, 0, 127));
    if (name == "key" || name == "pitch_keycenter") region.rootKey = std::max(keyIn(value), 0);
    if (name == "transpose") region.transpose = numberIn(value, -127, 127);
    if (name == "tune") region.tune = numberIn(value, -10000, 10000);
    if (name == "volume") region.volume = numberIn(value, -144, 48);
}

bool isNameCharacter(char c) {
    return c == '_' || (c >= '0' && c <= '9') || (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z');
}

// Where a value ends: a file name may hold blanks and goes on to the next opcode or header.
std::size_t findValueEnd(std::string_view line, std::size_t start, bool mayHoldBlanks) {
    constexpr std::string_view blanks = " \t";
    for (std::size_t end = start;;) {
        end = line.find_first_of(" \t<", end);
        if (end == line.npos) return line.size();
        if (line[end] == '<' || !mayHoldBlanks) return end;
        std::size_t next = std::min(line.find_first_not_of(blanks, end), line.size());
        const std::size_t word = next;
        while (next < line.size() && isNameCharacter(line[next])) ++next;
        const bool atEnd = next == line.size(), hasWord = next > word;
        if (hasWord ? !atEnd && line[next] == '=' : atEnd || line[next] == '<') return end;
        end = next;
    }
}

std::vector<Region> parseRegions(std::string_view text) {
    constexpr std::size_t most = 16384;
    std::vector<Region> regions;
    Region group, ignored, *current = &ignored;
    while (!text.empty() && regions.size() <= most) {
        const std::size_t length = std::min(text.find_first_of("\r\n"), text.size());
        std::string_view line = text.substr(0, length);
        text.remove_prefix(std::min(length + 1, text.size()));
        line = line.substr(0, line.find("//"));

        for (std::size_t at = 0; (at = line.find_first_not_of(" \t", at)) < line.size();) {
            if (line[at] == '<') {
                const std::size_t end = line.find('>', at);
                const std::string_view header = line.substr(at + 1, end - at - 1);
                if (header == "region") {
                    regions.push_back(group);
                    current = &regions.back();
                } else {
                    current = header == "group" ? &group : &ignored;
                    *current = {};
                }
                if (end == line.npos) break;
                at = end + 1;
                continue;
            }
            const std::size_t equals = line.find_first_of("= \t<", at);
            if (equals == line.npos) break;
            if (line[equals] != '=') {
                at = equals;
                continue;
            }
            const std::string_view name = line.substr(at, equals - at);
            at = findValueEnd(line, equals + 1, name == "sample");
            setOpcode(*current, name, line.substr(equals + 1, at - equals - 1));
        }
    }
    if (regions.size() > most) regions.resize(most);
    return regions;
}

class SampleMap final : public N4ContentItem {
public:
    SampleMap(std::string path, Store* store, bool registerItem, const std::vector<Region>& regions)
        : N4ContentItem(Kind::map, std::move(path)) {
        const std::string folder(this->path(), std::string_view(this->path()).rfind('/') + 1);
        std::map<std::string, Sample*> known;
        for (const Region& region : regions) {
            const auto [entry, isNew] = known.try_emplace(region.sample);
            if (isNew && !region.sample.empty()) entry->second = loadSample(store, folder, region.sample, registerItem);
            zones_.push_back({region.lowKey, region.highKey, region.lowVelocity, region.highVelocity,
                              Zone{entry->second, region.rootKey, region.transpose + region.tune / 100,
                                   std::pow(10.f, region.volume / 20)}});
        }
        if (!samples_.empty()) data_ = zones_.data();
    }

    // The first region that holds the key decides, also when its sample is missing.
    const Zone* lookup(int key, int velocity) const override {
        for (const Range& range : zones_)
            if (key >= range.lowKey && key <= range.highKey && velocity >= range.lowVelocity &&
                velocity <= range.highVelocity)
                return range.zone.sample ? &range.zone : nullptr;
        return nullptr;
    }

private:
    struct Range {
        int lowKey, highKey, lowVelocity, highVelocity;
        Zone zone;
    };

    // Other maps are refused, so that none can hold itself.
    Sample* loadSample(Store* store, const std::string& folder, const std::string& name, bool registerItem) {
        const std::string full = absolutePath(name) == name ? name : folder + name;
        auto item =
            kindOf(full) == Kind::sample ? loadUsable(store, full.c_str(), Kind::sample, registerItem) : nullptr;
        if (!item) {
            debugPrint(DebugMask::Content, "%s lacks its sample %s", path(), full.c_str());
            return nullptr;
        }
        samples_.push_back(std::move(item));
        return samples_.back()->sample();
    }

    std::vector<Ref<N4ContentItem>> samples_;
    std::vector<Range> zones_;
};

}  // namespace

std::unique_ptr<N4ContentItem> readSampleMap(N4File& file, const std::string& path, Store* store, bool registerItem) {
    if (endingOf(path) != "sfz") {
        debugPrint(DebugMask::Content, "programs of this kind aren't read: %s", path.c_str());
        return nullptr;
    }
    const auto text = readAll(file, 16 << 20);
    if (!text) return nullptr;
    auto map = std::make_unique<SampleMap>(path, store, registerItem, parseRegions(*text));
    return map->loaded() ? std::move(map) : nullptr;
}

}  // namespace Zov::N4::content
