// An LFO: the settings that all voices share, and the run of one voice through them.
#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "framework/kxParameterType.h"
#include "framework/kxStreamInfo.h"
#include "framework/realtime.h"

namespace Zov::N4 {

// Every shape is a row of straight lines. Parameters and step data may come from any one thread while voices run.
class ModulatorParams {
public:
    enum Parameter : int { On, Mode, Sync, Rate, Trigger, Delay, Fade, RandomRate, RandomDepth, RandomStart };
    enum Trigger : int { FreeRunning, FirstNote, EveryNote };

    struct Line {
        float from, to;  // -1..1
        float length;    // share of the cycle
    };
    struct Shape {
        std::vector<Line> lines;
        int loopStart = 0;
        int releaseStep = 0;  // a released voice jumps here; past the last line: it goes on
        bool random = false;  // each line takes a new random level
        std::vector<std::uint8_t> data;
    };

    ModulatorParams();

    void prepare(kxStreamInfo* stream, float controlRate);  // ticks a second
    void tempoChanged();
    void setParameter(int index, float value);
    bool setStepData(const void* bytes, int length);  // int32 count, int16 loop start, int16 release step, then
                                                      // count times {float value, float length}; false when damaged
    const void* stepData(int& length) const;
    void advance(int frames);  // audio thread, once a block: moves the common phase of free-running voices

    int generation() const { return generation_; }  // rises with every change
    bool on() const { return on_; }
    float increment() const { return increment_; }  // cycles per tick

private:
    friend class StepCycle;
    void updateIncrement();

    RtPublished<const Shape> steps_;
    kxStreamInfo* stream_ = nullptr;
    float controlRate_ = 44100.0f / 32;
    double phase_ = 0;  // 0..1
    std::array<Relaxed<float>, 10> values_;
    Relaxed<int> generation_ = 0;
    Relaxed<bool> on_ = false;
    Relaxed<float> increment_ = 0.0f;
};

}  // namespace Zov::N4
