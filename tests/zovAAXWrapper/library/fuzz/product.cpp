// What a host and its session can say to the whole instrument: chunks, MIDI bytes, parameter values, the transport.
#include <algorithm>
#include <array>
#include <cmath>
#include <cstdlib>
#include <span>

#include "editor/registerEditor.h"
#include "platform/os/desktop.h"
#include "plugin/ZelkPlugin.h"
#include "tests/support/TemporaryHome.h"
#include "zovAAXWrapper/ZOVAAX_Parameters.h"

namespace {

constexpr const char* chunkIds[] = {"elck", "Kxlm", "midi", "ZvUI", "mdfy", "prst", "chna"};

// Answers whatever it was given, sensible or not.
struct Host final : aax::Controller, aax::Transport, aax::TransportNode, aax::MidiNode {
    template <typename T>
    static aax::Result give(T& place, T value) {
        place = value;
        return aax::Success;
    }
    aax::Result GetSampleRate(float& rate) override { return give(rate, 44100.0f); }
    aax::Result GetOutputStemFormat(aax::Stem& stem) override { return give(stem, aax::Stem::Stereo); }
    aax::Result SetSignalLatency(std::int32_t) override { return aax::Success; }
    void ParameterGesture(const std::string&, Gesture, double) override {}
    aax::Transport* GetTransport() override { return this; }
    aax::Result IsTransportPlaying(bool& result) override { return give(result, playing); }
    aax::Result GetCurrentTempo(double& result) override { return give(result, tempo); }
    aax::Result GetCurrentMeter(std::int32_t& numerator, std::int32_t& denominator) override {
        return give(numerator, meter[0]) | give(denominator, meter[1]);
    }
    aax::Result GetCurrentNativeSampleLocation(std::int64_t& sample) override { return give(sample, {}); }
    aax::Result GetBarBeatPosition(std::int32_t& bars, std::int32_t& beats, std::int64_t& ticks,
                                   std::int64_t) override {
        return give(bars, bar) | give(beats, 1) | give(ticks, tick);
    }
    aax::MidiBuffer* GetNodeBuffer() override { return &buffer; }

    bool playing = false;
    double tempo = 120;
    std::array<std::int32_t, 2> meter{4, 4};
    std::int32_t bar = 0;
    std::int64_t tick = 0;
    std::vector<aax::MidiPacket> packets;
    aax::MidiBuffer buffer{};
};

struct Input {
    std::span<const std::uint8_t> take(std::size_t length) {  // or what is left
        const auto bytes = rest.first(std::min(length, rest.size()));
        rest = rest.subspan(bytes.size());
        return bytes;
    }
    template <typename T>
    T take() {
        T value{};
        std::ranges::copy(take(sizeof value), reinterpret_cast<std::uint8_t*>(&value));
        return value;
    }

    std::span<const std::uint8_t> rest;
};

class Product {
public:
    Product() {
        setenv("QT_QPA_PLATFORM", "offscreen", 1);
        registerPlugin();
        registerEditor();
        if (instance_.Initialize(&host_)) std::abort();
        Os::setTimersByHand(true);
    }

    void step(Input& in) {
        const auto anyParameter = [&] {
            return instance_.parameters()[in.take<std::uint16_t>() % instance_.parameters().size()].get();
        };
        switch (in.take<std::uint8_t>() % 8) {
            case 0:
            case 1: return restore(in);
            case 2: {
                const auto [status, first, second, length, time] = in.take<std::array<std::uint8_t, 5>>();
                return host_.packets.push_back({time, length % 6u, {status, first, second, 0}, 0});
            }
            case 3: return anyParameter()->SetNormalizedValue(in.take<double>());
            case 4: return anyParameter()->SetNormalizedValue(in.take<std::uint8_t>() / 255.0);
            case 5: return moveTransport(in);
            case 6: return render(in.take<std::uint16_t>() % (mostFrames + 1));
            default: return Os::fireTimers(1);
        }
    }

    void render(std::int32_t frames) {
        float left[mostFrames], right[mostFrames], *in[2] = {}, *out[] = {left, right};
        host_.buffer = {static_cast<std::int32_t>(host_.packets.size()), host_.packets.data()};
        aax::RenderContext context{in, out, &frames, &host_, &host_, nullptr};
        instance_.DispatchPackets();
        instance_.RenderAudio(&context);
        host_.packets.clear();
        for (int i = 0; i < frames; ++i)
            if (!std::isfinite(left[i]) || !std::isfinite(right[i])) std::abort();
    }

    void save() {
        for (const char* name : chunkIds) {
            std::uint32_t id = fourCharCode(name), length = 0;
            if (instance_.GetChunkSize(id, length)) continue;
            std::vector<char> chunk(sizeof(aax::ChunkRecord) + length);
            instance_.GetChunk(id, reinterpret_cast<aax::ChunkRecord*>(chunk.data()));
        }
    }

private:
    static constexpr int mostFrames = 512;

    void restore(Input& in) {
        const std::uint32_t id = fourCharCode(chunkIds[in.take<std::uint8_t>() % std::size(chunkIds)]);
        const auto bytes = in.take(in.take<std::uint16_t>());
        std::vector<char> chunk(sizeof(aax::ChunkRecord) + bytes.size());
        auto* record = reinterpret_cast<aax::ChunkRecord*>(chunk.data());
        record->size = static_cast<std::int32_t>(bytes.size());
        record->chunk = id;
        std::ranges::copy(bytes, record->data());
        instance_.SetChunk(id, record);
        bool equal = false;
        instance_.CompareActiveChunk(record, equal);
    }

    void moveTransport(Input& in) {
        const auto changes = in.take<std::uint8_t>();
        host_.playing = changes & 1;
        if (changes & 2) host_.tempo = in.take<double>();
        if (changes & 4) host_.meter = in.take<std::array<std::int32_t, 2>>();
        if (changes & 8) host_.bar = in.take<std::int32_t>();
        if (changes & 16) host_.tick = in.take<std::int64_t>();
    }

    Host host_;
    ZOVAAX_Parameters instance_;
};

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    static const TemporaryHome home;
    static Product& product = *new Product;  // Qt is half gone when the program ends
    Input in{{data, size}};
    for (int steps = 0; !in.rest.empty() && steps < 60; ++steps) product.step(in);
    product.render(64);
    product.save();
    Os::fireTimers(1);
    return 0;
}
