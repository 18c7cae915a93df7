// How soon the host sounds, and how fast it renders the whole instrument into a file.
#include "host/render.h"

#include <cmath>
#include <cstdlib>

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

// Libraries are loaded and tables made anew, which an instance in a running process never waits for.
const Benchmark start("start", [] {
    std::string folder = std::filesystem::temp_directory_path() / "zelk-XXXXXX";
    bool works = mkdtemp(folder.data()) != nullptr;
    const char* const command = "cd \"$ZELK_SCRATCH\" && ZELK_ROOT=$PWD XDG_CONFIG_HOME=$PWD '" ZELK_HOST
                                "' first.wav --seconds 0.01 >log 2>&1";
    setenv("ZELK_SCRATCH", folder.c_str(), 1);
    const double seconds = secondsPerCall([&] { works = works && std::system(command) == 0; });
    std::filesystem::remove_all(folder);
    show("a fresh process, to its first block and its end", works ? 1000 * seconds : NAN, "ms");
});

}  // namespace
