#include "host/MidiFeed.h"

#include <algorithm>

void MidiFeed::setEvents(std::vector<TimedMidi> events) {
    events_ = std::move(events);
    next_ = 0;
}

void MidiFeed::prepare(std::int64_t start, int frames) {
    std::size_t count = 0;
    for (; next_ < events_.size() && events_[next_].sample < start + frames && count < maxPackets; ++next_) {
        const auto& [sample, bytes] = events_[next_];
        const auto time = static_cast<std::uint32_t>(std::max<std::int64_t>(sample - start, 0));
        packets_[count++] = {time, 3, {bytes[0], bytes[1], bytes[2], 0}, 0};
    }
    buffer_ = {static_cast<std::int32_t>(count), packets_.data()};
}

void MidiFeed::addNow(const std::uint8_t* bytes, std::size_t length) {
    const auto count = static_cast<std::size_t>(buffer_.count);
    if (count == maxPackets || length > sizeof packets_[0].data) return;
    aax::MidiPacket packet{0, static_cast<std::uint32_t>(length), {}, 1};
    std::copy_n(bytes, length, packet.data);
    // Behind those that already wait for the same moment.
    const auto end = packets_.begin() + buffer_.count;
    const auto place = std::find_if(packets_.begin(), end, [](const aax::MidiPacket& p) { return p.time > 0; });
    std::move_backward(place, end, end + 1);
    *place = packet;
    ++buffer_.count;
}
