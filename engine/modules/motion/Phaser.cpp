// Stereo phaser: all-passes whose corner an LFO sweeps, with feedback, in one long chain or in two short ones.
#include <array>
#include <numbers>

#include "engine/core/commonTypes.h"
#include "engine/core/registry.h"
#include "engine/dsp/SongLfo.h"
#include "engine/dsp/noteValues.h"
#include "engine/dsp/onePole.h"
#include "engine/modules/motion/common/StereoFrame.h"
#include "engine/modules/motion/common/curves.h"

namespace Zov::N4 {
namespace {

enum { Sync, Rate, Depth, Feedback, LowCut, Centre, Poles, LfoWave, Offset, Mix };

const kxParameterTypeLfoRate rateType(0.01f, 10);
const kxParameterTypeExp lowCutType(20, 1000, nullptr, "Hz");
const kxParameterTypeExp centreType(100, 10000, nullptr, "Hz");
const kxParameterTypeString polesType("2|4|6|8");
const kxParameterTypeFloat phaseType(-180, 180, "%+.0f", "deg");

const ParameterRecord parameters[] = {
    {Sync, "Sync", 0, 0, "Sync", &onOffType},
    {Rate, "Rate", 0, 0.5f, "Rate", &rateType},
    {Depth, "Depth", 0, 0.5f, "Depth", &percentType},
    {Feedback, "Feedback", 0, 0.5f, "Feedback", &percentType},
    {LowCut, "LowCut", 0, 0, "Low Cut", &lowCutType},
    {Centre, "Centre", 0, 0.5f, "Center", &centreType},
    {Poles, "Poles", 0, 0.666667f, "Poles", &polesType},
    {LfoWave, "LfoWave", 0, 0, "LFO Wave", &percentType},
    {Offset, "Offset", 0, 0.5f, "Offset", &phaseType},
    {Mix, "Mix", 0, 0.5f, "Mix", &percentType},
};
const ParameterRecord syncedRate{Rate, "Rate", 0, 0.5f, "Rate", &lfoNoteValues.type};

constexpr float ln100 = 4.605f;

class Phaser final : public N4Effect {
public:
    Phaser(kxDSP* owner, kxStreamInfo* stream) : N4Effect(owner, stream, parameters) { showWhileOn(Sync, syncedRate); }

private:
    void reset() override {
        controlPeriod_ = std::max(static_cast<int>(sampleRate_ * 16.0 / 44100), 1);
        untilControl_ = 0;
        lfo_.restart();
        chains_ = {};
    }

    void update() override {
        const float rate = getParameter(Rate), mix = getParameter(Mix);
        synced_ = stepOf(Sync);
        syncedRate_ = lfoNoteValues.at(rate);
        syncedShift_ = syncedRate_ * rate - 0.5f;
        const double cycles = synced_ ? syncedRate_ * stream_->quarterNotesPerSample() : realValue(Rate) / sampleRate_;
        lfo_.run(cycles);
        offsetPace_ = static_cast<float>(8 * cycles * controlPeriod_);
        rightOffset_.target = 2 * getParameter(Offset) + 1;
        shape_ = 2 * getParameter(LfoWave);

        // The sweep lies between 100 Hz and 10 kHz.
        span_ = ln100 * getParameter(Depth);
        lowest_ =
            std::log(2 * std::numbers::pi_v<float> / sampleRate_) + ln100 + (ln100 - span_) * getParameter(Centre);
        feedback_.target = 0.92f * getParameter(Feedback);
        // The low cut lifts what it passes; beyond this the loop's gain would reach 1.
        lowCut_ = std::min(onePoleCoefficient(realValue(LowCut) / sampleRate_), 0.15f);
        poles_ = 2 + 2 * stepOf(Poles);
        mix_.target = mix;
        wet_.target = wetGain(mix);
        dry_.target = dryGain(mix);
    }

    void settle() override { rightOffset_.settle(); }

    void rest(int frames) override {
        if (synced_) lfo_.meet(*stream_, syncedRate_, syncedShift_);
        lfo_.advance(frames);
    }

    void render(const Block& block) override {
        if (synced_) lfo_.follow(*stream_, syncedRate_, syncedShift_);
        switch (poles_) {
            case 2: return run<2>(block);
            case 4: return run<4>(block);
            case 6: return run<6>(block);
            default: return run<8>(block);
        }
    }

    // With two and four poles a second phaser without feedback comes first.
    template <int poles>
    void run(const Block& block) {
        constexpr int first = poles <= 4 ? poles + 1 : 0;  // the states before those of the chain with feedback
        Chains c = chains_;
        for (int i = 0; i < block.frames;) {
            if (untilControl_ == 0) {
                untilControl_ = controlPeriod_;
                c.step = (nextCoefficients() - c.coefficient) / static_cast<float>(controlPeriod_);
            }
            const int frames = std::min(untilControl_, block.frames - i);
            untilControl_ -= frames;
            lfo_.advance(frames);
            for (const int end = i + frames; i < end; ++i) {
                c.coefficient += c.step;
                StereoFrame x = frameAt(block, i);
                if (first > 0) x += mix_.current * (allPassChain<poles>(x + 1e-8f, c.coefficient, &c.past[0]) - x);
                const StereoFrame y =
                    allPassChain<poles>(x + 1e-8f + feedback_.current * c.fedBack, c.coefficient, &c.past[first]);
                c.fedBack = y - c.lows;
                c.lows += c.fedBack * lowCut_;
                setFrame(block, i, y * wet_.current + x * dry_.current);
                glides_.next();
            }
        }
        std::fill(c.past.begin() + first + poles + 1, c.past.end(), StereoFrame{});
        chains_ = c;
    }

    // For the end of the control period that begins.
    StereoFrame nextCoefficients() {
        rightOffset_.current += (rightOffset_.target - rightOffset_.current) * offsetPace_;
        const float phase = SongLfo(lfo_).advance(controlPeriod_);
        return StereoFrame{coefficientAt(phase), coefficientAt(shiftedPhase(phase, rightOffset_.current))};
    }

    // A triangle at shape 0, round at the top at 1, at both ends at 2.
    float coefficientAt(float phase) const {
        const float triangle = std::abs(phase), arch = 2 * triangle - triangle * triangle;
        const float sweep =
            shape_ < 1 ? triangle + (arch - triangle) * shape_ : arch + (arch * arch - arch) * (shape_ - 1);
        return std::max(1 - std::exp(span_ * sweep + lowest_), -0.99f);
    }

    struct Chains {
        StereoFrame coefficient{}, step{}, fedBack{}, lows{};
        std::array<StereoFrame, 10> past{};
    };

    Glide feedback_{glides_}, mix_{glides_}, wet_{glides_}, dry_{glides_};
    Glide rightOffset_;  // moves once a control period, and as slowly as the LFO
    bool synced_ = false;
    float syncedRate_ = 0, syncedShift_ = 0;  // cycles per quarter note; cycles
    float offsetPace_ = 0, shape_ = 0, lowCut_ = 0;
    float lowest_ = 0, span_ = 0;  // logarithms of the corner in radians per frame
    int poles_ = 6, controlPeriod_ = 16, untilControl_ = 0;
    SongLfo lfo_;
    Chains chains_;
};

const RegisteredModule<Phaser> registered("Phaser", EffectModule);

}  // namespace
}  // namespace Zov::N4
