// Stands in for the library that decodes loop files. A "file" is text: "loop <channels> <frames> <slices>"; the
// slices are spread evenly over four beats at 120 bpm, and the audio is a ramp.
#include <cstdio>
#include <string>

#include "engine/content/rexLibrary.h"

namespace {

RexInfo& infoOf(void* loop) {
    return *static_cast<RexInfo*>(loop);
}

const RexFunctions functions = {
    .open = [](const void* file, int64_t length) -> void* {
        RexInfo info{.channels = 0, .frames = 0, .slices = 0, .rate = 44100, .tempo = 120, .beats = 4};
        const std::string text(static_cast<const char*>(file), length);
        return std::sscanf(text.c_str(), "loop %d %d %d", &info.channels, &info.frames, &info.slices) == 3
                   ? new RexInfo(info)
                   : nullptr;
    },
    .info =
        [](void* loop, RexInfo* info) {
            *info = infoOf(loop);
            return 1;
        },
    .slice =
        [](void* loop, int32_t index, RexSlice* slice) {
            const RexInfo& info = infoOf(loop);
            *slice = {info.frames / info.slices * index, info.beats / static_cast<float>(info.slices) * index};
            return 1;
        },
    .render =
        [](void* loop, float* interleaved) {
            const RexInfo& info = infoOf(loop);
            for (int i = 0; i < info.frames * info.channels; ++i) interleaved[i] = i / 65536.f;
            return 1;
        },
    .close = [](void* loop) { delete &infoOf(loop); },
};

}  // namespace

extern "C" __attribute__((visibility("default"))) const RexFunctions* rexFunctions() {
    return &functions;
}
