// Cuts a song's events into the packets of one render call after the other.
#pragma once

#include <vector>

#include "host/Song.h"
#include "platform/aax/host.h"

class MidiFeed final : public aax::MidiNode {
public:
    static constexpr std::size_t maxPackets = 1024;  // in one call; what is more comes with the next

    MidiFeed() : packets_(maxPackets) {}

    void setEvents(std::vector<TimedMidi> events);               // in the order of time; between render calls
    void prepare(std::int64_t start, int frames);                // the packets of the next call
    void addNow(const std::uint8_t* bytes, std::size_t length);  // after prepare(): at the start of that call
    aax::MidiBuffer* GetNodeBuffer() override { return &buffer_; }

private:
    std::vector<TimedMidi> events_;
    std::size_t next_ = 0;
    std::vector<aax::MidiPacket> packets_;
    aax::MidiBuffer buffer_{0, nullptr};
};
