// A plucked string in the colour of any sample: the sample excites a delay line that is tuned to the note.
#include <cmath>
#include <numbers>

#include "engine/core/N4Instrument.h"
#include "engine/core/N4Voice.h"
#include "engine/core/commonTypes.h"
#include "engine/core/registry.h"
#include "engine/dsp/Noise.h"
#include "engine/dsp/standardFrames.h"
#include "engine/modules/instruments/players/LoopingSampleReader.h"
#include "engine/modules/instruments/players/PlayedFile.h"

namespace Zov::N4 {
namespace {

enum { Formant, Damping, Inharmonic, Content };

// clang-format off
const ParameterRecord parameters[] = {
    {Formant,    "Formant",    0, 0.5f,  "Formant",    &percentType, "e.g. Body size"},
    {Damping,    "Damping",    0, 0.95f, "Damping",    &percentType, "e.g. String thickness"},
    {Inharmonic, "Inharmonic", 0, 0,     "Inharmonic", &percentType, "Harmonic stretch amount"},
    {Content,    "Content",    text, 0},
};
// clang-format on

constexpr float longestPeriod = 0.05f;  // seconds
// A struck string stays below it; a sample of the string's own pitch would grow for ever.
constexpr float widestSwing = 16;

class StringVoice : public N4Voice {
public:
    void prepare(float sampleRate) { line_.resize(std::max(1, static_cast<int>(longestPeriod * sampleRate))); }

    void start(const MidiEvent& event, const Zone& zone, float formant, float sampleRate, int seed) {
        note = event.data1;
        exciter_.start(*zone.sample, formant + zone.fineTune, sampleRate);
        std::ranges::fill(line_, 0.0f);
        period_ = sampleRate / (440 * std::exp2((note - 69) / 12.0));
        running_ = {Noise(seed), static_cast<float>(event.data2 * event.data2 + 127) * zone.gain * 0.00002f};
        frame_ = standardFrames(sampleRate);
        fade_ = std::pow(0.99999f, frame_);
    }

    // The all-pass adds what the line and the damping leave of a period. Given a larger share than its usual frame, it
    // delays the overtones less than the fundamental.
    void tune(float damping, float allPassShare) {
        if (frame_ < 1 && damping < 1) {  // the overtones lose as much in a period as they do at the usual rates
            const float loss = (1 - damping) / (damping * damping * frame_ * frame_);
            damping = (std::sqrt(1 + 4 * loss) - 1) / (2 * loss);
        }
        const double delay = period_ + 1 - 1.0 / damping, turn = std::numbers::pi / period_;
        const int whole = std::max(1, static_cast<int>(delay - 0.5 - std::floor(allPassShare * period_)));
        const int length = static_cast<int>(line_.size());
        running_.read = (running_.write + length - whole % length) % length;
        const double t = std::tan((delay - whole - 1) * turn);
        const double coefficient = -t / (std::cos(2 * turn) * t + std::sin(2 * turn));
        allPass_ = static_cast<float>(std::fmin(std::fmax(coefficient, -0.999), 0.999));
        damping_ = damping;
    }

    void release(bool killed) {
        state = std::min<int>(state, killed ? Stopped : Released);
        fade_ = std::min(fade_, std::pow(killed ? 0.99f : 0.999f, frame_));
    }

    bool render(float* left, float* right, int frames) {
        const int length = static_cast<int>(line_.size());
        Running now = running_;  // a copy stays in registers
        for (int i = 0; i < frames; ++i) {
            const auto [pluck, direct] = exciter_.next();
            const float input = pluck * (2 + now.scrape.unit()) + line_[now.read];
            now.allPassOut = allPass_ * (input - now.allPassOut) + std::exchange(now.allPassIn, input);
            now.damped += (now.allPassOut - now.damped) * damping_;
            line_[now.write] = std::clamp(now.damped, -widestSwing, widestSwing);
            if (++now.read == length) now.read = 0;
            if (++now.write == length) now.write = 0;
            const float tone = (now.amplitude * direct + now.damped) * now.amplitude;
            now.amplitude *= fade_;
            left[i] += tone;
            right[i] += tone;
        }
        running_ = now;
        const bool held = state > Released;
        score = priority + running_.amplitude + (held ? 1 : 0);
        return held || running_.amplitude > 1e-6f;
    }

    const N4ContentItem* map = nullptr;  // that the exciter's sample belongs to

private:
    LoopingSampleReader exciter_;
    std::vector<float> line_;
    double period_ = 1;  // frames
    float frame_ = 1;    // its length in usual frames
    float allPass_ = 0, damping_ = 1, fade_ = 1;
    struct Running {
        Noise scrape{1};
        float amplitude = 0;
        int write = 0, read = 0;
        float allPassIn = 0, allPassOut = 0, damped = 0;
    } running_;
};

class PhysicalModel final : public N4Instrument, public N4Voices<StringVoice> {
public:
    PhysicalModel(kxDSP* owner, kxStreamInfo* stream)
        : N4Instrument(owner, stream, parameters, Content),
          N4Voices(voicePool(owner)),
          file_(owner, {.key = Content, .kind = content::Kind::map, .keptWhenAnotherFails = false}) {}

    void reset() override {
        freeAllVoices();
        seeds_.restart();
        forAllVoices([this](StringVoice& voice) { voice.prepare(sampleRate_); });
    }

    void update() override {
        forEachVoice([this](StringVoice& voice) { tune(voice); });
    }

    bool setData(int key, const void* bytes, int length) override { return file_.setData(key, bytes, length); }
    const void* getData(int key, int& length) override { return file_.getData(key, length); }

    bool play(const MidiEvent& event) override {
        if (startsNote(event)) {
            start(event);
        } else if (endsNote(event) || endsAll(event)) {
            forEachVoice([&](StringVoice& voice) {
                if (endsAll(event) || voice.note == event.data1) voice.release(killsNote(event));
            });
        }
        return startsNote(event) || endsNote(event);
    }

    void fadeVoice(StringVoice& voice) override { voice.release(true); }

    bool render(float* left, float* right, int frames) override {
        file_.retireUnused([this](const N4ContentItem* map) {
            return findVoice([map](StringVoice& voice) { return voice.map == map; });
        });
        return renderVoices([&](StringVoice& voice) { return voice.render(left, right, frames); });
    }

private:
    void start(const MidiEvent& event) {
        const N4ContentItem* const map = file_.current();
        const Zone* const zone =
            map ? map->lookup(std::min<int>(event.data1, 127), std::min<int>(event.data2, 127)) : nullptr;
        StringVoice* const voice = zone ? allocateVoice() : nullptr;
        if (!voice) return;
        voice->map = map;
        voice->start(event, *zone, 48 * value(Formant) - 24, sampleRate_, seeds_.next());
        tune(*voice);
    }

    void tune(StringVoice& voice) { voice.tune(0.9f * value(Damping) + 0.1f, 0.5f * value(Inharmonic)); }

    PlayedFile file_;
    Noise seeds_;
};

const RegisteredModule<PhysicalModel> registered("PhysicalModel", InstrumentModule);

}  // namespace
}  // namespace Zov::N4
