// An LFO: the settings that all voices share, and one voice's run through them.
#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <vector>

#include "engine/dsp/Noise.h"
#include "framework/kxParameterType.h"
#include "framework/kxStreamInfo.h"
#include "framework/realtime.h"

namespace Zov::N4 {

// Every shape is a row of straight lines. One thread at a time sets parameters and step data, while voices run.
class ModulatorParams {
public:
    enum Parameter : int { On, Mode, Sync, Rate, Trigger, Delay, Fade, RandomRate, RandomDepth, RandomStart };
    static constexpr int parameterCount = 10;
    static const kxParameterTypeString modeType, triggerType;
    static const kxParameterTypeLfoRate rateType;
    static const kxParameterTypeFloat timeType, randomDepthType;

    explicit ModulatorParams(std::uint32_t seed = 1);  // LFOs that run side by side need different ones

    void prepare(kxStreamInfo* stream, float controlRate);  // ticks a second
    void tempoChanged() { updateIncrement(); }
    void setParameter(int index, float value);
    // int32 count, int16 loop start, int16 step that a released voice jumps to, then count times {float value -1..1,
    // float length}; all lengths together are one cycle. Nothing at all: no steps. False when the data is damaged.
    bool setStepData(const void* bytes, int length);
    const void* stepData(int& length) const;
    void advance(int frames);  // audio thread, once a block: moves the phase of the voices that don't restart

    int generation() const { return generation_; }  // rises with every change
    bool on() const { return values_[On] >= 0.5f; }
    float increment() const { return increment_; }  // cycles per tick

private:
    friend class StepCycle;
    struct Line {
        float from, to;  // -1..1
        float length;    // share of the cycle
    };
    struct Shape {
        std::vector<Line> lines;
        int loopStart = 0, releaseStep = 0;
        bool random = false;  // each line takes a level of its own
    };
    static const Shape& builtinShape(int mode);
    float cyclesPerQuarterNote() const;
    void followSong();  // while it plays and the LFO is synced
    void updateIncrement();

    struct Steps {
        Shape shape;
        std::vector<std::uint8_t> data;
    };
    RtPublished<Steps> steps_;
    kxStreamInfo* stream_ = nullptr;
    float controlRate_ = 44100.0f / 32;
    float phase_ = 0;  // 0..1
    Noise random_;     // seeds those of the voices
    std::array<Relaxed<float>, parameterCount> values_;
    Relaxed<int> generation_ = 0;
    Relaxed<float> increment_ = 0.0f;
};

// The LFO of one voice; audio thread.
class StepCycle {
public:
    float start(ModulatorParams& params, bool firstNote);  // its first value
    void update();                                         // takes changed settings over
    void release();                                        // jumps to the release step, where there is one
    float next() { return nextScaled(1); }                 // once a tick
    float nextScaled(float rate) {
        if (!params_ || !on_) return 0;
        if (fade_ < 1) fade_ = std::min(1.0f, fade_ + fadeStep_);
        remaining_ -= step_ * rate;
        if (remaining_ < 0) advance();
        return value();
    }
    bool isOutdated() const { return params_ && generation_ != params_->generation(); }

private:
    void advance();
    void enter(const ModulatorParams::Shape& shape, int line);
    void beginCycle();
    float value() const { return (remaining_ * slope_ + base_) * std::max(fade_, 0.0f) * depth_; }
    template <typename Use>
    void withShape(Use use) const;

    ModulatorParams* params_ = nullptr;
    int generation_ = 0, line_ = 0;
    bool on_ = false;
    float length_ = 1, step_ = 0;                 // of the line: share of the cycle, share of the line per tick
    float remaining_ = 0, slope_ = 0, base_ = 0;  // 1..0 along the line
    float fade_ = 1, fadeStep_ = 0;               // negative: still delayed
    float rate_ = 1, depth_ = 1;                  // random deviation of this cycle
    Noise random_;  // its own: the order in which voices draw would depend on how blocks are cut
};

}  // namespace Zov::N4
