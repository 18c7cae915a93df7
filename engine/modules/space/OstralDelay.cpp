// Stereo echo whose repeats change sides, with filters for the repeats. Every change crossfades from the old taps and
// gains to the new ones.
#include <algorithm>
#include <array>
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
    OstralDelay(kxDSP* owner, kxStreamInfo* stream) : N4Effect(owner, stream, parameters) {
        if (stream) prepare(stream);  // not every owner does
    }

    const ParameterRecord* getParameterInfo(int index) override {
        return index == Time && isSynced() ? &syncedTime : N4Effect::getParameterInfo(index);
    }

    bool prepare(kxStreamInfo* stream) override {
        N4Effect::prepare(stream);
        if (stream) line_.resize(2 * longestPeriod());  // the echoes outlast a bypass
        return true;
    }

    void setParameter(int index, float x) override {
        N4Effect::setParameter(index, x);
        if (index == Sync) reportAgain(Time);
    }

    bool setData(int key, const void* bytes, int length) override {
        if (key != clearKey) return N4Effect::setData(key, bytes, length);
        clearPending_ = true;
        return true;
    }

    bool midiIn(MidiEvent& event) override {
        const bool allSoundOff = event.status == MidiEvent::Controller && event.data1 == 120;
        if (allSoundOff) prepare(nullptr);
        return true;
    }

private:
    bool isSynced() { return getParameter(Sync) >= 0.5f; }
    int longestPeriod() const { return static_cast<int>(12 * sampleRate_); }
    std::array<Glide*, 4> gains() { return {&wet_, &dry_, &cross_, &feedback_}; }  // they move with the crossfade

    void reset() override { filterLeft_ = filterRight_ = TapFilter(); }

    void update() override {
        const float feedback = getParameter(Feedback), highCut = getParameter(HighCut), mix = getParameter(Mix);
        pingPong_ = switchedOn(Mode);
        cross_.target = pingPong_ ? 0 : 0.5f;
        feedback_.target = 0.98f * (1 - (1 - feedback) * (1 - feedback));
        wet_.target = mix * mix;
        dry_.target = 1 - mix * mix;
        lowCut_ = onePoleCoefficient(20 * std::pow(50.0f, getParameter(LowCut)) / sampleRate_);
        highCut_ =
            highCut > 0.99f ? 1 : std::min(onePoleCoefficient(1000 * std::pow(20.0f, highCut) / sampleRate_), 1.0f);

        // Frames after which the line repeats itself; the sides take turns, so that echoes follow at half of it.
        const float period = isSynced()
                                 ? syncedLength(*stream_, delayNoteValues.at(getParameter(Time)), longestPeriod())
                                 : realValue(Time) * 0.001f * sampleRate_;
        target_.right = 2 * static_cast<int>(period / 2) - 1;
        target_.left = pingPong_ ? 2 * static_cast<int>(period) : target_.right;
        setLongestPath(target_.left / 2 + 1);
        isFadeDue_ = true;
    }

    void settle() override {
        for (Glide* glide : gains()) glide->settle();
        used_ = next_ = target_;
        fade_ = 0;
        isFadeDue_ = false;
        inputGain_.current = 1;
    }

    void fadeIn() override { inputGain_.current = 0; }

    void render(const Block& block) override {
        if (clearPending_ && clearPending_.exchange(false)) line_.clear();
        inputGain_.start(1, controlStep_);
        const bool changing = isFadeDue_ || fade_ != 0;
        const float fadeStep = changing ? startFade(block.frames) : 0;

        const bool pingPong = pingPong_;
        const int rightShift = pingPong ? 0 : 1;
        const float highCut = highCut_, lowCut = lowCut_;
        TapFilter filterLeft = filterLeft_, filterRight = filterRight_;
        for (int i = 0; i < block.frames; ++i) {
            float tapLeft = read(used_.left), tapRight = read(used_.right - rightShift);
            if (changing) {
                fade_ += fadeStep;
                for (Glide* glide : gains()) glide->next();
                tapLeft += (read(next_.left) - tapLeft) * fade_;
                tapRight += (read(next_.right - rightShift) - tapRight) * fade_;
            }
            tapLeft = filterLeft.process(tapLeft, highCut, lowCut);
            tapRight = filterRight.process(tapRight, highCut, lowCut);

            const float inLeft = block.left[i], inRight = block.right[i], gain = inputGain_.next();
            float* const cell = &line_[line_.position];
            if (pingPong) {
                // The longer tap feeds the line.
                const float before = used_.left > used_.right ? tapLeft : tapRight;
                const float after = next_.left > next_.right ? tapLeft : tapRight;
                const float fed = before + (after - before) * fade_;
                cell[0] = cell[1] = (fed * feedback_.current + (inLeft + inRight) * 0.5f) * gain + 1e-8f;
                const float cross = (tapLeft - tapRight) * cross_.current;
                tapLeft -= cross;
                tapRight += cross;
            } else {
                cell[0] = (tapLeft * feedback_.current + inLeft) * gain + 1e-8f;
                cell[1] = (tapRight * feedback_.current + inRight) * gain + 1e-8f;
            }
            block.left[i] = tapLeft * wet_.current + inLeft * dry_.current;
            block.right[i] = tapRight * wet_.current + inRight * dry_.current;
            line_.position += 2;
            if (line_.position == line_.length()) line_.position = 0;
        }
        filterLeft_ = filterLeft;
        filterRight_ = filterRight;
        if (changing) endFade();
        listenToTail(block);
    }

    float read(int cellsAgo) {
        const int cell = line_.position - cellsAgo;
        return line_[cell < 0 ? cell + line_.length() : cell];
    }

    // The share of the crossfade that a frame covers.
    float startFade(int frames) {
        if (fade_ == 0) {
            next_ = target_;
            isFadeDue_ = false;
        }
        const float step = std::min(controlStep_, (1 - fade_) / static_cast<float>(frames));
        for (Glide* glide : gains()) glide->step = (glide->target - glide->current) * step / (1 - fade_);
        return step;
    }

    void endFade() {
        if (fade_ <= 0.99f) return;
        for (Glide* glide : gains()) glide->settle();
        used_ = next_;
        fade_ = 0;
    }

    Glide wet_, dry_, cross_, feedback_, inputGain_;  // cross: blends the sides of ping-pong
    float highCut_ = 1, lowCut_ = 0;
    bool pingPong_ = true;
    std::atomic<bool> clearPending_{false};

    WorkBuffer line_;  // left and right in turns
    Offsets used_, next_, target_;
    float fade_ = 0;  // from the used offsets to the next ones
    bool isFadeDue_ = false;
    TapFilter filterLeft_, filterRight_;
};

const RegisteredModule<OstralDelay> registered("OstralDelay", EffectModule);

}  // namespace
}  // namespace Zov::N4
