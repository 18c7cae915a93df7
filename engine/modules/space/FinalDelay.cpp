// Stereo echo whose loop shapes the tone: damping, a resonance, and a limiter that lets it sing without running away.
// With equal sides the echoes change sides; with unequal ones the longer side feeds both.
#include <algorithm>
#include <cmath>

#include "engine/core/N4Effect.h"
#include "engine/core/commonTypes.h"
#include "engine/core/registry.h"
#include "engine/dsp/PeakFilter.h"
#include "engine/dsp/noteValues.h"
#include "engine/modules/space/lines/CutFilters.h"
#include "engine/modules/space/lines/EchoLine.h"

namespace Zov::N4 {
namespace {

enum { Ratio, Sync, Time, Feedback, FdbkFilterFreq, FdbkFilterReso, FdbkResoFreq, LowCut, Width, Mix };

const kxParameterTypeDelayRatio ratioType;
const kxParameterTypeDelayTime timeType;
const kxParameterTypeExp dampingType(55, 20000, nullptr, "Hz");
const kxParameterTypeExp peakType(100, 10000, nullptr, "Hz");

const ParameterRecord parameters[] = {
    {Ratio, "Ratio", 0, 0.5f, "Ratio", &ratioType},
    {Sync, "Sync", 0, 1, "Delay Sync", &onOffType},
    {Time, "Time", 0, 0.44f, "Delay Time", &timeType},
    {Feedback, "Feedback", 0, 0.4f, "Feedback", &percentType},
    {FdbkFilterFreq, "FdbkFilterFreq", 0, 1, "Fdbk Damp", &dampingType},
    {FdbkFilterReso, "FdbkFilterReso", 0, 0, "Fdbk Reso", &percentType},
    {FdbkResoFreq, "FdbkResoFreq", 0, 0.5f, "Fdbk Reso Freq", &peakType},
    {LowCut, "LowCut", 0, 0, "Low Cut", &lowCutType},
    {Width, "Width", 0, 1, "Width", &percentType},
    {Mix, "Mix", 0, 0.5f, "Delay Mix", &percentType},
};
const ParameterRecord syncedTime{Time, "Time", 0, 0.44f, "Delay Time", &delayNoteValues.type};

constexpr int clearKey = 11;

struct Side {
    float shape(float tap, float damping) { return peak.process(damped += (tap - damped) * damping); }
    float cutLows(float echo, float lowCut) { return echo - (bass += (echo - bass) * lowCut); }

    PeakFilter peak;
    float damped = 0, bass = 0;
    float balance = 1;
};

struct Limiter {
    void process(float& left, float& right) {
        const float level = std::max(std::abs(left) + 0.01f, std::abs(right));
        envelope += level > envelope ? (level - envelope) * attack : (0.99f - envelope) * release;
        if (envelope <= 1) return;
        left /= envelope;
        right /= envelope;
    }
    float attack = 0, release = 0, envelope = 0;
};

class FinalDelay final : public N4Effect {
public:
    FinalDelay(kxDSP* owner, kxStreamInfo* stream) : N4Effect(owner, stream, parameters) {
        showWhileOn(Sync, syncedTime);
    }

    bool prepare(kxStreamInfo* stream) override {
        N4Effect::prepare(stream);
        if (stream) line_.resize(longest());  // the echoes outlast a bypass
        return true;
    }

    bool setData(int key, const void*, int) override {
        if (key == clearKey) line_.requestClear();
        return key == clearKey;
    }

    bool midiIn(MidiEvent& event) override {
        if (isController(event, MidiController::AllSoundOff) && event.channel == 0) line_.requestClear();
        return true;
    }

private:
    int longest() const { return framesOf(4); }

    void reset() override {
        tailLength_ = longest();
        left_ = right_ = {};
        limiter_ = {1 - std::exp(-2000 / sampleRate_), 1 - std::exp(-10 / sampleRate_)};  // 0.5 ms and 100 ms
    }

    void update() override {
        const float feedback = getParameter(Feedback), width = getParameter(Width), mix = getParameter(Mix);
        const float frames = stepOf(Sync)
                                 ? syncedLength(*stream_, 0.5f * delayNoteValues.at(getParameter(Time)), longest())
                                 : fittedLength(realValue(Time) * 0.001f * sampleRate_, longest());
        EchoOffsets offsets = EchoOffsets::atRatio(frames, getParameter(Ratio));
        pingPong_ = std::abs(getParameter(Ratio) - 0.5f) <= 0.01f;
        if (pingPong_) offsets.left = offsets.right;
        line_.taps.aimAt(offsets);

        // The later echo is softer, the less so the more feedback there is.
        const auto balance = [&](int own, int other) {
            return 1 - std::max(static_cast<float>(own) / static_cast<float>(other) - 1, 0.0f) * 0.5f * width *
                           (1 - feedback);
        };
        left_.balance = balance(offsets.left, offsets.right);
        right_.balance = balance(offsets.right, offsets.left);

        const float resonance = getParameter(FdbkFilterReso), peakGain = 3 * resonance * resonance + 1;
        for (Side* side : {&left_, &right_}) side->peak.init(realValue(FdbkResoFreq), peakGain, sampleRate_);
        feedback_.target = feedback * std::pow(peakGain, -0.75f);
        damping_ = onePoleCoefficient(realValue(FdbkFilterFreq) / sampleRate_);
        lowCut_ = lowCutCoefficient(getParameter(LowCut), sampleRate_);

        const float wet = std::min(2 * mix, 1.0f), dry = std::min(2 - 2 * mix, 1.0f);
        wet_.target = wet * wet;
        dry_.target = dry * dry;
        cross_.target = 0.5f - 0.5f * width * width;
    }

    void settle() override { line_.taps.settle(); }
    void fadeIn() override { input_.restart(); }

    void render(const Block& block) override {
        if (line_.isEmpty()) return;
        line_.startBlock(controlStep_, block.frames);
        // In ping-pong each side reads what the other wrote: both at the right offset, one a cell nearer.
        const auto leftOffset = pingPong_ ? &EchoOffsets::right : &EchoOffsets::left;
        for (int i = 0; i < block.frames; ++i) {
            line_.taps.advance();
            float left = left_.shape(line_.read(leftOffset), damping_);
            float right = right_.shape(line_.read(&EchoOffsets::right, pingPong_ ? 1 : 0), damping_);
            limiter_.process(left, right);

            const float inLeft = block.left[i], inRight = block.right[i], feedback = feedback_.current;
            glides_.next();
            const float longer = line_.ofLongerTap(left, right);
            line_.write(((pingPong_ ? left : longer) * feedback + inLeft) * input_.current + 1e-8f,
                        ((pingPong_ ? right : longer) * feedback + inRight) * input_.current + 1e-8f);

            const float cross = (left - right) * cross_.current, wet = wet_.current, dry = dry_.current;
            block.left[i] = left_.cutLows(left - cross, lowCut_) * wet * left_.balance + inLeft * dry;
            block.right[i] = right_.cutLows(right + cross, lowCut_) * wet * right_.balance + inRight * dry;
        }
        line_.taps.endBlock();
        listenToTail(block);
    }

    Glide wet_{glides_}, dry_{glides_}, feedback_{glides_},
        cross_{glides_};  // cross: what each echo takes of the other
    InputFade input_{glides_};
    bool pingPong_ = true;
    float damping_ = 1, lowCut_ = 0;
    EchoLine line_;
    Side left_, right_;
    Limiter limiter_;
};

const RegisteredModule<FinalDelay> registered("FinalDelay", EffectModule);

}  // namespace
}  // namespace Zov::N4
