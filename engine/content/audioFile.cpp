// Audio files: four ways to arrange chunks, one walk through them.
#include <algorithm>
#include <bit>
#include <cmath>
#include <cstring>
#include <optional>

#include "engine/content/PitchAnalysis.h"
#include "engine/content/Sample.h"
#include "framework/N4File.h"

namespace Zov::N4 {
namespace {

using Bytes = const unsigned char*;

template <typename Value>
Value bigEndian(Bytes bytes) {
    unsigned char turned[sizeof(Value)];
    std::reverse_copy(bytes, bytes + sizeof turned, turned);
    return std::bit_cast<Value>(turned);
}

template <typename Value>
Value littleEndian(Bytes bytes) {
    Value value;
    std::memcpy(&value, bytes, sizeof value);
    return value;
}
static_assert(std::endian::native == std::endian::little);

// How values lie in the file and how they lie in memory.
struct Coding {
    int bytes = 0;  // of one value; 0: not one that is read here
    bool isFloat = false, isBig = false, isUnsigned = false;

    // Integers of up to 16 bits keep their size, everything else becomes a float.
    Sample::Format format() const { return isFloat || bytes > 2 ? Sample::Float32 : Sample::Int16; }
};

template <int bytes, bool isBig>
void convertIntegers(Bytes in, void* out, int count) {
    auto* values = static_cast<float*>(out);
    for (int i = 0; i < count; ++i, in += bytes) {
        std::uint32_t bits = 0;
        for (int b = 0; b < bytes; ++b) bits |= std::uint32_t{in[isBig ? b : bytes - 1 - b]} << (24 - 8 * b);
        values[i] = static_cast<std::int32_t>(bits) * 0x1p-31f;
    }
}

// What isn't a number, or is far above any audio, counts as damage and is silent.
template <typename Float, bool isBig>
void convertFloats(Bytes in, void* out, int count) {
    auto* values = static_cast<float*>(out);
    for (int i = 0; i < count; ++i, in += sizeof(Float)) {
        const auto value = static_cast<float>(isBig ? bigEndian<Float>(in) : littleEndian<Float>(in));
        values[i] = std::abs(value) < 65536 ? value : 0;
    }
}

template <bool isBig>
void convertShorts(Bytes in, void* out, int count) {
    auto* values = static_cast<std::int16_t*>(out);
    for (int i = 0; i < count; ++i, in += 2)
        values[i] = isBig ? bigEndian<std::int16_t>(in) : littleEndian<std::int16_t>(in);
}

template <int centre>
void convertBytes(Bytes in, void* out, int count) {
    auto* values = static_cast<std::int16_t*>(out);
    for (int i = 0; i < count; ++i) values[i] = static_cast<std::int16_t>((in[i] - centre) << 8);
}

using Convert = void (*)(Bytes in, void* out, int count);

Convert converter(Coding coding) {
    const bool big = coding.isBig;
    if (coding.isFloat) {
        if (coding.bytes == 4) return big ? convertFloats<float, true> : convertFloats<float, false>;
        if (coding.bytes == 8) return big ? convertFloats<double, true> : convertFloats<double, false>;
        return nullptr;
    }
    switch (coding.bytes) {
        case 1: return coding.isUnsigned ? convertBytes<128> : convertBytes<0>;
        case 2: return big ? convertShorts<true> : convertShorts<false>;
        case 3: return big ? convertIntegers<3, true> : convertIntegers<3, false>;
        case 4: return big ? convertIntegers<4, true> : convertIntegers<4, false>;
        default: return nullptr;
    }
}

enum class Layout { Riff, Wave64, Aiff, Caf };

// The stretch of a file that belongs to one chunk, cut to what the file holds.
struct Chunk {
    std::int32_t id = 0;
    std::int64_t start = 0, size = 0;
};

// What an INST chunk says about loops lies in the markers, which may come later.
struct Marker {
    int id;
    std::uint32_t frame;
};

class AudioFileReader {
public:
    explicit AudioFileReader(N4File& file) : file_(file), end_(file.size()) {}

    std::unique_ptr<Sample> read(const std::string& path, double maxSeconds) {
        if (!readHeader()) return nullptr;
        Chunk chunk;
        // A real file has a few dozen; a damaged one may have millions of empty ones.
        for (int count = 0; count < 10000 && nextChunk(chunk); ++count) readChunk(chunk);
        std::unique_ptr<Sample> sample = decode(path, maxSeconds);
        if (sample) describe(*sample);
        return sample;
    }

private:
    bool readAt(std::int64_t position, void* out, std::int64_t length) {
        return file_.seek(position) && file_.read(out, length) == length;
    }

    // The first bytes of a chunk; what it lacks of them is 0. More than `limit` are left out.
    std::vector<unsigned char> body(const Chunk& chunk, std::int64_t least, std::int64_t limit) {
        const std::int64_t length = std::min(chunk.size, limit);
        std::vector<unsigned char> bytes(std::max(length, least));
        if (!readAt(chunk.start, bytes.data(), length)) std::ranges::fill(bytes, 0);
        return bytes;
    }

    bool readHeader() {
        unsigned char head[40] = {};
        file_.seek(0);
        file_.read(head, sizeof head);
        const auto has = [&](int offset, const char* text) { return !std::memcmp(head + offset, text, 4); };
        const auto begin = [&](Layout layout, std::int64_t length) {
            layout_ = layout;
            position_ = length;
            return true;
        };
        if ((has(0, "RIFF") || has(0, "RF64")) && has(8, "WAVE")) return begin(Layout::Riff, 12);
        if (has(0, "riff") && has(24, "wave")) return begin(Layout::Wave64, 40);
        if (has(0, "FORM") && (has(8, "AIFF") || has(8, "AIFC"))) return begin(Layout::Aiff, 12);
        return has(0, "caff") && begin(Layout::Caf, 8);
    }

    bool nextChunk(Chunk& chunk) {
        unsigned char head[24];
        const int length = layout_ == Layout::Wave64 ? 24 : layout_ == Layout::Caf ? 12 : 8;
        if (position_ > end_ - length || !readAt(position_, head, length)) return false;

        chunk.id = bigEndian<std::int32_t>(head);
        chunk.start = position_ + length;
        std::int64_t size = 0;
        int alignment = 1;
        switch (layout_) {
            case Layout::Riff:
                size = littleEndian<std::uint32_t>(head + 4);
                if (size == 0xFFFFFFFF && chunk.id == fourCharCode("data")) size = longDataSize_;
                alignment = 2;
                break;
            case Layout::Aiff:
                size = bigEndian<std::uint32_t>(head + 4);
                alignment = 2;
                break;
            case Layout::Caf: size = bigEndian<std::int64_t>(head + 4); break;
            case Layout::Wave64:
                size = littleEndian<std::int64_t>(head + 16);
                if (size < length) return false;
                size -= length;
                alignment = 8;
                break;
        }
        const std::int64_t rest = end_ - chunk.start;
        chunk.size = size < 0 || size > rest ? rest : size;
        position_ = chunk.start + (chunk.size + alignment - 1) / alignment * alignment;
        return true;
    }

    void readChunk(const Chunk& chunk) {
        switch (chunk.id) {
            case fourCharCode("ds64"):
                longDataSize_ = littleEndian<std::int64_t>(body(chunk, 16, 16).data() + 8);
                break;
            case fourCharCode("fmt "): readWaveFormat(body(chunk, 26, 26).data()); break;
            case fourCharCode("COMM"): readAiffFormat(body(chunk, 22, 22).data()); break;
            case fourCharCode("desc"): readCafFormat(body(chunk, 32, 32).data()); break;
            case fourCharCode("data"): setData(chunk, layout_ == Layout::Caf ? 4 : 0); break;
            case fourCharCode("SSND"):
                setData(chunk, 8 + std::int64_t{bigEndian<std::uint32_t>(body(chunk, 4, 4).data())});
                break;
            case fourCharCode("smpl"): readSampler(body(chunk, 36, 36 + 24 * 100)); break;
            case fourCharCode("inst"):
                if (layout_ != Layout::Caf && chunk.size >= 7) readInstrument(body(chunk, 7, 7).data());
                break;
            case fourCharCode("acid"):
                if (chunk.size >= 24) readLoopInfo(body(chunk, 24, 24).data());
                break;
            case fourCharCode("INST"):
                if (chunk.size >= 20) readAiffInstrument(body(chunk, 20, 20).data());
                break;
            case fourCharCode("MARK"): readMarkers(body(chunk, 2, 1 << 20)); break;
            case fourCharCode("PitA"): pitchTrack_ = chunk; break;
            default: break;
        }
    }

    void readWaveFormat(Bytes at) {
        int tag = littleEndian<std::uint16_t>(at);
        if (tag == 0xFFFE) tag = littleEndian<std::uint16_t>(at + 24);  // extensible: the first bytes of a long id
        channels_ = littleEndian<std::uint16_t>(at + 2);
        rate_ = littleEndian<std::uint32_t>(at + 4);
        bits_ = littleEndian<std::uint16_t>(at + 14);
        coding_ = {};
        if (tag == 1 || tag == 3) coding_ = {(bits_ + 7) / 8, tag == 3, false, true};
    }

    void readAiffFormat(Bytes at) {
        channels_ = bigEndian<std::uint16_t>(at);
        bits_ = bigEndian<std::uint16_t>(at + 6);
        // An 80-bit float: sign and exponent, then the mantissa with its leading one.
        const int exponent = bigEndian<std::uint16_t>(at + 8) - 16383 - 63;
        rate_ = std::ldexp(static_cast<double>(bigEndian<std::uint64_t>(at + 10)), exponent);

        coding_ = {(bits_ + 7) / 8, false, true, false};
        switch (bigEndian<std::int32_t>(at + 18)) {
            case 0:  // AIFF itself has no such field
            case fourCharCode("NONE"):
            case fourCharCode("twos"): break;
            case fourCharCode("sowt"): coding_.isBig = false; break;
            case fourCharCode("raw "): coding_.isUnsigned = true; break;
            case fourCharCode("in24"): setBits(24, false); break;
            case fourCharCode("in32"): setBits(32, false); break;
            case fourCharCode("fl32"):
            case fourCharCode("FL32"): setBits(32, true); break;
            case fourCharCode("fl64"): setBits(64, true); break;
            default: coding_ = {};
        }
    }

    void setBits(int bits, bool isFloat) {
        bits_ = bits;
        coding_ = {bits / 8, isFloat, true, false};
    }

    void readCafFormat(Bytes at) {
        rate_ = bigEndian<double>(at);
        const auto flags = bigEndian<std::uint32_t>(at + 12), packetFrames = bigEndian<std::uint32_t>(at + 20);
        const auto channels = bigEndian<std::uint32_t>(at + 24), bits = bigEndian<std::uint32_t>(at + 28);
        channels_ = static_cast<int>(std::min(channels, 1000u));
        bits_ = static_cast<int>(std::min(bits, 1000u));
        coding_ = {};
        if (bigEndian<std::int32_t>(at + 8) == fourCharCode("lpcm") && packetFrames == 1)
            coding_ = {(bits_ + 7) / 8, (flags & 1) != 0, (flags & 2) == 0, false};
    }

    void setData(const Chunk& chunk, std::int64_t skipped) {
        data_ = chunk;
        data_.start += skipped;
        data_.size -= skipped;
    }

    void readSampler(const std::vector<unsigned char>& bytes) {
        Bytes at = bytes.data();
        const auto root = littleEndian<std::uint32_t>(at + 12);
        // The recording lies that much above its root.
        const double sharp = littleEndian<std::uint32_t>(at + 16) * 0x1p-32;
        pitch_ = Pitch{static_cast<int>(std::min(root, 128u)), static_cast<float>(0 - sharp)};

        const std::size_t loops = littleEndian<std::uint32_t>(at + 28);
        for (std::size_t i = 0, end = 60; i < loops && end <= bytes.size(); ++i, end += 24) {
            Bytes loop = at + end - 24;
            if (littleEndian<std::uint32_t>(loop + 4) != 0) continue;  // not a plain forward one
            loopStart_ = littleEndian<std::uint32_t>(loop + 8);
            loopEnd_ = std::int64_t{littleEndian<std::uint32_t>(loop + 12)} + 1;
            break;
        }
    }

    void readInstrument(Bytes at) {
        if (!pitch_) pitch_ = Pitch{at[0], static_cast<signed char>(at[1]) / 100.f};
    }

    // The one-shot flag is no reason to doubt the tempo: recordings of this engine carry both.
    void readLoopInfo(Bytes at) {
        const auto tempo = littleEndian<float>(at + 20);
        if (tempo >= 20 && tempo <= 999) tempo_ = tempo;
        if (littleEndian<std::uint32_t>(at) & 2) loopRoot_ = littleEndian<std::uint16_t>(at + 4);
    }

    void readAiffInstrument(Bytes at) {
        pitch_ = Pitch{at[0], static_cast<signed char>(at[1]) / 100.f};
        if (bigEndian<std::int16_t>(at + 8) != 1) return;  // the sustain loop isn't a plain forward one
        firstMarker_ = bigEndian<std::int16_t>(at + 10);
        lastMarker_ = bigEndian<std::int16_t>(at + 12);
    }

    void readMarkers(const std::vector<unsigned char>& bytes) {
        const int count = bigEndian<std::uint16_t>(bytes.data());
        for (std::size_t at = 2; static_cast<int>(markers_.size()) < count && at + 7 <= bytes.size();) {
            markers_.push_back({bigEndian<std::int16_t>(&bytes[at]), bigEndian<std::uint32_t>(&bytes[at + 2])});
            at += 6 + (bytes[at + 6] / 2 + 1) * 2;  // a name with its length, of even size together
        }
    }

    std::unique_ptr<Sample> decode(const std::string& path, double maxSeconds) {
        const Convert convert = converter(coding_);
        if (!convert || channels_ < 1 || channels_ > 32 || !(rate_ >= 1000 && rate_ <= 1e6)) return nullptr;

        const int frameBytes = coding_.bytes * channels_;
        const std::int64_t most = std::numeric_limits<std::int32_t>::max() / channels_ - 4;
        const std::int64_t frames =
            std::min({data_.size / frameBytes, most, static_cast<std::int64_t>(std::min(maxSeconds * rate_, 1e15))});
        if (frames < 1 || !file_.seek(data_.start)) return nullptr;

        const Sample::Format format = coding_.format();
        Sample::Buffer audio = Sample::allocate(format, channels_, frames);
        if (!audio) return nullptr;
        char* out = static_cast<char*>(audio.get());
        std::vector<unsigned char> block(65536 / coding_.bytes * coding_.bytes);
        for (std::int64_t left = frames * frameBytes; left > 0;) {
            const std::int64_t length = std::min<std::int64_t>(left, block.size());
            if (file_.read(block.data(), length) != length) return nullptr;
            const int values = static_cast<int>(length / coding_.bytes);
            convert(block.data(), out, values);
            out += values * (format / 8);
            left -= length;
        }
        return std::make_unique<Sample>(path, std::move(audio), format, channels_, static_cast<int>(frames),
                                        static_cast<float>(rate_));
    }

    void describe(Sample& sample) {
        sample.bits = bits_;
        sample.tempo = tempo_;
        Pitch pitch = pitch_.value_or(Pitch{loopRoot_, 0});
        if (pitch.root > 127) pitch = {};
        sample.setPitch(pitch.root, pitch.tune);

        const auto marker = [&](int id) {
            const auto found = std::ranges::find(markers_, id, &Marker::id);
            return found == markers_.end() ? -1 : std::int64_t{found->frame};
        };
        if (firstMarker_ != lastMarker_)
            sample.setLoop(marker(firstMarker_), marker(lastMarker_));
        else
            sample.setLoop(loopStart_, loopEnd_);

        const std::int64_t entries = sample.frames / PitchAnalysis::entryFrames + 1;
        if (pitchTrack_.size != entries * static_cast<std::int64_t>(sizeof(PitchAnalysis::Entry))) return;
        std::vector<PitchAnalysis::Entry> track(entries);
        if (readAt(pitchTrack_.start, track.data(), pitchTrack_.size) &&
            PitchAnalysis::valid(track, sample.frames, sample.rate))
            sample.attach(std::make_unique<PitchAnalysis>(std::move(track)));
    }

    struct Pitch {
        int root = 0;
        float tune = 0;  // semitones
    };

    N4File& file_;
    const std::int64_t end_;
    Layout layout_ = Layout::Riff;
    std::int64_t position_ = 0;
    std::int64_t longDataSize_ = -1;

    Coding coding_;
    int channels_ = 0, bits_ = 0;
    double rate_ = 0;
    Chunk data_, pitchTrack_;

    std::optional<Pitch> pitch_;
    int loopRoot_ = 0;
    float tempo_ = 0;
    std::int64_t loopStart_ = 0, loopEnd_ = 0;
    int firstMarker_ = 0, lastMarker_ = 0;
    std::vector<Marker> markers_;
};

}  // namespace

std::unique_ptr<Sample> readAudioFile(N4File& file, const std::string& path, double maxSeconds) {
    return AudioFileReader(file).read(path, maxSeconds);
}

}  // namespace Zov::N4
