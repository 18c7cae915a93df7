// What the sample players tell a patch about their file, which may be missing.
#pragma once

#include <algorithm>
#include <string>

#include "engine/core/FileRecord.h"
#include "engine/core/N4PatchContext.h"
#include "framework/kxDSP.h"

namespace Zov::N4 {

struct PlayerContent {
    std::string path;     // of the loaded file
    std::string info;     // what it is, in words
    std::string missing;  // a file that was asked for and couldn't be had

    // What a patch saves as the module's file: the missing one, so that it isn't forgotten.
    const std::string& savedPath() const { return missing.empty() ? path : missing; }

    // Answers `N4ls` and `N4ms`; the caller frees the record.
    const void* fileRecord(int key, int& length) const {
        const std::string& file = key == PatchKey::MissingFiles ? missing : path;
        length = file.empty() ? 0 : sizeof(FileRecord);
        if (file.empty()) return nullptr;
        auto* record = new FileRecord;
        copyNameAndText(*record, file.c_str(), info.empty() ? nullptr : info.c_str());
        return record;
    }
};

// A file's root key moved by octaves to where notes are played; 60 when it tells none.
inline int foldRootKey(int key) {
    if (key <= 0) return 60;
    if (key < 52) return 64 - (52 - key) % 12;
    return key > 67 ? 56 + (key - 68) % 12 : key;
}

}  // namespace Zov::N4
