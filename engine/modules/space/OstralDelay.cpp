// Stereo echo whose repeats change sides, with filters for the repeats. Every change crossfades from the old taps and
// gains to the new ones.
#include "engine/core/N4Effect.h"
#include "engine/core/commonTypes.h"
#include "engine/core/registry.h"
#include "engine/dsp/noteValues.h"
#include "engine/modules/space/lines/CutFilters.h"
#include "engine/modules/space/lines/EchoLine.h"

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

class OstralDelay final : public N4Effect {
public:
    OstralDelay(kxDSP* owner, kxStreamInfo* stream) : N4Effect(owner, stream, parameters) {
        showWhileOn(Sync, syncedTime);
        if (stream) prepare(stream);  // not every owner does
    }

    bool prepare(kxStreamInfo* stream) override {
        N4Effect::prepare(stream);
        if (stream) line_.resize(longestPeriod());
        return true;
    }

    bool setData(int key, const void* bytes, int length) override {
        if (key != clearKey) return N4Effect::setData(key, bytes, length);
        line_.requestClear();
        return true;
    }

    bool midiIn(MidiEvent& event) override {
        if (isController(event, MidiController::AllSoundOff)) prepare(nullptr);
        return true;
    }

private:
    int longestPeriod() const { return framesOf(12); }

    void reset() override { filterLeft_ = filterRight_ = {}; }

    void update() override {
        const float feedback = getParameter(Feedback), mix = getParameter(Mix);
        pingPong_ = switchedOn(Mode);
        cross_.target = pingPong_ ? 0 : 0.5f;
        feedback_.target = 0.98f * (1 - (1 - feedback) * (1 - feedback));
        wet_.target = mix * mix;
        dry_.target = 1 - mix * mix;
        lowCut_ = lowCutCoefficient(getParameter(LowCut), sampleRate_);
        highCut_ = highCutCoefficient(getParameter(HighCut), sampleRate_);

        // Frames after which the line repeats itself; the sides take turns, so that echoes follow at half of it.
        const float period = stepOf(Sync)
                                 ? syncedLength(*stream_, delayNoteValues.at(getParameter(Time)), longestPeriod())
                                 : realValue(Time) * 0.001f * sampleRate_;
        const int right = EchoOffsets::ofRight(period / 2), left = pingPong_ ? EchoOffsets::ofLeft(period) : right;
        line_.taps.aimAt({left, right});
        line_.taps.request();
        setLongestPath(left / 2 + 1);
    }

    void settle() override {
        line_.taps.settle();
        line_.requestClear();  // the next note, or a longer Time, would bring up what it holds
    }
    void fadeIn() override { input_.restart(); }

    void render(const Block& block) override {
        line_.startBlock(controlStep_, block.frames);
        for (Glide* glide : {&wet_, &dry_, &cross_, &feedback_}) line_.taps.carry(*glide);
        for (int i = 0; i < block.frames; ++i) {
            line_.taps.advance();
            float left = filterLeft_.process(line_.read(&EchoOffsets::left), highCut_, lowCut_);
            float right = filterRight_.process(line_.read(&EchoOffsets::right, pingPong_ ? 0 : 1), highCut_, lowCut_);

            const float inLeft = block.left[i], inRight = block.right[i];
            const float gain = input_.next(), feedback = feedback_.next(), cross = (left - right) * cross_.next();
            if (pingPong_) {
                const float both =
                    (line_.ofLongerTap(left, right) * feedback + (inLeft + inRight) * 0.5f) * gain + 1e-8f;
                line_.write(both, both);
                left -= cross;
                right += cross;
            } else {
                line_.write((left * feedback + inLeft) * gain + 1e-8f, (right * feedback + inRight) * gain + 1e-8f);
            }
            const float wet = wet_.next(), dry = dry_.next();
            block.left[i] = left * wet + inLeft * dry;
            block.right[i] = right * wet + inRight * dry;
        }
        line_.taps.endBlock();
        listenToTail(block);
    }

    Glide wet_, dry_, feedback_, cross_;  // cross: blends the sides of ping-pong
    InputFade input_{glides_};
    float highCut_ = 1, lowCut_ = 0;
    bool pingPong_ = true;
    EchoLine line_;
    CutFilters filterLeft_, filterRight_;
};

const RegisteredModule<OstralDelay> registered("OstralDelay", EffectModule);

}  // namespace
}  // namespace Zov::N4
