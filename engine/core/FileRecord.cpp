#include "engine/core/FileRecord.h"

#include <cstdlib>
#include <cstring>
#include <utility>

#include "framework/kxDSP.h"

namespace Zov::N4 {

void copyNameAndText(FileRecord& record, const char* name, const char* text) {
    record = {name ? strdup(name) : nullptr, text ? strdup(text) : nullptr, nullptr};
}

void freeFileRecords(FileRecord* first) {
    while (FileRecord* record = std::exchange(first, first ? first->link : nullptr)) {
        std::free(record->path);
        std::free(record->info);
        delete record;
    }
}

FileRecord** appendFileRecords(FileRecord** last, kxDSP& node, int key) {
    int length = 0;
    *last = static_cast<FileRecord*>(const_cast<void*>(node.getData(key, length)));
    while (*last) last = &(*last)->link;
    return last;
}

}  // namespace Zov::N4
