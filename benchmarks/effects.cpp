// The product's effects, all running on the same noise.
#include <memory>
#include <random>
#include <vector>

#include "benchmarks/bench.h"
#include "engine/core/registry.h"

namespace {

constexpr int frames = 512;
constexpr float sampleRate = 48000;

const Benchmark effects("effects", [] {
    kxStreamInfo stream;
    stream.setSampleRate(sampleRate);
    stream.setMaxBlockSize(frames);
    std::minstd_rand random;
    std::vector<float> left(frames), right(frames), outLeft(frames), outRight(frames);
    for (int i = 0; i < frames; ++i) {
        left[i] = static_cast<float>(random() % 1000) / 1000 - 0.5f;
        right[i] = static_cast<float>(random() % 1000) / 1000 - 0.5f;
    }
    float *in[] = {left.data(), right.data()}, *out[] = {outLeft.data(), outRight.data()};

    double total = 0;
    for (const auto& type : Zov::N4::moduleTypes()) {
        if (type.kind != Zov::N4::EffectModule) continue;
        const std::unique_ptr<kxDSP> effect(type.create(nullptr, &stream));
        effect->prepare(&stream);
        const double seconds = secondsPerCall([&] {
            RenderScope rendering;
            int flags = 0;
            effect->process(in, out, frames, flags, 0);
        });
        total += coreShare(seconds, frames, sampleRate);
    }
    show("the five effects, stereo at 48 kHz", total, "% of a core", atMost(1));
});

}  // namespace
