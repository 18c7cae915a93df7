#include "platform/os/system.h"

#include <dlfcn.h>

#include <cstdlib>
#include <fstream>

namespace Os {
namespace {

std::string environment(const char* name) {
    const char* value = std::getenv(name);
    return value ? value : "";
}

// One of the folders that Linux desktops agree on: a variable names it, or it lies below the home folder.
std::string baseFolder(const char* variable, const char* belowHome) {
    const std::string folder = environment(variable), home = environment("HOME");
    if (!folder.empty() || home.empty()) return folder;
    return home + belowHome;
}

// Desktops translate the folder's name and note it as XDG_DOCUMENTS_DIR="$HOME/Dokumente".
std::string documents() {
    const std::string home = environment("HOME"), start = "XDG_DOCUMENTS_DIR=\"";
    std::ifstream names(baseFolder("XDG_CONFIG_HOME", "/.config") + "/user-dirs.dirs");
    for (std::string line; std::getline(names, line);) {
        if (!line.starts_with(start)) continue;
        const std::string path = line.substr(start.size(), line.rfind('"') - start.size());
        return path.starts_with("$HOME/") ? home + path.substr(5) : path;
    }
    return home.empty() ? "" : home + "/Documents";
}

}  // namespace

void (*debugOut)(const char* text) = [](const char*) {};

std::string shellFolder(ShellFolder folder) {
    if (std::string root = environment("ZELK_ROOT"); !root.empty()) return root;
    switch (folder) {
        case ShellFolder::ProgramFiles:
        case ShellFolder::ProgramFilesX86:
        case ShellFolder::CommonAppData:
        case ShellFolder::LocalAppData: return baseFolder("XDG_DATA_HOME", "/.local/share");
        case ShellFolder::AppData: return baseFolder("XDG_CONFIG_HOME", "/.config");
        case ShellFolder::Personal: return documents();
        case ShellFolder::CommonDocuments: break;
    }
    return "";
}

void* openLibrary(const std::string& path) {
    return dlopen(path.c_str(), RTLD_NOW | RTLD_LOCAL);
}

void* librarySymbol(void* library, const char* name) {
    return dlsym(library, name);
}

void closeLibrary(void* library) {
    if (library) dlclose(library);
}

}  // namespace Os
