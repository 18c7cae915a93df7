#include "engine/modules/midi/filterGroup/NoteFilter.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace Zov::N4::filterGroup {
namespace {

constexpr double longestTime = 50;  // seconds that "Playing Speed" measures
constexpr std::int64_t longAgo = -(std::int64_t{1} << 40);

bool belongsToKey(Source source) {
    return source == Source::Key || source == Source::Velocity || source == Source::LegatoInterval ||
           source == Source::HeldNotes;
}

// In the engine's own form, which has room for a transposition.
MidiEvent asNoteStart(const MidiEvent& event) {
    if (event.status == MidiEvent::NoteStart) return event;
    MidiEvent start = midiMessage(MidiEvent::NoteStart, event.data1, event.data2);
    start.gain = 1;
    start.channel = event.status & 0x0F;
    return start;
}

}  // namespace

bool NoteFilter::prepare(kxStreamInfo* stream) {
    N4MidiPart::prepare(stream);
    keys_.clear();
    hitsOn_.reset();
    lastPressed_.fill(longAgo);
    lastNote_ = -1;
    lastStroke_.reset();
    modWheel_ = sustainPedal_ = softPedal_ = 0;
    pitchState_.reset();
    slots_ = {};
    wasTrue_ = false;
    noise_.restart();
    filtering_ = switchedOn(Filtering);
    trigger_ = static_cast<Trigger>(stepOf(SendNoteOn));
    takeChange();
    takeSettings();
    shownValues_.fill(-1.0f);
    return true;
}

void NoteFilter::takeSettings() {
    const bool wasFiltering = std::exchange(filtering_, switchedOn(Filtering));
    const Trigger triggerBefore = std::exchange(trigger_, static_cast<Trigger>(stepOf(SendNoteOn)));
    if (filtering_ != wasFiltering || trigger_ != triggerBefore) {
        const auto isSustained = [](const Key& key) { return key.isSustained; };
        keys_.erase(std::remove_if(keys_.begin(), keys_.end(), isSustained), keys_.end());
        send(MidiEvent::Controller, MidiController::AllNotesOff, 0);  // their note-offs may not pass any more
    }
    transposition_ = 12 * stepOf(Octave) + stepOf(Transpose);
    const Bend bend{realValue(FineTune) / 100, stepOf(BendRangeUp), stepOf(BendRangeDown)};
    if (std::exchange(bend_, bend) != bend) sendPitchState();

    measuresTime_ = false;
    for (int i = 0; i < conditionCount; ++i) {
        const int first = firstOf(i);
        slots_[i].condition.reset();
        if (!filtering_ || !switchedOn(first + Active)) continue;
        const auto source = static_cast<Source>(stepOf(first + Kind));
        slots_[i].condition.emplace(source, getParameter(first + RangeLow), getParameter(first + RangeHigh),
                                    getParameter(first + FadeLow), getParameter(first + FadeHigh));
        measuresTime_ |= source == Source::PlayingSpeed;
    }
    evaluate();
    triggerByCondition();
}

int NoteFilter::beginSpan(int frames) {
    if (takeChange()) takeSettings();
    if (!measuresTime_) return frames;
    evaluate();
    triggerByCondition();

    // Time alone can make condition A true, in the middle of a block.
    const auto& first = slots_[0].condition;
    if (trigger_ != Trigger::ConditionA || !first || first->source() != Source::PlayingSpeed || lastNote_ < 0)
        return frames;
    const double left = (first->opensAt() - secondsSince(lastPressed_[lastNote_])) * stream_->sampleRate();
    return left > 0 && left < frames ? static_cast<int>(std::ceil(left)) : frames;
}

bool NoteFilter::midiIn(MidiEvent& event) {
    if (takeChange()) takeSettings();
    if (trigger_ == Trigger::ConditionA) drawRandomValues();
    const bool isHit = event.status == MidiEvent::Hit;
    bool taken = true;
    if (isHit && startsNote(event)) hitsOn_.set(event.data1);
    if (!isHit && startsNote(event)) {
        keyDown(asNoteStart(event));
    } else if (!isHit && endsNote(event)) {
        taken = keyUp(event);
    } else {
        if (event.status == MidiEvent::PitchState) {
            pitchState_ = event;
            sendPitchState();
        } else if (!filtering_ || (event.status != MidiEvent::KnobsChanged && event.status != MidiEvent::Reevaluate)) {
            N4MidiPart::midiIn(event);
        }
        if (isController(event)) followController(event);
        evaluate();
    }
    triggerByCondition();
    return taken;
}

void NoteFilter::keyDown(const MidiEvent& start) {
    const int note = start.data1;
    Stroke stroke{start.data2, {}, 0};
    for (const Key& key : keys_) {
        if (key.isSustained) continue;
        ++stroke.keysBefore;
        stroke.interval = key.note == note ? std::nullopt : std::optional(std::clamp(note - key.note, -24, 24));
    }
    lastNote_ = note;
    lastStroke_ = stroke;
    if (trigger_ == Trigger::NoteOn) drawRandomValues();
    evaluate();
    lastPressed_[note] = now_;

    if (const auto old = std::ranges::find(keys_, note, &Key::note); old != keys_.end()) keys_.erase(old);
    keys_.push_back({start.data1, stroke, now_, start});
    Key& key = keys_.back();
    key.isLetIn = gainOf(key, true) > 0;
    if (!filtering_) {
        MidiEvent transposed = start;
        transposed.transposition += transposition_;
        N4MidiPart::midiIn(transposed);
    } else if (trigger_ == Trigger::NoteOn) {
        play(key, start, stroke.velocity);
    }
}

bool NoteFilter::keyUp(const MidiEvent& event) {
    const bool playsReleases = filtering_ && (trigger_ == Trigger::NoteOff || trigger_ == Trigger::KeyUp);
    lastNote_ = event.data1;
    if (playsReleases) drawRandomValues();
    evaluate();
    if (!filtering_) {
        MidiEvent end = event;
        N4MidiPart::midiIn(end);
    } else if (trigger_ == Trigger::NoteOn || hitsOn_[event.data1]) {
        send(MidiEvent::NoteOff, event.data1, event.data2);
    }
    hitsOn_.reset(event.data1);

    const bool needsKey = filtering_ && trigger_ == Trigger::KeyUp;
    const auto place = std::ranges::find(keys_, event.data1, &Key::note);
    if (place == keys_.end()) return !needsKey;
    Key key = *place;
    keys_.erase(place);
    if (!playsReleases || !key.isLetIn) return !needsKey;
    if (trigger_ == Trigger::NoteOff && sustainPedal_ > 63) {
        key.isSustained = true;
        keys_.push_back(key);
    } else {
        play(key, event.status == MidiEvent::NoteStart ? event : key.start,
             stepOf(NoteOnVelocity) == 1 && event.data2 > 0 ? std::min<int>(event.data2, 127) : key.stroke.velocity);
    }
    return true;
}

void NoteFilter::followController(const MidiEvent& event) {
    if (event.data1 == MidiController::ModWheel) modWheel_ = event.data2;
    if (event.data1 == MidiController::SoftPedal) softPedal_ = event.data2;
    if (event.data1 == MidiController::Sustain) sustainPedal_ = event.data2;
    if (endsAll(event)) {
        keys_.clear();
        hitsOn_.reset();
    }
    if (sustainPedal_ > 63) return;
    for (int i = static_cast<int>(keys_.size()) - 1; i >= 0; --i)
        if (keys_[i].isSustained) keyUp(midiMessage(MidiEvent::NoteOff, keys_[i].note, 0));
}

void NoteFilter::sendPitchState() {
    if (!pitchState_) return;
    MidiEvent event = *pitchState_;
    event.finePitch += bend_.fineTune;
    if (bend_.up > 0) event.data1 = static_cast<std::uint8_t>(bend_.up - 1);
    if (bend_.down > 0) event.data2 = static_cast<std::uint8_t>(bend_.down - 1);
    N4MidiPart::midiIn(event);
}

void NoteFilter::drawRandomValues() {
    for (Slot& slot : slots_)
        if (slot.condition && slot.condition->source() == Source::Random) slot.random = noise_.unit();
}

// Nothing while there is nothing to measure.
std::optional<double> NoteFilter::measure(const Slot& slot, int note, const std::optional<Stroke>& stroke) const {
    using Value = std::optional<double>;
    switch (const Source source = slot.condition->source()) {
        case Source::Key: return note < 0 ? Value() : note;
        case Source::Velocity: return stroke ? stroke->velocity : Value();
        case Source::ModWheel: return modWheel_;
        case Source::SustainPedal: return sustainPedal_;
        case Source::SoftPedal: return softPedal_;
        case Source::PlayingSpeed: return note < 0 ? Value() : std::min(secondsSince(lastPressed_[note]), longestTime);
        case Source::LegatoInterval: return stroke && stroke->interval ? *stroke->interval : Value();
        case Source::HeldNotes: return stroke ? stroke->keysBefore : Value();
        case Source::Random: return slot.random;
        case Source::Keyswitch: {
            const int keyswitch = context() ? static_cast<int>(context()->state.keyswitch) : -1;
            return keyswitch < 0 ? Value() : keyswitch;
        }
        default: {
            const int knob = static_cast<int>(source) - static_cast<int>(Source::FirstKnob);
            return context() ? static_cast<float>(context()->state.knobs[knob]) : Value();
        }
    }
}

void NoteFilter::evaluate() {
    for (int i = 0; i < conditionCount; ++i) {
        Slot& slot = slots_[i];
        if (!slot.condition) continue;
        const auto value = measure(slot, lastNote_, lastStroke_);
        slot.gain = value ? slot.condition->gainAt(*value) : slot.condition->source() == Source::Keyswitch ? 1 : 0;
        if (value) shownValues_[i] = slot.condition->normalised(*value);
    }
}

// Each key of a chord is judged by its own number and stroke, all else as it was evaluated last.
float NoteFilter::gainOf(const Key& key, bool atStart) const {
    const bool drawsAtRelease = trigger_ == Trigger::NoteOff || trigger_ == Trigger::KeyUp;
    float gain = 1;
    for (int i = trigger_ == Trigger::ConditionA ? 1 : 0; i < conditionCount; ++i) {
        const Slot& slot = slots_[i];
        if (!slot.condition || (atStart && drawsAtRelease && slot.condition->source() == Source::Random)) continue;
        if (!belongsToKey(slot.condition->source()))
            gain *= slot.gain;
        else if (const auto value = measure(slot, key.note, key.stroke))
            gain *= slot.condition->gainAt(*value);
        else
            return 0;
    }
    return gain;
}

void NoteFilter::triggerByCondition() {
    const bool isTrue = slots_[0].condition && slots_[0].gain >= 1;
    if (std::exchange(wasTrue_, isTrue) || !isTrue || trigger_ != Trigger::ConditionA) return;
    for (const Key& key : keys_)
        if (key.isLetIn) play(key, key.start, key.stroke.velocity);
}

// `lender` is a NoteStart; it gives gain, pitch and all else that isn't the group's to decide.
void NoteFilter::play(const Key& key, const MidiEvent& lender, int velocity) {
    const double held =
        secondsSince(key.pressedAt) / std::pow(1 - 0.5 * getParameter(HoldTimeKeytrack), (key.note - 60) / 12.0);
    MidiEvent start = lender;
    start.data2 = static_cast<std::uint8_t>(std::max(1 - held / realValue(HoldTimeToVelocity), 0.0) * velocity);
    start.transposition += transposition_;
    start.gain *= gainOf(key, false) * static_cast<float>(std::pow(5, -held / realValue(HoldTimeToLevel)));
    if (trigger_ != Trigger::NoteOn) start.releaseHeld = 1;
    if (start.gain > 0 && start.data2 > 0) N4MidiPart::midiIn(start);
}

}  // namespace Zov::N4::filterGroup
