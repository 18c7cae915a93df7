#include "engine/modules/midi/polyPhrase/PolyPhraseSeqMultiPatternModel.h"

#include <algorithm>
#include <cmath>

#include "engine/modules/midi/polyPhrase/phraseFiles.h"

namespace Zov::N4::polyPhrase {

using Model = PolyPhraseSeqMultiPatternModel;

void Model::selectPattern(int index, int) {
    if (isPatternSlot(index)) part_.requestPad(index);
}

void Model::copyPattern(int index) {
    if (isPatternSlot(index)) clipboard_ = phrases_[index];
}

void Model::pastePattern(int index) {
    if (isPatternSlot(index) && !clipboard_.notes.empty()) phrases_.replace(index, clipboard_);
}

void Model::clearPattern(int index) {
    if (!isPatternSlot(index)) return;
    if (part_.isRunning()) part_.requestStop();
    phrases_.replace(index, {phrases_[index].loop});
}

bool Model::import(int slot, const std::optional<MidiFileReader>& file) {
    if (!file || slot >= patternSlots) return false;
    const PolyPhrase phrase = polyPhrase::importPhrase(*file, std::exchange(extras_, {}), part_.grid());
    if (phrase.notes.empty()) return false;
    for (int target = 0; target < patternSlots; ++target)
        if (slot < 0 || target == slot) phrases_.load(target, phrase);
    return true;
}

bool Model::importMidiData(int slot, const void* image, int length) {
    return import(slot, readSequenceFile(imageOf(image, length)));
}

bool Model::importMidiFile(int slot, const char* path) {
    return path && import(slot, loadSequenceFile(path));
}

void Model::setNoteAttributes(const void* records, int length) {
    extras_ = readNoteExtras(imageOf(records, length));
}

const void* Model::exportMidiFile(int slot, int* length) {
    if (!isPatternSlot(slot)) return noAnswer(*length);
    return answer(exported_ = exportPhrase(phrases_[slot], part_.tempo()), *length);
}

const void* Model::getNoteAttributes(int slot, int* length) {
    if (!isPatternSlot(slot)) return noAnswer(*length);
    return answer(extras_ = collectNoteExtras(phrases_[slot], part_.grid()), *length);
}

bool Model::importPhrase(int slot, const void* record, int length, const char* name, int transpose, float levelScale) {
    std::optional<PolyPhrase> phrase = PolyPhrase::read(imageOf(record, length));
    if (!isPatternSlot(slot) || !phrase || phrase->notes.empty() || !std::isfinite(levelScale)) return false;
    if (!names[slot].set(name, name ? static_cast<int>(std::strlen(name)) : 0)) return false;
    for (Note& note : phrase->notes) {
        note.pitch = ontoKeys(std::int64_t{note.pitch} + transpose);
        note.velocity = std::clamp(note.velocity * levelScale, 0.0f, 1.0f);
    }
    phrases_.load(slot, *phrase);
    return true;
}

}  // namespace Zov::N4::polyPhrase
