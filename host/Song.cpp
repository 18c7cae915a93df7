#include "host/Song.h"

#include <algorithm>
#include <cmath>
#include <stdexcept>

#include "host/Reader.h"

namespace {

struct Event {
    std::uint64_t tick;
    enum { Message, Tempo, Meter } kind;
    std::array<std::uint8_t, 3> bytes;  // of a message
    double value = 0;                   // tempo
    std::int32_t numerator = 0, denominator = 0;
};

void readTrack(Reader track, std::vector<Event>& events) {
    std::uint64_t tick = 0;
    int running = 0;
    while (!track.atEnd()) {
        tick += track.variableLength();
        const int status = track.next() >= 0x80 ? track.byte() : running;
        if (status == 0xFF) {
            const int type = track.byte();
            const Bytes data = track.take(track.variableLength());
            if (type == 0x2F) return;
            if (type == 0x51 && data.size() == 3) {
                const int microseconds = data[0] << 16 | data[1] << 8 | data[2];
                if (microseconds > 0) events.push_back({tick, Event::Tempo, {}, 60e6 / microseconds});
            } else if (type == 0x58 && data.size() >= 2 && data[0] > 0 && data[1] < 8) {
                events.push_back({tick, Event::Meter, {}, 0, data[0], 1 << data[1]});
            }
        } else if (status == 0xF0 || status == 0xF7) {
            track.take(track.variableLength());
        } else if (status >= 0x80 && status < 0xF0) {
            running = status;
            const int kind = status & 0xF0;
            const std::uint8_t data1 = track.byte();
            const std::uint8_t data2 = kind == 0xC0 || kind == 0xD0 ? 0 : track.byte();
            events.push_back({tick, Event::Message, {static_cast<std::uint8_t>(status), data1, data2}});
        } else {
            throw std::runtime_error("is damaged");
        }
    }
}

// Some files end with the pedal down, which would hold their last notes for ever.
void liftPedals(Song& song) {
    constexpr std::uint8_t controller = 0xB0, pedal = 64;
    std::array<bool, 16> isDown{};
    for (const auto& [sample, bytes] : song.events)
        if ((bytes[0] & 0xF0) == controller && bytes[1] == pedal) isDown[bytes[0] & 0x0F] = bytes[2] > 0;
    for (std::uint8_t channel = 0; channel < 16; ++channel)
        if (isDown[channel]) song.events.push_back({song.length, {std::uint8_t(controller | channel), pedal, 0}});
}

}  // namespace

Song parseMidiFile(Bytes bytes, double sampleRate) {
    Reader file(bytes);
    if (file.number(4) != 0x4D546864) throw std::runtime_error("is no MIDI file");  // "MThd"
    Reader header(file.take(file.number(4)));
    const std::uint32_t format = header.number(2);
    int tracksToCome = static_cast<int>(header.number(2));
    const std::uint32_t division = header.number(2);
    if (format > 1) throw std::runtime_error("is a MIDI file of a kind that can't be played");
    // A negative high byte counts film frames a second, the low byte ticks a frame.
    const bool film = division & 0x8000;
    const double ticksPerUnit = film ? (256.0 - (division >> 8)) * (division & 0xFF) : division;
    if (ticksPerUnit <= 0) throw std::runtime_error("is damaged");

    std::vector<Event> events;
    while (!file.atEnd()) {
        // Some files are filled up behind their last track.
        if (tracksToCome <= 0 && file.left() < 8) break;
        const std::uint32_t type = file.number(4), length = file.number(4);
        if (tracksToCome <= 0 && length > file.left()) break;
        const Bytes chunk = file.take(length);
        if (type != 0x4D54726B) continue;  // "MTrk"
        readTrack(Reader(chunk), events);
        --tracksToCome;
    }
    std::stable_sort(events.begin(), events.end(), [](const Event& a, const Event& b) { return a.tick < b.tick; });

    Song song;
    TempoChange now{0, 120, 4, 4};
    song.tempos.push_back(now);
    double seconds = 0;
    std::uint64_t tick = 0;
    for (const Event& event : events) {
        seconds += (event.tick - tick) / ticksPerUnit * (film ? 1 : 60 / now.tempo);
        tick = event.tick;
        if (seconds > 24 * 3600) throw std::runtime_error("is longer than a day");
        now.sample = std::llround(seconds * sampleRate);
        if (event.kind == Event::Message) {
            song.events.push_back({now.sample, event.bytes});
            continue;
        }
        if (event.kind == Event::Tempo) {
            now.tempo = event.value;
        } else {
            now.numerator = event.numerator;
            now.denominator = event.denominator;
        }
        if (song.tempos.back().sample == now.sample) song.tempos.pop_back();
        song.tempos.push_back(now);
    }
    song.length = song.events.empty() ? 0 : song.events.back().sample;
    liftPedals(song);
    return song;
}

void leaveOutDrums(Song& song) {
    constexpr int noteOn = 0x90, drumChannel = 9;
    const auto isDrum = [](const TimedMidi& event) { return (event.bytes[0] & 0x0F) == drumChannel; };
    const auto isTone = [&](const TimedMidi& event) { return (event.bytes[0] & 0xF0) == noteOn && !isDrum(event); };
    if (!std::ranges::any_of(song.events, isTone)) return;
    std::erase_if(song.events, isDrum);
    song.length = song.events.back().sample;
}
