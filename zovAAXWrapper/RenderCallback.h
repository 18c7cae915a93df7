// What the host's audio thread runs: one buffer after the other, cut at each MIDI event.
#pragma once

#include <array>
#include <bitset>
#include <span>
#include <vector>

#include "framework/interfaces.h"
#include "framework/kxStreamInfo.h"
#include "framework/realtime.h"
#include "platform/aax/host.h"

class RenderCallback {
public:
    static constexpr int maxBlock = 1536;  // frames in one call of the engine

    struct Setup {
        zovPlugin::IDSPInterface* root;
        kxStreamInfo* stream;
        zovPlugin::IMIDIInterface* midi;
        int hostChannels;  // 1: the engine's stereo output is folded
        int auxOutputs;    // stereo
        int extraMidiNodes;
        bool instrument;
    };

    void setUp(const Setup& setup);                            // before the first render()
    void setBypassed(bool bypassed) { bypassed_ = bypassed; }  // any thread
    void render(const aax::RenderContext& context);

private:
    static constexpr int maxMidiNodes = 16;

    // Keys and pedals that were let go while the engine didn't run, by MIDI node and channel.
    struct Releases {
        std::bitset<128> notes, controllers;
    };

    void updateConnections(float** outputs);
    void updateTransport(aax::TransportNode* node);
    void bypass(const aax::RenderContext& context, int frames);
    void keepReleases(const aax::RenderContext& context);
    void deliverReleases();
    void deliver(int node, std::span<const std::uint8_t> bytes);
    void renderWithMidi(const aax::RenderContext& context, int frames);
    void renderFrames(const aax::RenderContext& context, int start, int end);
    void renderBlock(const aax::RenderContext& context, int start, int frames, int& flags);

    int engineChannels() const { return setup_.hostChannels > 1 ? setup_.hostChannels : 2; }
    bool isMono() const { return setup_.hostChannels == 1; }
    template <typename Visit>  // visit(node index, packets)
    void forEachMidiBuffer(const aax::RenderContext& context, Visit visit);

    Setup setup_{};
    Relaxed<bool> bypassed_ = false;
    std::vector<float> silence_;               // in place of inputs that the host doesn't give
    std::vector<std::vector<float>> scratch_;  // one for each output: folded, or not connected
    std::vector<float*> inputs_, outputs_;     // of the block being rendered
    std::vector<bool> connected_;              // one for the main outputs, one for each auxiliary pair
    double previousTempo_ = 0, previousBar_ = 0;
    bool previousPlaying_ = false;
    std::array<std::array<Releases, 16>, maxMidiNodes> releases_;
    bool releasesWait_ = false;
};
