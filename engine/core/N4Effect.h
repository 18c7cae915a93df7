// Base of the audio effects: when a module computes, when it glides, and when it rests.
#pragma once

#include <span>

#include "engine/dsp/Glide.h"
#include "framework/kxDSP.h"

namespace Zov::N4 {

// The frames of one call. Effects work in place: a channel holds the input and takes the output.
struct Block {
    Block(float* const* channels, int offset, int frames, int& flags)
        : left(channels[0] + offset),
          right(channels[1] + offset),
          frames(frames),
          offset(offset),
          flags(flags),
          channels_(channels) {}

    float* channel(int index) const { return channels_[index] + offset; }  // index: a SurroundChannel
    bool isInputSilent() const { return flags & zovPlugin::ProcessFlags::InputSilent; }
    // For an effect that is always busy, in a block to which it adds nothing: silence stays marked as such.
    void passSilence() const { flags |= isInputSilent() ? zovPlugin::ProcessFlags::OutputSilent : 0; }

    float *const left, *const right;
    const int frames;
    const int offset;  // of the first frame, for buffers beside these: the host's input, another output
    int& flags;

private:
    float* const* channels_;
};

// A module writes reset(), update() and render(); the base calls them, and never two at once. Other threads only store
// values, so all that these functions touch is plain members. Whoever overrides prepare(), process(), setParameter(),
// getParameterInfo() or tempoChanged() calls the one here.
//
// An effect rests when its input has been silent for the length of its tail: it leaves the block alone and marks it
// silent. Nobody hears it then, so what is set during a rest, or before the first block, holds at once.
class N4Effect : public kxDSP {
public:
    // The first `shown` parameters are published, all by default.
    N4Effect(kxDSP* owner, kxStreamInfo* stream, std::span<const ParameterRecord> parameters = {}, int shown = -1);

    bool prepare(kxStreamInfo* stream) override;  // reset(), update(), settle()
    void setParameter(int index, float value) override;
    const ParameterRecord* getParameterInfo(int index) override;
    void process(float* const* in, float* const* out, int frames, int& flags, int offset) override;
    void tempoChanged(int, double) override { changed(); }

protected:
    // From the constructor. While the switch is on, the record, which is only borrowed, stands in place of the table's
    // with the same index, as for a rate in notes once it is synced to the song.
    void showWhileOn(int switchIndex, const ParameterRecord& record);

    // Sizes the buffers for sampleRate_ and forgets the past. The only one that may allocate.
    virtual void reset() {}
    // Computes all targets and coefficients from the stored values; before a block when anything has changed.
    virtual void update() {}
    // Only the loop. glides_ are started: glides_.next() moves all by a frame, or each one's own next().
    virtual void render(const Block& block) = 0;

    // Takes at once what is on its way beside glides_: taps, crossfades, holds. After prepare(), when a rest begins,
    // and after an update() during one.
    virtual void settle() {}
    // In place of render() during a rest: what keeps time, such as an LFO, moves on.
    virtual void rest(int /*frames*/) {}
    // The first block after prepare() carries sound, as when a bypass ends: what fades in starts from 0 here.
    virtual void fadeIn() {}
    // While true the effect doesn't rest: it sounds by itself, or has work that must run in time.
    virtual bool isBusy() const { return false; }

    int framesOf(float seconds) const { return static_cast<int>(seconds * sampleRate_); }

    // The frames that sound may travel inside before it is heard. The tail is 200 ms longer.
    void setLongestPath(int frames) { tailLength_ = frames + framesOf(0.2f); }
    void restartTail();  // ends a rest too
    // At the end of render(), for effects that ring on: the tail starts anew while a channel is audible.
    void listenToTail(const Block& block, int channelCount = 2);

    // From setParameter(), for a parameter whose text depends on the one that was set.
    void reportAgain(int index) { report(kxObserver::ParameterSet, index, getParameter(index)); }

    float sampleRate_ = 44100;
    int maxBlockSize_ = 1;
    float controlStep_ = 32 / 44100.f;  // share of its way that a glide covers per frame; at most 1 / largest block
    int tailLength_ = 8820;             // in frames; 200 ms unless the module sets another, in reset() or later
    Glides glides_;                     // a member declared as `Glide wet_{glides_}` is one of them

private:
    enum class State { Prepared, Running, Resting };

    void readStream();
    void settleAll();

    int switchIndex_ = -1;
    const ParameterRecord* whileOn_ = nullptr;
    State state_ = State::Prepared;
    int silentFrames_ = 0;  // since the tail started
};

}  // namespace Zov::N4
