// The parts of a patch: how they come, go and keep their values.
#include <algorithm>
#include <cmath>
#include <utility>

#include "engine/core/N4Patch.h"
#include "engine/core/N4Voice.h"

namespace Zov::N4 {

int N4Patch::partCount() const {
    return static_cast<int>(TreeReader(tree_)->entries.size());
}

kxDSP* N4Patch::part(int index) const {
    const TreeReader tree(tree_);
    return index >= 0 && index < static_cast<int>(tree->entries.size()) ? tree->entries[index].record->module : nullptr;
}

int N4Patch::partIndex(const kxDSP* part) const {
    const TreeReader tree(tree_);
    for (int i = 0; part && i < static_cast<int>(tree->entries.size()); ++i)
        if (tree->entries[i].record->module == part) return i;
    return -1;
}

const void* N4Patch::askParentPart(const kxDSP* part, int key, int& length) const {
    const TreeReader tree(tree_);
    const int index = partIndex(part);
    for (int i = index - 1; i >= 0; --i) {
        const PartEntry& entry = tree->entries[i];
        if (i + entry.below < index || !entry.record->module) continue;
        if (const void* answer = entry.record->module->getData(key, length)) return answer;
    }
    length = 0;
    return nullptr;
}

std::unique_ptr<N4Patch::Tree> N4Patch::copyTree() const {
    const Tree& old = *tree_.current();
    auto tree = std::make_unique<Tree>();
    tree->records = old.records;
    tree->entries = old.entries;
    tree->assignments = old.assignments;
    return tree;
}

int N4Patch::insertPart(int index, const XmlElement& element, std::string* message) {
    if (!element.is("N4Part")) return -1;
    const std::lock_guard lock(edit_);
    const auto record = createPart(element, message);
    auto tree = copyTree();
    index = std::clamp(index, 0, static_cast<int>(tree->entries.size()));
    for (int i = 0; i < index; ++i)
        if (i + tree->entries[i].below >= index) ++tree->entries[i].below;
    tree->records.insert(tree->records.begin() + index, record);
    tree->entries.insert(tree->entries.begin() + index, PartEntry{record.get(), 0});
    publish(std::move(tree));
    return index;
}

bool N4Patch::removePart(int index) {
    const std::lock_guard lock(edit_);
    auto tree = copyTree();
    if (index < 0 || index >= static_cast<int>(tree->entries.size())) return false;
    const int count = tree->entries[index].below + 1;
    for (int i = 0; i < index; ++i)
        if (i + tree->entries[i].below >= index) tree->entries[i].below -= count;
    tree->records.erase(tree->records.begin() + index, tree->records.begin() + index + count);
    tree->entries.erase(tree->entries.begin() + index, tree->entries.begin() + index + count);
    publish(std::move(tree));
    return true;
}

void N4Patch::publish(std::unique_ptr<Tree> tree) {
    const auto isIn = [](const Tree& other, const PartRecord* record) {
        return !record || std::any_of(other.entries.begin(), other.entries.end(),
                                      [record](const PartEntry& entry) { return entry.record == record; });
    };
    collectGarbage();
    for (const auto& record : tree_.current()->records)
        if (!isIn(*tree, record.get())) {
            if (record->module) record->module->setNodeName("");  // no path leads there any more
            if (record->voices) leaving_.push_back(record);
        }
    for (const auto& record : leaving_) tree->leaving.push_back(record.get());
    std::erase_if(tree->assignments, [&](const auto& assignment) { return !isIn(*tree, assignment->record); });
    makeRoomForFades(*tree);
    updateSolo(*tree);
    // From the last to the first: a running group may call a new part as soon as it sees it, so that part knows its own
    // children by then.
    for (auto entry = tree->entries.rbegin(); entry != tree->entries.rend(); ++entry)
        if (entry->record->runsChildren()) entry->record->module->setData(PatchKey::PartEntry, &*entry, sizeof *entry);
    tree_.publish(std::move(tree));
}

void N4Patch::collectGarbage() {
    if (tree_.current()->entered) leaving_.clear();
    tree_.reclaim();
}

void N4Patch::makeRoomForFades(Tree& tree) const {
    int levels = 1;
    std::vector<std::size_t> ends;  // of the groups that an entry stands in
    for (std::size_t i = 0; i < tree.entries.size(); ++i) {
        while (!ends.empty() && ends.back() <= i) ends.pop_back();
        ends.push_back(i + tree.entries[i].below + 1);
        levels = std::max(levels, static_cast<int>(ends.size()));
    }
    tree.savedInputs.resize(static_cast<std::size_t>(levels) * channelCount * maxBlockSize_);
}

N4Patch::Assignment* N4Patch::keeperOf(const Tree& tree, const PartRecord* record, int parameter) {
    for (const auto& assignment : tree.assignments)
        if (assignment->record == record && assignment->parameter == parameter) return assignment.get();
    return nullptr;
}

float N4Patch::presentValue(const PartRecord* record, int parameter) const {
    if (!record) return const_cast<N4Patch*>(this)->getParameter(parameter);  // a call that could be const
    if (parameter == muteIndex) return record->muted ? 1 : 0;
    if (parameter == soloIndex) return record->soloed ? 1 : 0;
    return record->module ? record->module->getParameter(parameter) : 0;
}

float N4Patch::valueAsSet(const Tree& tree, const PartRecord* record, int parameter) const {
    const Assignment* const keeper = keeperOf(tree, record, parameter);
    const auto isDriven = [keeper] { return keeper && keeper->driverCount > 0; };
    const bool wasDriven = isDriven();
    const float present = presentValue(record, parameter);
    return wasDriven || isDriven() ? static_cast<float>(keeper->setValue) : present;  // one may just begin or end
}

void N4Patch::keepTurned(Assignment& keeper) const {
    const float present = presentValue(keeper.record, keeper.parameter);
    if (present != keeper.drivenValue) keeper.setValue = keeper.drivenValue = present;
}

void N4Patch::applyValue(PartRecord* record, int parameter, float value) {
    if (!record) {
        setParameter(parameter, value);
    } else if (parameter == muteIndex || parameter == soloIndex) {
        (parameter == muteIndex ? record->muted : record->soloed) = value >= 0.5f;
        soloChanged_ = true;
        if (record->module) record->module->report(kxObserver::ParameterSet, parameter, value);
    } else if (record->module) {
        record->module->setParameter(parameter, value);
    }
}

void N4Patch::setValue(const Tree& tree, PartRecord* record, int parameter, float value) {
    Assignment* const keeper = keeperOf(tree, record, parameter);
    if (keeper && keeper->driverCount > 0)
        keeper->setValue = value;
    else
        applyValue(record, parameter, value);
}

float N4Patch::partParameterValue(int part, int index) const {
    const TreeReader tree(tree_);
    if (part < 0 || part >= static_cast<int>(tree->entries.size())) return 0;
    return valueAsSet(*tree, tree->entries[part].record, index);
}

void N4Patch::setPartParameter(int part, int index, float value) {
    const TreeReader tree(tree_);
    if (part < 0 || part >= static_cast<int>(tree->entries.size()) || !std::isfinite(value)) return;
    setValue(*tree, tree->entries[part].record, index, value);
}

void N4Patch::setChildParameter(IDSPInterface* child, int index, float value) {
    const TreeReader tree(tree_);
    for (int i = 0; i < static_cast<int>(tree->entries.size()); ++i)
        if (static_cast<IDSPInterface*>(tree->entries[i].record->module) == child && child)
            return setPartParameter(i, index, value);
    kxDSP::setChildParameter(child, index, value);
}

void N4Patch::applyAssignments(int source, float value) {
    const TreeReader tree(tree_);
    for (const auto& assignment : tree->assignments) {
        if (assignment->sourceNumber != source || !assignment->active || assignment->parameter == -1) continue;
        assignment->sourceValue = value;
        PartRecord* const record = assignment->record;
        const int parameter = assignment->parameter;
        if (!assignment->driven) {
            setValue(*tree, record, parameter, assignment->target(value));
            continue;
        }
        Assignment& keeper = *keeperOf(*tree, record, parameter);
        keepTurned(keeper);
        applyValue(record, parameter, assignment->target(value));
        keeper.drivenValue = presentValue(record, parameter);
    }
}

void N4Patch::driveAssignments(int source, bool driven) {
    const TreeReader tree(tree_);
    for (const auto& assignment : tree->assignments) {
        if (assignment->sourceNumber != source || !assignment->active || assignment->parameter == -1) continue;
        if (std::exchange(assignment->driven, driven) == driven) continue;
        PartRecord* const record = assignment->record;
        const int parameter = assignment->parameter;
        Assignment& keeper = *keeperOf(*tree, record, parameter);
        if (driven) {
            if (keeper.driverCount == 0) keeper.setValue = keeper.drivenValue = presentValue(record, parameter);
            ++keeper.driverCount;
            continue;
        }
        keepTurned(keeper);
        float next = keeper.setValue;
        for (const auto& other : tree->assignments)
            if (other->driven && other->record == record && other->parameter == parameter)
                next = other->target(other->sourceValue);
        applyValue(record, parameter, next);
        keeper.drivenValue = presentValue(record, parameter);
        --keeper.driverCount;  // only now, for a thread that saves the patch meanwhile
    }
}

}  // namespace Zov::N4
