// Sends the values of one kind of event through a curve, and gives the result back to them or to another kind.
#include <algorithm>
#include <array>
#include <cmath>
#include <optional>

#include "engine/core/N4MidiPart.h"
#include "engine/core/commonTypes.h"
#include "engine/core/registry.h"
#include "engine/dsp/Noise.h"
#include "framework/keyedData.h"

namespace Zov::N4 {
namespace {

enum { Input, Random, Smooth, Convert, Output, X0, Y0, X1, Y1, X2, Y2, X3, Y3, ParameterCount };
enum { LastValues = 14, LastEventText };  // data keys

enum Kind { NotePitch, NoteVelocity, Bend, Aftertouch, FirstController };
constexpr int controllers[] = {MidiController::ModWheel, MidiController::Volume, MidiController::Sustain,
                               MidiController::Sostenuto, MidiController::SoftPedal};
const kxParameterTypeString kindType{
    "Note Pitch|Note Vel|Pitch Bend|Aftertouch|Mod Wheel|Expression|Sustain|Sostenuto|Soft Pedal"};

enum Conversion { Off, On, Replace, Offset };
const kxParameterTypeString convertType{"Off|On|Replace|Offset"};

const kxParameterTypeSquared smoothType{0, 100, "%.2f", "s"};

// clang-format off
const ParameterRecord parameters[] = {
    {Input,   "Input",   0, 0.13f, "Input",   &kindType,    "Type of event to transform"},
    {Random,  "Random",  0, 0,     "Random",  &percentType, "Random offset added to each event"},
    {Smooth,  "Smooth",  0, 0,     "Smooth",  &smoothType,  "Smoothing of output values"},
    {Convert, "Convert", 0, 0,     "Convert", &convertType, "Output or modify a different event type"},
    {Output,  "Output",  0, 0.5f,  "Output",  &kindType,    "Output event type"},
    {X0,      "X0",      0, 0,     "X0",      &percentType},
    {Y0,      "Y0",      0, 0,     "Y0",      &percentType},
    {X1,      "X1",      0, 0.3f,  "X1",      &percentType},
    {Y1,      "Y1",      0, 0.3f,  "Y1",      &percentType},
    {X2,      "X2",      0, 0.7f,  "X2",      &percentType},
    {Y2,      "Y2",      0, 0.7f,  "Y2",      &percentType},
    {X3,      "X3",      0, 1,     "X3",      &percentType},
    {Y3,      "Y3",      0, 1,     "Y3",      &percentType},
};
// clang-format on

constexpr int wheelCentre = 8192, wheelTop = 8064;  // from the centre to the top of a wheel with 7 bits

int sevenBits(float value) {
    return static_cast<int>(value * 127 + 0.5f);
}

// 0..1; nothing when the event isn't of that kind.
std::optional<float> valueIn(const MidiEvent& event, int kind) {
    const int type = event.status & 0xF0;
    const auto share = [](int part, int whole) { return static_cast<float>(part) / static_cast<float>(whole); };
    if (type == MidiEvent::NoteStart && startsNote(event)) {
        if (kind == NotePitch) return share(event.data1 + event.transposition, 127);
        if (kind == NoteVelocity) return share(event.data2 - 1, 126);
    }
    if (kind == Bend && type == MidiEvent::PitchState) return (event.pitch + 1) / 2;
    if (kind == Bend && type == MidiEvent::PitchBend) {
        const int bend = event.data1 + 128 * event.data2 - wheelCentre;
        return 0.5f + share(std::min(bend, wheelTop), 2 * (bend > 0 ? wheelTop : wheelCentre));
    }
    if (kind == Aftertouch && type == MidiEvent::ChannelPressure) return share(event.data1, 127);
    if (kind >= FirstController && isController(event, controllers[kind - FirstController]))
        return share(event.data2, 127);
    return {};
}

void setValue(MidiEvent& event, int kind, float value) {
    if (kind == NotePitch) {
        event.transposition = sevenBits(value) - event.data1;
    } else if (kind == Bend && event.status == MidiEvent::PitchState) {
        event.pitch = 2 * value - 1;
    } else if (kind == Bend) {
        const long position =
            value < 1 ? wheelCentre + std::lround((2 * value - 1) * (value > 0.5f ? wheelTop : wheelCentre)) : 16383;
        event.data1 = position & 127;
        event.data2 = static_cast<std::uint8_t>(position >> 7);
    } else {
        (kind == Aftertouch ? event.data1 : event.data2) = static_cast<std::uint8_t>(sevenBits(value));
    }
}

// As much of an event as its text needs, small enough to be shared without a lock.
struct alignas(8) ShownEvent {
    std::uint8_t type = 0, data1 = 0, data2 = 0, unused = 0;
    float bend = 0;

    std::string text() const {
        using std::to_string;
        switch (type) {
            case MidiEvent::NoteStart:
            case MidiEvent::NoteOn:
                if (data2 > 0) return "Note " + to_string(data1) + ", vel = " + to_string(data2);
                [[fallthrough]];
            case MidiEvent::NoteOff: return "Note Off " + to_string(data1);
            case MidiEvent::PitchState: return "Pitch Bend = " + to_string(static_cast<int>(bend * 16383 - 8191.5));
            case MidiEvent::PitchBend: return "Pitch Bend = " + to_string(data1 + 128 * data2 - wheelCentre);
            case MidiEvent::Controller: return "Controller " + to_string(data1) + " = " + to_string(data2);
            case MidiEvent::ChannelPressure: return "Aftertouch = " + to_string(data1);
            default: return {};
        }
    }
};

class MidiTransformer final : public N4MidiPart {
public:
    MidiTransformer(kxDSP* owner, kxStreamInfo* stream) : N4MidiPart(owner, stream) {
        setParameterTable(parameters, ParameterCount, ParameterCount);
    }

    bool prepare(kxStreamInfo* stream) override {
        applyParameters();
        reached_ = target_ = sentBend_ = 0;
        beginAtRest();
        noise_.restart();
        return N4MidiPart::prepare(stream);
    }

    void process(float* const* in, float* const* out, int frames, int& flags, int offset) override {
        N4MidiPart::process(in, out, frames, flags, offset);
        if (isBend_ != changesBend()) beginAtRest();
        if (reached_ == target_ || !isSmoothing()) return;
        const double step = frames / (realValue(Smooth) * stream_->sampleRate() + 1.0);
        reached_ = std::clamp<double>(target_, reached_ - step, reached_ + step);
        const int conversion = stepOf(Convert), kind = stepOf(conversion == Off ? Input : Output);
        if (conversion <= On && kind >= Bend) sendCurrent(kind);
    }

    bool midiIn(MidiEvent& event) override {
        remember(event);
        if (isBend_ != changesBend()) beginAtRest();
        const int conversion = stepOf(Convert), input = stepOf(Input), output = stepOf(Output);
        if (const auto value = valueIn(event, input)) {
            const bool isOnCurve = follow(*value), usesUp = conversion == On && output != Bend;
            if (event.status == MidiEvent::PitchState && (usesUp || !isOnCurve)) {
                MidiEvent tuning = event;  // which is not for this part
                tuning.pitch = usesUp ? 0 : sentBend_;
                send(tuning);
            }
            if (!isOnCurve) return true;
            if (conversion == Off) passOn(event, input, current());
            if (conversion == On) sendCurrent(output);
            if (conversion <= On) return true;
        }
        if (const auto own = valueIn(event, output); own && conversion >= Replace)
            passOn(event, output, conversion == Offset ? std::clamp(2 * current() + *own - 1, 0.0f, 1.0f) : current());
        else
            send(event);
        return true;
    }

    const void* getData(int key, int& length) override {
        if (key == LastValues) return answers_.copy(key, std::array<float, 2>{lastInput_, lastOutput_}, length);
        if (key != LastEventText) return noAnswer(length);
        text_ = static_cast<ShownEvent>(lastEvent_).text();
        return answerText(text_.c_str(), length);
    }

private:
    bool changesBend() { return stepOf(Input) == Bend || (stepOf(Convert) == On && stepOf(Output) == Bend); }
    void beginAtRest() {  // other kinds go on from where it was: at 0 "Replace" would mute all notes
        isBend_ = changesBend();
        if (isBend_) reached_ = target_ = 0.5f;
    }
    bool isSmoothing() { return getParameter(Smooth) >= 0.01f; }
    float current() const { return static_cast<float>(reached_); }

    void remember(const MidiEvent& event) {
        ShownEvent shown{static_cast<std::uint8_t>(event.status & 0xF0), event.data1, event.data2};
        if (event.status == MidiEvent::PitchState) {
            pitchState_ = event;
            shown.bend = *valueIn(event, Bend);
        }
        lastEvent_ = shown;
    }

    // False when the value lies outside the curve.
    bool follow(float value) {
        lastInput_ = value;
        const auto at = [this](int index) { return getParameter(index); };
        const int from = value >= at(X1) && value < at(X2)    ? X1
                         : value >= at(X2) && value <= at(X3) ? X2
                         : value >= at(X0) && value < at(X1)  ? X0
                                                              : -1;
        if (from < 0) return false;
        const float left = at(from), low = at(from + 1), width = at(from + 2) - left, high = at(from + 3);
        const float curved = low + (high - low) * (width > 0 ? (value - left) / width : 0);
        target_ = std::clamp(curved + noise_.bipolar() * at(Random) / 2, 0.0f, 1.0f);
        if (!isSmoothing()) reached_ = target_;
        return true;
    }

    void passOn(MidiEvent event, int kind, float value) {
        lastOutput_ = value;
        setValue(event, kind, value);
        send(event);
    }

    void sendCurrent(int kind) {
        MidiEvent event;
        if (kind <= NoteVelocity) {
            event = kind == NotePitch ? midiMessage(MidiEvent::NoteStart, sevenBits(current()), 80)
                                      : midiMessage(MidiEvent::NoteStart, 60, static_cast<int>(current() * 126 + 1.5f));
            event.gain = 1;
            event.releaseHeld = 1;
        } else {
            event = kind == Bend         ? pitchState_
                    : kind == Aftertouch ? midiMessage(MidiEvent::ChannelPressure, 0, 0)
                                         : midiMessage(MidiEvent::Controller, controllers[kind - FirstController], 0);
            setValue(event, kind, current());
        }
        send(event);
    }

    void send(MidiEvent event) {
        if (event.status == MidiEvent::PitchState) sentBend_ = event.pitch;
        N4MidiPart::midiIn(event);
    }

    bool isBend_ = false;
    float target_ = 0, sentBend_ = 0;
    double reached_ = 0;  // the steps of a long glide in small blocks are too fine for a float
    MidiEvent pitchState_ = midiMessage(MidiEvent::PitchState, 2, 2);  // the last one, for its ranges and tuning
    Noise noise_;

    Relaxed<float> lastInput_ = 0.0f, lastOutput_ = 0.0f;
    Relaxed<ShownEvent> lastEvent_;
    std::string text_;
    Answers answers_;
};

const RegisteredModule<MidiTransformer> registered("MidiTransformer", MidiModule);

}  // namespace
}  // namespace Zov::N4
