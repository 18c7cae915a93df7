#include "engine/core/registry.h"

namespace Zov::N4 {
namespace {

std::deque<ModuleType>& types() {  // a deque, so that nobody's pointer moves when a product adds its own
    static std::deque<ModuleType> list;
    return list;
}

const ModuleType* find(std::string_view name) {
    for (const ModuleType& type : types())
        if (type.name == name) return &type;
    return nullptr;
}

}  // namespace

void addModuleCreator(std::string_view name, ModuleCreator create, int kind, std::string_view sourceFile) {
    const std::string_view path = sourceFile.substr(0, sourceFile.find_last_of("/\\"));
    const std::string_view folder = path.substr(path.find_last_of("/\\") + 1);
    if (!find(name)) types().push_back({std::string(name), create, kind, std::string(folder)});
}

const ModuleType* findModuleType(std::string_view name) {
    return find(name);
}

const std::deque<ModuleType>& moduleTypes() {
    return types();
}

}  // namespace Zov::N4
