// Eight taps on one line, each behind a resonant filter. On their way into the line input and feedback may be bent in
// pitch.
#include <algorithm>
#include <cmath>

#include "engine/core/N4Effect.h"
#include "engine/core/commonTypes.h"
#include "engine/core/registry.h"
#include "engine/dsp/noteValues.h"
#include "engine/modules/space/lines/Crossfade.h"
#include "engine/modules/space/lines/CutFilters.h"
#include "engine/modules/space/lines/DelayModulator.h"
#include "engine/modules/space/lines/FilterTaps.h"
#include "engine/modules/space/lines/TapTable.h"

namespace Zov::N4 {
namespace {

enum {
    Sync,
    MasterDelay,
    Feedback,
    FeedbackDelay,
    LowCut,
    HighCut,
    ModMode,
    ModRate,
    ModDepth,
    MasterCutoff,
    CutoffRate,
    CutoffDepth,
    MasterReso,
    Mix,
    FirstTap
};
enum { On, Delay, Level, Phase, Pan, Filter, Cutoff, Reso, RowsPerTap };
constexpr int tapCount = 8;

const kxParameterTypeExp delayType(0.05f, 4, nullptr, "s");
const kxParameterTypeFbkDel feedbackDelayType;
const kxParameterTypeString linkedNoteType("16|8T|16D|8|4T|8D|4|2T|4D|2|1T|3/4|4/4|5/4|6/4|7/4|8/4|Linked");
const kxParameterTypeString modeType("Off|Sine|Square|S&H|Saw|Pitch");
const kxParameterTypePower modRateType(0, 50, 4, "%.3f", "Hz");
const kxParameterTypeFloat semitoneType(-12, 12, "%+.2f");
const kxParameterTypeLfoRate cutoffRateType(0.01f, 10);
const kxParameterTypeFloat shareType(0, 100, "%.2f", "%");
const kxParameterTypedB levelType(-100, 12, "%+.1f");
const kxParameterTypeString phaseType("+|-");
const kxParameterTypePan panType;
const kxParameterTypeString filterType("Off|Lowpass|Bandpass|Highpass");
const kxParameterTypeExp cutoffType(40, 16000, nullptr, "Hz");

const TapTable table(
    {
        {Sync, "Sync", 0, 1, "Sync", &onOffType},
        {MasterDelay, "MasterDelay", 0, 0.567f, "Delay", &delayType},
        {Feedback, "Feedback", 0, 0.5f, "Feedback", &percentType},
        {FeedbackDelay, "FeedbackDelay", 0, 1, "Feedback Delay", &feedbackDelayType},
        {LowCut, "LowCut", 0, 0, "Low Cut", &lowCutType},
        {HighCut, "HighCut", 0, 1, "High Cut", &highCutType},
        {ModMode, "ModMode", 0, 0, "Delay Mod", &modeType},
        {ModRate, "ModRate", 0, 0.5f, "Mod Rate", &modRateType},
        {ModDepth, "ModDepth", 0, 0.5f, "Mod Depth", &bipolarType},
        {MasterCutoff, "MasterCutoff", 0, 0.5f, "Cutoff", &bipolarType},
        {CutoffRate, "CutoffRate", 0, 0.5f, "Cutoff Rate", &cutoffRateType},
        {CutoffDepth, "CutoffDepth", 0, 0, "Cutoff Depth", &percentType},
        {MasterReso, "MasterReso", 0, 0.5f, "Resonance", &bipolarType},
        {Mix, "Mix", 0, 0.33f, "Mix", &percentType},
    },
    tapCount,
    {
        {"Tap#", "Tap #", &onOffType, {1}},
        {"Tap#Delay", "Tap # Delay", &shareType, {0.125f, 0.25f, 0.375f, 0.5f, 0.625f, 0.75f, 0.875f, 1}},
        {"Tap#Level", "Tap # Level", &levelType, {0.5f}},
        {"Tap#Phase", "Tap # Phase", &phaseType, {0}},
        {"Tap#Pan", "Tap # Pan", &panType, {0, 0.25f, 0.5f, 0.75f, 1, 0.75f, 0.5f, 0.25f}},
        {"Tap#Filter", "Tap # Filter", &filterType, {0.67f}},
        {"Tap#Cutoff", "Tap # Cutoff", &cutoffType, {0.2f, 0.3f, 0.4f, 0.5f, 0.6f, 0.7f, 0.8f, 0.9f}},
        {"Tap#Reso", "Tap # Resonance", &percentType, {0.7f, 0.5f, 0.5f, 0.5f, 0.5f, 0.5f, 0.5f, 0.5f}},
    });
const ParameterRecord syncedDelay{MasterDelay, "MasterDelay", 0, 0.567f, "Delay", &longDelayNoteValues.type};
const ParameterRecord syncedFeedbackDelay{FeedbackDelay, "FeedbackDelay", 0, 1, "Feedback Delay", &linkedNoteType};
const ParameterRecord pitchDepth{ModDepth, "ModDepth", 0, 0.5f, "Mod Depth", &semitoneType};

float fineAroundCentre(float x) {  // -1..1
    return 4 * (x - 0.5f) * std::abs(x - 0.5f);
}

class FilterTapDelay final : public N4Effect {
public:
    FilterTapDelay(kxDSP* owner, kxStreamInfo* stream) : N4Effect(owner, stream, table.records()) {}

    const ParameterRecord* getParameterInfo(int index) override {
        if (index == MasterDelay && isSynced()) return &syncedDelay;
        if (index == FeedbackDelay && isSynced()) return &syncedFeedbackDelay;
        if (index == ModDepth && stepOf(ModMode) == DelayModulator::Pitch) return &pitchDepth;
        return N4Effect::getParameterInfo(index);
    }

    void setParameter(int index, float x) override {
        if (index == Feedback) isFeedbackCapped_ = false;
        N4Effect::setParameter(index, x);
        if (index == ModMode) reportAgain(ModDepth);
        if (index != Sync) return;
        reportAgain(MasterDelay);
        reportAgain(FeedbackDelay);
    }

    void patchDisabled() override {
        isFeedbackCapped_ = true;
        changed();
    }

private:
    bool isSynced() { return getParameter(Sync) >= 0.5f; }
    int longest() const { return framesOf(4); }

    void reset() override {
        const int length = longest() + maxBlockSize_;  // the taps read when the block has been written
        line_.resize(length);
        tailLength_ = length + static_cast<int>(sampleRate_);
        modulator_.prepare(sampleRate_);
        filters_ = {};
        cutoffPhase_ = 0;
        isFeedbackCapped_ = false;
        for (FilterTaps& group : groups_) group.clear();
    }

    void update() override {
        const float length = isSynced()
                                 ? syncedLength(*stream_, longDelayNoteValues.at(getParameter(MasterDelay)), longest())
                                 : realValue(MasterDelay) * sampleRate_;
        feedbackDelay_.target = static_cast<int>(feedbackLength(length));
        feedback_.target = std::min(getParameter(Feedback), isFeedbackCapped_ ? 0.9f : 1);
        lowCut_ = lowCutCoefficient(getParameter(LowCut), sampleRate_);
        highCut_ = highCutCoefficient(getParameter(HighCut), sampleRate_);
        modulator_.set(stepOf(ModMode), realValue(ModRate), getParameter(ModDepth));
        cutoffStep_ = 2 * realValue(CutoffRate) / sampleRate_;
        cutoffDepth_ = 3.45f * getParameter(CutoffDepth) * getParameter(CutoffDepth);  // five octaves either way

        const float mix = getParameter(Mix);
        dry_.target = 1 - mix * mix;
        for (int tap = 0; tap < tapCount; ++tap) updateTap(tap, length, (2 * mix - mix * mix) * 4);
    }

    float feedbackLength(float linked) {
        const float x = getParameter(FeedbackDelay);
        if (!isSynced()) return x > 0.99f ? linked : delayType.realValue(x) * sampleRate_;
        const int entry = linkedNoteType.stepOf(x);
        const auto notes = longDelayNoteValues.values;
        return entry < std::ssize(notes) ? syncedLength(*stream_, notes[entry], longest()) : linked;
    }

    void updateTap(int number, float length, float wet) {
        FilterTap& tap = groups_[number / FilterTaps::count].taps[number % FilterTaps::count];
        const int first = FirstTap + number * RowsPerTap;
        const float level = getParameter(first + Level), pan = getParameter(first + Pan);
        const float gain = getParameter(first + On) >= 0.5f ? level * level * wet : 0;
        const float panned = gain - 1.1716f * (pan - 0.5f) * (pan - 0.5f) * gain;  // as much power at the edges
        tap.gain.target = stepOf(first + Phase) == 0 ? panned : -panned;
        tap.pan.target = pan;
        tap.delay.target = static_cast<int>(getParameter(first + Delay) * length);
        tap.wantedFilter = stepOf(first + Filter);

        const float hertz =
            40 * std::pow(400.0f, getParameter(first + Cutoff) + fineAroundCentre(getParameter(MasterCutoff)));
        tap.damping = std::clamp(1 - fineAroundCentre(getParameter(MasterReso)) - 0.95f * getParameter(first + Reso),
                                 0.05f, 1.0f);
        tap.cutoff = stateVariableCoefficient(std::min(hertz / sampleRate_, 0.4f), tap.damping);
    }

    void settle() override {
        feedbackDelay_.settle();
        for (FilterTaps& group : groups_) group.settle();
    }

    void fadeIn() override {
        input_.restart();
        for (FilterTaps& group : groups_) group.fadeIn();
    }

    void render(const Block& block) override {
        writeLine(block);
        cutoffPhase_ = std::fmod(cutoffPhase_ + static_cast<float>(block.frames) * cutoffStep_, 2.0f);
        const float triangle = std::abs(cutoffPhase_ - 1), wave = (6 - 4 * triangle) * triangle * triangle - 1;
        for (FilterTaps& group : groups_) group.addTo(block, line_, std::exp(wave * cutoffDepth_), controlStep_);
        listenToTail(block);
    }

    void writeLine(const Block& block) {
        BlendedDelay& delay = feedbackDelay_;
        delay.startBlock(controlStep_);
        for (int i = 0; i < block.frames; ++i) {
            line_.advance();
            const float old = line_[delay.previous], echo = old + (line_[delay.current] - old) * delay.blend.current;
            const float sum = block.left[i] + block.right[i], dry = dry_.next();
            block.left[i] *= dry;
            block.right[i] *= dry;

            float x = (echo * feedback_.current + sum) * input_.current;
            if (modulator_.isOn())
                x = modulator_.process(x);
            else
                modulator_.listen(sum);
            line_[0] = filters_.process(x + 1e-8f, highCut_, lowCut_) + 1e-8f;
            input_.next();
            feedback_.next();
            delay.blend.next();
        }
    }

    Glide dry_{glides_}, feedback_{glides_};
    InputFade input_{glides_};
    Relaxed<bool> isFeedbackCapped_ = false;
    BlendedDelay feedbackDelay_;
    DelayModulator modulator_{glides_};
    float highCut_ = 1, lowCut_ = 0;
    CutFilters filters_;
    DelayRing line_;
    float cutoffPhase_ = 0, cutoffStep_ = 0, cutoffDepth_ = 0;  // a cycle is 2 long; it moves once a block
    std::array<FilterTaps, tapCount / FilterTaps::count> groups_;
};

const RegisteredModule<FilterTapDelay> registered("FilterTapDelay", EffectModule);

}  // namespace
}  // namespace Zov::N4
