// Adds a click on every beat of the song, louder and higher on the first of a bar.
#include "engine/core/N4Effect.h"
#include "engine/core/N4Instance.h"
#include "engine/core/commonTypes.h"
#include "engine/core/registry.h"
#include "engine/dsp/songPhase.h"
#include "framework/keyedData.h"

namespace Zov::N4 {
namespace {

enum { On, Level, Decay, Pitch, Accent, AccentPitch, OutputBus };

const kxParameterTypedB levelType(-100, 0);
const kxParameterTypeExp pitchType(250, 4000, nullptr, "Hz");
const kxParameterTypeOff123 busType("Patch", 16);

const ParameterRecord parameters[] = {
    {On, "On", 0, 0, "On", &onOffType},
    {Level, "Level", 0, 0.5f, "Level", &levelType},
    {Decay, "Decay", 0, 0.5f, "Decay", &percentType},
    {Pitch, "Pitch", 0, 0.5f, "Pitch", &pitchType},
    {Accent, "Accent", 0, 0.2f, "Accent Level", &percentType},
    {AccentPitch, "AccentPitch", 0, 0.5f, "Accent Pitch", &percentType},
    {OutputBus, "OutputBus", 0, 0, "Output Bus", &busType},
};

constexpr float audible = 1e-4f;

// A square wave that dies away.
struct Click {
    float amplitude = 0, halfPeriod = 1, untilEdge = halfPeriod;

    bool addTo(float* left, float* right, int frames, float decay) {  // whether it did
        int i = 0;
        for (; i < frames && std::abs(amplitude) > audible; ++i) {
            if (--untilEdge < 0) {
                untilEdge += halfPeriod;
                amplitude = -amplitude;
            }
            amplitude *= decay;
            left[i] += amplitude;
            right[i] += amplitude;
        }
        return i > 0;
    }
};

class Metronome final : public N4Effect {
public:
    Metronome(kxDSP* owner, kxStreamInfo* stream)
        : N4Effect(owner, stream, parameters), context_(patchContext(owner)) {}

    void pollObserver() override {
        if (const bool on = stepOf(On); on != reportedOn_ && context_) {
            reportedOn_ = on;
            tell<std::uint8_t>(*context_->instance, fourCharCode("play"), on);
        }
        N4Effect::pollObserver();
    }

private:
    void reset() override {
        click_ = {};
        reportedOn_ = false;
    }

    void update() override {
        const float accent = 0.7f * getParameter(Accent), halfPeriod = sampleRate_ / realValue(Pitch);
        level_ = stepOf(On) ? getParameter(Level) * getParameter(Level) : 0;
        beat_ = {(1 - accent) * level_, halfPeriod};
        firstBeat_ = {(1 + accent) * level_, halfPeriod * std::pow(0.25f, getParameter(AccentPitch))};
        decay_ = std::exp(-std::exp(7 - 4.5f * getParameter(Decay)) / sampleRate_);  // to 37 % in 0.9 to 82 ms
        bus_ = stepOf(OutputBus) - 1;
        if (level_ < audible) click_ = {};
    }

    bool isBusy() const override { return true; }

    void render(const Block& block) override {
        if (level_ < audible) return block.passSilence();
        float *left = block.left, *right = block.right;
        if (bus_ >= 0 && context_) {
            float* const* const channels = context_->outputs->select(bus_, 2);
            left = channels[0] + block.offset;
            right = channels[1] + block.offset;
        }

        // A bar of an odd number of eighths is counted in eighths, any other in quarters.
        const int eighths = static_cast<int>(std::clamp(2 * stream_->quarterNotesPerBar() + 0.5, 1.0, 1e6));
        const int beats = eighths % 2 ? eighths : eighths / 2;
        const double beatLength = eighths % 2 ? 0.5 : 1;

        bool sounded = false;
        for (int done = 0, due = nextStepFrame(*stream_, beatLength, 0);;) {
            const int end = std::min(due, block.frames);
            sounded |= click_.addTo(left + done, right + done, end - done, decay_);
            if (end == block.frames) break;
            click_ = songStepOfFrame(*stream_, beatLength, due).inCycle(beats) == 0 ? firstBeat_ : beat_;
            done = due;
            due = nextStepFrame(*stream_, beatLength, due + 1);
        }
        if (!sounded || left != block.left) block.passSilence();
    }

    N4PatchContext* const context_;
    Click beat_, firstBeat_, click_;
    float level_ = 0, decay_ = 0;
    int bus_ = -1;  // -1: where the part stands
    Relaxed<bool> reportedOn_ = false;
};

const RegisteredModule<Metronome> registered("Metronome", EffectModule);

}  // namespace
}  // namespace Zov::N4
