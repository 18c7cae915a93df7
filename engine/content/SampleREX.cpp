#include "engine/content/SampleREX.h"

#include <cstring>
#include <mutex>

#include "engine/content/BeatAnalysis.h"
#include "engine/content/readers.h"
#include "engine/content/rexLibrary.h"
#include "framework/N4File.h"
#include "framework/log.h"
#include "platform/os/system.h"

namespace Zov::N4 {
namespace {

// Held by each load that is under way, and by `kept` in between.
using Library = std::shared_ptr<const RexFunctions>;
std::mutex keptGuard;
Library kept;

Library openLibrary() {
    const std::lock_guard lock(keptGuard);
    if (kept) return kept;
    // By its full path only, so that nothing else on the system's search path can take its place.
    const std::string path = content::sharedFolder("bin") + "REX Shared ZOV Library" + Os::libraryEnding;
    const std::shared_ptr<void> handle(Os::openLibrary(path), Os::closeLibrary);
    const auto entry = handle ? reinterpret_cast<RexEntry>(Os::librarySymbol(handle.get(), "rexFunctions")) : nullptr;
    if (entry)
        kept = Library(handle, entry());
    else
        debugPrint(DebugMask::Content, "loop files need the library %s", path.c_str());
    return kept;
}

using Loop = std::unique_ptr<void, void (*)(void*)>;

// The library is trusted to be the maker's, not to be free of faults: what it tells is checked like a file.
bool isSound(const RexInfo& info, std::size_t fileSize) {
    return (info.channels == 1 || info.channels == 2) && info.frames >= 1 && info.slices >= 1 &&
           info.slices <= info.frames && static_cast<std::size_t>(info.frames) <= fileSize * 64 && info.rate >= 1000 &&
           info.rate <= 1e6 && info.tempo >= 20 && info.tempo <= 999 && info.beats > 0 && info.beats <= 1e6;
}

std::vector<BeatAnalysis::Slice> readSlices(const RexFunctions& library, void* loop, const RexInfo& info) {
    std::vector<BeatAnalysis::Slice> slices;
    RexSlice before{};
    for (int i = 0; i < info.slices; ++i) {
        RexSlice slice{};
        if (!library.slice(loop, i, &slice) || slice.frame < before.frame || slice.frame >= info.frames ||
            !(slice.beat >= before.beat && slice.beat <= info.beats) || (i == 0 && slice.frame != 0))
            return {};
        slices.push_back({.beat = slice.beat, .boundary = slice.frame, .onset = slice.frame});
        before = slice;
    }
    slices.push_back({.beat = info.beats, .boundary = info.frames, .onset = info.frames});
    return slices;
}

}  // namespace

bool SampleREX::available() {
    return openLibrary() != nullptr;
}

std::unique_ptr<Sample> SampleREX::read(N4File& file, const std::string& path) {
    const Library library = openLibrary();
    const auto bytes = content::readAll(file, 256 << 20);
    if (!library || !bytes) return nullptr;
    const Loop loop(library->open(bytes->data(), static_cast<std::int64_t>(bytes->size())), library->close);
    RexInfo info{};
    if (!loop || !library->info(loop.get(), &info) || !isSound(info, bytes->size())) return nullptr;
    auto slices = readSlices(*library, loop.get(), info);
    Sample::Buffer audio = Sample::allocate(Sample::Float32, info.channels, info.frames);
    if (slices.empty() || !audio || !library->render(loop.get(), static_cast<float*>(audio.get()))) return nullptr;

    auto sample =
        std::make_unique<Sample>(path, std::move(audio), Sample::Float32, info.channels, info.frames, info.rate);
    sample->bits = 16;
    sample->tempo = info.tempo;
    sample->attach(std::make_unique<BeatAnalysis>(*sample, std::move(slices)));
    return sample;
}

void SampleREX::unloadLibrary() {
    const std::lock_guard lock(keptGuard);
    kept.reset();
}

}  // namespace Zov::N4
