// The organ's wheels: every frame of a file that is taken lies inside it.
#include <cstdlib>

#include "engine/modules/instruments/organ/Tonewheels.h"

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    using Zov::N4::Tonewheels;
    const std::span bytes(reinterpret_cast<const char*>(data), size);
    if (const auto wheels = Tonewheels::read(bytes))
        for (const auto loop : wheels->loops)
            if (loop.empty() || loop.size() % Tonewheels::frameSize != 0 || loop.data() < bytes.data() ||
                loop.data() + loop.size() > bytes.data() + size)
                std::abort();
    return 0;
}
