#include "engine/modules/midi/polyPhrase/PolyPhrase.h"

#include <algorithm>
#include <cmath>
#include <map>

namespace Zov::N4::polyPhrase {
namespace {

constexpr std::int32_t storedFlags = Note::Muted | Note::Slide;

struct ImageHead {
    std::int32_t count;
    float loopEnd, loopStart;
};

Note limited(Note note) {
    const auto limit = [&note](float Note::*field, float high) {
        note.*field = std::isnan(note.*field) ? Note{}.*field : std::clamp(note.*field, 0.0f, high);
    };
    for (const auto time : {&Note::start, &Note::length}) limit(time, longestPhrase);
    for (const auto value : {&Note::velocity, &Note::pan, &Note::cutoff, &Note::decay}) limit(value, 1);
    if (note.pitch < 0) note.pitch = ontoKeys(note.pitch);
    note.flags &= storedFlags;
    return note;
}

}  // namespace

int ontoKeys(std::int64_t pitch) {
    if (pitch < 0) return static_cast<int>(11 - (11 - pitch) % 12);
    constexpr int topOctave = highestKeyPitch - 11;
    return static_cast<int>(pitch > highestKeyPitch ? topOctave + (pitch - topOctave) % 12 : pitch);
}

std::optional<PolyPhrase> PolyPhrase::read(ImageView image) {
    ImageHead head;
    if (!takeFrom(image, head) || head.count < 0 || head.count > capacity) return {};
    if (!image.empty() && image.size() < sizeof(Note)) return {};
    const bool isLoop = head.loopStart >= 0 && head.loopEnd <= longestPhrase && head.loopEnd - head.loopStart >= 1;
    PolyPhrase phrase{isLoop ? Loop{head.loopStart, head.loopEnd} : Loop{0, 4}};
    for (int i = 0; i < head.count; ++i) {
        Note note;
        if (!takeFrom(image, note)) return {};
        if (note.pitch <= highestPitch) phrase.notes.push_back(limited(note));
    }
    phrase.sort();
    return phrase;
}

Image PolyPhrase::image() const {
    PolyPhrase stored = *this;
    stored.sort();
    Image image;
    appendTo(image, ImageHead{count(), loop.end, loop.start});
    for (Note& note : stored.notes) {
        note.flags &= storedFlags;
        appendTo(image, note);
    }
    return image;
}

int PolyPhrase::find(float start, int pitch) const {
    const auto isIt = [=](const Note& note) { return note.start == start && note.pitch == pitch; };
    const auto found = std::ranges::find_if(notes, isIt);
    return found == notes.end() ? -1 : static_cast<int>(found - notes.begin());
}

void PolyPhrase::sort() {
    std::ranges::stable_sort(notes, {}, &Note::start);
}

int PolyPhrase::tidy(int edited) {
    constexpr std::int32_t followed = 0x100, removed = 0x200;
    if (has(edited)) notes[edited].flags |= Note::Edited | followed;
    sort();

    std::map<int, Note*> latest;  // by pitch; those before it have ended when it starts
    for (Note& note : notes) {
        Note*& before = latest[note.pitch];
        const bool together = before && note.start < before->start + slack;
        const bool within = before && note.start < before->end() - slack;
        if ((together || within) && (!note.has(Note::Edited) || (together && (before->flags & followed)))) {
            note.flags |= removed;
            continue;
        }
        if (together)
            before->flags |= removed;
        else if (within)
            before->length = note.start - before->start;
        before = &note;
    }
    std::erase_if(notes, [](const Note& note) { return (note.flags & removed) || note.start >= longestPhrase; });

    edited = -1;
    for (int i = 0; i < count(); ++i) {
        if (notes[i].flags & followed) edited = i;
        notes[i].flags &= storedFlags;
        notes[i].length = std::min(notes[i].length, longestPhrase - notes[i].start);
    }
    return edited;
}

}  // namespace Zov::N4::polyPhrase
