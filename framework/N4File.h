// The engine's way to files.
#pragma once

#include <cstdint>

class N4File {
public:
    virtual ~N4File() = default;            // closes it
    virtual std::int64_t size() const = 0;  // measured at opening
    virtual std::int64_t position() const = 0;
    virtual bool seek(std::int64_t offset) = 0;                        // from the start
    virtual std::int64_t read(void* buffer, std::int64_t length) = 0;  // how many bytes, never past the size
    virtual bool write(const void* data, std::int64_t length) = 0;     // true when all were written
};

// Opens every file that the engine touches; null when it can't be opened. Paths are UTF-8. The default uses the C
// library; the product's, in N4File_QT.h, also reaches embedded resources.
using FileOpener = N4File* (*)(const char* path, bool write);
extern FileOpener N4FileOpenHook;
