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

struct N4PatchContext {
    content::Store* content = nullptr;
    N4VoicePool* voices = nullptr;
    OutputBuses* outputs = nullptr;
    const HostInputBlock* hostInput = nullptr;
    N4Instance* instance = nullptr;
    N4Patch* patch = nullptr;  // null in the instance's own context
    PatchState state;
    ModulatorParams lfo[2];
};

// Asks the owner that a module is created for; null for a module without an engine around it.
N4PatchContext* patchContext(kxDSP* owner);

}  // namespace Zov::N4
