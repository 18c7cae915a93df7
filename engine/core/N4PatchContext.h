// What the modules of a patch share: the answer to data key `N4pp`.
#pragma once

#include "engine/core/HostInputBlock.h"
#include "engine/core/ModulatorParams.h"
#include "engine/core/PatchState.h"
#include "framework/kxDSP.h"

namespace Zov::N4 {

namespace content {
class Store;
}
class N4VoicePool;
class OutputBuses;

// Data that patches and parts hand each other.
namespace PatchKey {
enum : int {
    Context = fourCharCode("N4pp"),      // get, of the patch: N4PatchContext
    PartEntry = fourCharCode("N4pc"),    // set, to parts that run others: their PartEntry, each time the tree changes
    LoadedFiles = fourCharCode("N4ls"),  // get, of parts: FileRecord
    MissingFiles = fourCharCode("N4ms"),
    FileReplaced = fourCharCode("N4sr"),  // set, to parts: FileChange
    FileRemoved = fourCharCode("N4sd"),
    MasterGroove = fourCharCode("mgrv"),  // get, of the patch, which asks its parts: 16 floats
    GrooveChanged = fourCharCode("nwgr"),
    AnySolo = 136,  // get, of the patch: one byte that stays where it is
};
}

struct N4PatchContext {
    content::Store* content = nullptr;
    N4VoicePool* voices = nullptr;
    OutputBuses* outputs = nullptr;
    const HostInputBlock* hostInput = nullptr;
    N4Instance* instance = nullptr;
    N4Patch* patch = nullptr;  // null in the instance's own context
    PatchState state;
    ModulatorParams lfo[2] = {ModulatorParams(1), ModulatorParams(2)};
};

// Asks the owner that a module is created for; null for a module without an engine around it.
N4PatchContext* patchContext(kxDSP* owner);
inline N4VoicePool* voicePool(kxDSP* owner) {
    const N4PatchContext* const context = patchContext(owner);
    return context ? context->voices : nullptr;
}

}  // namespace Zov::N4
