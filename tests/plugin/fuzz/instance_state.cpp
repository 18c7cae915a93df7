// Any bytes as a chunk of a session; the first one chooses which.
#include "tests/plugin/StandIn.h"

extern "C" int LLVMFuzzerTestOneInput(const unsigned char* data, std::size_t size) {
    static standIn::Plugin plugin(nullptr);
    if (size == 0) return 0;
    const int ids[] = {fourCharCode("chnk"), fourCharCode("midi"), fourCharCode("elck"), fourCharCode("prst")};
    const int id = ids[data[0] % std::size(ids)];
    plugin.setChunk(id, data + 1, static_cast<int>(size) - 1);
    plugin.getChunk(id);
    plugin.idle();
    return 0;
}
