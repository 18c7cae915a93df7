// Reads any bytes as an instrument's state; what can be read must be written and read again alike.
#include <cstdlib>

#include "synth/StateBlock.h"

using namespace Zov::Spectral;

extern "C" int LLVMFuzzerTestOneInput(const unsigned char* data, std::size_t size) {
    const auto state = StateBlock::read({reinterpret_cast<const char*>(data), size});
    if (!state) return 0;
    const std::vector<char> first = state->write();
    const auto again = StateBlock::read(first);
    if (!again || again->write() != first) std::abort();
    return 0;
}
