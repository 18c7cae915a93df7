// Base of the subtractive instruments: zones, mono and legato playing, pedals, and all that their voices share.
#pragma once

#include <bitset>
#include <string>

#include "engine/core/N4Instrument.h"
#include "engine/core/N4PatchContext.h"
#include "engine/core/NoteStack.h"
#include "engine/modules/instruments/synths/N4SynthVoice.h"

namespace Zov::N4 {

// An instrument makes its voices, which derive from N4SynthVoice, and starts them.
class N4Synth : public N4Instrument, public N4VoiceUser {
public:
    const ParameterRecord* getParameterInfo(int index) override;
    bool setData(int key, const void* bytes, int length) override;
    const void* getData(int key, int& length) override;
    void tempoChanged(int flags, double jump) override;
    void patchStateChanged(const PatchState& state) override;
    void resetVoice(N4Voice* voice) override { static_cast<N4SynthVoice*>(voice)->releaseVoice(true); }

protected:
    N4Synth(kxDSP* owner, kxStreamInfo* stream, const SynthTable& table);

    template <typename Voice>
    void makeVoices() {
        for (int i = 0; context_ && context_->voices && i < context_->voices->places(); ++i)
            addVoice(std::make_unique<Voice>(settings_));
    }
    virtual void startNote(const MidiEvent& event, bool glides) = 0;
    N4SynthVoice* startVoice(const MidiEvent& event, bool glides);  // null when the pool has none to give

    bool render(float* left, float* right, int frames) override;

private:
    enum GlideMode : int { NoGlide, GlideLegato, GlideAlways };
    struct Smoothed {  // where the settings of the same names are going
        float cutoff = 0, filterEnvelopeAmount = 0, gain = 0, pan = 0, modWheel = 0, aftertouch = 0;
    };

    void reset() override;
    void update() override;
    void updateBlocks();
    void updatePlaying();
    void updateSound();
    void settle() override { smooth(true); }
    void smooth(bool atOnce);

    bool play(const MidiEvent& event) override;
    bool noteOn(MidiEvent event);
    void noteOff(const MidiEvent& event);
    void controller(int number, float position);
    void setSustain(float position);
    void setSostenuto(bool down);
    bool isSustained() const { return settings_.sources[ModSource::Sustain] >= 0.5f; }
    template <typename Visit>
    void eachVoice(Visit visit) {
        forEachVoice<N4SynthVoice>(visit);
    }
    std::string* nameAt(int key);

    N4PatchContext* const context_;
    SynthSettings settings_;
    Smoothed goals_;
    ModulatorParams lfos_[2] = {ModulatorParams(3), ModulatorParams(4)};
    std::array<float, SynthParameter::ShownCount> handedOn_;  // what envelopes, LFOs and matrix were last told

    FadeZone keyZone_, velocityZone_;
    bool mono_ = false;
    int glideMode_ = NoGlide;

    NoteStack held_;
    std::bitset<256> sostenutoNotes_;
    bool sostenuto_ = false;
    float expression_ = 1, bendSemitones_ = 0, tuning_ = 0;  // tuning: the patch's, in semitones
    float lastPitch_ = 0;
    unsigned alternation_ = 0;

    std::string names_[4];  // of both LFOs and both envelopes; interface thread
};

}  // namespace Zov::N4
