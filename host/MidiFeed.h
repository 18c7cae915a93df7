// Cuts a song's events into the packets of one render call after the other.
#pragma once

#include <vector>

#include "host/Song.h"
#include "platform/aax/host.h"

class MidiFeed final : public aax::MidiNode {
public:
    static constexpr std::int32_t maxPackets = 1024;  // in one call; what is more comes with the next

    MidiFeed() : packets_(maxPackets), buffer_{0, packets_.data()} {}

    void setEvents(std::vector<TimedMidi> events);  // in the order of time; between render calls

    // For each render call: what is played at this moment, then what the song has for its frames.
    void addNow(const std::uint8_t* bytes, std::size_t length);
    void addFrames(std::int64_t start, int frames);
    void clear() { buffer_.count = 0; }

    aax::MidiBuffer* GetNodeBuffer() override { return &buffer_; }

private:
    std::vector<TimedMidi> events_;
    std::size_t next_ = 0;
    std::vector<aax::MidiPacket> packets_;
    aax::MidiBuffer buffer_;
};
