// Scala files and note tables, from the same bytes.
#include <cmath>

#include "engine/content/readers.h"
#include "tests/engine/content/makeAudio.h"

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    using namespace Zov::N4;
    std::string bytes(reinterpret_cast<const char*>(data), size);
    for (const char* name : {"a.scl", "a.tun"}) {
        MemoryFile file(bytes);
        const auto item = content::readTuning(file, name);
        if (!item) continue;
        const auto* record = static_cast<const TuningRecord*>(item->data());
        for (int step = 0; step <= record->steps; ++step)
            if (!std::isfinite(record->deviations()[step])) std::abort();
        if (std::strlen(record->description()) > 127) std::abort();
    }
    return 0;
}
