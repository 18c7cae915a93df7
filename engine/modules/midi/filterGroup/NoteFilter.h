// The side of the filter group that decides which notes reach its children, when and how loud. Audio thread.
#pragma once

#include <array>
#include <bitset>
#include <boost/container/static_vector.hpp>
#include <optional>

#include "engine/core/N4MidiPart.h"
#include "engine/dsp/Noise.h"
#include "engine/modules/midi/filterGroup/Condition.h"

namespace Zov::N4::filterGroup {

class NoteFilter : public N4MidiPart {
public:
    static constexpr int conditionCount = 3;

    // The parameters of one condition, from firstOf() on.
    enum { Kind, RangeLow, RangeHigh, FadeLow, FadeHigh, Active, CustomController, ConditionSize };
    static constexpr int firstOf(int condition) { return 1 + condition * ConditionSize; }
    // clang-format off
    enum {
        Filtering,
        SendNoteOn = 1 + conditionCount * ConditionSize, NoteOnVelocity, HoldTimeToLevel, HoldTimeToVelocity,
        HoldTimeKeytrack, Octave, Transpose, FineTune, BendRangeUp, BendRangeDown, Level, Pan, OutputBus, FirstSend,
        ParameterCount = FirstSend + 12,
    };
    // clang-format on

    using N4MidiPart::N4MidiPart;

    bool prepare(kxStreamInfo* stream) override;
    bool midiIn(MidiEvent& event) override;

protected:
    virtual void takeSettings();  // after any parameter has changed, and after the patch's state has
    // Before a piece of a block: answers how many of these frames may be rendered before it has to be asked again.
    int beginSpan(int frames);
    void endSpan(int frames) { now_ += frames; }

    std::array<Relaxed<float>, conditionCount> shownValues_{-1.0f, -1.0f, -1.0f};  // as measured last, normalised

private:
    enum class Trigger { NoteOn, NoteOff, KeyUp, ConditionA };

    // What only the moment of its pressing tells about a key.
    struct Stroke {
        int velocity;
        std::optional<int> interval;  // from the last key that was down
        int keysBefore;
    };
    struct Key {
        std::uint8_t note;
        Stroke stroke;
        std::int64_t pressedAt;
        MidiEvent start;
        bool isLetIn = false, isSustained = false;  // up, but the pedal holds its release back
    };
    struct Slot {
        std::optional<Condition> condition;  // while it is active
        std::optional<float> random;
        float gain = 0;
    };
    struct Bend {
        float fineTune = 0;    // semitones
        int up = 0, down = 0;  // range + 1; 0 leaves it
        bool operator==(const Bend&) const = default;
    };

    void keyDown(const MidiEvent& start);
    bool keyUp(const MidiEvent& event);  // false when "Key Up" knows no such key
    void followController(const MidiEvent& event);
    void sendPitchState();

    void drawRandomValues();
    std::optional<double> measure(const Slot& slot, int note, const std::optional<Stroke>& stroke) const;
    void evaluate();
    float gainOf(const Key& key, bool atStart) const;
    void triggerByCondition();
    void play(const Key& key, const MidiEvent& lender, int velocity);
    double secondsSince(std::int64_t frame) const { return static_cast<double>(now_ - frame) / stream_->sampleRate(); }

    bool filtering_ = false;
    Trigger trigger_ = Trigger::NoteOn;
    int transposition_ = 0;
    Bend bend_;
    std::array<Slot, conditionCount> slots_;
    bool measuresTime_ = false;
    bool wasTrue_ = false;     // condition A
    std::bitset<256> hitsOn_;  // a sequencer's notes pass unfiltered, and so do their ends

    std::int64_t now_ = 0;                            // frames
    boost::container::static_vector<Key, 256> keys_;  // the oldest first
    std::array<std::int64_t, 256> lastPressed_{};
    int lastNote_ = -1;  // that went down or up
    std::optional<Stroke> lastStroke_;
    int modWheel_ = 0, sustainPedal_ = 0, softPedal_ = 0;
    std::optional<MidiEvent> pitchState_;
    Noise noise_;
};

}  // namespace Zov::N4::filterGroup
