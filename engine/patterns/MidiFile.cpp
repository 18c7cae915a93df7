#include "engine/patterns/MidiFile.h"

#include <algorithm>
#include <cmath>
#include <memory>

#include "framework/N4File.h"

namespace Zov::N4 {
namespace {

// Reads on from byte to byte; once it has run out of them, `failed` stays set.
class ByteReader {
public:
    explicit ByteReader(std::string_view bytes) : rest_(bytes) {}
    bool atEnd() const { return rest_.empty(); }
    bool failed() const { return failed_; }

    std::string_view take(std::size_t length) {
        if (length > rest_.size()) {
            failed_ = true;
            length = rest_.size();
        }
        const std::string_view taken = rest_.substr(0, length);
        rest_.remove_prefix(length);
        return taken;
    }
    std::uint8_t byte() {
        const std::string_view taken = take(1);
        return taken.empty() ? 0 : static_cast<std::uint8_t>(taken[0]);
    }
    std::uint32_t number(int bytes) {  // big-endian
        std::uint32_t value = 0;
        while (bytes-- > 0) value = value << 8 | byte();
        return value;
    }
    std::uint32_t quantity() {  // of variable length, at most four bytes
        std::uint32_t value = 0;
        for (int i = 0; i < 4; ++i) {
            const std::uint8_t next = byte();
            value = value << 7 | (next & 0x7F);
            if (next < 0x80) break;
        }
        return value;
    }

private:
    std::string_view rest_;
    bool failed_ = false;
};

}  // namespace

MidiFileReader MidiFileReader::load(const char* path) {
    MidiFileReader reader;
    const std::unique_ptr<N4File> file(N4FileOpenHook(path, false));
    if (!file || file->size() > 64 << 20) return reader;
    std::string image(file->size(), '\0');
    image.resize(std::max<std::int64_t>(file->read(image.data(), file->size()), 0));
    reader.parseImage(image);
    return reader;
}

bool MidiFileReader::parse(const void* image, std::size_t length) {
    const bool sound = parseImage({static_cast<const char*>(image), image ? length : 0});
    if (!sound) *this = {};
    return sound;
}

bool MidiFileReader::parseImage(std::string_view image) {
    *this = {};
    if (image.size() < 22 || !image.starts_with("MThd")) return false;
    const auto at = [&](int offset) { return static_cast<std::uint8_t>(image[offset]); };
    format = at(9);
    // Time-code timing counts as 15 frames for each quarter note.
    division = at(12) & 0x80 ? at(13) * 15 : at(12) << 8 | at(13);
    if (division == 0) return false;

    ByteReader chunks(image);
    chunks.take(8 + (at(6) << 8 | at(7)));
    const int trackCount = std::min<int>(at(11), 32);
    tracks.resize(trackCount);
    for (auto& events : tracks) {
        const std::string_view id = chunks.take(4);
        const std::uint32_t length = chunks.number(4) & 0xFFFFFF;
        const std::string_view chunk = chunks.take(length);
        if (id != "MTrk" || chunks.failed() || !readTrack(chunk, events)) return false;
    }
    return true;
}

bool MidiFileReader::readTrack(std::string_view chunk, std::vector<MidiFileEvent>& events) {
    ByteReader reader(chunk);
    std::uint64_t ticks = 0;
    int runningStatus = 0;
    while (!reader.atEnd()) {
        MidiFileEvent event;
        ticks += reader.quantity();
        event.time = static_cast<double>(ticks) / division;
        const int first = reader.byte();
        if (first == MidiFileEvent::SysEx) {
            event.status = MidiFileEvent::SysEx;
            event.data = '\xF0';
            event.data += reader.take(reader.quantity());
        } else if (first == 0xFF) {
            event.status = reader.byte() & 0x7F;
            event.data = reader.take(reader.quantity());
            if (reader.failed()) return false;
            readMeta(event);
        } else {
            if (first & 0x80) runningStatus = first;
            if (runningStatus < 0x80 || runningStatus >= 0xF0) return false;
            event.status = static_cast<std::uint8_t>(runningStatus);
            event.data1 = (first & 0x80 ? reader.byte() : first) & 0x7F;
            const bool hasOne = (runningStatus & 0xE0) == 0xC0;  // program change, channel pressure
            if (!hasOne) event.data2 = reader.byte() & 0x7F;
        }
        if (reader.failed()) return false;
        events.push_back(std::move(event));
    }
    return true;
}

// Values that are cut short or 0 are left out; the event stays.
void MidiFileReader::readMeta(MidiFileEvent& event) {
    ByteReader payload(event.data);
    switch (event.status) {
        case 0x00:  // sequence number
            payload.byte();
            event.data1 = payload.byte();
            break;
        case 0x20:  // channel
        case 0x21:  // port
            event.data1 = payload.byte();
            break;
        case MidiFileEvent::TrackName:
            if (sequenceName.empty()) sequenceName = event.data;
            break;
        case MidiFileEvent::Tempo: {
            const std::uint32_t microseconds = payload.number(3);
            if (tempo == 0 && microseconds > 0 && !payload.failed())
                tempo = 60000000.f / static_cast<float>(microseconds);
            event.value = tempo;
            break;
        }
        case MidiFileEvent::TimeSignature: {
            const int numerator = payload.byte(), exponent = payload.byte() & 31;
            if (beatsPerBar == 0 && !payload.failed()) beatsPerBar = std::ldexp(numerator * 4.f, -exponent);
            event.value = beatsPerBar;
            break;
        }
        default: break;
    }
}

void MidiFileReader::mergeTracks() {
    if (tracks.size() < 2) return;
    std::vector<MidiFileEvent> all;
    MidiFileEvent end;
    end.status = MidiFileEvent::EndOfTrack;
    for (auto& events : tracks) {
        if (!events.empty()) end.time = std::max(end.time, events.back().time);
        const auto last = std::ranges::find(events, MidiFileEvent::EndOfTrack, &MidiFileEvent::status);
        std::move(events.begin(), last, std::back_inserter(all));
    }
    std::ranges::stable_sort(all, {}, &MidiFileEvent::time);  // equal times: the lower track first
    all.push_back(std::move(end));
    tracks.clear();
    tracks.push_back(std::move(all));
}

void MidiFileWriter::put(std::initializer_list<int> bytes) {
    for (const int byte : bytes) buffer_[length_++] = static_cast<std::uint8_t>(byte);
}

void MidiFileWriter::begin(const char* name, const char* notice) {
    if (capacity() < 0) return;
    length_ = 0;
    put({'M', 'T', 'h', 'd', 0, 0, 0, 6, 0, 0, 0, 1, 480 >> 8, 480 & 255, 'M', 'T', 'r', 'k', 0, 0, 0, 0});
    trackStart_ = length_;
    runningStatus_ = 0;
    tickAccumulator_ = 0.5;
    writeMetaText(notice, 0x02);
    writeMetaText(name, MidiFileEvent::TrackName);
}

void MidiFileWriter::endTrack() {
    put({0, 0xFF, MidiFileEvent::EndOfTrack, 0});
    const int size = length_ - trackStart_;
    for (int i = 0; i < 4; ++i) buffer_[trackStart_ - 4 + i] = static_cast<std::uint8_t>(size >> (24 - 8 * i));
}

void MidiFileWriter::beginTrack(const char* name) {
    if (length_ == 0 || isFull()) return;
    endTrack();
    buffer_[9] = 1;
    ++buffer_[11];
    put({'M', 'T', 'r', 'k', 0, 0, 0, 0});
    trackStart_ = length_;
    runningStatus_ = 0;
    tickAccumulator_ = 0.5;
    writeMetaText(name, MidiFileEvent::TrackName);
}

void MidiFileWriter::putDelta() {
    std::uint32_t delta = 0;
    if (tickAccumulator_ >= 1) {
        delta = static_cast<std::uint32_t>(std::min(tickAccumulator_, 268435455.0));
        tickAccumulator_ -= delta;
    }
    for (int shift = 21; shift > 0; shift -= 7)
        if (delta >> shift) put({static_cast<int>(delta >> shift | 0x80) & 0xFF});
    put({static_cast<int>(delta & 0x7F)});
}

void MidiFileWriter::writeTempo(double beatsPerMinute) {
    if (length_ == 0 || isFull() || !(beatsPerMinute > 0)) return;
    runningStatus_ = 0;
    putDelta();
    const int microseconds = static_cast<int>(std::min(60000000 / beatsPerMinute, 16777215.0));
    put({0xFF, MidiFileEvent::Tempo, 3, microseconds >> 16, microseconds >> 8, microseconds});
}

void MidiFileWriter::writeEvent(int status, int data1, int data2) {
    if (length_ == 0 || isFull() || status < 0x80 || status >= 0xF0) return;
    putDelta();
    if (status != runningStatus_) put({status});
    runningStatus_ = status;
    put({data1 & 0x7F});
    if ((status & 0x60) != 0x40) put({data2 & 0x7F});
}

void MidiFileWriter::writeMetaText(const char* text, int type) {
    if (!text || length_ == 0) return;
    const std::string_view shown = std::string_view(text).substr(0, 127);
    const int size = static_cast<int>(shown.size());
    if (length_ + size > capacity()) return;
    runningStatus_ = 0;
    putDelta();
    put({0xFF, type, size});
    for (const char character : shown) put({character});
}

std::string_view MidiFileWriter::finish() {
    if (length_ <= 22) return {};
    const int length = length_;
    endTrack();
    const std::string_view image(reinterpret_cast<const char*>(buffer_.data()), length_);
    length_ = length;  // it may go on
    return image;
}

}  // namespace Zov::N4
