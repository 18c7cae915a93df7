#include "host/presets.h"

#include <iostream>

#include "platform/os/system.h"

using namespace std::filesystem;

namespace {

void copyMissing(const path& from, const path& folder) {
    std::error_code error;
    create_directories(folder, error);
    copy(from, folder, copy_options::recursive | copy_options::skip_existing, error);
    if (error) std::cerr << "Nothing can be copied to " << folder.string() << ": " << error.message() << ".\n";
}

}  // namespace

void installPresets(const path& presets) {
    for (const char* kind : {"Presets", "Morph"}) {
        const path folder = Os::shellFolder(Os::ShellFolder::ProgramFiles) + "/Zovantic/Zelk/" + kind;
        std::error_code error;
        if (!exists(folder, error) || is_empty(folder, error)) copyMissing(presets / kind, folder);
    }
}

void installContent(const path& content) {
    copyMissing(content, Os::shellFolder(Os::ShellFolder::CommonAppData) + "/Zovantic/Common/Content");
}
