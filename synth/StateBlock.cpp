#include "synth/StateBlock.h"

#include <algorithm>
#include <cmath>
#include <cstring>

namespace Zov::Spectral {
namespace {

// int32 version, int32 length of the whole, ten names of 24 bytes, int32 count of values and the values, the morph
// block, float pre-gain, int32 user target, four texts (int32 length, bytes), three waves (int32 frames, channels and
// harmonics, float fundamental, int32 length, bytes). Little-endian.
constexpr std::int32_t version = 1;
constexpr int nameLength = 24, longestPath = 1 << 16;
constexpr int mostWaveFrames = 4096;  // more than 40 seconds

class Writer {
public:
    template <typename T>
    void put(const T& value) {
        put(&value, sizeof value);
    }
    void put(const void* from, std::size_t length) {
        const auto* first = static_cast<const char*>(from);
        bytes.insert(bytes.end(), first, first + length);
    }
    void putSized(const void* from, std::size_t length) {
        put(static_cast<std::int32_t>(length));
        put(from, length);
    }

    std::vector<char> bytes;
};

class Reader {
public:
    explicit Reader(std::span<const char> bytes) : rest_(bytes) {}

    template <typename T>
    bool get(T& value) {
        return get(&value, sizeof value);
    }
    bool get(void* to, std::size_t length) {
        if (length > rest_.size()) return false;
        std::copy_n(rest_.data(), length, static_cast<char*>(to));
        rest_ = rest_.subspan(length);
        return true;
    }
    template <typename Container>
    bool getSized(Container& to, std::int32_t longest) {
        std::int32_t length = 0;
        if (!get(length) || length < 0 || length > longest || std::size_t(length) > rest_.size()) return false;
        to.resize(static_cast<std::size_t>(length));
        return get(to.data(), to.size());
    }
    bool finished() const { return rest_.empty(); }

private:
    std::span<const char> rest_;
};

bool readWave(Reader& in, std::shared_ptr<const WaveSpectrum>& wave) {
    auto read = std::make_shared<WaveSpectrum>();
    std::int32_t harmonics = 0;
    constexpr std::int32_t longest = mostWaveFrames * 2 * WaveSpectrum::harmonics;
    if (!in.get(read->frames) || !in.get(read->channels) || !in.get(harmonics) || !in.get(read->fundamental) ||
        !in.getSized(read->levels, longest))
        return false;
    if (read->levels.empty()) return read->frames == 0;
    const bool valid = read->frames > 0 && read->frames <= mostWaveFrames && read->channels > 0 &&
                       read->channels <= 2 && harmonics == WaveSpectrum::harmonics && read->fundamental >= 1 &&
                       read->fundamental <= 20000 &&
                       read->levels.size() == std::size_t(read->frames) * read->channels * harmonics;
    if (!valid) return false;
    read->measureGain();
    wave = std::move(read);
    return true;
}

}  // namespace

std::vector<char> StateBlock::write() const {
    Writer out;
    out.put(version);
    out.put(std::int32_t{0});
    for (const std::string& shaper : shapers) {
        char name[nameLength] = {};
        shaper.copy(name, nameLength - 1);
        out.put(name);
    }
    out.put(std::int32_t{ParameterCount});
    out.put(values);
    out.put(morph);
    out.put(preGain);
    out.put(std::int32_t{userTarget});
    out.putSized(presetPath.data(), presetPath.size());
    for (const std::string& path : wavePaths) out.putSized(path.data(), path.size());
    for (const auto& wave : waves) {
        out.put(std::int32_t{wave ? wave->frames : 0});
        out.put(std::int32_t{wave ? wave->channels : 0});
        out.put(std::int32_t{WaveSpectrum::harmonics});
        out.put(wave ? wave->fundamental : 0.0f);
        out.putSized(wave ? wave->levels.data() : nullptr, wave ? wave->levels.size() : 0);
    }
    const auto length = static_cast<std::int32_t>(out.bytes.size());
    std::memcpy(&out.bytes[sizeof version], &length, sizeof length);
    return std::move(out.bytes);
}

std::optional<StateBlock> StateBlock::read(std::span<const char> bytes) {
    StateBlock state;
    Reader in(bytes);
    std::int32_t found = 0, length = 0, count = 0, target = -1;
    if (!in.get(found) || found != version || !in.get(length) || std::size_t(length) != bytes.size()) return {};
    for (std::string& shaper : state.shapers) {
        char name[nameLength];
        if (!in.get(name)) return {};
        shaper.assign(name, strnlen(name, nameLength));
    }
    if (!in.get(count) || count != ParameterCount || !in.get(state.values) || !in.get(state.morph) ||
        !in.get(state.preGain) || !in.get(target) || !in.getSized(state.presetPath, longestPath))
        return {};
    for (std::string& path : state.wavePaths)
        if (!in.getSized(path, longestPath)) return {};
    for (auto& wave : state.waves)
        if (!readWave(in, wave)) return {};
    if (!in.finished()) return {};

    for (int i = 0; i < ParameterCount; ++i)
        state.values[i] = std::isfinite(state.values[i]) ? std::clamp(state.values[i], 0.0f, 1.0f)
                                                         : parameterRecords()[i].defaultValue;
    state.morph.repair();
    state.preGain = std::isfinite(state.preGain) ? std::clamp(state.preGain, 0.0f, 100.0f) : 1;
    state.userTarget = target;
    return state;
}

}  // namespace Zov::Spectral
