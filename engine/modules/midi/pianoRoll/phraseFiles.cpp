#include "engine/modules/midi/pianoRoll/phraseFiles.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <utility>

#include "engine/patterns/groove.h"
#include "framework/MidiEvent.h"

namespace Zov::N4::pianoRoll {
namespace {

double distanceToGrid(double time, double grid) {
    return std::abs(time - onGrid(time, grid));
}

bool hasTripletFeel(const std::vector<double>& times) {
    int votes = 0;
    for (const double time : times)
        if (distanceToGrid(time, 0.5) > 0.1)
            votes += distanceToGrid(time, 1.0 / 6) < distanceToGrid(time, 0.125) ? 1 : -1;
    return votes > 0;
}

std::optional<double> gridOfOwnFile(const std::vector<NoteExtras>& lanes, std::size_t noteOns) {
    if (noteOns > 0 && lanes.size() == noteOns)
        for (const double grid : editGrids)
            if (std::abs(lanes[0].grid - grid) < slack) return grid;
    return {};
}

void restoreLanes(Note& note, const NoteExtras& lanes) {
    note.decay = std::clamp(lanes.decay, 0.0f, 1.0f);
    note.filter = std::clamp(lanes.filter, 0.0f, 1.0f);
    note.pan = std::clamp(lanes.pan, -1.0f, 1.0f);
    note.set(Note::Glide, lanes.glide > 0);
}

// The overlap rule for all of them, which come in order of time: the later note counts.
std::vector<Note> oneVoiceOf(const std::vector<Note>& notes, double editGrid) {
    std::vector<Note> voice;  // from the last to the first
    for (auto note = notes.rbegin(); note != notes.rend(); ++note) {
        Note cut = *note;
        if (!voice.empty() && cut.end() > voice.back().start + slack) {
            cut.length = voice.back().start - cut.start;
            if (cut.length < editGrid - slack) continue;
        }
        voice.push_back(cut);
    }
    std::ranges::reverse(voice);
    return voice;
}

std::vector<Note> exportedNotes(const Phrase& phrase) {
    std::vector<Note> notes;
    for (const Note& note : phrase.notes)
        if (!note.has(Note::Muted) && phrase.loop.contains(note.start) && note.pitch + 48 <= 127) notes.push_back(note);
    return notes;
}

}  // namespace

Phrase importPhrase(const MidiFileReader& file, const std::vector<NoteExtras>& lanes, double editGrid,
                    double barLength) {
    std::vector<double> times;  // of all note-ons, those without velocity too
    for (const MidiFileEvent& event : file.tracks[0])
        if ((event.status & 0xF0) == MidiEvent::NoteOn) times.push_back(event.time);
    const std::optional<double> ownGrid = gridOfOwnFile(lanes, times.size());
    const double grid = ownGrid.value_or(hasTripletFeel(times) ? 1.0 / 6 : 0.125);
    const double first = ownGrid || times.empty() ? 0 : onGrid(times.front(), grid);  // an early one begins its bar
    const double origin = std::floor(first / barLength + slack) * barLength;

    // A bar also counts when a long last note sounds in it.
    int lastKey = -1;  // while it is down
    double lastEnd = 0;
    for (const MidiFileEvent& event : file.tracks[0])
        if (isNoteOn(event)) {
            lastKey = event.data1;
        } else if (isNoteOff(event) && event.data1 == lastKey) {
            lastKey = -1;
            lastEnd = event.time - origin;
        }
    double last = times.empty() ? 0 : times.back() - origin;
    const double barEnd = 4 * std::floor(onGrid(last, grid) / 4 + slack) + 4;
    const double filledBarsEnd = 4 * std::floor((lastEnd + 0.5) / 4);
    last = std::max(last, std::min(lastEnd, std::max(barEnd, filledBarsEnd)));

    Phrase phrase;
    phrase.loop = loopAround(last);
    std::vector<Note> notes;
    std::array<std::optional<std::size_t>, 128> open;  // by key
    std::size_t taken = 0;
    for (const MidiFileEvent& event : file.tracks[0]) {
        const auto time = static_cast<float>(onGrid(event.time - origin, grid));
        if (isNoteOn(event)) {
            Note note{.start = time,
                      .length = static_cast<float>(editGrid),
                      .pitch = event.data1 - 48,
                      .velocity = static_cast<float>(event.data2) / 127};
            if (ownGrid) restoreLanes(note, lanes[taken++]);
            if (time >= phrase.loop.end) continue;
            open[event.data1] = notes.size();
            notes.push_back(note);
        } else if (isNoteOff(event) && open[event.data1]) {
            Note& note = notes[*std::exchange(open[event.data1], {})];
            note.length = std::min(time, phrase.loop.end) - note.start;
        }
    }

    std::erase_if(notes, [grid](const Note& note) { return note.length < grid / 2; });
    notes = oneVoiceOf(notes, editGrid);
    phrase.notes.assign(notes.begin(), notes.begin() + std::min<std::ptrdiff_t>(std::ssize(notes), Phrase::capacity));
    return phrase;
}

Image exportPhrase(const Phrase& phrase, double tempo) {
    const std::vector<Note> notes = exportedNotes(phrase);
    if (notes.empty()) return {};
    MidiFileWriter writer = beginSequenceFile("PhraseSequencer exported MIDI", tempo);
    double written = 0;  // notes that overlap come one after the other
    for (const Note& note : notes) {
        writer.advance(std::max(note.start - written, 0.0));
        writer.writeEvent(MidiEvent::NoteOn, note.pitch + 48, std::max(static_cast<int>(127 * note.velocity), 1));
        writer.advance(note.length);
        writer.writeEvent(MidiEvent::NoteOff, note.pitch + 48, 0);
        written = note.end();
    }
    return finishSequenceFile(writer);
}

std::vector<NoteExtras> saveLanes(const Phrase& phrase, double editGrid) {
    std::vector<NoteExtras> lanes;
    for (const Note& note : exportedNotes(phrase))
        lanes.push_back({.decay = note.decay,
                         .filter = note.filter,
                         .pan = note.pan,
                         .grid = static_cast<float>(editGrid),
                         .glide = note.has(Note::Glide) ? 1.0f : 0.0f});
    return lanes;
}

}  // namespace Zov::N4::pianoRoll
