#include "engine/modules/midi/polyPhrase/phraseFiles.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "framework/MidiEvent.h"

namespace Zov::N4::polyPhrase {
namespace {

constexpr double lateEnd = 0.01;  // units by which a note-off without velocity may lie behind the loop

bool hasNoteOnStatus(const MidiFileEvent& event) {
    return (event.status & 0xF0) == MidiEvent::NoteOn;
}

// Whole bars; half a unit over a bar line doesn't count.
float loopEndOf(const std::vector<MidiFileEvent>& events) {
    double last = 0;
    for (const MidiFileEvent& event : events) {
        const double limit = longestPhrase + (hasNoteOnStatus(event) && isNoteOff(event) ? lateEnd : 0);
        if ((isNoteOn(event) || isNoteOff(event)) && event.time <= limit) last = std::max(last, event.time);
    }
    return static_cast<float>(std::max(4 * std::ceil((last - 0.5) / 4), 1.0));
}

std::vector<Note> exportedNotes(PolyPhrase phrase) {
    std::erase_if(phrase.notes, [&](const Note& note) {
        return note.has(Note::Muted) || !phrase.loop.contains(note.start) || note.pitch > highestKeyPitch;
    });
    phrase.sort();
    return std::move(phrase.notes);
}

}  // namespace

PolyPhrase importPhrase(const MidiFileReader& file, const std::vector<NoteExtras>& extras, double grid) {
    const std::vector<MidiFileEvent>& events = file.tracks[0];
    const bool hasExtras = std::ranges::count_if(events, hasNoteOnStatus) == std::ssize(extras);
    PolyPhrase phrase{{0, loopEndOf(events)}};
    const double end = phrase.loop.end;

    std::array<std::optional<int>, 128> latest;  // by note number
    std::size_t taken = 0;
    for (const MidiFileEvent& event : events) {
        if (isNoteOn(event)) {
            latest[event.data1].reset();
            if (event.time >= end || phrase.count() == PolyPhrase::capacity) continue;
            const NoteExtras own = hasExtras ? extras[taken++] : NoteExtras{.pan = 0.5f};
            if (event.data1 < noteOfPitch0) continue;
            latest[event.data1] = phrase.count();
            phrase.notes.push_back({.start = static_cast<float>(event.time),
                                    .length = static_cast<float>(grid),
                                    .pitch = event.data1 - noteOfPitch0,
                                    .velocity = event.data2 / 127.0f,
                                    .pan = std::clamp(own.pan, 0.0f, 1.0f),
                                    .cutoff = std::clamp(own.filter, 0.0f, 1.0f),
                                    .decay = std::clamp(own.decay, 0.0f, 1.0f)});
        } else if (isNoteOff(event) && latest[event.data1]) {
            const bool closesLoop = event.data2 == 0 && event.time >= end && event.time <= end + lateEnd;
            const double time = closesLoop ? end - 0.001 : event.time;
            Note& note = phrase.notes[*latest[event.data1]];
            if (time <= end) note.length = static_cast<float>(std::max(time - note.start, 0.0));
        }
    }
    phrase.tidy();
    return phrase;
}

Image exportPhrase(const PolyPhrase& phrase, double tempo) {
    struct Message {
        long tick;
        int status, number, velocity;
    };
    // In ticks, so that a note which ends as the next one begins does so whatever rounding has made of the two.
    const auto tickOf = [](double time) { return std::lround(time * MidiFileWriter::ticksPerQuarter); };
    std::vector<Message> messages;
    for (const Note& note : exportedNotes(phrase)) {
        const int number = noteOfPitch0 + note.pitch;
        messages.push_back(
            {tickOf(note.start), MidiEvent::NoteOn, number, std::max(static_cast<int>(127 * note.velocity), 1)});
        messages.push_back({tickOf(note.end()), MidiEvent::NoteOff, number, 0});
    }
    if (messages.empty()) return {};
    std::ranges::stable_sort(messages, {}, &Message::tick);

    MidiFileWriter writer = beginSequenceFile("PhraseSequencer exported MIDI", tempo);
    long written = 0;
    for (const Message& message : messages) {
        writer.advance(static_cast<double>(message.tick - written) / MidiFileWriter::ticksPerQuarter);
        writer.writeEvent(message.status, message.number, message.velocity);
        written = message.tick;
    }
    return finishSequenceFile(writer);
}

std::vector<NoteExtras> collectNoteExtras(const PolyPhrase& phrase, double grid) {
    std::vector<NoteExtras> extras;
    for (const Note& note : exportedNotes(phrase))
        extras.push_back(
            {.decay = note.decay, .filter = note.cutoff, .pan = note.pan, .grid = static_cast<float>(grid)});
    return extras;
}

}  // namespace Zov::N4::polyPhrase
