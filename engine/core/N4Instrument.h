// Base of the instruments that derive all they need from their stored values.
#pragma once

#include <span>

#include "framework/kxDSP.h"

namespace Zov::N4 {

// A module writes reset(), update(), play() and render(); the base calls them, and never two at once. Other threads
// only store values, so all that these functions and the voices touch is plain members.
class N4Instrument : public kxDSP {
public:
    // The first `shown` parameters are published, all by default.
    N4Instrument(kxDSP* owner, kxStreamInfo* stream, std::span<const ParameterRecord> parameters, int shown = -1);

    bool prepare(kxStreamInfo* stream) override;  // reset(), update(), settle()
    bool midiIn(MidiEvent& event) final;
    void process(float* const* in, float* const* out, int frames, int& flags, int offset) final;

protected:
    // Gives back all voices, sizes the buffers for sampleRate_ and forgets the past. The only one that may allocate.
    virtual void reset() = 0;
    // Computes all settings from the stored values; before an event or a block when anything has changed.
    virtual void update() = 0;
    virtual void settle() {}                        // what glides takes its target
    virtual bool play(const MidiEvent& event) = 0;  // false for kinds of events that it doesn't take
    // Adds to what the parts before it left there. False when it added nothing.
    virtual bool render(float* left, float* right, int frames) = 0;

    void catchUp() {
        if (takeChange()) update();
    }
    float value(int index) { return kxDSP::getParameter(index); }
    // From setParameter(), for a parameter whose text or effect depends on the one that was set.
    void reportAgain(int index) { report(kxObserver::ParameterSet, index, value(index)); }

    float sampleRate_ = 44100;
    int offset_ = 0;  // during render(): where its frames begin in the host's block
};

}  // namespace Zov::N4
