// Stereo chorus: both channels feed one short delay line, and one swept tap for each output reads it.
#include <array>
#include <cmath>

#include "engine/core/N4Effect.h"
#include "engine/core/commonTypes.h"
#include "engine/core/registry.h"
#include "engine/dsp/WorkBuffer.h"

namespace Zov::N4 {
namespace {

enum { Rate, Depth, PreDelay, Feedback, LfoWave, LfoPhase, Mix, ParameterCount };

const kxParameterTypeLfoRate rateType(0.01f, 10);
const kxParameterTypeSquared timeType(0, 24, "%.2f", "ms");
const kxParameterTypeString waveType("Tri|Sine");
const kxParameterTypeFloat phaseType(-180, 180, "%+.0f", "deg");

const ParameterRecord parameters[] = {
    {Rate, "Rate", 0, 0.5f, "Rate", &rateType},          {Depth, "Depth", 0, 0.25f, "Depth", &timeType},
    {PreDelay, "PreDelay", 0, 0.5f, "Delay", &timeType}, {Feedback, "Feedback", 0, 0, "Feedback", &percentType},
    {LfoWave, "LfoWave", 0, 1, "LFO Wave", &waveType},   {LfoPhase, "LfoPhase", 0, 0.75f, "Offset", &phaseType},
    {Mix, "Mix", 0, 0.5f, "Mix", &percentType},
};

class Chorus final : public N4Effect {
public:
    Chorus(kxDSP* owner, kxStreamInfo* stream) : N4Effect(owner, stream) {
        setParameterTable(parameters, ParameterCount, ParameterCount);
    }

    bool prepare(kxStreamInfo* stream) override {
        N4Effect::prepare(stream);
        applyParameters();
        line_.resize(static_cast<int>(0.05f * sampleRate_), 3);
        for (Glide* glide : {&dry_, &depth_, &preDelay_, &phaseOffset_}) glide->settle();
        wet_.current = feedback_.current = 0;  // they fade in
        left_ = right_ = lfoPhase_ = 0;
        changed();
        return true;
    }

    void setParameter(int index, float x) override {
        kxDSP::setParameter(index, x);
        switch (index) {
            case Rate: lfoStep_ = rateType.realValue(x) * 2 / sampleRate_; return;
            case Depth: depth_.target = timeType.realValue(x) * 0.001f * sampleRate_; break;
            case PreDelay: preDelay_.target = timeType.realValue(x) * 0.001f * sampleRate_; break;
            case Feedback: feedback_.target = getParameter(Mix) < 0.01f ? 0 : x * 0.245f; break;
            case LfoWave: sine_ = waveType.stepOf(x) != 0; break;
            case LfoPhase: phaseOffset_.target = 2 * x + 1; break;
            case Mix:
                dry_.target = 1 - x * x;
                wet_.target = 0.5f * x - 0.25f * x * x;
                setParameter(Feedback, getParameter(Feedback));
                break;
        }
        changed();
    }

    const void* getData(int key, int& length) override {
        if (key != fourCharCode("lfo ")) return N4Effect::getData(key, length);
        length = sizeof lfoLight_;
        lfoLight_ = tapPhase_ > 1 ? 1 : 0;
        return &lfoLight_;
    }

    void process(float* const* in, float* const* out, int frames, int& flags, int offset) override {
        if (isResting(frames, flags, isChanged())) return;
        const bool gliding = startGlides();
        const bool sine = sine_;
        const float lfoStep = lfoStep_;
        const int length = line_.length();
        float phase = 0;
        for (int i = offset; i < offset + frames; ++i) {
            if (gliding)
                for (Glide* glide : {&dry_, &wet_, &feedback_, &depth_, &preDelay_, &phaseOffset_}) glide->next();

            lfoPhase_ += lfoStep;
            phase = wrapped(lfoPhase_ + phaseOffset_.current);
            lfoPhase_ = wrapped(lfoPhase_);
            const float tapLeft = readTap(phase, sine), tapRight = readTap(wrapped(phase + phaseOffset_.current), sine);
            left_ += 1.46f * (tapLeft - left_);
            right_ += 1.46f * (tapRight - right_);

            if (--line_.position < 0) {
                line_.position = length - 1;
                std::copy_n(line_.data(), 3, line_.data() + length);  // for taps that read over the end
            }
            const float inLeft = in[0][i], inRight = in[1][i];
            line_[line_.position] =
                (tapLeft + tapRight) * feedback_.current + (inLeft + inRight) * wet_.current + 1e-8f;
            out[0][i] = inLeft * dry_.current + left_;
            out[1][i] = inRight * dry_.current + right_;
        }
        tapPhase_ = phase;
        if (flags & zovPlugin::ProcessFlags::InputSilent) listenToTail(out[0] + offset, out[1] + offset, frames);
    }

private:
    // Delay times glide slower than the gains, and may stop just short of their targets.
    bool startGlides() {
        if (!takeChange()) return false;
        bool moving = false;
        for (Glide* glide : {&dry_, &wet_, &feedback_, &phaseOffset_}) moving |= glide->start(controlStep_);
        for (Glide* glide : {&depth_, &preDelay_}) {
            glide->start(controlStep_);
            moving |= std::abs(glide->target - glide->current) > 0.001f * glide->current + 0.1f;
        }
        depth_.step *= 0.5f;
        preDelay_.step *= 0.25f;
        if (moving) changed();
        return moving;
    }

    static float wrapped(float phase) {  // a cycle is 2 long
        while (phase > 2) phase -= 2;
        return phase;
    }

    // Two reads half a sample apart, summed.
    float readTap(float phase, bool sine) {
        float shape = phase > 1 ? 2 - phase : phase;
        if (sine) shape = (3 - 2 * shape) * shape * shape;
        const float delay = depth_.current * shape + preDelay_.current;
        const int whole = static_cast<int>(delay);
        int position = line_.position + whole;
        if (position >= line_.length()) position -= line_.length();
        const float* cell = &line_[position];
        const float fraction = delay - static_cast<float>(whole);
        const float first = cell[0] + (cell[1] - cell[0]) * fraction;
        float later = fraction + 0.5f;
        if (later > 1) {
            later -= 1;
            ++cell;
        }
        return first + (cell[0] + (cell[1] - cell[0]) * later);
    }

    Glide dry_, wet_, feedback_, depth_, preDelay_, phaseOffset_;  // delays in frames
    Relaxed<float> lfoStep_ = 0.0f, tapPhase_ = 0.0f;
    Relaxed<bool> sine_ = true;
    float lfoPhase_ = 0, left_ = 0, right_ = 0;
    WorkBuffer line_;  // newest first
    float lfoLight_ = 0;
};

const RegisteredModule<Chorus> registered("Chorus", EffectModule);

}  // namespace
}  // namespace Zov::N4
