// Plays a sample map, or one sample across the keys, through a ladder filter.
#include <cmath>

#include "engine/core/registry.h"
#include "engine/dsp/LadderFilter.h"
#include "engine/modules/instruments/players/LoopingSampleReader.h"
#include "engine/modules/instruments/players/PlayedFile.h"
#include "engine/modules/instruments/synths/N4Synth.h"

namespace Zov::N4 {
namespace {

// Only another key moves its speed once it has started: tuning, bend and glide are the filter's.
class SamplerVoice final : public N4SynthVoice {
public:
    using N4SynthVoice::N4SynthVoice;

    void start(const N4ContentItem& map, const Sample& sample, float semitones) {
        map_ = &map;
        reader_.start(sample, semitones, settings_.sampleRate);
        filter_ = {};
    }
    const N4ContentItem* map() const { return map_; }
    void retargetVoice(int newNote, bool glides) override {
        reader_.transpose(static_cast<float>(newNote - note));
        N4SynthVoice::retargetVoice(newNote, glides);
    }

private:
    void control(const Controls& controls) override { filter_.setCoefficients(controls.cutoff, controls.resonance); }

    void generate(float* left, float* right, int frames) override {
        LadderFilter<Lanes> filter = filter_;
        for (int i = 0; i < frames; ++i) {
            const auto frame = reader_.next();
            const Lanes filtered = filter.process(Lanes{frame.left, frame.right, 0, 0});
            left[i] = filtered[0];
            right[i] = filtered[1];
        }
        filter_ = filter;
        ringing_ = std::abs(left[frames - 1]) + std::abs(right[frames - 1]);
    }

    bool hasRunOut() const override { return reader_.stopped() && ringing_ < 1e-6f; }

    const N4ContentItem* map_ = nullptr;
    LoopingSampleReader reader_;
    LadderFilter<Lanes> filter_;
    float ringing_ = 0;
};

const SynthTable& table() {
    static const SynthTable made = synthTable("Content", ParameterRecord::text);
    return made;
}

class Sampler final : public N4Synth {
public:
    Sampler(kxDSP* owner, kxStreamInfo* stream)
        : N4Synth(owner, stream, table()), content_(owner, {SynthParameter::OwnSlot, content::Kind::map}) {
        makeVoices<SamplerVoice>();
    }

    bool setData(int key, const void* bytes, int length) override {
        return content_.setData(key, bytes, length) || N4Synth::setData(key, bytes, length);
    }
    const void* getData(int key, int& length) override {
        const void* const answer = content_.getData(key, length);
        return answer ? answer : N4Synth::getData(key, length);
    }

private:
    void startNote(const MidiEvent& event, bool glides) override {
        const N4ContentItem* const map = content_.current();
        const int key =
            static_cast<int>(std::clamp<std::int64_t>(std::int64_t{event.transposition} + event.data1, 0, 127));
        const Zone* const zone = map ? map->lookup(key, std::min<int>(event.data2, 127)) : nullptr;
        if (!zone) return;
        const auto interval = static_cast<float>(key - (zone->rootKey > 0 ? zone->rootKey : 60));
        if (auto* const voice = static_cast<SamplerVoice*>(startVoice(event, glides)))
            voice->start(*map, *zone->sample, interval + event.finePitch + zone->fineTune);
    }

    bool render(float* left, float* right, int frames) override {
        content_.retireUnused([this](const N4ContentItem* map) {
            return findVoice<SamplerVoice>([map](SamplerVoice& voice) { return voice.map() == map; });
        });
        return N4Synth::render(left, right, frames);
    }

    PlayedFile content_;
};

const RegisteredModule<Sampler> registered("Sampler", InstrumentModule);

}  // namespace
}  // namespace Zov::N4
