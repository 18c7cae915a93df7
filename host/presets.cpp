#include "host/presets.h"

#include <iostream>

#include "platform/os/system.h"

void installPresets(const std::filesystem::path& presets) {
    using namespace std::filesystem;
    const path folder = Os::shellFolder(Os::ShellFolder::ProgramFiles) + "/Zovantic/Zelk/Presets";
    std::error_code error;
    if (exists(folder, error) && !is_empty(folder, error)) return;
    create_directories(folder, error);
    copy(presets, folder, copy_options::recursive, error);
    if (error) std::cerr << "The presets can't be copied to " << folder.string() << ": " << error.message() << ".\n";
}
