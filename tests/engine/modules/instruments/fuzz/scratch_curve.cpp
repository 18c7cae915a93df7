// Texts of scratch curves, read, followed and written again.
#include <cmath>
#include <cstdlib>

#include "engine/modules/instruments/scratch/ScratchCurve.h"

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    using Zov::N4::ScratchCurve;
    const auto curve = ScratchCurve::parse({reinterpret_cast<const char*>(data), size});
    if (!curve) return 0;
    int segment = 0;
    for (double time = 0; time < 8; time += 0.125)
        if (!std::isfinite(curve->valueAt(time, segment).value_or(0))) std::abort();
    if (ScratchCurve::parse(curve->text())->count != curve->count) std::abort();
    return 0;
}
