#include "engine/modules/midi/chords/chordModels.h"

#include <algorithm>
#include <cmath>

#include "engine/modules/midi/chords/ChordSeqRandomize.h"

namespace Zov::N4::chords {
namespace {

enum Value { Class, Velocity, Strum };
enum Macro { CopyToFourBars, CopyBar, PasteBar };
constexpr int muteFlag = 2;
constexpr int categoryCount = 3;

std::uint8_t stepsOf(float value, int last, float rounding) {
    return static_cast<std::uint8_t>(value > 0 ? std::min(value, 1.0f) * static_cast<float>(last) + rounding : 0);
}

std::uint8_t codeOfValue(float value) {
    return codeOfClass(stepsOf(value, 127, 0.1f));
}

}  // namespace

void ChordSeqPatternModel::followPart() {
    if (edits_.drag() || slot_ == part_.currentPattern()) return;
    slot_ = part_.currentPattern();
    contentChanged();
}

LaneInfo ChordSeqPatternModel::laneInfo(int) {
    return {.beat = 1, .step = 0.25f, .loopStart = pattern().loop.start, .loopEnd = pattern().loop.end};
}

int ChordSeqPatternModel::valueTypeIndex(int type) {
    return type == 0 ? Class : type == 2 ? Velocity : type == 6 ? Strum : -1;
}

std::vector<PatternCell> ChordSeqPatternModel::buildCells() {
    std::vector<PatternCell> cells;
    for (const Step& step : pattern().steps)
        cells.push_back(
            {step.start,
             step.end - step.start,
             1 + step.isMuted(),
             {static_cast<float>(classOfCode(step.code)) / 127, step.velocity / 127.0f, step.strum * 0.5f}});
    return cells;
}

std::vector<int> ChordSeqPatternModel::soundingCells() {
    std::vector<int> cells;
    const float position = slot_ == part_.currentPattern() ? part_.playPosition() : -1;
    for (int i = 0; i < pattern().count(); ++i)
        if (const Step& step = pattern().steps[i];
            !step.isMuted() && step.start <= position && position < step.end + 0.01 * part_.speed())
            cells.push_back(i);
    return cells;
}

template <typename Change>
void ChordSeqPatternModel::editStep(int index, Change change) {
    edits_.endSeries();
    if (pattern().has(index)) edits_.edit(slot_, change);
}

int ChordSeqPatternModel::setCellValue(int, int index, int type, float value) {
    editStep(index, [&](ChordPattern& edited) {
        Step& step = edited.steps[index];
        if (type == Velocity) step.velocity = stepsOf(value, 127, 0.1f);
        if (type == Strum) step.strum = stepsOf(value, 2, 0.5f);
        if (type == Class && step.code != codeOfValue(value))
            index = edited.moveStep(index, step.start, codeOfValue(value));
    });
    return index;
}

bool ChordSeqPatternModel::setCellFlag(int, int index, int kind, bool on) {
    editStep(kind == muteFlag ? index : -1, [&](ChordPattern& edited) {
        std::uint32_t& flags = edited.steps[index].flags;
        flags = on ? flags | Step::muted : flags & ~Step::muted;
    });
    return true;
}

int ChordSeqPatternModel::setCellLength(int, int index, float length) {
    editStep(index, [&](ChordPattern& edited) { edited.setLength(index, length); });
    return index;
}

int ChordSeqPatternModel::moveCell(int, int index, float start, int skip, float value) {
    editStep(skip ? -1 : index, [&](ChordPattern& edited) { edited.moveStep(index, start, codeOfValue(value)); });
    return skip ? index : 0;
}

int ChordSeqPatternModel::deleteCell(int, int index) {
    editStep(index, [&](ChordPattern& edited) { edited.steps.erase(edited.steps.begin() + index); });
    return -1;
}

int ChordSeqPatternModel::addCell(int, float start, int stepClass) {
    const std::uint8_t velocity = stepsOf(part_.defaultVelocity(), 127, 0.5f);
    return edits_.edit(
        slot_, [&](ChordPattern& edited) { return edited.insertStep(start, codeOfClass(stepClass), velocity); });
}

std::vector<MacroActionEntry> ChordSeqPatternModel::getMacroActions() {
    return {{"Copy phrase to 4 bars", CopyToFourBars}, {"Copy bar", CopyBar}, {"Paste bar", PasteBar}};
}

void ChordSeqPatternModel::executeMacroAction(int id, float value) {
    edits_.newGesture();
    edits_.endSeries();
    const int bar = std::abs(value) < ChordPattern::lastTime ? static_cast<int>(value + 0.1f) : -1;
    if (id == CopyToFourBars) edits_.edit(slot_, [](ChordPattern& edited) { edited.copyToFourBars(); });
    if (id == CopyBar) copiedBar_ = pattern().copyBar(bar);
    if (id == PasteBar) edits_.edit(slot_, [&](ChordPattern& edited) { edited.pasteBar(bar, copiedBar_); });
}

void ChordSeqPatternModel::revertPattern() {
    edits_.edit(slot_, [this](ChordPattern& edited) { edited = edits_.loaded(slot_); });
}

void ChordSeqPatternModel::randomize() {
    const ChordSeqRandomize generator{part_.getParameter(ChordPlayer::RandDepth), isOn(ChordPlayer::RandArpeggio),
                                      isOn(ChordPlayer::RandVelocity), isOn(ChordPlayer::RandStrum)};
    edits_.randomize(slot_, [&](ChordPattern& edited) { generator.apply(edited, noise_); });
}

void ChordSeqPatternModel::stepRandomize(bool redo) {
    if (getRandomizeSteps(redo) == 0) return;
    edits_.stepRandomize(slot_, redo);
    if (pattern().steps.empty()) edits_.stepRandomize(slot_, !redo);
}

std::vector<RandomizeCategory> ChordSeqPatternModel::getCategories() {
    constexpr const char* names[categoryCount] = {"Arpeggio", "Velo", "Strum Type"};
    std::vector<RandomizeCategory> categories;
    for (int id = 0; id < categoryCount; ++id)
        categories.push_back({names[id], id, isOn(ChordPlayer::RandArpeggio + id) ? 1.0f : 0.0f});
    return categories;
}

void ChordSeqPatternModel::setCategoryEnabled(int category, float value) {
    if (category >= 0 && category < categoryCount) part_.setParameter(ChordPlayer::RandArpeggio + category, value);
}

void ChordSeqMultiPatternModel::copyPattern(int slot) {
    if (isPatternSlot(slot)) copied_ = edits_[slot];
}

void ChordSeqMultiPatternModel::pastePattern(int slot) {
    if (isPatternSlot(slot)) edits_.replace(slot, copied_);
}

void ChordSeqMultiPatternModel::clearPattern(int slot) {
    if (isPatternSlot(slot)) edits_.replace(slot, {edits_[slot].loop});
}

const void* ChordSeqMultiPatternModel::exportMidiFile(int slot, int* length) {
    exported_ = isPatternSlot(slot) ? exportPattern(edits_[slot], part_.performance()) : Image();
    return answer(exported_, *length);
}

}  // namespace Zov::N4::chords
