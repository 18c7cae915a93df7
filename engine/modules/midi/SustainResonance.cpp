// Its children sound only while the sustain pedal is down. Keys that are held when it goes down come in then, the
// softer the longer they have been.
#include <algorithm>
#include <boost/container/static_vector.hpp>
#include <cmath>
#include <utility>

#include "engine/core/N4MidiPart.h"
#include "engine/core/commonTypes.h"
#include "engine/core/registry.h"

namespace Zov::N4 {
namespace {

enum { TimeToLevel, TimeToVelocity, TimeKeytrack, SlowDelay, SlowDecay, ParameterCount };

const kxParameterTypeExp levelRateType{0.01f, 100, "%.01f", "dB/sec"};
const kxParameterTypeExp velocityRateType{0.01f, 100, "%.01f", "/sec"};

// clang-format off
const ParameterRecord parameters[] = {
    {TimeToLevel,    "TimeToLevel",    0, 0.5f, "Time To Level",    &levelRateType},
    {TimeToVelocity, "TimeToVelocity", 0, 0.5f, "Time To Velocity", &velocityRateType},
    {TimeKeytrack,   "TimeKeytrack",   0, 0.5f, "Time Keytrack",    &percentType},
    {SlowDelay,      "SlowDelay",      0, 0.5f, "Slow Delay",       &percentType},
    {SlowDecay,      "SlowDecay",      0, 0.5f, "Slow Decay",       &percentType},
};
// clang-format on

class SustainResonance final : public N4MidiPart {
public:
    SustainResonance(kxDSP* owner, kxStreamInfo* stream) : N4MidiPart(owner, stream) {
        setParameterTable(parameters, ParameterCount, ParameterCount);
    }

    bool prepare(kxStreamInfo* stream) override {
        held_.clear();
        pedalDown_ = false;
        return N4MidiPart::prepare(stream);
    }

    void process(float* const* in, float* const* out, int frames, int& flags, int offset) override {
        now_ += frames;
        N4MidiPart::process(in, out, frames, flags, offset);
    }

    bool midiIn(MidiEvent& event) override {
        if (startsNote(event) || endsNote(event)) {
            const auto ends = [&](const Key& key) {  // a chord part above makes several notes of one key
                return key.note == event.data1 && (endsNote(event) || (key.transposition == event.transposition &&
                                                                       key.finePitch == event.finePitch));
            };
            held_.erase(std::remove_if(held_.begin(), held_.end(), ends), held_.end());
            if (endsNote(event)) return true;  // it rings on until the pedal comes up
            if (held_.size() == held_.capacity()) held_.erase(held_.begin());
            held_.push_back({now_, event.transposition, event.finePitch, noteGain(event), event.data1, event.data2});
            if (!pedalDown_) return true;
        }
        if (isController(event, MidiController::Sustain)) followPedal(event.data2 > 63);
        if (endsAll(event)) held_.clear();
        N4MidiPart::midiIn(event);
        return true;
    }

private:
    struct Key {
        std::int64_t pressedAt;
        std::int32_t transposition;
        float finePitch, gain;
        std::uint8_t note, velocity;
    };

    void followPedal(bool down) {
        if (std::exchange(pedalDown_, down) == down) return;
        if (!down) return send(MidiEvent::Controller, MidiController::AllNotesOff, 0);
        for (const Key& key : held_) strikeAgain(key);
    }

    void strikeAgain(const Key& key) {
        constexpr double semitone = 0.05775;  // about ln 2 / 12: at most, time runs twice as fast an octave higher
        const double seconds = static_cast<double>(now_ - key.pressedAt) / stream_->sampleRate() *
                               std::exp((key.note - 60) * semitone * getParameter(TimeKeytrack));
        const double velocity = key.velocity - seconds * std::exp(9.22 * getParameter(TimeToVelocity) - 4.61);
        if (velocity < 1) return;

        const double delay = 10 * std::pow(getParameter(SlowDelay), 2), slowness = std::pow(getParameter(SlowDecay), 2);
        const double decayed = seconds <= delay ? seconds : delay + (seconds - delay) * slowness;
        const double nepersASecond = std::exp(9.22 * getParameter(TimeToLevel) - 6.78);

        MidiEvent start = midiMessage(MidiEvent::NoteStart, key.note, static_cast<int>(velocity));
        start.transposition = key.transposition;
        start.finePitch = key.finePitch;
        start.gain = key.gain * static_cast<float>(std::exp(-nepersASecond * decayed));
        N4MidiPart::midiIn(start);
    }

    boost::container::static_vector<Key, 256> held_;  // in the order of pressing
    bool pedalDown_ = false;
    std::int64_t now_ = 0;  // frames
};

const RegisteredModule<SustainResonance> registered("SustainResonance", GroupModule);

}  // namespace
}  // namespace Zov::N4
