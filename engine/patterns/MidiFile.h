// Standard MIDI Files in memory.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace Zov::N4 {

struct MidiFileEvent {
    // Meta events carry their type as status, which lies below 0x80.
    enum Status : std::uint8_t {
        TrackName = 0x03,
        EndOfTrack = 0x2F,
        Tempo = 0x51,
        TimeSignature = 0x58,
        SysEx = 0xF0
    };

    double time = 0;  // quarter notes
    std::uint8_t status = 0, data1 = 0, data2 = 0;
    float value = 0;   // the file's first tempo or bar length, with events that set one
    std::string data;  // of meta events; of system-exclusive ones with their leading 0xF0
};

class MidiFileReader {
public:
    MidiFileReader() = default;
    // Through the engine's file access. A file that can't be opened leaves the reader empty; a damaged one keeps the
    // tracks before the damage.
    static MidiFileReader load(const char* path);

    // False, and an empty reader, unless the whole image is sound.
    bool parse(const void* image, std::size_t length);

    // Puts the events of all tracks into one, ordered by time, which ends when the last of them did.
    void mergeTracks();

    int format = 0;
    int division = 0;       // ticks per quarter note
    float tempo = 0;        // beats per minute, 0 when the file tells none
    float beatsPerBar = 0;  // quarter notes, 0 when the file tells none
    std::string sequenceName;
    std::vector<std::vector<MidiFileEvent>> tracks;  // at most 32

private:
    bool parseImage(std::string_view image);
    bool readTrack(std::string_view chunk, std::vector<MidiFileEvent>& events);
    void readMeta(MidiFileEvent& event);
};

// Writes into a buffer of fixed size; what doesn't fit any more is left out, and the file still ends properly.
class MidiFileWriter {
public:
    explicit MidiFileWriter(int bufferSize) : buffer_(bufferSize > 0 ? bufferSize : 0) {}

    // A file with one open track. Null texts are left out.
    void begin(const char* name, const char* notice);
    void beginTrack(const char* name);
    void writeTempo(double beatsPerMinute);
    void writeEvent(int status, int data1, int data2);
    void writeMetaText(const char* text, int type);  // at most 127 bytes of it
    // The file so far; empty when nothing was written to it.
    std::string_view finish();

    static constexpr double ticksPerQuarter = 480;
    void advance(double quarters) { tickAccumulator_ += quarters * ticksPerQuarter; }  // before the next event
    bool isFull() const { return length_ > capacity(); }

private:
    // The last bytes are kept for one more event and the ends of tracks.
    int capacity() const { return static_cast<int>(buffer_.size()) - 32; }
    void put(std::initializer_list<int> bytes);
    void putDelta();
    void endTrack();

    std::vector<std::uint8_t> buffer_;
    int length_ = 0;
    int trackStart_ = 0;
    int runningStatus_ = 0;
    double tickAccumulator_ = 0.5;  // so that taking whole ticks rounds
};

}  // namespace Zov::N4
