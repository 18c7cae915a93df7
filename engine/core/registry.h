// The process-wide list of module types that a patch may name.
#pragma once

#include <deque>
#include <string>
#include <string_view>

#include "framework/kxDSP.h"

namespace Zov::N4 {

// How a patch treats a module.
enum ModuleKind : int {
    GroupModule = 0,       // runs its own children; hears notes whatever is soloed
    MidiModule = 1,        // runs its own children and plays them
    InstrumentModule = 2,  // turns notes into sound
    MidiEffectModule = 3,  // processes sound, directed by notes
    EffectModule = 4,
};

// The owner is the patch, or the module that embeds the new one. A creator returns a complete module with its
// parameter table bound; when it throws nothing of the module remains.
using ModuleCreator = kxDSP* (*)(kxDSP* owner, kxStreamInfo* stream);

struct ModuleType {
    std::string name;
    ModuleCreator create;
    int kind;
    std::string folder;  // that its source file lies in, such as "space"
};

// The first entry of a name stays. Before any instance exists, or from one thread at a time.
void addModuleCreator(std::string_view name, ModuleCreator create, int kind, std::string_view sourceFile = {});
const ModuleType* findModuleType(std::string_view name);  // exact; null when there is none
const std::deque<ModuleType>& moduleTypes();

// Stands at the end of a module's file and enters it while the program is loaded.
template <typename Module>
struct RegisteredModule {
    RegisteredModule(std::string_view name, int kind, std::string_view sourceFile = __builtin_FILE()) {
        addModuleCreator(
            name, [](kxDSP* owner, kxStreamInfo* stream) -> kxDSP* { return new Module(owner, stream); }, kind,
            sourceFile);
    }
};

}  // namespace Zov::N4
