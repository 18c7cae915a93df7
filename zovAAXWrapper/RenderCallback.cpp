#include "zovAAXWrapper/RenderCallback.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "framework/MidiEvent.h"
#include "framework/keyedData.h"

using zovPlugin::ProcessFlags::ClearOutputs;

namespace {

// Left and right together are as loud as one; for an effect their mean.
constexpr float instrumentFold = 0.7017f, effectFold = 0.5f;

bool isChannelMessage(int status) {
    return status >= 0x80 && status < 0xF0;
}

}  // namespace

void RenderCallback::setUp(const Setup& setup) {
    setup_ = setup;
    const int outputs = engineChannels() + 2 * setup.auxOutputs;
    silence_.assign(maxBlock, 0);
    scratch_.assign(outputs, std::vector<float>(maxBlock));
    inputs_.resize(engineChannels());
    outputs_.resize(outputs);
    connected_.assign(1 + setup.auxOutputs, false);
}

void RenderCallback::render(const aax::RenderContext& context) {
    const RenderScope scope;
    const int frames = *context.frames;
    updateConnections(context.outputs);
    updateTransport(context.transport);
    if (bypassed_) {
        keepReleases(context);
        bypass(context, frames);
        return;
    }
    deliverReleases();
    renderWithMidi(context, frames);
}

void RenderCallback::updateConnections(float** outputs) {
    const auto report = [&](int pair, float** host, int hostCount, int engineFirst, int engineCount) {
        const bool connected = std::all_of(host, host + hostCount, [](float* channel) { return channel != nullptr; });
        if (connected == connected_[pair]) return;
        connected_[pair] = connected;
        for (int i = 0; i < engineCount; ++i) {
            const std::int32_t data[] = {engineFirst + i, connected};
            tell(*setup_.root, DataKey::AuxOutput, data);
        }
    };
    report(0, outputs, setup_.hostChannels, 0, engineChannels());
    for (int i = 0; i < setup_.auxOutputs; ++i)
        report(1 + i, outputs + setup_.hostChannels + 2 * i, 2, engineChannels() + 2 * i, 2);
}

void RenderCallback::updateTransport(aax::TransportNode* node) {
    aax::Transport* transport = node ? node->GetTransport() : nullptr;
    if (!transport) return;
    bool playing = false;
    double tempo = 120;
    std::int32_t numerator = 4, denominator = 4;
    if (transport->IsTransportPlaying(playing) || transport->GetCurrentTempo(tempo) ||
        transport->GetCurrentMeter(numerator, denominator))
        return;
    // A tempo or meter that can't be leaves what was known before.
    kxStreamInfo& stream = *setup_.stream;
    stream.setTempo(tempo);
    stream.setMeter(numerator, denominator);
    tempo = stream.tempo();
    const double bar = stream.quarterNotesPerBar();

    namespace Transport = zovPlugin::Transport;
    int flags = 0;
    if (playing != previousPlaying_) {
        stream.setPlaying(playing);
        flags |= playing ? Transport::Started : Transport::Stopped;
    }
    if (tempo != previousTempo_) flags |= Transport::Tempo;
    if (std::abs(bar - previousBar_) > 0.001) flags |= Transport::Meter;
    previousPlaying_ = playing;
    previousTempo_ = tempo;
    previousBar_ = bar;

    double jump = 0;
    std::int64_t sample = 0, ticks = 0;
    std::int32_t bars = 0, beats = 0;
    if (playing && !transport->GetCurrentNativeSampleLocation(sample) &&
        !transport->GetBarBeatPosition(bars, beats, ticks, sample)) {
        const double position = bars * bar + (beats - 1) + ticks / 960000.0;
        const double moved = position - (stream.position() - stream.positionOffset());
        stream.setPosition(position);
        stream.setPositionOffset(0);
        if (std::abs(moved) > 0.1) {
            flags |= Transport::Jumped;
            jump = moved;
        }
    }
    if (flags) setup_.root->tempoChanged(playing ? flags | Transport::Playing : flags, jump);
}

void RenderCallback::bypass(const aax::RenderContext& context, int frames) {
    const std::size_t bytes = sizeof(float) * std::max(frames, 0);
    if (connected_[0])
        for (int i = 0; i < setup_.hostChannels; ++i) {
            if (!context.inputs[i])
                std::memset(context.outputs[i], 0, bytes);
            else if (context.inputs[i] != context.outputs[i])
                std::memcpy(context.outputs[i], context.inputs[i], bytes);
        }
    for (int i = 0; i < setup_.auxOutputs; ++i)
        if (connected_[1 + i])
            for (int side = 0; side < 2; ++side)
                std::memset(context.outputs[setup_.hostChannels + 2 * i + side], 0, bytes);
    setup_.stream->advance(frames);
}

template <typename Visit>
void RenderCallback::forEachMidiBuffer(const aax::RenderContext& context, Visit visit) {
    if (!setup_.instrument) return;
    for (int i = 0; i <= setup_.extraMidiNodes; ++i) {
        aax::MidiNode* node = i == 0 ? context.midi : context.extraMidi ? context.extraMidi[i - 1] : nullptr;
        const aax::MidiBuffer* buffer = node ? node->GetNodeBuffer() : nullptr;
        if (buffer && buffer->packets && buffer->count > 0)
            visit(i, std::span(buffer->packets, static_cast<std::size_t>(buffer->count)));
    }
}

// The engine hears nothing during bypass, yet a key released meanwhile must not sound on afterwards.
void RenderCallback::keepReleases(const aax::RenderContext& context) {
    forEachMidiBuffer(context, [this](int node, std::span<const aax::MidiPacket> packets) {
        for (const aax::MidiPacket& packet : packets) {
            const int kind = packet.data[0] & 0xF0, number = packet.data[1] & 0x7F, value = packet.data[2];
            Releases& releases = releases_[node][packet.data[0] & 0x0F];
            const bool pedal = number == MidiController::Sustain || number == MidiController::Sostenuto;
            const bool allOff = number == MidiController::AllSoundOff || number == MidiController::AllNotesOff;
            if (kind == MidiEvent::NoteOff || (kind == MidiEvent::NoteOn && value == 0))
                releases.notes.set(number);
            else if (kind == MidiEvent::Controller && ((pedal && value < 64) || allOff))
                releases.controllers.set(number);
            else
                continue;
            releasesWait_ = true;
        }
    });
}

void RenderCallback::deliverReleases() {
    if (!releasesWait_) return;
    releasesWait_ = false;
    for (int node = 0; node <= setup_.extraMidiNodes; ++node)
        for (int channel = 0; channel < 16; ++channel) {
            Releases& releases = releases_[node][channel];
            const auto send = [&](std::bitset<128>& numbers, int status) {
                if (numbers.none()) return;
                for (int i = 0; i < 128; ++i)
                    if (numbers[i]) {
                        const std::uint8_t bytes[] = {static_cast<std::uint8_t>(status | channel),
                                                      static_cast<std::uint8_t>(i), 0};
                        deliver(node, bytes);
                    }
                numbers.reset();
            };
            send(releases.notes, MidiEvent::NoteOff);
            send(releases.controllers, MidiEvent::Controller);
        }
}

void RenderCallback::deliver(int node, std::span<const std::uint8_t> bytes) {
    std::uint8_t message[4] = {};
    std::copy(bytes.begin(), bytes.end(), message);
    MidiEvent event = midiMessage(message[0], message[1], message[2]);
    event.data3 = message[3];
    if (setup_.extraMidiNodes > 0)
        setup_.midi->midiInFromPort(event, node, true);
    else
        setup_.midi->midiIn(event);
}

void RenderCallback::renderWithMidi(const aax::RenderContext& context, int frames) {
    struct List {
        int node;
        std::span<const aax::MidiPacket> rest;
    };
    std::array<List, maxMidiNodes> lists;
    int count = 0;
    forEachMidiBuffer(context, [&](int node, auto packets) { lists[count++] = {node, packets}; });

    int rendered = 0;
    while (count > 0) {
        List* next = nullptr;
        std::uint32_t time = 999999999;  // such packets and later ones are dropped
        for (List& list : std::span(lists).first(count))
            if (list.rest.front().time < time) {
                next = &list;
                time = list.rest.front().time;
            }
        if (!next) break;
        const aax::MidiPacket& packet = next->rest.front();
        const int node = next->node;
        next->rest = next->rest.subspan(1);
        if (next->rest.empty()) *next = lists[--count];

        const int end = std::min(static_cast<int>(time), frames);
        if (end > rendered) {
            renderFrames(context, rendered, end);
            rendered = end;
        }
        if (isChannelMessage(packet.data[0]) && packet.length > 0 && packet.length <= sizeof packet.data)
            deliver(node, std::span(packet.data).first(packet.length));
    }
    if (frames > rendered) renderFrames(context, rendered, frames);
}

void RenderCallback::renderFrames(const aax::RenderContext& context, int start, int end) {
    int flags = ClearOutputs;  // handed on from block to block
    while (start < end) {
        const int frames = end - start > maxBlock ? 1024 : end - start;
        renderBlock(context, start, frames, flags);
        start += frames;
    }
}

void RenderCallback::renderBlock(const aax::RenderContext& context, int start, int frames, int& flags) {
    const int main = engineChannels();
    for (int i = 0; i < main; ++i) {
        float* host = context.inputs[isMono() ? 0 : i];
        inputs_[i] = host ? host + start : silence_.data();
    }
    for (int i = 0; i < static_cast<int>(outputs_.size()); ++i) {
        const int hostIndex = i < main ? i : setup_.hostChannels + i - main;
        float* host = isMono() && i < main ? nullptr : context.outputs[hostIndex];
        outputs_[i] = host ? host + start : scratch_[i].data();
        // The engine adds to what it takes for its own earlier sound.
        const bool inPlace = i < main && outputs_[i] == inputs_[i];
        if (!(flags & ClearOutputs) && !inPlace) std::fill_n(outputs_[i], frames, 0.0f);
    }
    setup_.root->process(inputs_.data(), outputs_.data(), frames, flags, 0);
    setup_.stream->advance(frames);

    if (isMono() && context.outputs[0]) {
        const float gain = setup_.instrument ? instrumentFold : effectFold;
        for (int i = 0; i < frames; ++i) context.outputs[0][start + i] = (scratch_[0][i] + scratch_[1][i]) * gain;
    }
}
