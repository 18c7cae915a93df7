// Loading and analysing ten minutes of stereo.
#include <unistd.h>

#include <cmath>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <fstream>

#include "benchmarks/bench.h"
#include "engine/content/BeatAnalysis.h"
#include "engine/content/PitchAnalysis.h"
#include "engine/content/WaveformOverview.h"

using namespace Zov::N4;

namespace {

constexpr int rate = 44100, frames = 600 * rate;

// A tone with a hit every half second.
std::int16_t valueAt(int frame) {
    return static_cast<std::int16_t>(20000 * std::exp(-(frame % 22050) / 3000.0) * std::sin(frame * 0.03));
}

std::string makeFile(int bytes) {
    const std::string path =
        std::filesystem::temp_directory_path() / ("zelk-bench-" + std::to_string(getpid()) + ".wav");
    const std::uint32_t size = frames * 2 * bytes;
    const std::uint32_t head[] = {0x46464952,
                                  36 + size,
                                  0x45564157,
                                  0x20746D66,
                                  16,
                                  0x00020001,
                                  rate,
                                  static_cast<std::uint32_t>(rate * 2 * bytes),
                                  bytes * 0x80002u,
                                  0x61746164,
                                  size};
    std::vector<char> data(size);
    for (int i = 0; i < frames * 2; ++i) {
        const std::int16_t value = valueAt(i / 2);
        std::memcpy(&data[i * bytes + bytes - 2], &value, 2);
    }
    std::ofstream file(path, std::ios::binary);
    file.write(reinterpret_cast<const char*>(head), sizeof head);
    file.write(data.data(), size);
    return path;
}

const Benchmark loading("content loading", [] {
    for (const int bytes : {2, 3}) {
        const std::string path = makeFile(bytes);
        std::size_t decoded = 0;
        const double load = secondsPerCall([&] { decoded = content::load(nullptr, path.c_str(), false)->size(); });
        const double fill = secondsPerCall([&] {
            void* const memory = std::malloc(decoded);
            std::memset(memory, 1, decoded);
            asm volatile("" : : "r"(memory) : "memory");
            std::free(memory);
        });
        std::filesystem::remove(path);
        show("load 10 minutes of " + std::to_string(8 * bytes) + " bit", load / fill, "x filling fresh memory",
             atMost(3));
    }
});

const Benchmark analyses("content analyses", [] {
    auto data = Sample::allocate(Sample::Int16, 2, frames);
    for (int i = 0; i < frames * 2; ++i) static_cast<std::int16_t*>(data.get())[i] = valueAt(i / 2);
    const Sample sample("made", std::move(data), Sample::Int16, 2, frames, rate);
    show("beats of 10 minutes", secondsPerCall([&] { BeatAnalysis beats(sample); }), "s", atMost(0.5));
    show("pitch of 10 minutes", secondsPerCall([&] { PitchAnalysis pitch(sample); }), "s", atMost(1));
    show("overview of 10 minutes", secondsPerCall([&] { WaveformOverview overview(sample); }), "s", {});
});

}  // namespace
