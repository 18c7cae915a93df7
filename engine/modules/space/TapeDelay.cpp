// Tape echo: a saturating loop of tape with wow and flutter, and four heads that read it. Its speed sets the time of
// the echoes, and bends the pitch of what is on the tape.
#include <algorithm>
#include <array>
#include <cmath>

#include "engine/core/N4Effect.h"
#include "engine/core/commonTypes.h"
#include "engine/core/registry.h"
#include "engine/dsp/Noise.h"
#include "engine/dsp/TunedFilterPair.h"
#include "engine/dsp/noteValues.h"
#include "engine/dsp/onePole.h"
#include "engine/modules/space/lines/TapTable.h"
#include "engine/modules/space/lines/Tape.h"
#include "framework/keyedData.h"

namespace Zov::N4 {
namespace {

enum { Sync, Time, Speed, Input, Output, Feedback, Highpass, Lowpass, FlutRate, Flutter, WowRate, Wow, Mix, FirstHead };
enum { On, Distance, Level, Pan, HeadFeedback, RowsPerHead };
constexpr int headCount = 4;
constexpr int ofHead(int head, int row) {
    return FirstHead + head * RowsPerHead + row;
}
constexpr int Preset = ofHead(headCount, 0);  // not shown; also the data key of its values

const kxParameterTypeSquared timeType(1, 4000, "%.0f", "ms");
const kxParameterTypeFloat speedType(0, 15, "%.1f", "ips");
const kxParameterTypedB gainType(-100, 12), levelType(-100, 0);
const kxParameterTypeExp lowCutType(20, 2000, nullptr, "Hz"), highCutType(1000, 16000, nullptr, "Hz");
const kxParameterTypeExp flutterRateType(10, 1000, nullptr, "Hz");
const kxParameterTypeLfoRate wowRateType(0.1f, 20);
const kxParameterTypePan panType;
const kxParameterTypeString presetType("Single|Swing|Panning|Chaos|Space Echo");

const TapTable table(
    {
        {Sync, "Sync", 0, 0, "Sync", &onOffType},
        {Time, "Time", 0, 0.25f, "Delay", &timeType},
        {Speed, "Speed", 0, 1, "Tape Speed", &speedType},
        {Input, "Input", 0, 0.5f, "Tape Input", &gainType},
        {Output, "Output", 0, 0.5f, "Tape Output", &gainType},
        {Feedback, "Feedback", 0, 0.5f, "Feedback", &percentType},
        {Highpass, "Highpass", 0, 0.5f, "Low Cut", &lowCutType},
        {Lowpass, "Lowpass", 0, 0.75f, "High Cut", &highCutType},
        {FlutRate, "FlutRate", 0, 0.5f, "Flutter Rate", &flutterRateType},
        {Flutter, "Flutter", 0, 0.5f, "Flutter Depth", &percentType},
        {WowRate, "WowRate", 0, 0.5f, "Wow Rate", &wowRateType},
        {Wow, "Wow", 0, 0, "Wow Depth", &percentType},
        {Mix, "Mix", 0, 0.5f, "Mix", &percentType},
    },
    headCount,
    {
        {"On#", "Tap #", &onOffType, {0, 0, 0, 1}},
        {"Del#", "Tap # Delay", &percentType, {0.25f, 0.5f, 0.75f, 1}},
        {"Mix#", "Tap # Mix", &levelType, {1}},
        {"Pan#", "Tap # Pan", &panType, {0.5f}},
        {"Fbk#", "Tap # Feedback", &bipolarType, {0.5f, 0.5f, 0.5f, 1}},
    },
    {{Preset, "Preset", 0, 0, "Preset", &presetType}});
const ParameterRecord syncedTime{Time, "Time", 0, 0.25f, "Delay", &longDelayNoteValues.type};

// The values of the heads' parameters, for an editor to set.
// clang-format off
constexpr float presets[][headCount * RowsPerHead] = {
    {0, 0.25, 1, 0.5, 0.5,  0, 0.5, 1, 0.5, 0.5,  0, 0.75, 1, 0.5, 0.5,  1, 1, 1, 0.5, 1},
    {0, 0.25, 1, 0.5, 0.5,  1, 0.67, 1, 0.5, 0.5,  0, 0.75, 1, 0.5, 0.5,  1, 1, 1, 0.5, 1},
    {1, 0.25, 1, 0, 0.5,  1, 0.5, 1, 0.3, 0.5,  1, 0.75, 1, 0.7, 0.5,  1, 1, 1, 1, 1},
    {1, 0.37, 1, 0.9, 1,  1, 0.41, 1, 0.3, 1,  1, 0.79, 1, 0.7, 1,  1, 1, 1, 0.1, 1},
    {1, 0.362, 1, 0.5, 0.6,  1, 0.69, 1, 0.5, 0.6,  1, 1, 1, 0.5, 1,  0, 1, 1, 0.1, 0.5},
};
// clang-format on

constexpr float slowPace = 0.3f;  // of the glides that bend the pitch

// Lopsided as tape is, by ear: 0 stays 0, with a gain of 1.78; it ends at -0.695 and 1.851.
float saturate(float x) {
    const float s = std::min(std::max(2 * x - 0.6f, -2.0f), 2.0f);
    return s + 0.57809f + s * s * s * (0.002914f * s * s - 0.1025f);
}

// The band that the tape holds.
struct Band {
    float process(float x, float lowCut) {
        const float cut = highCut.process(x) - bass;
        bass += cut * lowCut;
        return cut;
    }
    TunedFilterPair highCut;
    float bass = 0;
};

struct Head {
    explicit Head(Glides& glides) : distance(glides, slowPace), gain(glides), pan(glides), feedback(glides) {}
    Glide distance, gain, pan, feedback;  // distance in slots
};

class TapeDelay final : public N4Effect {
public:
    TapeDelay(kxDSP* owner, kxStreamInfo* stream) : N4Effect(owner, stream, table.records(), Preset) {
        showWhileOn(Sync, syncedTime);
    }

    void setParameter(int index, float x) override {
        if (index == Feedback || (index >= FirstHead && (index - FirstHead) % RowsPerHead == HeadFeedback))
            isFeedbackCapped_ = false;
        N4Effect::setParameter(index, x);
    }

    const void* getData(int key, int& length) override {
        return key == Preset ? answer(presets[stepOf(Preset)], length) : noAnswer(length);
    }

    void patchDisabled() override {
        isFeedbackCapped_ = true;
        changed();
    }

private:
    int tapeLength() const { return static_cast<int>(4 * slotRate_); }

    void reset() override {
        for (slotRate_ = sampleRate_; slotRate_ > 65000;) slotRate_ /= 2;
        tape_.resize(tapeLength());
        left_ = right_ = recorded_ = {};
        fedBack_ = {};
        tuning_ = -1;
        wowPhase_ = 0;
        flutter_ = 1;
        noise_.restart();
        isFeedbackCapped_ = false;
    }

    void update() override {
        const auto squared = [this](int index) { return getParameter(index) * getParameter(index); };
        speed_.target = getParameter(Speed) * slotRate_ / sampleRate_;
        tailLength_ =
            static_cast<int>(std::min(static_cast<float>(tapeLength()) / std::max<float>(speed_.target, 1e-9f), 1e9f));
        input_.target = 4 * squared(Input);
        dry_.target = std::min(2 * (1 - getParameter(Mix)), 1.0f);
        updateHeads(4 * squared(Output) * std::min(0.5f, 2 * squared(Mix)));

        lowCut_ = onePoleCoefficient(realValue(Highpass) / sampleRate_);
        bandwidth_ = 0.7f * std::exp((getParameter(Lowpass) - 1) * 2.77f);
        const float slowness = 1 - getParameter(FlutRate);  // slow flutter is smoothed more, and needs more depth
        flutterCoefficient_ = 2 * realValue(FlutRate) / sampleRate_;
        flutterDepth_ = getParameter(Flutter) * (0.15f + 0.35f * slowness * slowness);
        wowStep_ = realValue(WowRate) / sampleRate_;
        wowDepth_ = 0.15f * squared(Wow);
    }

    void updateHeads(float wet) {
        const float time = getParameter(Time);
        const float farthest =
            stepOf(Sync)
                ? fittedLength(longDelayNoteValues.at(time) * slotRate_ * 60 / stream_->tempo(), tapeLength() - 1)
                : (3.999f * time * time + 0.001f) * slotRate_;
        const auto share = [this](int head) { return 2 * getParameter(ofHead(head, HeadFeedback)) - 1; };
        float allShares = 0;
        for (int i = 0; i < headCount; ++i) allShares += std::abs(share(i));
        const float feedback = getParameter(Feedback) * 0.7f / std::max(allShares, 1.0f);

        for (int i = 0; i < headCount; ++i) {
            const float level = getParameter(ofHead(i, Level)), pan = getParameter(ofHead(i, Pan));
            const float power = 0.7071f + 1.1716f * pan * (1 - pan);  // the same at the edges as in the centre
            heads_[i].gain.target = getParameter(ofHead(i, On)) >= 0.5f ? power * level * level * wet : 0;
            heads_[i].pan.target = pan;
            heads_[i].distance.target = 1 + getParameter(ofHead(i, Distance)) * (farthest - 3);
            heads_[i].feedback.target = std::min(feedback * share(i), isFeedbackCapped_ ? 0.25f : 1);
        }
    }

    void render(const Block& block) override {
        if (const float tuning = bandwidth_ * speed_.current; tuning != tuning_) {
            tuning_ = tuning;
            for (TunedFilterPair* filter : {&left_.highCut, &right_.highCut, &recorded_.highCut, &fedBack_})
                filter->setPosition(tuning);
        }

        for (int i = 0; i < block.frames; ++i) {
            float left = 0, right = 0, feedback = 0;
            for (Head& head : heads_) {
                if (head.gain.next() <= 0) continue;  // a silent head stands still, and feeds nothing back
                const float x = tape_.read(head.distance.current), heard = x * head.gain.current;
                left += (1 - head.pan.current) * heard;
                right += head.pan.current * heard;
                feedback += head.feedback.current * x;
                head.distance.next();
                head.pan.next();
                head.feedback.next();
            }
            const float inLeft = block.left[i], inRight = block.right[i];
            block.left[i] = inLeft * dry_.current + left_.process(left, lowCut_);
            block.right[i] = inRight * dry_.current + right_.process(right, lowCut_);

            const float driven = saturate((inLeft + inRight) * input_.current + fedBack_.process(feedback));
            tape_.record(recorded_.process(driven, lowCut_), nextUnevenness() * speed_.current);
            speed_.next();
            input_.next();
            dry_.next();
        }
        if (speed_.target == 0) restartTail();  // what is on a standing tape is still to come
        listenToTail(block);
    }

    float nextUnevenness() {  // a factor around 1
        wowPhase_ += wowStep_;
        if (wowPhase_ > 1) wowPhase_ -= 2;
        flutter_ += (noise_.bipolar() * flutterDepth_ + 1 - flutter_) * flutterCoefficient_;
        return flutter_ + wowDepth_ * (wowPhase_ - wowPhase_ * wowPhase_ * wowPhase_);
    }

    float slotRate_ = 44100;  // of the tape at full speed, in a second
    Tape tape_;
    Glide speed_{glides_, slowPace};  // slots a frame
    Glide input_{glides_}, dry_{glides_};
    Head heads_[headCount]{Head(glides_), Head(glides_), Head(glides_), Head(glides_)};
    Relaxed<bool> isFeedbackCapped_ = false;

    float lowCut_ = 0;
    float bandwidth_ = 0, tuning_ = -1;  // of half the sample rate: at one slot a frame, and as the filters have it
    Band left_, right_, recorded_;
    TunedFilterPair fedBack_;
    float wowPhase_ = 0, wowStep_ = 0, wowDepth_ = 0;  // a cycle runs from -1 to 1
    float flutter_ = 1, flutterCoefficient_ = 0, flutterDepth_ = 0;
    Noise noise_;
};

const RegisteredModule<TapeDelay> registered("TapeDelay", EffectModule);

}  // namespace
}  // namespace Zov::N4
