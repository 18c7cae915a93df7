// Any module in a real patch, with all that a test wants to give it and to know of it.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "engine/core/N4Instance.h"

using StereoSignal = std::array<std::vector<float>, 2>;
using SurroundSignal = std::array<std::vector<float>, Zov::N4::N4Patch::channelCount>;  // L R Ls Rs C LFE and two more

// White noise between -level and level, always the same.
StereoSignal noise(int frames, float level = 0.5f);
StereoSignal impulse(int frames);  // 1 at the start of both channels
StereoSignal silence(int frames);
StereoSignal constant(int frames, float level = 1);
StereoSignal sine(int frames, double hz, float level = 0.5f, double sampleRate = 48000);

// The largest magnitude; infinite when a sample isn't a number.
float peakOf(std::span<const float> signal);
template <std::size_t N>
float peakOf(const std::array<std::vector<float>, N>& signal) {
    float peak = 0;
    for (const auto& channel : signal) peak = std::max(peak, peakOf(channel));
    return peak;
}

// What reached a part of the type "Listener". It also sounds its newest note, as a saw of 0.1.
struct HeardEvent {
    std::int64_t frame;  // counted from the rig's first block
    int listener;        // in the order of the patch
    MidiEvent event;
};

// The patch is a source, then the module; below a MIDI part or a group stands a listener. The song runs at 120 quarter
// notes a minute from position 0. Whatever allocates or locks while the rig renders or sends MIDI fails the test.
class RunningModule {
public:
    // In place of a type it takes a row of <N4Part> and <N4Assign> elements, with listeners where the test wants them;
    // the first part is then the module. `channels` are the host's.
    explicit RunningModule(std::string_view typeOrParts, float sampleRate = 48000, int maxBlockSize = 512,
                           int channels = 2);
    RunningModule(const RunningModule&) = delete;
    RunningModule& operator=(const RunningModule&) = delete;
    // The parts for a MIDI part or a group with so many listeners below it.
    static std::string withListeners(std::string_view type, int count);

    kxDSP& operator*() { return *module; }
    kxDSP* operator->() { return module; }
    kxDSP& part(int index) { return *patch->part(index + 1); }  // 0 is the module
    int indexOf(std::string_view key);                          // throws when the module has no such parameter
    void set(std::string_view key, float value) { module->setParameter(indexOf(key), value); }
    void choose(std::string_view key, const std::string& text);   // the value that shows this text
    std::string shown(std::string_view key);                      // value and unit
    bool setText(std::string_view key, const std::string& text);  // of a data slot, such as a file's name
    void poll() { instance->pollObserver(); }

    // As the host does them, between two blocks.
    void midi(int status, int data1, int data2) { midi(midiMessage(status, data1, data2)); }
    void midi(MidiEvent event);
    void noteOn(int note, int velocity = 100) { midi(MidiEvent::NoteOn, note, velocity); }
    void noteOff(int note) { midi(MidiEvent::NoteOff, note, 64); }
    void setTempo(double tempo);
    void setBarLength(double quarterNotes);
    void setPlaying(bool playing);
    void jumpTo(double position);
    void setSampleRate(float rate);
    void reset() { instance->prepare(nullptr); }  // values that were set are then there at once, without a glide

    // Runs the signal through in blocks of at most `block` frames, or cut as the sizes say, round and round. It is the
    // host's input too.
    StereoSignal process(StereoSignal signal, int block = 512) { return process(std::move(signal), {&block, 1}); }
    StereoSignal process(StereoSignal signal, std::span<const int> blocks);
    // The same for all channels; those left empty are silent. Input beyond the host's channels isn't played.
    SurroundSignal processAll(SurroundSignal signal, std::span<const int> blocks = {});
    // With an input that is flagged as silent.
    StereoSignal render(int frames, int block = 512);
    // The same until the module says that it is silent, for that long at most.
    StereoSignal ringOut(int frames);

    bool isSilent() const { return flags & zovPlugin::ProcessFlags::InputSilent; }  // the last block, as flagged
    std::vector<HeardEvent> noteStarts() const;
    std::vector<HeardEvent> noteEnds() const;
    int heldNotes() const;  // that listeners were told to start and not yet to end

    std::string save() const;                        // the whole patch as text
    std::string load(const std::string& patchText);  // answers the patch's complaints

    kxStreamInfo stream;
    std::unique_ptr<Zov::N4::N4Instance> instance;
    Zov::N4::N4Patch* patch = nullptr;
    kxDSP* module = nullptr;

    int piece = 0;  // above 0, the module gets each block in pieces of so many frames, as below a sequencer
    int flags = 0;  // as the last block left them for a part behind the module
    float loudestInSilence = 0;     // of all blocks that were flagged as silent
    std::vector<HeardEvent> heard;  // a block with more than a few thousand events fails the test
    std::int64_t now = 0;           // frames rendered

private:
    class Source;
    class Listener;

    void findParts();
    void run(SurroundSignal& signal, std::span<const int> blocks, bool silent);
    void notify(int change, double jump = 0);
    void makeRoomForEvents();

    // The block that is being rendered.
    std::array<float*, Zov::N4::N4Patch::channelCount> signal_{};
    bool isInputSilent_ = false;
    SurroundSignal hostOutput_;
    std::vector<Listener*> listeners_;
    bool flooded_ = false;
};
