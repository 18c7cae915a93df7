#include "tests/engine/modules/rig/RunningModule.h"

#include <algorithm>
#include <random>
#include <stdexcept>

#include "engine/core/registry.h"

using zovPlugin::ProcessFlags::InputSilent;
using zovPlugin::ProcessFlags::OutputSilent;

StereoSignal noise(int frames, float level) {
    std::minstd_rand random(1);
    StereoSignal signal;
    for (auto& channel : signal) {
        channel.resize(frames);
        for (float& sample : channel) sample = level * (static_cast<float>(random() % 65536) / 32768 - 1);
    }
    return signal;
}

StereoSignal impulse(int frames) {
    StereoSignal signal{std::vector<float>(frames), std::vector<float>(frames)};
    signal[0][0] = signal[1][0] = 1;
    return signal;
}

RunningModule::RunningModule(std::string_view type, float sampleRate, int maxBlockSize) {
    stream.setSampleRate(sampleRate);
    stream.setMaxBlockSize(maxBlockSize);
    const Zov::N4::ModuleType* found = Zov::N4::findModuleType(type);
    if (!found) throw std::invalid_argument("no module " + std::string(type));
    module.reset(found->create(nullptr, &stream));
    module->prepare(&stream);
}

void RunningModule::set(std::string_view key, float value) {
    const auto* parameter = dynamic_cast<kxDSP::kxParameter*>(module->getAttribute(key));
    if (!parameter) throw std::invalid_argument("no parameter " + std::string(key));
    module->setParameter(parameter->index, value);
}

StereoSignal RunningModule::process(StereoSignal signal, std::span<const int> blocks) {
    float* const channels[] = {signal[0].data(), signal[1].data()};
    const int frames = static_cast<int>(signal[0].size());
    for (int done = 0, i = 0; done < frames; ++i) {
        const int length = std::min(blocks[i % blocks.size()], frames - done);
        RenderScope rendering;
        module->process(channels, channels, length, flags, done);
        done += length;
    }
    return signal;
}

StereoSignal RunningModule::ringOut(int frames) {
    StereoSignal all;
    flags |= InputSilent;
    while (static_cast<int>(all[0].size()) < frames) {
        const StereoSignal block = process({std::vector<float>(512), std::vector<float>(512)});
        if (flags & OutputSilent) break;
        for (int channel = 0; channel < 2; ++channel)
            all[channel].insert(all[channel].end(), block[channel].begin(), block[channel].end());
    }
    flags &= ~InputSilent;
    return all;
}
