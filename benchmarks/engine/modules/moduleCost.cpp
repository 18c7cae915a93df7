#include "benchmarks/engine/modules/moduleCost.h"

#include <algorithm>
#include <chrono>
#include <cstdlib>
#include <map>
#include <numeric>
#include <random>
#include <stdexcept>

#include "engine/core/N4Instance.h"
#include "engine/core/registry.h"

using namespace Zov::N4;
using namespace zovPlugin;

namespace {

using Clock = std::chrono::steady_clock;

constexpr float sampleRate = 48000;
constexpr int stretch = 512;  // frames that are timed together
constexpr int noiseFrames = 8 * stretch;

std::map<std::string, Playing>& playings() {
    static std::map<std::string, Playing> all;
    return all;
}

// While it lives, modules find the shared content of this build, whatever the user has installed.
class BuiltContent {
public:
    BuiltContent() {
        if (const char* const root = std::getenv("ZELK_ROOT")) before_ = root;
        setenv("ZELK_ROOT", ZELK_BUILT_ROOT, 1);
    }
    ~BuiltContent() { setenv("ZELK_ROOT", before_.c_str(), 1); }

private:
    std::string before_;
};

int indexOfKey(kxDSP& module, const std::string& key) {
    for (int i = 0; i < module.getParameterCount(true); ++i)
        if (const ParameterRecord* record = module.getParameterInfo(i); record->key && key == record->key) return i;
    throw std::invalid_argument("no parameter " + key);
}

// An engine with one part, or with none.
class Stage {
public:
    Stage(const std::string& parts, int block, bool noiseBefore) : block_(block), noiseBefore_(noiseBefore) {
        std::minstd_rand random;
        for (auto& channel : noise_)
            for (float& sample : channel) sample = static_cast<float>(random() % 1000) / 1000 - 0.5f;
        stream_.setSampleRate(sampleRate);
        stream_.setMaxBlockSize(block);
        stream_.setPlaying(true);
        const int voiceCount = std::exchange(N4VoiceManager::voiceCount, 64);
        instance_ = std::make_unique<N4Instance>(nullptr, nullptr, &stream_);
        N4VoiceManager::voiceCount = voiceCount;
        patch_ = instance_->createPatch(parseXml("<N4Patch>" + parts + "</N4Patch>").value());
    }

    kxDSP& module() { return *patch_->part(0); }
    bool sounded() const { return sounded_; }

    double secondsPerFrame(const Playing& playing) {
        std::vector<Clock::duration> best(std::max(1, static_cast<int>(playing.seconds * sampleRate / stretch)),
                                          Clock::duration::max());
        const auto enough = Clock::now() + std::chrono::milliseconds(150);
        for (int passage = 0; passage < 10 || Clock::now() < enough; ++passage) {
            restart(playing);
            for (std::size_t i = 0; i < best.size(); ++i)
                best[i] = std::min(best[i], timeStretch(static_cast<int>(i) * stretch % noiseFrames));
        }
        const std::chrono::duration<double> sum = std::reduce(best.begin(), best.end());
        return sum.count() / static_cast<double>(best.size() * stretch);
    }

private:
    void restart(const Playing& playing) {
        MidiEvent allOff = midiMessage(MidiEvent::Controller, MidiController::AllNotesOff, 0);
        instance_->midiIn(allOff);
        instance_->pollObserver();
        patch_->freeAllVoices();
        stream_.setPosition(0);
        patch_->prepare(nullptr);
        for (const auto& [key, value] : playing.values) module().setParameter(indexOfKey(module(), key), value);
        for (const int key : playing.keys) {
            MidiEvent event = midiMessage(MidiEvent::NoteOn, key, 100);
            instance_->midiIn(event);
        }
    }

    Clock::duration timeStretch(int noiseStart) {
        float* const in[] = {noise_[0] + noiseStart, noise_[1] + noiseStart};
        float* const out[] = {out_[0], out_[1]};
        if (noiseBefore_)
            for (int channel = 0; channel < 2; ++channel) std::copy_n(in[channel], stretch, out[channel]);
        const auto start = Clock::now();
        for (int offset = 0; offset < stretch; offset += block_) {
            int flags = noiseBefore_ ? 0 : ProcessFlags::ClearOutputs;
            instance_->process(in, out, block_, flags, offset);
            stream_.advance(block_);
        }
        const auto time = Clock::now() - start;
        sounded_ = sounded_ || std::any_of(out[0], out[0] + stretch, [](float sample) { return sample != 0; });
        return time;
    }

    const int block_;
    const bool noiseBefore_;
    kxStreamInfo stream_;
    std::unique_ptr<N4Instance> instance_;
    N4Patch* patch_;
    float noise_[2][noiseFrames], out_[2][stretch] = {};
    bool sounded_ = false;
};

}  // namespace

PlayedAs::PlayedAs(const std::string& type, Playing playing) {
    playings()[type] = std::move(playing);
}

ModuleCost moduleCost(const std::string& type, const Playing& playing) {
    const ModuleType* const found = findModuleType(type);
    if (!found) throw std::invalid_argument("no module " + type);
    const int block = found->folder == "midi" ? 64 : stretch;
    const bool effect = found->kind >= MidiEffectModule;

    const BuiltContent content;
    const auto children = parseXml("<Parts>" + playing.children + "</Parts>").value().children.size();
    Stage stage("<N4Part Type='" + type + "' Children='" + std::to_string(children) + "'/>" + playing.children, block,
                effect);
    if (playing.setUp) playing.setUp(stage.module());

    const double seconds =
        std::max(0.0, stage.secondsPerFrame(playing) - Stage("", block, effect).secondsPerFrame({.seconds = 0.2}));
    return {seconds * clockRate(), coreShare(seconds, 1, sampleRate), stage.sounded()};
}

const ModuleCost& moduleCost(const std::string& type) {
    static std::map<std::string, ModuleCost> measured;
    if (!measured.contains(type)) measured[type] = moduleCost(type, playings()[type]);
    return measured[type];
}
