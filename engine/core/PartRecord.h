// What a patch keeps for each of its parts, and the flattened tree in which parts see their children.
#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <string>

#include "engine/core/XmlElement.h"
#include "engine/core/registry.h"

namespace Zov::N4 {

class N4VoiceUser;

struct PartRecord {
    PartRecord() = default;
    ~PartRecord();
    PartRecord(const PartRecord&) = delete;
    PartRecord& operator=(const PartRecord&) = delete;

    bool runsChildren() const { return kind == GroupModule || kind == MidiModule; }
    bool takesMidi() const { return kind >= GroupModule && kind <= MidiEffectModule; }

    kxDSP* module = nullptr;  // null when the type isn't known
    std::string typeName;
    int kind = -1;  // ModuleKind
    N4VoiceUser* voices = nullptr;
    XmlElement unknown;  // the element of an unknown type, written back as it came

    // Set by any thread.
    Relaxed<bool> muted = false, soloed = false;
    Relaxed<bool> bypassed = false;
    Relaxed<bool> silencedBySolo = false;  // something else is soloed

    // The audio thread bypasses a part by fading from its output to its input, and stops calling it. The patch's poll
    // then resets it, and only after that it may fade in again.
    enum BypassState : int { Running, FadedOut, Reset };
    std::atomic<int> bypassState{Running};
    float bypassGain = 0, muteGain = 0;    // 0: the part's output, 1: its input
    std::atomic<bool> voicesFreed{false};  // the audio thread has let go of a part that left the patch
};

// Children follow their parent. The audio thread and the modules read entries; they stay where they are for as long as
// the part may use them.
struct PartEntry {
    PartRecord* record;
    std::int32_t below;  // entries of the sub-tree under this one: the next sibling is at index + below + 1
};
static_assert(sizeof(PartEntry) == 16);

// Calls visit(entry) for each direct child.
template <typename Visit>
void forEachChild(const PartEntry* parent, Visit visit) {
    for (const PartEntry *child = parent + 1, *end = parent + 1 + parent->below; child < end; child += child->below + 1)
        visit(*child);
}

}  // namespace Zov::N4
