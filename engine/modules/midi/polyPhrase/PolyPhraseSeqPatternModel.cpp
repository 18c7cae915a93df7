#include "engine/modules/midi/polyPhrase/PolyPhraseSeqPatternModel.h"

#include <algorithm>
#include <cmath>

#include "engine/modules/midi/polyPhrase/PolyPhraseRandomize.h"
#include "engine/modules/midi/polyPhrase/phraseMacros.h"

namespace Zov::N4::polyPhrase {
namespace {

using Model = PolyPhraseSeqPatternModel;

constexpr std::size_t shownSoundingCells = 16;
constexpr const char* categoryNames[] = {"Phrase", "Level", "Cutoff", "Decay", "Pan"};  // from RandPhrase on

int pitchOf(float value) {
    return static_cast<int>(std::clamp(value, 0.0f, 1.0f) * highestPitch + 0.1f);
}

float valueOfPitch(int pitch) {
    return static_cast<float>(pitch) / highestPitch;
}

}  // namespace

bool Model::followPart() {
    const int slot = part_.currentPattern();
    return !edits_.drag() && std::exchange(slot_, slot) != slot;
}

std::vector<PatternCell> Model::buildCells() {
    std::vector<PatternCell> cells;
    for (const Note& note : pattern().notes)
        cells.push_back({note.start,
                         note.length,
                         note.has(Note::Muted) ? 2 : 1,
                         {valueOfPitch(note.pitch), note.velocity, valueOfPitch(part_.playedPitch(note.pitch)),
                          note.cutoff, note.decay, note.pan}});
    return cells;
}

LaneInfo Model::laneInfo(int) {
    return {.beat = 1.0f / 256, .step = 1.0f / 256, .loopStart = pattern().loop.start, .loopEnd = pattern().loop.end};
}

int Model::valueTypeIndex(int type) {
    constexpr int places[] = {0, 2, 1, 3, 4, 5};
    return type >= Pitch && type <= Pan ? places[type] : -1;
}

std::vector<int> Model::soundingCells() {
    std::vector<int> cells;
    if (slot_ != part_.currentPattern()) return cells;
    const SoundingNotes& sounding = part_.soundingNotes();
    for (int i = 0; i < sounding.count() && cells.size() < shownSoundingCells; ++i)
        if (const int place = sounding[i].place; pattern().has(place)) cells.push_back(place);
    return cells;
}

template <typename Change>
int Model::changeNote(int index, Change change) {
    if (!pattern().has(index)) return -1;
    edits_.edit(slot_, [&](PolyPhrase& phrase) { change(phrase.notes[index]); });
    return index;
}

template <typename Change>
int Model::placeNote(int index, Change change) {
    if (!pattern().has(index)) return -1;
    return edits_.edit(slot_, [&](PolyPhrase& phrase) {
        change(phrase.notes[index]);
        return makeRoom(phrase, index);
    });
}

int Model::makeRoom(PolyPhrase& phrase, int index) {
    if (!edits_.drag()) return phrase.tidy(index);
    phrase.notes[index].flags |= Note::Edited;
    return index;
}

// A note that is pushed out at the end stays on the last line of the grid.
float Model::limitedStart(float start) const {
    return start < longestPhrase ? std::max(start, 0.0f) : static_cast<float>(longestPhrase - part_.grid());
}

int Model::setCellValue(int, int index, int type, float value) {
    edits_.endSeries();
    if (std::isnan(value) || type == PlayedPitch || valueTypeIndex(type) < 0) return index;
    if (type == Pitch) return placeNote(index, [&](Note& note) { note.pitch = pitchOf(value); });
    constexpr float Note::*fields[] = {&Note::velocity, &Note::cutoff, &Note::decay, &Note::pan};
    return changeNote(index, [&](Note& note) { note.*fields[type - Level] = std::clamp(value, 0.0f, 1.0f); });
}

bool Model::setCellFlag(int, int index, int kind, bool on) {
    edits_.endSeries();
    if (kind == muteFlag)
        changeNote(index, [on](Note& note) { note.flags = on ? note.flags | Note::Muted : note.flags & ~Note::Muted; });
    return true;
}

int Model::setCellLength(int, int index, float length) {
    if (std::isnan(length)) return index;
    return placeNote(index, [&](Note& note) {
        length = std::min(length, longestPhrase - note.start);
        if (length >= part_.grid() - slack) note.length = length;
    });
}

int Model::setCellStart(int, int index, float start) {
    return std::isnan(start) ? index : placeNote(index, [&](Note& note) { note.start = limitedStart(start); });
}

int Model::moveCell(int, int index, float start, int skip, float value) {
    edits_.endSeries();
    if (skip || std::isnan(start) || std::isnan(value)) return index;
    return placeNote(index, [&](Note& note) {
        note.start = limitedStart(start);
        note.pitch = pitchOf(value);
    });
}

int Model::deleteCell(int, int index) {
    if (pattern().has(index))
        edits_.edit(slot_, [index](PolyPhrase& phrase) { phrase.notes.erase(phrase.notes.begin() + index); });
    return -1;
}

int Model::addCell(int, float start, int note) {
    edits_.endSeries();
    if (std::isnan(start)) return -1;
    if (pattern().count() == PolyPhrase::capacity) return 0;
    return edits_.edit(slot_, [&](PolyPhrase& phrase) {
        phrase.notes.push_back({limitedStart(start), static_cast<float>(part_.grid()),
                                std::clamp(note, 0, highestPitch), part_.defaultVelocity()});
        return makeRoom(phrase, phrase.count() - 1);
    });
}

void Model::editState(int operation) {
    EditedPatternModel::editState(operation);
    if (operation == CommitDrag) edits_.edit(slot_, [](PolyPhrase& phrase) { phrase.tidy(); });
}

std::vector<MacroActionEntry> Model::getMacroActions() {
    return {{"Quantize phrase as grid", Quantize},
            {"Fix event length as grid", FixLengths},
            {"Move 1 octave up", OctaveUp},
            {"Move 1 octave down", OctaveDown},
            {"Transpose events to minor triad", MinorTriad},
            {"Transpose events to major triad", MajorTriad},
            {"Fix phrase as current transposition", FixTransposition},
            {"Copy Phrase to 4 Bars", FourBars}};
}

void Model::executeMacroAction(int id, float) {
    editState(NewStep);
    if (id < Quantize || id > FourBars) return;
    edits_.edit(slot_, [&](PolyPhrase& phrase) { runMacro(static_cast<Macro>(id), phrase); });
}

void Model::runMacro(Macro macro, PolyPhrase& phrase) {
    switch (macro) {
        case Quantize: return quantize(phrase, part_.grid());
        case FixLengths: phrase.tidy(); return;
        case OctaveUp: return changePitches(phrase, [](int pitch) { return pitch + 12; });
        case OctaveDown: return changePitches(phrase, [](int pitch) { return pitch - 12; });
        case MinorTriad: return toTriad(phrase, 3);
        case MajorTriad: return toTriad(phrase, 4);
        case FixTransposition:
            changePitches(phrase, [this](int pitch) { return part_.playedPitch(pitch); });
            return part_.dropTransposition();
        case FourBars: return copyToFourBars(phrase);
    }
}

void Model::randomize() {
    if (pattern().notes.empty()) return;  // a step back through such a series would wipe what is drawn later
    using P = PolyPhrasePlayer;
    const auto isOn = [this](int index) { return part_.getParameter(index) > 0.5f; };
    const RandomizeSettings settings{part_.getParameter(P::RandDepth),
                                     isOn(P::RandPhrase),
                                     isOn(P::RandLevel),
                                     isOn(P::RandFilter),
                                     isOn(P::RandDecay),
                                     isOn(P::RandPan)};
    edits_.randomize(slot_, [&](PolyPhrase& phrase) { randomizePhrase(phrase, settings, noise_); });
}

std::vector<RandomizeCategory> Model::getCategories() {
    std::vector<RandomizeCategory> categories;
    for (int id = 0; id < std::ssize(categoryNames); ++id)
        categories.push_back(
            {categoryNames[id], id, part_.getParameter(PolyPhrasePlayer::RandPhrase + id) > 0.5f ? 1.0f : 0.0f});
    return categories;
}

void Model::setCategoryEnabled(int category, float value) {
    if (category >= 0 && category < std::ssize(categoryNames))
        part_.setParameter(PolyPhrasePlayer::RandPhrase + category, value);
}

}  // namespace Zov::N4::polyPhrase
