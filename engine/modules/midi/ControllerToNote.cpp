// Plays a note when a pedal goes down or up, as loud as the pedal was fast.
#include <algorithm>
#include <array>
#include <utility>

#include "engine/core/N4MidiPart.h"
#include "engine/core/commonTypes.h"
#include "engine/core/registry.h"
#include "engine/patterns/requests.h"

namespace Zov::N4 {
namespace {

enum { SusDown, SusUp, SostDown, SostUp, SoftDown, SoftUp, UserCC, UserDown, UserUp, UserTrigger, ParameterCount };

const kxParameterTypeNote noteType{-1};
const kxParameterTypeInt controllerType{1, 118};

// clang-format off
const ParameterRecord parameters[] = {
    {SusDown,     "SusDown",     0, 0.28125f,  "Sus Down",  &noteType},
    {SusUp,       "SusUp",       0, 0,         "Sus Up",    &noteType},
    {SostDown,    "SostDown",    0, 0.296875f, "Sost Down", &noteType},
    {SostUp,      "SostUp",      0, 0,         "Sost Up",   &noteType},
    {SoftDown,    "SoftDown",    0, 0.3125f,   "Soft Down", &noteType},
    {SoftUp,      "SoftUp",      0, 0,         "Soft Up",   &noteType},
    {UserCC,      "UserCC",      0, 0,         "User CC",   &controllerType},
    {UserDown,    "UserDown",    0, 0.476562f, "User On",   &noteType},
    {UserUp,      "UserUp",      0, 0,         "User Off",  &noteType},
    {UserTrigger, "UserTrigger", fourCharCode("butn"), 0, "User Trigger", &onOffType, "Trigger the user-defined note(s)"},
};
// clang-format on

constexpr int switchVelocity = 64;  // where there is no speed to measure

class ControllerToNote final : public N4MidiPart {
public:
    ControllerToNote(kxDSP* owner, kxStreamInfo* stream) : N4MidiPart(owner, stream) {
        setParameterTable(parameters, ParameterCount, ParameterCount);
    }

    bool prepare(kxStreamInfo* stream) override {
        send(MidiEvent::Controller, MidiController::AllNotesOff, 0);
        pedals_ = {};
        now_ = 0;
        triggered_ = false;
        applyParameters();
        notesChanged_.take();
        return N4MidiPart::prepare(stream);
    }

    void setParameter(int index, float value) override {
        N4MidiPart::setParameter(index, value);
        if (index != UserTrigger) notesChanged_.raise(1);
    }

    void process(float* const* in, float* const* out, int frames, int& flags, int offset) override {
        if (notesChanged_.take()) send(MidiEvent::Controller, MidiController::AllNotesOff, 0);
        if (const bool triggered = stepOf(UserTrigger) > 0; std::exchange(triggered_, triggered) != triggered) {
            if (!triggered_) end(stepOf(UserDown));
            start(stepOf(triggered_ ? UserDown : UserUp), switchVelocity, !triggered_);
        }
        now_ += frames;
        N4MidiPart::process(in, out, frames, flags, offset);
    }

    bool midiIn(MidiEvent& event) override {
        if (isController(event, MidiController::Sustain))
            move(pedals_[0], event.data2, stepOf(SusDown), stepOf(SusUp));
        else if (isController(event, MidiController::Sostenuto))
            move(pedals_[1], event.data2, stepOf(SostDown), stepOf(SostUp));
        else if (isController(event, MidiController::SoftPedal))
            move(pedals_[2], event.data2, stepOf(SoftDown), stepOf(SoftUp));
        else if (isController(event, stepOf(UserCC)))
            move(pedals_[3], event.data2, stepOf(UserDown), stepOf(UserUp));
        return N4MidiPart::midiIn(event);
    }

private:
    struct Pedal {
        int value = 0;             // the one that last took it down or up
        std::int64_t heardAt = 0;  // frame of its last message
    };

    void move(Pedal& pedal, int value, int downNote, int upNote) {
        const auto elapsed = static_cast<double>(now_ - std::exchange(pedal.heardAt, now_));
        const bool down = value & 64;
        if (down == static_cast<bool>(pedal.value & 64)) return;
        const int before = std::exchange(pedal.value, value);
        double velocity = switchVelocity;
        if (before != 0 && before != 127 && elapsed > 0)  // the way that it would make in a tenth of a second
            velocity = std::clamp(
                std::abs(before - value) * static_cast<double>(stream_->sampleRate()) / (10 * elapsed), 1.0, 127.0);
        end(down ? upNote : downNote);
        start(down ? downNote : upNote, static_cast<int>(velocity), !down || upNote == 64);
    }

    void start(int note, int velocity, bool releaseHeld) {
        if (note < 0) return;
        MidiEvent event = midiMessage(MidiEvent::NoteStart, note, velocity);
        event.gain = 1;
        event.releaseHeld = releaseHeld;
        N4MidiPart::midiIn(event);
    }

    void end(int note) {
        if (note >= 0) send(MidiEvent::NoteOn, note, 0);
    }

    std::array<Pedal, 4> pedals_;
    std::int64_t now_ = 0;
    bool triggered_ = false;
    PendingBits notesChanged_;  // nobody would end the old ones
};

const RegisteredModule<ControllerToNote> registered("ControllerToNote", MidiModule);

}  // namespace
}  // namespace Zov::N4
