// Five taps on one line, each with its level and place, in stereo or around the listener. One tap is fed back to the
// input or to another tap's place in the line.
#include <algorithm>
#include <array>

#include "engine/core/N4Effect.h"
#include "engine/core/SurroundChannel.h"
#include "engine/core/commonTypes.h"
#include "engine/core/registry.h"
#include "engine/dsp/DelayRing.h"
#include "engine/dsp/noteValues.h"
#include "engine/modules/space/lines/Crossfade.h"
#include "engine/modules/space/lines/CutFilters.h"
#include "engine/modules/space/lines/TapTable.h"
#include "engine/modules/space/lines/tapPresets.h"
#include "framework/keyedData.h"

namespace Zov::N4 {
namespace {

enum { Sync, Delay, Feedback, From, To, LowCut, HighCut, CentreOutput };  // the last only in surround; then Mix
enum { On, TapDelay, Level, Pan, Rear };                                  // of each tap; the last only in surround
constexpr int tapCount = 5;

// Where the indices of the two modules differ.
template <bool isSurround>
struct Layout {
    static constexpr int mix = isSurround ? 8 : 7, rowsPerTap = isSurround ? 5 : 4;
    static constexpr int ofTap(int tap, int row) { return mix + 1 + tap * rowsPerTap + row; }
    static constexpr int preset = ofTap(tapCount, 0);  // not shown; also the data key of its values
    static constexpr int loopsKey = preset + 2, fitsKey = preset + 3;
};

const kxParameterTypeDelay freeDelayType(4, false, true), syncedDelayType(16, true, true);
const kxParameterTypeString fromType("Tap 1|Tap 2|Tap 3|Tap 4|Tap 5");
const kxParameterTypeString toType("Input|Tap 1|Tap 2|Tap 3|Tap 4|Tap 5");
const kxParameterTypedB levelType(-100, 0, "%+.1f");
const kxParameterTypePan panType;

template <bool isSurround>
TapTable makeTable() {
    std::vector<ParameterRecord> common = {
        {Sync, "Sync", 0, 1, "Sync", &onOffType},
        {Delay, "Delay", 0, 0.5f, "Delay", &freeDelayType},
        {Feedback, "Feedback", 0, 0.5f, "Feedback", &percentType},
        {From, "From", 0, 1, "From", &fromType},
        {To, "To", 0, 0, "To", &toType},
        {LowCut, "LowCut", 0, 0, "Low Cut", &lowCutType},
        {HighCut, "HighCut", 0, 1, "High Cut", &highCutType},
    };
    std::vector<TapTable::Row> rows = {
        {"Tap#", "Tap #", &onOffType, {1}},
        {"Tap#Delay", "Tap # Delay", nullptr, {0.25f, 0.375f, 0.625f, 0.75f, 1}},  // its type is each module's own
        {"Tap#Level", "Tap # Level", &levelType, {1}},
        {"Tap#Pan", "Tap # Pan", &panType, {0.5f, 0.5f, 0, 1, 0.5f}},
    };
    if (isSurround) {
        common.push_back({CentreOutput, "CentreOutput", 0, 0, "Center Output", &percentType});  // no tap goes there
        rows.push_back({"Tap#Rear", "Tap # Rear", &percentType, {0}});
    }
    common.push_back({Layout<isSurround>::mix, "Mix", 0, 0.25f, "Mix", &percentType});
    const kxParameterType* const presetType = isSurround ? &surroundPresetType : &stereoPresetType;
    return {common, tapCount, rows, {{Layout<isSurround>::preset, "Preset", 0, 0, "Preset", presetType}}};
}
const TapTable stereoTable = makeTable<false>(), surroundTable = makeTable<true>();

const ParameterRecord syncedDelay{Delay, "Delay", 0, 0.5f, "Delay", &syncedDelayType};

bool isSynced(kxDSP& module) {
    return onOffType.stepOf(module.getParameter(Sync)) != 0;
}

// A tap's share of the Delay that its module has at the moment, shown as a time.
class TapDelayType final : public kxParameterTypeFloat {
public:
    explicit TapDelayType(kxDSP& module) : kxParameterTypeFloat(0, 1, "%.2f"), module_(module) {}
    float realValue(float x) const override { return now().realValue(x); }
    std::string getValueText(float x) const override { return now().getValueText(x); }
    std::string getUnitText(float x) const override { return now().getUnitText(x); }
    float valueFromText(const std::string& text, float current) const override {
        return now().valueFromText(text, current);
    }

private:
    kxParameterTypeDelay now() const {
        const float delay = module_.getParameter(Delay);
        const bool synced = isSynced(module_);
        return {synced ? 16 * delay : 4 * delay * delay, synced, false};
    }
    kxDSP& module_;
};

struct Tap {
    bool operator==(const Tap&) const = default;
    int delay = 0;
    bool hearsFeedback = false;
    std::array<float, 4> gains{};  // by channel
};

struct Loop {  // places in the line
    bool operator==(const Loop&) const = default;
    int from = 0, to = 0;
};

template <bool isSurround>
class MultiTap final : public N4Effect {
    using Index = Layout<isSurround>;
    static constexpr int channelCount = isSurround ? 5 : 2;

public:
    MultiTap(kxDSP* owner, kxStreamInfo* stream)
        : N4Effect(owner, stream), records_((isSurround ? surroundTable : stereoTable).records()) {
        for (int tap = 0; tap < tapCount; ++tap) records_[Index::ofTap(tap, TapDelay)].type = &tapDelayType_;
        setParameterTable(records_.data(), Index::preset, Index::preset + 1);
        showWhileOn(Sync, syncedDelay);
    }

    void setParameter(int index, float x) override {
        N4Effect::setParameter(index, x);
        if (index == Sync || index == Delay)
            for (int tap = 0; tap < tapCount; ++tap) reportAgain(Index::ofTap(tap, TapDelay));
    }

    const void* getData(int key, int& length) override {
        static constexpr std::int32_t yes = 1;
        const auto answerIf = [&](bool holds) { return holds ? answer(yes, length) : noAnswer(length); };
        switch (key) {
            case Index::preset: {
                const int preset = stepOf(Index::preset);
                return isSurround ? answer(surroundPresets[preset], length) : answer(stereoPresets[preset], length);
            }
            case Index::loopsKey: return answerIf(loop().from > loop().to);
            case Index::fitsKey: return answerIf(!isSynced(*this) || wantedLength() < longest() + 1);
            default: return noAnswer(length);
        }
    }

private:
    int longest() const { return static_cast<int>(4 * stream_->sampleRate()); }
    double wantedLength() {  // synced, a share of a bar of four quarter notes
        const float share = std::max(getParameter(Delay), 0.01f);
        if (!isSynced(*this)) return share * share * 4 * stream_->sampleRate();
        return share * 4 * static_cast<float>(stream_->samplesPerQuarterNote());
    }
    int delayOf(int tap) {
        return static_cast<int>(getParameter(Index::ofTap(tap, TapDelay)) * fittedLength(wantedLength(), longest()));
    }
    Loop loop() {
        const int to = stepOf(To);
        return {delayOf(stepOf(From)), to == 0 ? 0 : delayOf(to - 1)};
    }

    void reset() override {
        tailLength_ = longest();
        line_.resize(tailLength_);
        cleanLine_.resize(tailLength_);
        inputLow_ = inputBass_ = 0;
        loopFilters_ = {};
    }

    void update() override {
        const float mix = getParameter(Index::mix), wet = (2 * mix - mix * mix) * 0.6675f;
        dry_.target = 1 - mix * mix;
        feedback_.target = 0.99f * getParameter(Feedback);
        lowCut_ = lowCutCoefficient(getParameter(LowCut), sampleRate_);
        highCut_ = highCutCoefficient(getParameter(HighCut), sampleRate_);
        const Loop wantedLoop = loop();
        loop_.aimAt(wantedLoop);

        for (int tap = 0; tap < tapCount; ++tap) {
            const auto value = [&](int row) { return getParameter(Index::ofTap(tap, row)); };
            const float gain = value(On) >= 0.5f ? wet * value(Level) * value(Level) : 0;
            const float pan = value(Pan), lift = (pan - pan * pan) * 0.82843f;  // -3 dB in the centre
            const float left = (1 - pan + lift) * gain, right = (pan + lift) * gain,
                        rear = isSurround ? value(Rear) : 0;
            const int delay = delayOf(tap);
            taps_[tap].aimAt(
                {delay, delay > wantedLoop.to, {left * (1 - rear), right * (1 - rear), left * rear, right * rear}});
        }
    }

    void settle() override {
        loop_.settle();
        for (Crossfade<Tap>& tap : taps_) tap.settle();
    }
    void fadeIn() override { input_.restart(); }

    void render(const Block& block) override {
        loop_.startBlock(controlStep_, block.frames);
        for (Crossfade<Tap>& tap : taps_) tap.startBlock(controlStep_, block.frames);
        for (int i = 0; i < block.frames; ++i) {
            const float dry = dry_.next();
            float sum = 0;
#pragma GCC unroll 5
            for (int channel = 0; channel < channelCount; ++channel) {
                sum += block.channel(channel)[i];
                block.channel(channel)[i] *= dry;
            }
            inputLow_ += (sum + 1e-8f - inputLow_) * highCut_;
            const float cut = inputLow_ - inputBass_, heard = cut * input_.next();
            inputBass_ += cut * lowCut_;
            line_.push(heard);
            cleanLine_.push(heard);
            addTaps(block, i);  // at once: by the end of the block the line also holds feedback that came later

            loop_.advance();
            const float tapped = loop_.blend([this](const Loop& loop) { return line_[loop.from]; });
            const float echo = loopFilters_.process(tapped + 1e-8f, highCut_, lowCut_) * feedback_.current;
            line_[loop_.used().to] += echo * (1 - loop_.position());
            if (loop_.isRunning()) line_[loop_.next().to] += echo * loop_.position();
            feedback_.next();
        }
        loop_.endBlock();
        for (Crossfade<Tap>& tap : taps_) tap.endBlock();
        if (isSurround) block.flags |= widthFlags(channelCount);
        listenToTail(block, channelCount);
    }

    void addTaps(const Block& block, int i) {
        std::array<float, isSurround ? 4 : 2> echoes{};
        for (Crossfade<Tap>& tap : taps_) {
            tap.advance();
            const float sample =
                tap.blend([this](const Tap& at) { return (at.hearsFeedback ? line_ : cleanLine_)[at.delay]; });
            for (std::size_t channel = 0; channel < echoes.size(); ++channel)
                echoes[channel] += sample * tap.blend([=](const Tap& at) { return at.gains[channel]; });
        }
        for (int channel = 0; channel < std::ssize(echoes); ++channel) block.channel(channel)[i] += echoes[channel];
    }

    const TapDelayType tapDelayType_{*this};
    std::vector<ParameterRecord> records_;

    Glide dry_{glides_}, feedback_{glides_};
    InputFade input_{glides_};
    float highCut_ = 1, lowCut_ = 0, inputLow_ = 0, inputBass_ = 0;
    CutFilters loopFilters_;
    DelayRing line_, cleanLine_;  // the clean one has no feedback: for the taps before the place where that enters
    Crossfade<Loop> loop_;
    std::array<Crossfade<Tap>, tapCount> taps_;
};

const RegisteredModule<MultiTap<false>> stereo("MultiTapDelay", EffectModule);
const RegisteredModule<MultiTap<true>> surround("MultiTapSurround", EffectModule);

}  // namespace
}  // namespace Zov::N4
