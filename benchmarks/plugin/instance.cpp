#include <malloc.h>

#include "benchmarks/bench.h"
#include "framework/keyedData.h"
#include "plugin/ZelkInitObject.h"
#include "plugin/ZelkPlugin.h"

namespace {

double allocatedMegabytes() {
    const struct mallinfo2 heap = mallinfo2();
    return static_cast<double>(heap.uordblks + heap.hblkhd) / 1e6;
}

std::unique_ptr<ZelkPlugin> readyToPlay() {
    auto plugin = std::make_unique<ZelkPlugin>(nullptr);
    plugin->queryInterface(zov::InterfaceId::DspRoot);
    plugin->router()->setStreamInfo(dynamic_cast<kxStreamInfo*>(plugin->queryInterface(zov::InterfaceId::StreamInfo)));
    return plugin;
}

const Benchmark instance("instance", [] {
    setenv("QT_QPA_PLATFORM", "offscreen", 0);
    const ZelkInitObject init;
    const double before = allocatedMegabytes();
    const auto plugin = readyToPlay();
    show("instance, memory", allocatedMegabytes() - before, "MB", atMost(100));
    show("instance, ready to play", 1000 * secondsPerCall(readyToPlay), "ms", atMost(150));

    const int id = DataKey::State;
    const double seconds = secondsPerCall([&] {
        const std::vector<char> state = plugin->getChunk(id);
        plugin->setChunk(id, state.data(), static_cast<int>(state.size()));
    });
    show("instance, state saved and restored", 1000 * seconds, "ms", atMost(20));
});

}  // namespace
