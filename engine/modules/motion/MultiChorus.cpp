// Stereo chorus of three, four or six voices, which leaves the lows alone.
#include <array>

#include "engine/core/commonTypes.h"
#include "engine/core/registry.h"
#include "engine/dsp/MovingTap.h"
#include "engine/dsp/SongLfo.h"
#include "engine/dsp/StateVariable.h"
#include "engine/dsp/onePole.h"
#include "engine/dsp/sines.h"
#include "engine/modules/motion/common/StereoFrame.h"
#include "engine/modules/motion/common/curves.h"

namespace Zov::N4 {
namespace {

enum { Rate, Depth, PreDelay, Width, LowCut, Mode, LfoWave, Mix };
enum { Three, Four, Six };

const kxParameterTypeLfoRate rateType(0.01f, 10);
const kxParameterTypeSquared timeType(0, 24, "%.2f", "ms");
const kxParameterTypeExp lowCutType(20, 1000, nullptr, "Hz");
const kxParameterTypeString modeType("3|4|6");
const kxParameterTypeString waveType("Tri|Sine");

const ParameterRecord parameters[] = {
    {Rate, "Rate", 0, 0.5f, "Rate", &rateType},          {Depth, "Depth", 0, 0.5f, "Depth", &timeType},
    {PreDelay, "PreDelay", 0, 0.5f, "Delay", &timeType}, {Width, "Width", 0, 1, "Width", &percentType},
    {LowCut, "LowCut", 0, 0, "Low Cut", &lowCutType},    {Mode, "Mode", 0, 0.5f, "Voices", &modeType},
    {LfoWave, "LfoWave", 0, 1, "LFO Wave", &waveType},   {Mix, "Mix", 0, 0.5f, "Mix", &percentType},
};

constexpr int controlPeriod = 32;  // frames
constexpr float highLift = 1.45f;  // by ear: gives back the highs that reading between frames takes

class MultiChorus final : public N4Effect {
public:
    MultiChorus(kxDSP* owner, kxStreamInfo* stream) : N4Effect(owner, stream, parameters) {}

private:
    void reset() override {
        for (DelayRing& line : lines_) line.resize(static_cast<int>(0.055f * sampleRate_));
        voices_.fill(MovingTap(100));
        lfo_.restart();
        untilControl_ = 0;
        split_ = {};
        chorus_ = StereoFrame{};
    }

    void update() override {
        const int mode = stepOf(Mode);
        const bool sine = stepOf(LfoWave);
        if (mode != mode_ || sine != sine_) wet_.current = 0;  // while the voices hurry to their new places
        mode_ = mode;
        sine_ = sine;
        lfo_.run(realValue(Rate) / sampleRate_);
        depth_.target = realValue(Depth) * 0.001f * sampleRate_;
        preDelay_.target = std::max(realValue(PreDelay) * 0.001f * sampleRate_, 1.01f);
        lowCut_.target = onePoleCoefficient((getParameter(LowCut) < 0.01f ? 5 : 2 * realValue(LowCut)) / sampleRate_);

        const float mix = getParameter(Mix), width = getParameter(Width);
        const float bulge = 0.8284f * (mix - mix * mix);  // equal power in the middle
        narrowing_.target = 0.5f - 0.5f * width;
        dry_.target = 1 - mix + bulge;
        wet_.target = (mix + bulge) * (0.33f - 0.09669f * width);  // 3 dB less when wide
        inputGain_.target = 1;
    }

    void settle() override {
        for (Glide* glide : {&depth_, &preDelay_, &lowCut_}) glide->settle();
    }
    void fadeIn() override { inputGain_.current = 0; }
    void rest(int frames) override { lfo_.advance(frames); }

    void render(const Block& block) override {
        DelayRing &a = lines_[0], &b = lines_[1];
        for (int i = 0; i < block.frames; ++i) {
            glides_.next();
            if (untilControl_-- == 0) {
                untilControl_ = controlPeriod - 1;
                aimVoices();
            }
            const StereoFrame x = frameAt(block, i), highs = split_.process(x + 1e-8f, lowCut_.current, 2.0f);
            StereoFrame sum;
            if (mode_ == Six && !sine_) {  // two voices feed the line of the other four
                const float mono = highs[0] + highs[1];
                a.push(0.5f * mono * inputGain_.current);
                const StereoFrame early = readPair(4, a, a);
                b.push((mono + early[0] + early[1]) * inputGain_.current * 0.3535f);
                sum = readPair(0, b, b) + readPair(2, b, b);
            } else {
                a.push(highs[0] * inputGain_.current);
                b.push(highs[1] * inputGain_.current);
                sum = readPair(0, a, b) + readPair(2, a, b) * (mode_ == Three ? 0.5f : 1.0f);
                if (mode_ == Six) sum += readPair(4, a, b);
            }
            chorus_ += highLift * (sum + 1e-8f - chorus_);
            const StereoFrame wet = chorus_ + (swapped(chorus_) - chorus_) * narrowing_.current;
            setFrame(block, i, wet * wet_.current + (x - split_.low) * dry_.current + split_.low);
        }
    }

    // A voice's delay counts the frame that was just written.
    StereoFrame readPair(std::size_t first, const DelayRing& left, const DelayRing& right) {
        return StereoFrame{readRingInterpolated(left, voices_[first].next() - 1, 0.5f),
                           readRingInterpolated(right, voices_[first + 1].next() - 1, 0.5f)};
    }

    void aimVoices() {
        for (Glide* glide : {&depth_, &preDelay_, &lowCut_})
            glide->current += (glide->target - glide->current) * controlPeriod * controlStep_;
        const float phase = lfo_.advance(controlPeriod);
        const float depth = depth_.current, delay = preDelay_.current, fiveMs = 0.005f * sampleRate_;
        const auto sweep = [&](float offset) {
            const float triangle = std::abs(shiftedPhase(phase, offset));
            return sine_ ? smoothStep(triangle) : triangle;
        };
        const auto aim = [&](std::size_t first, float left, float right) {
            voices_[first].aim(left, controlPeriod);
            voices_[first + 1].aim(right, controlPeriod);
        };
        const auto aimOpposite = [&](std::size_t first, float place, float range, float shortest) {
            aim(first, place * range + shortest, (1 - place) * range + shortest);
        };
        if (mode_ == Three) {  // the second pair is one voice in the middle
            const float offset = sine_ ? 1.0f / 3 : 0.5f;
            aim(0, sweep(0) * depth + delay, sweep(2 * offset) * depth + delay);
            aim(2, sweep(offset) * depth + delay, sweep(offset) * depth + delay);
        } else if (mode_ == Four && sine_) {
            aimOpposite(0, sweep(0), depth * (20.0f / 23), delay);
            aimOpposite(2, sweep(0.4f), depth, delay);
        } else if (mode_ == Four) {
            aimOpposite(0, sweep(0), depth, delay);
            aimOpposite(2, sweep(1), depth, delay / 2 + fiveMs);
        } else if (sine_) {
            aimOpposite(0, sweep(0), depth, delay);
            aimOpposite(2, sweep(2.0f / 7), depth * (19.0f / 23), delay);
            aimOpposite(4, sweep(4.0f / 7), depth * (17.0f / 23), delay);
        } else {
            const float up = sweep(0) * depth, down = depth - up;
            aim(0, up + delay, down + delay + fiveMs);
            aim(2, down + delay / 2 + 1, up + delay / 2 + fiveMs);
            aimOpposite(4, sweep(0), depth / 2, fiveMs);
        }
    }

    Glide inputGain_{glides_}, narrowing_{glides_}, dry_{glides_}, wet_{glides_};
    Glide depth_, preDelay_, lowCut_;  // move once a control period; delays in frames
    int mode_ = Four, untilControl_ = 0;
    bool sine_ = true;
    SongLfo lfo_;
    StateVariable<StereoFrame> split_;
    std::array<MovingTap, 6> voices_;  // left and right in turn
    StereoFrame chorus_{};
    DelayRing lines_[2];
};

const RegisteredModule<MultiChorus> registered("MultiChorus", EffectModule);

}  // namespace
}  // namespace Zov::N4
