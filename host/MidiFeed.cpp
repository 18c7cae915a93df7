#include "host/MidiFeed.h"

#include <algorithm>

void MidiFeed::setEvents(std::vector<TimedMidi> events) {
    events_ = std::move(events);
    next_ = 0;
}

void MidiFeed::addNow(const std::uint8_t* bytes, std::size_t length) {
    if (buffer_.count == maxPackets || length > sizeof aax::MidiPacket::data) return;
    aax::MidiPacket& packet = packets_[buffer_.count++];
    packet = {0, static_cast<std::uint32_t>(length), {}, 1};
    std::copy_n(bytes, length, packet.data);
}

void MidiFeed::addFrames(std::int64_t start, int frames) {
    for (; next_ < events_.size() && events_[next_].sample < start + frames && buffer_.count < maxPackets; ++next_) {
        const auto& [sample, bytes] = events_[next_];
        const auto time = static_cast<std::uint32_t>(std::max<std::int64_t>(sample - start, 0));
        packets_[buffer_.count++] = {time, 3, {bytes[0], bytes[1], bytes[2], 0}, 0};
    }
}
