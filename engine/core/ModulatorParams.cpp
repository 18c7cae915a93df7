#include "engine/core/ModulatorParams.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "engine/dsp/noteValues.h"
#include "framework/keyedData.h"

namespace Zov::N4 {
namespace {

enum Mode : int { Sine, Triangle, SawUp, SawDown, Square, SampleHold, UserSteps };
enum Trigger : int { Free, FirstNote, EachNote };

}  // namespace

const kxParameterTypeString ModulatorParams::modeType{"Sine|Triangle|Saw Up|Saw Down|Square|S&H|Steps"};
const kxParameterTypeString ModulatorParams::triggerType{"Off|First|On"};
const kxParameterTypeLfoRate ModulatorParams::rateType{0.01f, 20};
const kxParameterTypeFloat ModulatorParams::timeType{0, 10, "%.2f", "s"};
const kxParameterTypeFloat ModulatorParams::randomDepthType{0, 200, "%.0f", "%"};

const ModulatorParams::Shape& ModulatorParams::builtinShape(int mode) {
    static const std::array<Shape, UserSteps> shapes = [] {
        std::array<Shape, UserSteps> all;
        constexpr int sineLines = 32;  // within half a percent
        const auto sine = [](int i) { return std::sin(6.2831853f * static_cast<float>(i) / sineLines); };
        for (int i = 0; i < sineLines; ++i) all[Sine].lines.push_back({sine(i), sine(i + 1), 1.0f / sineLines});
        all[Triangle].lines = {{0, 1, 0.25f}, {1, -1, 0.5f}, {-1, 0, 0.25f}};
        all[SawUp].lines = {{-1, 1, 1}};
        all[SawDown].lines = {{1, -1, 1}};
        all[Square].lines = {{1, 1, 0.5f}, {-1, -1, 0.5f}};
        all[SampleHold].lines = {{0, 0, 1}};
        all[SampleHold].random = true;
        for (Shape& shape : all) shape.releaseStep = static_cast<int>(shape.lines.size());
        return all;
    }();
    return shapes[static_cast<std::size_t>(mode)];
}

ModulatorParams::ModulatorParams(std::uint32_t seed) : random_(seed) {
    values_.fill(0.0f);
    values_[On] = 1;
    values_[Rate] = 0.5f;
    builtinShape(Sine);  // made now, not on the audio thread
    updateIncrement();
}

void ModulatorParams::prepare(kxStreamInfo* stream, float controlRate) {
    stream_ = stream;
    controlRate_ = controlRate;
    phase_ = 0;
    random_.restart();
    updateIncrement();
}

float ModulatorParams::cyclesPerQuarterNote() const {
    return lfoNoteValues.at(values_[Rate]);
}

void ModulatorParams::updateIncrement() {
    const bool synced = values_[Sync] >= 0.5f && stream_;
    const float hertz =
        synced ? cyclesPerQuarterNote() * static_cast<float>(stream_->tempo()) / 60 : rateType.realValue(values_[Rate]);
    increment_ = hertz / controlRate_;
    generation_ = generation_ + 1;
}

void ModulatorParams::setParameter(int index, float value) {
    if (index < 0 || index >= parameterCount) return;
    values_[index] = value;
    updateIncrement();
}

bool ModulatorParams::setStepData(const void* bytes, int length) {
    if (length == 0) {
        steps_.publish(nullptr);
        generation_ = generation_ + 1;
        return true;
    }
    constexpr int headerSize = 8, stepSize = 8, maxCount = 256;
    std::int32_t count = 0;
    std::int16_t loopStart = 0, releaseStep = 0;
    if (bytesOf(bytes, length).size() < headerSize + stepSize) return false;
    const auto* source = static_cast<const std::uint8_t*>(bytes);
    std::memcpy(&count, source, 4);
    std::memcpy(&loopStart, source + 4, 2);
    std::memcpy(&releaseStep, source + 6, 2);
    if (count < 1 || count > maxCount || length != headerSize + count * stepSize) return false;
    if (loopStart < 0 || loopStart >= count || releaseStep < 0) return false;

    auto steps = std::make_unique<Steps>();
    float total = 0;
    for (int i = 0; i < count; ++i) {
        float step[2];
        std::memcpy(step, source + headerSize + i * stepSize, sizeof step);
        if (!(std::abs(step[0]) <= 1) || !(step[1] > 0 && step[1] <= 1e6f)) return false;
        steps->shape.lines.push_back({step[0], step[0], step[1]});
        total += step[1];
    }
    for (Line& line : steps->shape.lines) line.length /= total;
    steps->shape.loopStart = loopStart;
    steps->shape.releaseStep = releaseStep;
    steps->data.assign(source, source + length);
    steps_.publish(std::move(steps));
    generation_ = generation_ + 1;
    return true;
}

const void* ModulatorParams::stepData(int& length) const {
    const Steps* steps = steps_.current();
    return steps ? answer(steps->data, length) : noAnswer(length);
}

void ModulatorParams::advance(int frames) {
    if (!stream_) return;
    phase_ += increment_ * controlRate_ / stream_->sampleRate() * static_cast<float>(frames);
    phase_ -= std::floor(phase_);
    followSong();
}

void ModulatorParams::followSong() {
    if (!stream_ || !stream_->playing() || values_[Sync] < 0.5f) return;
    const double cycles = (stream_->position() - stream_->positionOffset()) * cyclesPerQuarterNote();
    phase_ = static_cast<float>(cycles - std::floor(cycles));
}

template <typename Use>
void StepCycle::withShape(Use use) const {
    const int mode = ModulatorParams::modeType.stepOf(params_->values_[ModulatorParams::Mode]);
    if (mode != UserSteps) return use(ModulatorParams::builtinShape(mode));
    const RtPublished<ModulatorParams::Steps>::Reader steps(params_->steps_);
    use(steps ? steps->shape : ModulatorParams::builtinShape(Square));
}

void StepCycle::enter(const ModulatorParams::Shape& shape, int line) {
    line_ = std::min(line, static_cast<int>(shape.lines.size()) - 1);
    const ModulatorParams::Line& points = shape.lines[static_cast<std::size_t>(line_)];
    base_ = shape.random ? random_.bipolar() : points.to;
    slope_ = shape.random ? 0 : points.from - points.to;
    length_ = points.length;
    remaining_ = 1;
    update();
}

void StepCycle::beginCycle() {
    rate_ = std::exp2(params_->values_[ModulatorParams::RandomRate] * random_.bipolar());
    depth_ = 1 + 2 * params_->values_[ModulatorParams::RandomDepth] * random_.bipolar();
}

float StepCycle::start(ModulatorParams& params, bool firstNote) {
    params_ = &params;
    random_ = Noise(params.random_.next());
    on_ = params.on();
    const auto value = [&params](int index) { return static_cast<float>(params.values_[index]); };
    const int trigger = ModulatorParams::triggerType.stepOf(value(ModulatorParams::Trigger));
    if (trigger == Free) params.followSong();  // it may have begun with this note
    if (trigger == FirstNote && firstNote) params.phase_ = 0;
    float phase = trigger == EachNote ? 0 : params.phase_;
    phase += value(ModulatorParams::RandomStart) * random_.unit();
    phase -= std::floor(phase);

    // The fade begins below 0 by as much as it needs to reach 0 after the delay.
    const float ticks = params.controlRate_;
    const float delay = ModulatorParams::timeType.realValue(value(ModulatorParams::Delay)) * ticks;
    const float fade = ModulatorParams::timeType.realValue(value(ModulatorParams::Fade)) * ticks;
    fadeStep_ = 1 / std::max(fade, 1.0f);
    fade_ = delay + fade < 1 ? 1 : -delay * fadeStep_;

    beginCycle();
    withShape([&](const ModulatorParams::Shape& shape) {
        std::size_t line = 0;
        while (line + 1 < shape.lines.size() && phase >= shape.lines[line].length) phase -= shape.lines[line++].length;
        enter(shape, static_cast<int>(line));
        remaining_ = std::max(0.0f, 1 - phase / length_);
    });
    return on_ ? this->value() : 0;
}

void StepCycle::update() {
    generation_ = params_->generation();
    const bool on = params_->on();
    if (on && !on_) fade_ = 1;  // comes back at full strength
    on_ = on;
    step_ = params_->increment() * rate_ / length_;
}

void StepCycle::advance() {
    withShape([this](const ModulatorParams::Shape& shape) {
        // A fast cycle may pass several lines in one tick.
        for (int passed = 0; remaining_ < 0 && passed < 64; ++passed) {
            const float ticksLeft = step_ > 0 ? -remaining_ / step_ : 0;
            const bool wraps = line_ + 1 >= static_cast<int>(shape.lines.size());
            if (wraps) beginCycle();
            enter(shape, wraps ? shape.loopStart : line_ + 1);
            remaining_ = 1 - ticksLeft * step_;
        }
        remaining_ = std::max(remaining_, 0.0f);
    });
}

void StepCycle::release() {
    if (!params_) return;
    withShape([this](const ModulatorParams::Shape& shape) {
        if (shape.releaseStep < static_cast<int>(shape.lines.size()) - 1) enter(shape, shape.releaseStep);
    });
}

}  // namespace Zov::N4
