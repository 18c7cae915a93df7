// Sample maps. Their samples open when the name has an even length, and are sound when it is divisible by 4.
#include "engine/content/readers.h"
#include "tests/engine/content/makeAudio.h"

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    using namespace Zov::N4;
    static std::string sound = makeAudio({.frames = 10}, [](int, int) { return 0.5; }), damaged = "RIFF";
    N4FileOpenHook = [](const char* path, bool) -> N4File* {
        const std::size_t length = std::strlen(path);
        return length % 2 ? nullptr : new MemoryFile(length % 4 ? damaged : sound);
    };
    std::string bytes(reinterpret_cast<const char*>(data), size);
    MemoryFile file(bytes);
    const auto map = content::readSampleMap(file, "/folder/map.sfz", nullptr, false);
    if (!map) return 0;
    for (int key = 0; key < 128; ++key)
        for (const int velocity : {0, 1, 64, 127})
            if (const Zone* zone = map->lookup(key, velocity))
                if (zone->sample->frames != 10 || zone->rootKey < 0 || !(zone->gain > 0 && zone->gain < 300))
                    std::abort();
    return 0;
}
