#include "engine/patterns/MidiPhrase.h"

#include <algorithm>
#include <cmath>

#include "engine/patterns/groove.h"
#include "engine/patterns/sequenceFile.h"
#include "framework/log.h"

namespace Zov::N4 {

bool MidiPhrase::load(ImageView image, unsigned kinds) {
    const auto file = readSequenceFile(image);
    auto events = std::make_unique<Events>();
    events->version = events_.current()->version + 1;
    if (file)
        for (const MidiFileEvent& event : file->tracks[0]) {
            const std::uint8_t status = isNoteOn(event)    ? MidiEvent::NoteStart
                                        : isNoteOff(event) ? MidiEvent::NoteOff
                                                           : event.status & 0xF0;
            const unsigned kind = isNoteOn(event) || isNoteOff(event) ? Notes
                                  : status == MidiEvent::Controller   ? Controllers
                                  : status == MidiEvent::PitchBend    ? Bends
                                                                      : 0u;
            if (kinds & kind) events->list.push_back({event.time, status, event.data1, event.data2});
        }
    if (events->list.empty() && !image.empty()) return false;
    debugPrint(DebugMask::Sequencers, "eveNum = %d", static_cast<int>(events->list.size()));
    image_ = Image(image.begin(), image.end());
    events_.publish(std::move(events));
    return true;
}

bool MidiPhrases::setData(int key, const void* bytes, int length) {
    if (!hasKey(key)) return false;
    const int slot = key - firstKey_;
    if (slot >= patternSlots) return phrases_[slot - patternSlots].name.set(bytes, length);
    return phrases_[slot].load(imageOf(bytes, length), kinds_);
}

const void* MidiPhrases::getData(int key, int& length) const {
    if (!hasKey(key)) return noAnswer(length);
    const int slot = key - firstKey_;
    return slot >= patternSlots ? phrases_[slot - patternSlots].name.get(length)
                                : answer(phrases_[slot].image(), length);
}

double MidiPhraseCursor::length(const PhraseClock& clock) const {
    return (std::floor(lastTime_ / clock.barLength()) + 1) * clock.barLength();
}

bool MidiPhraseCursor::seek(const MidiPhrase& phrase, double position, const PhraseClock& clock, int frame) {
    const RtPublished<MidiPhrase::Events>::Reader events(phrase.events_);
    phrase_ = &phrase;
    version_ = events->version;
    lastTime_ = events->list.empty() ? 0 : events->list.back().time;
    position_ = foldInto(position, length(clock));
    next_ =
        std::ranges::upper_bound(events->list, position_ - 0.001, {}, &MidiPhrase::Event::time) - events->list.begin();
    if (next_ == events->list.size()) {
        next_ = 0;
        position_ -= length(clock);
    }
    position_ -= frame * clock.unitsPerSample();
    return !events->list.empty();
}

double MidiPhraseCursor::position(const PhraseClock& clock, int frame) const {
    const double tolerance = 0.01 * clock.unitsPerSample();  // right at its end a pass is the next one
    return std::max(foldInto(position_ + frame * clock.unitsPerSample() + tolerance, length(clock)) - tolerance, 0.0);
}

bool MidiPhraseCursor::isStale() const {
    return phrase_ && RtPublished<MidiPhrase::Events>::Reader(phrase_->events_)->version != version_;
}

std::optional<int> MidiPhraseCursor::nextFrame(const PhraseClock& clock, int frame, double swingPeriod,
                                               double swingDepth) const {
    if (!phrase_) return {};
    const RtPublished<MidiPhrase::Events>::Reader events(phrase_->events_);
    if (events->version != version_ || events->list.empty()) return {};
    const double time = events->list[next_].time;
    // A pass may end on an off-beat: the swing ends there too, for the next pass waits for the last event.
    const double swing = std::min(wrapPosition(time, swingPeriod), (length(clock) - time) / 3);
    return std::max(frame, clock.framesOf(time + swing * swingDepth - position_));
}

std::optional<MidiEvent> MidiPhraseCursor::takeNext(const PhraseClock& clock) {
    if (!phrase_) return {};
    const RtPublished<MidiPhrase::Events>::Reader events(phrase_->events_);
    if (events->version != version_ || events->list.empty()) return {};
    const MidiPhrase::Event& next = events->list[next_];
    if (++next_ == events->list.size()) {
        next_ = 0;
        position_ -= length(clock);
    }
    MidiEvent event = midiMessage(next.status, next.data1, next.data2);
    if (next.status == MidiEvent::NoteStart) event.gain = 1;
    if (next.status == MidiEvent::PitchBend) {
        const float bend = static_cast<float>(next.data1 + 128 * (next.data2 - 64));
        event = midiMessage(MidiEvent::PitchState, 12, 12);
        event.pitch = bend > 0 ? std::min(bend / 8064, 1.0f) : bend / 8192;  // 8064: the top of a wheel with 7 bits
    }
    return event;
}

bool MidiPhraseCursor::keep(std::uint8_t written, int number, int key) {
    if (number < 0 || number > 127) return false;
    const auto isSame = [&](const Sounding& note) {
        return note.written == written && note.number == number && note.key == key;
    };
    if (std::any_of(sounding_.begin(), sounding_.begin() + soundingCount_, isSame)) return true;
    if (soundingCount_ == static_cast<int>(sounding_.size())) return false;
    sounding_[soundingCount_++] = {written, static_cast<std::uint8_t>(number), static_cast<std::int16_t>(key)};
    return true;
}

}  // namespace Zov::N4
