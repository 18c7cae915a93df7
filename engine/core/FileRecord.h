// Lists of files that parts have loaded or miss: data keys `N4ls` and `N4ms`.
#pragma once

class kxDSP;

namespace Zov::N4 {

struct FileRecord {
    char* path = nullptr;
    char* info = nullptr;  // may be null
    FileRecord* link = nullptr;
};

// What parts are told with `N4sr` and `N4sd`; without a new path, or an empty one, the file is let go.
struct FileChange {
    const char* oldPath;
    const char* newPath;
};

void copyNameAndText(FileRecord& record, const char* name, const char* text);  // text may be null
// A part answers the first of its records; whoever asked for them frees them.
void freeFileRecords(FileRecord* first);
// Appends what the node answers under `N4ls` or `N4ms`; `last` is the end of the list, as is the result.
FileRecord** appendFileRecords(FileRecord** last, kxDSP& node, int key);

}  // namespace Zov::N4
