#include "host/presets.h"

#include <iostream>

#include "platform/os/system.h"

void installPresets(const std::filesystem::path& presets) {
    using namespace std::filesystem;
    for (const char* kind : {"Presets", "Morph"}) {
        const path folder = Os::shellFolder(Os::ShellFolder::ProgramFiles) + "/Zovantic/Zelk/" + kind;
        std::error_code error;
        if (exists(folder, error) && !is_empty(folder, error)) continue;
        create_directories(folder, error);
        copy(presets / kind, folder, copy_options::recursive, error);
        if (error) std::cerr << "Nothing can be copied to " << folder.string() << ": " << error.message() << ".\n";
    }
}
