#include <cstdlib>
#include <stdexcept>

#include "host/Session.h"

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    try {
        for (const Chunk& chunk : parseSession({data, size}))
            if (reinterpret_cast<const aax::ChunkRecord*>(chunk.data())->size + sizeof(aax::ChunkRecord) !=
                chunk.size())
                std::abort();
    } catch (const std::runtime_error&) {  // the one way in which it may fail
    }
    return 0;
}
