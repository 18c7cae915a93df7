// How fast the host renders the whole instrument into a file.
#include "host/render.h"

#include "benchmarks/bench.h"
#include "platform/os/desktop.h"
#include "plugin/ZelkPlugin.h"
#include "zovAAXWrapper/describe.h"

namespace {

const Benchmark render("render", [] {
    registerPlugin();
    const Module module(
        {static_cast<aax::Result (*)(aax::Collection&)>(&describeEffects), &Os::pumpEvents, &Os::fireTimers});
    Instance instance(module, *module.variant(""), 44100);
    const Song song = readFile("host/demo.mid", [](Bytes bytes) { return parseMidiFile(bytes, 44100); });
    std::int64_t frames = 0;
    RenderOptions options;
    options.write = [&](const float* const*, int count) { frames += count; };
    const double seconds = secondsPerCall([&] {
        frames = 0;
        renderSong(instance, song, options);
    });
    show("the demo phrase", frames / 44100.0 / seconds, "times faster than real time", atLeast(20));
});

}  // namespace
