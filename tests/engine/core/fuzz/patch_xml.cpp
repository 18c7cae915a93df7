// Reads any text as a patch into a running engine; whatever can be read must be written and read again alike.
#include <cstdlib>
#include <string_view>

#include "engine/core/N4Instance.h"

using namespace Zov::N4;

extern "C" int LLVMFuzzerTestOneInput(const unsigned char* data, std::size_t size) {
    const auto xml = parseXml({reinterpret_cast<const char*>(data), size});
    if (!xml) return 0;
    kxStreamInfo stream;
    N4Instance instance(nullptr, nullptr, &stream);
    N4Patch* const patch = instance.createPatch(*xml);
    if (!patch) return 0;
    const std::string first = writeXml(patch->write());
    const auto again = parseXml(first);
    if (!again || !patch->read(*again) || writeXml(patch->write()) != first) std::abort();
    return 0;
}
