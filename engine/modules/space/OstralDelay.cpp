// Stereo echo whose repeats change sides, with filters for the repeats. Every change crossfades from the old taps and
// gains to the new ones.
#include <algorithm>
#include <cmath>

#include "engine/core/N4Effect.h"
#include "engine/core/commonTypes.h"
#include "engine/core/registry.h"
#include "engine/dsp/WorkBuffer.h"
#include "engine/dsp/noteValues.h"
#include "engine/dsp/onePole.h"

namespace Zov::N4 {
namespace {

enum { Mode, Sync, Time, Feedback, LowCut, HighCut, Mix, ParameterCount };

const ParameterInfoDelayTime timeType;

const ParameterRecord parameters[] = {
    {Mode, "Mode", 0, 1, "Delay Ping-Pong", &onOffType, ""},
    {Sync, "Sync", 0, 1, "Delay Sync", &onOffType, ""},
    {Time, "Time", 0, 0.44f, "Delay Time", &timeType, ""},
    {Feedback, "Feedback", 0, 0.4f, "Delay Feedback", &percentType, ""},
    {LowCut, "LowCut", 0, 0.1f, "Delay Low Cut", &percentType, ""},
    {HighCut, "HighCut", 0, 0.7f, "Delay High Cut", &percentType, ""},
    {Mix, "Mix", 0, 0, "Delay Mix", &percentType, ""},
};
const ParameterRecord syncedTime{Time, "Time", 0, 0.44f, "Delay Time", &delayNoteValues.type, ""};

constexpr int clearKey = 8;

// How far behind the writing position the taps read, in cells of the line: two cells are a frame.
struct Offsets {
    int left = 1, right = 1;
};

// The repeats of one tap.
struct TapFilter {
    float process(float x, float highCut, float lowCut) {
        low += (x - low) * highCut;
        bass += (low - bass) * lowCut;
        return low - bass;
    }
    float low = 0, bass = 0;
};

class OstralDelay final : public N4Effect {
public:
    OstralDelay(kxDSP* owner, kxStreamInfo* stream) : N4Effect(owner, stream) {
        setParameterTable(parameters, ParameterCount, ParameterCount);
    }

    const ParameterRecord* getParameterInfo(int index) override {
        return index == Time && synced_ ? &syncedTime : N4Effect::getParameterInfo(index);
    }

    bool prepare(kxStreamInfo* stream) override {
        N4Effect::prepare(stream);
        filterLeft_ = filterRight_ = TapFilter();
        if (!stream) return true;
        line_.resize(2 * static_cast<int>(12 * sampleRate_));
        applyParameters();
        settle();
        return true;
    }

    void setParameter(int index, float x) override {
        kxDSP::setParameter(index, x);
        switch (index) {
            case Mode:
                pingPong_ = x > 0.5f;
                cross_.target = x > 0.5f ? 0 : 0.5f;
                setParameter(Time, getParameter(Time));
                break;
            case Sync:
                synced_ = getParameter(Sync) >= 0.5f;
                setParameter(Time, getParameter(Time));
                break;
            case Time: setTime(x); break;
            case Feedback: feedbackLeft_.target = feedbackRight_.target = 0.98f * (1 - (1 - x) * (1 - x)); break;
            case LowCut: lowCut_ = onePoleCoefficient(20 * std::pow(50.0f, x) / sampleRate_); break;
            case HighCut:  // above 1 the filter would overshoot, and at the lowest rates never come to rest
                highCut_ = x > 0.99f ? 1 : std::min(onePoleCoefficient(1000 * std::pow(20.0f, x) / sampleRate_), 1.0f);
                break;
            case Mix:
                wet_.target = x * x;
                dry_.target = 1 - x * x;
                break;
        }
        changes_.fetch_add(1, std::memory_order_release);  // last: whoever sees it sees the targets
    }

    bool setData(int key, const void* bytes, int length) override {
        if (key != clearKey) return N4Effect::setData(key, bytes, length);
        clearPending_ = true;
        return true;
    }

    void tempoChanged(int, double) override {
        if (synced_) setParameter(Time, getParameter(Time));
    }

    bool midiIn(MidiEvent& event) override {
        const bool allSoundOff = event.status == MidiEvent::Controller && event.data1 == 120;
        if (allSoundOff) prepare(nullptr);
        return true;
    }

    void process(float* const* in, float* const* out, int frames, int& flags, int offset) override {
        if (clearPending_ && clearPending_.exchange(false)) line_.clear();
        const bool changing = changes_.load(std::memory_order_acquire) != seenChanges_ || fade_ != 0;
        if (isResting(frames, flags, changing)) return;
        if (isFirstBlock_) {
            if (line_.length() == 0) prepare(stream_);  // its owner hasn't
            settle();
            isFirstBlock_ = false;
        }
        inputGain_.start(1, controlStep_);
        const float fadeStep = changing ? startFade(frames) : 0;

        const bool pingPong = pingPong_;
        const int rightShift = pingPong ? 0 : 1;
        const float highCut = highCut_, lowCut = lowCut_;
        TapFilter filterLeft = filterLeft_, filterRight = filterRight_;
        for (int i = offset; i < offset + frames; ++i) {
            float tapLeft = read(used_.left), tapRight = read(used_.right - rightShift);
            if (changing) {
                fade_ += fadeStep;
                for (Glide* glide : {&wet_, &dry_, &cross_, &feedbackLeft_}) glide->next();
                tapLeft += (read(next_.left) - tapLeft) * fade_;
                tapRight += (read(next_.right - rightShift) - tapRight) * fade_;
            }
            tapLeft = filterLeft.process(tapLeft, highCut, lowCut);
            tapRight = filterRight.process(tapRight, highCut, lowCut);

            const float inLeft = in[0][i], inRight = in[1][i], gain = inputGain_.next();
            float* const cell = &line_[line_.position];
            if (pingPong) {
                // The longer tap feeds the line.
                const float before = used_.left > used_.right ? tapLeft : tapRight;
                const float after = next_.left > next_.right ? tapLeft : tapRight;
                const float fed = before + (after - before) * fade_;
                cell[0] = cell[1] = (fed * feedbackLeft_.current + (inLeft + inRight) * 0.5f) * gain + 1e-8f;
                const float cross = (tapLeft - tapRight) * cross_.current;
                tapLeft -= cross;
                tapRight += cross;
            } else {
                cell[0] = (tapLeft * feedbackLeft_.current + inLeft) * gain + 1e-8f;
                cell[1] = (tapRight * feedbackRight_.current + inRight) * gain + 1e-8f;
            }
            out[0][i] = tapLeft * wet_.current + inLeft * dry_.current;
            out[1][i] = tapRight * wet_.current + inRight * dry_.current;
            line_.position += 2;
            if (line_.position == line_.length()) line_.position = 0;
        }
        filterLeft_ = filterLeft;
        filterRight_ = filterRight;
        if (changing) endFade();
        if (flags & zovPlugin::ProcessFlags::InputSilent) listenToTail(out[0] + offset, out[1] + offset, frames);
    }

private:
    void setTime(float x) {
        // Frames after which the line repeats itself; the sides take turns, so that echoes follow at half of it.
        float period = timeType.realValue(x) * 0.001f * sampleRate_;
        if (synced_) period = static_cast<float>(stream_->samplesPerQuarterNote()) * delayNoteValues.at(x);
        const float longest = std::floor(12 * sampleRate_);
        period = std::clamp(period, 2.0f, 1e9f);
        while (std::floor(period) > longest) period *= 0.5f;

        const int right = 2 * static_cast<int>(period / 2) - 1;
        target_[1] = right;
        target_[0] = pingPong_ ? 2 * static_cast<int>(period) : right;
    }

    float read(int cellsAgo) {
        const int cell = line_.position - cellsAgo;
        return line_[cell < 0 ? cell + line_.length() : cell];
    }

    // The share of the crossfade that a frame covers.
    float startFade(int frames) {
        if (fade_ == 0) {
            seenChanges_ = changes_.load(std::memory_order_acquire);
            next_ = {target_[0], target_[1]};
        }
        const float step = std::min(controlStep_, (1 - fade_) / static_cast<float>(frames));
        for (Glide* glide : {&wet_, &dry_, &cross_, &feedbackLeft_})
            glide->step = (glide->target - glide->current) * step / (1 - fade_);
        return step;
    }

    void endFade() {
        feedbackRight_.settle();
        if (fade_ <= 0.99f) return;
        for (Glide* glide : {&wet_, &dry_, &cross_, &feedbackLeft_}) glide->settle();
        used_ = next_;
        fade_ = 0;
    }

    void settle() {
        for (Glide* glide : {&wet_, &dry_, &cross_, &feedbackLeft_, &feedbackRight_}) glide->settle();
        used_ = next_ = {target_[0], target_[1]};
        fade_ = 0;
        inputGain_.current = 0;
    }

    Glide wet_, dry_, cross_, feedbackLeft_, feedbackRight_, inputGain_;  // cross: blends the sides of ping-pong
    Relaxed<int> target_[2] = {1, 1};                                     // of the offsets
    Relaxed<float> highCut_ = 1.0f, lowCut_ = 0.0f;
    Relaxed<bool> synced_ = true, pingPong_ = true;
    std::atomic<unsigned> changes_{0};
    std::atomic<bool> clearPending_{false};

    WorkBuffer line_;  // left and right in turns
    Offsets used_, next_;
    float fade_ = 0;  // from the used offsets to the next ones
    unsigned seenChanges_ = 0;
    TapFilter filterLeft_, filterRight_;
    bool isFirstBlock_ = true;
};

const RegisteredModule<OstralDelay> registered("OstralDelay", EffectModule);

}  // namespace
}  // namespace Zov::N4
