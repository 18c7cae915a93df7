#include "benchmarks/bench.h"
#include "engine/core/N4Instance.h"
#include "engine/core/registry.h"

using namespace Zov::N4;

const Benchmark idlePatch("patch", [] {
    kxStreamInfo stream;
    stream.setMaxBlockSize(1536);
    N4Instance instance(nullptr, nullptr, &stream);
    std::string parts;
    for (const char* type : {"Distortion", "Chorus", "VintagePhaser", "OstralDelay", "StereoReverb", "Distortion",
                             "Chorus", "OstralDelay"})
        parts += std::string("<N4Part Type='") + type + "'/>";
    std::string message;
    instance.createPatch(*parseXml("<N4Patch>" + parts + "</N4Patch>"), &message);

    constexpr int frames = 128;
    float left[frames], right[frames];
    float* const out[] = {left, right};
    const double seconds = secondsPerCall([&] {
        int flags = zovPlugin::ProcessFlags::ClearOutputs;
        instance.process(nullptr, out, frames, flags, 0);
    });
    show("patch of eight idle parts, a block of 128 frames", 1e6 * seconds, "us", atMost(2));
});
