#include "engine/modules/midi/pianoRoll/MonoPianoRollPhrase.h"

#include <algorithm>
#include <cmath>

namespace Zov::N4::pianoRoll {
namespace {

struct ImageHead {
    std::int32_t count;
    float loopEnd, loopStart;
};

bool limit(float& value, float low, float high) {
    const bool isFinite = std::isfinite(value);
    value = std::clamp(value, low, high);
    return isFinite;
}

// Answers where the note with the index `own` is afterwards.
int makeRoomFor(const Note note, int own, Phrase& phrase, double grid) {
    for (int i = phrase.count() - 1; i >= 0; --i) {
        Note& other = phrase.notes[i];
        const bool isBefore = other.start < note.start;
        if (i == own || (isBefore ? other.end() <= note.start + slack : note.end() <= other.start + slack)) continue;
        if (isBefore && note.start - other.start >= grid - slack) {
            other.length = note.start - other.start;
        } else {
            phrase.notes.erase(phrase.notes.begin() + i);
            own -= i < own;
        }
    }
    return own;
}

}  // namespace

Loop loopAround(double length) {
    return {0, static_cast<float>(4 * std::clamp(std::ceil((length - 0.5) / 4), 1.0, 4.0))};
}

std::optional<Phrase> Phrase::read(ImageView image) {
    ImageHead head;
    if (!takeFrom(image, head) || head.count < 0 || image.size() > capacity * sizeof(Note)) return {};
    if (!(head.loopStart >= 0 && head.loopEnd <= longestPhrase && head.loopEnd - head.loopStart >= 1 - slack))
        return {};
    Phrase phrase;
    phrase.loop = {head.loopStart, head.loopEnd};
    for (Note note; phrase.count() < head.count; phrase.notes.push_back(note)) {
        if (!takeFrom(image, note) || !limit(note.start, 0, longestPhrase) || !limit(note.length, 0, longestPhrase) ||
            !limit(note.velocity, 0, 1) || !limit(note.pan, -1, 1) || !limit(note.filter, 0, 1) ||
            !limit(note.decay, 0, 1))
            return {};
        note.pitch = std::clamp(note.pitch, lowestPitch, highestPitch);
        note.flags &= Note::Muted | Note::Glide;
    }
    std::stable_sort(phrase.notes.begin(), phrase.notes.end(), [](auto& a, auto& b) { return a.start < b.start; });
    return phrase;
}

Image Phrase::image() const {
    Image image;
    appendTo(image, ImageHead{count(), loop.end, loop.start});
    for (Note note : notes) {
        note.set(Note::BeingRecorded, false);
        appendTo(image, note);
    }
    return image;
}

int Phrase::lowest() const {
    int lowest = highestPitch;
    for (const Note& note : notes) lowest = std::min(lowest, note.pitch);
    return lowest;
}

int Phrase::resolveOverlaps(int index, double grid) {
    return makeRoomFor(notes[index], index, *this, grid);
}

int Phrase::insert(Note note, double grid) {
    if (note.start < 0 || note.start >= longestPhrase) return -1;
    note.pitch = std::clamp(note.pitch, lowestPitch, highestPitch);
    Phrase changed = *this;
    makeRoomFor(note, -1, changed, grid);
    if (changed.count() == capacity) return -1;
    notes = changed.notes;
    const auto later = std::find_if(notes.begin(), notes.end(), [&](auto& other) { return other.start > note.start; });
    return static_cast<int>(notes.insert(later, note) - notes.begin());
}

}  // namespace Zov::N4::pianoRoll
