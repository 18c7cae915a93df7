// What a patch keeps for each of its parts, and the flattened tree in which parts see their children.
#pragma once

#include <cstdint>
#include <string>

#include "engine/core/XmlElement.h"
#include "engine/core/registry.h"

namespace Zov::N4 {

class N4VoiceOwner;

struct PartRecord {
    PartRecord() = default;
    ~PartRecord();
    PartRecord(const PartRecord&) = delete;
    PartRecord& operator=(const PartRecord&) = delete;

    int kind() const { return type ? type->kind : -1; }
    bool runsChildren() const { return kind() == GroupModule || kind() == MidiModule; }
    bool takesMidi() const { return kind() >= GroupModule && kind() <= MidiEffectModule; }

    const ModuleType* type = nullptr;
    kxDSP* module = nullptr;  // null when the type isn't known
    N4VoiceOwner* voices = nullptr;
    XmlElement element;  // type and names; for an unknown type all that it came with, to be written back

    // Any thread may set these.
    Relaxed<bool> muted = false, soloed = false, bypassed = false;
    Relaxed<bool> resting = false;         // an effect that is switched off: fades likewise, but keeps its state
    Relaxed<bool> silencedBySolo = false;  // something else is soloed

    // The audio thread bypasses a part by fading from its output to its input, then stops calling it and all that
    // stands below it. The patch's poll resets them, and only after that they may sound again.
    enum BypassState : int { Running, FadedOut, Reset };
    std::atomic<int> bypassState{Running};
    float bypassGain = 0, muteGain = 0;  // 0: the part's output, 1: its input
    bool isNew = true;                   // hasn't been rendered yet: starts without fades
};

// Children follow their parent. Entries stay where they are for as long as a part may use them.
struct PartEntry {
    PartRecord* record;
    std::int32_t below;  // entries of the sub-tree under this one: the next sibling is at index + below + 1
};
static_assert(sizeof(PartEntry) == 16);

// Calls visit(entry) for each of `count` entries that has no parent among them.
template <typename Visit>
void forEachTopEntry(const PartEntry* first, int count, Visit visit) {
    for (const PartEntry *entry = first, *end = first + count; entry < end; entry += entry->below + 1) visit(*entry);
}
template <typename Visit>
void forEachChild(const PartEntry& parent, Visit visit) {
    forEachTopEntry(&parent + 1, parent.below, visit);
}

}  // namespace Zov::N4
