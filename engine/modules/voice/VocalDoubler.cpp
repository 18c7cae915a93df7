// Makes one singer a group: up to 32 copies of the input, each a little off in pitch and time, in mirrored pairs
// beside the lead.
#include <cmath>

#include "engine/core/N4Effect.h"
#include "engine/core/commonTypes.h"
#include "engine/core/registry.h"
#include "engine/modules/voice/pitch/WanderingTap.h"

namespace Zov::N4 {
namespace {

enum { Pitch, PitchSpeed, Delay, Spread, VoiceNum, LeadVol, DoubVol };

const kxParameterTypeFloat pitchType(0, 250, "+/- %.0f Cents");
const kxParameterTypeSquared timingType(0, 800, "%.0f ms");
const kxParameterTypeString countType("1|2|4|6|8|12|16|24|32");
const kxParameterTypedB levelType(-100, 6, "%+.1f");

const ParameterRecord parameters[] = {
    {Pitch, "Pitch", 0, 0.15f, "Pitch Vari", &pitchType},
    {PitchSpeed, "PitchSpeed", 0, 0.75f, "Pitch Vari Speed", &percentType},
    {Delay, "Delay", 0, 0.28f, "Timing Vari", &timingType},
    {Spread, "Spread", 0, 0.7f, "Stereo Spread", &percentType},
    {VoiceNum, "VoiceNum", 0, 0.3f, "Voice Num", &countType},
    {LeadVol, "LeadVol", 0, 0.7071f, "Lead Vol", &levelType},
    {DoubVol, "DoubVol", 0, 0.7071f, "Doubler Vol", &levelType},
};

constexpr int mostVoices = 32, interval = WanderingTap::interval;
constexpr struct {
    int voices;
    float gain;  // by ear: keeps the group's loudness
} groups[] = {{1, 1}, {2, 0.9f}, {4, 0.7f}, {6, 0.6f}, {8, 0.5f}, {12, 0.4f}, {16, 0.35f}, {24, 0.3f}, {32, 0.25f}};

// A gain that covers a tenth of its way each frame, and arrives.
struct PanGain {
    float next() { return current = std::abs(target - current) > 1e-6f ? current + 0.1f * (target - current) : target; }

    float target = 1, current = 1;
};

struct Voice {
    bool sounds() const { return wanted || level > 0; }
    bool isSteady() const {
        return wanted && level == 1 && left.current == left.target && right.current == right.target;
    }

    WanderingTap tap;
    PanGain left, right;
    float level = 0;  // fades towards whether it is wanted
    bool wanted = false;
};

class VocalDoubler final : public N4Effect {
public:
    VocalDoubler(kxDSP* owner, kxStreamInfo* stream) : N4Effect(owner, stream, parameters) {}

private:
    void reset() override {
        const int second = static_cast<int>(sampleRate_);
        history_.resize(second + 4 * interval, MovingRead::longestRead);
        setLongestPath(second);
        crossings_.reset(sampleRate_, 665 / sampleRate_);
        settings_.setSampleRate(sampleRate_);
        noise_.restart();
        passed_ = 0;
        for (Voice& voice : voices_) voice = {};
    }

    void update() override {
        settings_.upRange = std::exp2(realValue(Pitch) / 1200) - 1;
        settings_.downRange = std::exp2(-realValue(Pitch) / 1200) - 1;
        settings_.steadiness = 1 - getParameter(PitchSpeed);
        settings_.timing = realValue(Delay) / 1000 * sampleRate_;
        leadLevel_.target = 2 * getParameter(LeadVol) * getParameter(LeadVol);
        groupLevel_.target = 2 * getParameter(DoubVol) * getParameter(DoubVol);

        const auto [count, gain] = groups[stepOf(VoiceNum)];
        for (int i = 0; i < mostVoices; ++i) {
            Voice& voice = voices_[i];
            voice.wanted = i < count;
            if (voice.level == 0) voice.tap.restart(i % 4 == 0 || i % 4 == 3, settings_);
        }
        place(count, gain);
    }

    // A single voice goes to the right and the lead to the left; more stand in pairs, from the outside in.
    void place(int count, float gain) {
        const float spread = 1 - (1 - getParameter(Spread)) * (1 - getParameter(Spread));
        const float ownSide = (0.5f * spread + 1) * gain / 2;
        leadRight_.target = count == 1 ? 1 - spread : 1;
        if (count == 1) {
            voices_[0].left.target = ownSide * (1 - spread);
            voices_[0].right.target = ownSide;
        }
        for (int pair = 0, pairs = count / 2; pair < pairs; ++pair) {
            const int outwards = 16 - pair * (15 / pairs);
            const float otherSide =
                ownSide * std::max(0.0f, 1 - static_cast<float>(outwards) * spread * spread * spread);
            voices_[2 * pair].left.target = voices_[2 * pair + 1].right.target = otherSide;
            voices_[2 * pair].right.target = voices_[2 * pair + 1].left.target = ownSide;
        }
    }

    void settle() override {
        leadRight_.current = leadRight_.target;
        for (Voice& voice : voices_) {
            voice.level = voice.wanted;
            voice.left.current = voice.left.target;
            voice.right.current = voice.right.target;
        }
    }

    void render(const Block& block) override {
        for (int done = 0; done < block.frames;) {
            if (passed_ == 0)
                for (Voice& voice : voices_)
                    if (voice.sounds()) voice.tap.steer(settings_, crossings_, noise_);
            const int count = std::min(block.frames - done, interval - passed_);
            render(block.left + done, block.right + done, count);
            passed_ = (passed_ + count) % interval;
            done += count;
        }
    }

    // Voice after voice, over one interval at most.
    void render(float* left, float* right, int count) {
        for (int i = 0; i < count; ++i) {
            const float mono = 0.5f * (left[i] + right[i]);
            history_.push(mono);
            crossings_.process(mono);
        }
        float sung[interval] = {}, groupLeft[interval] = {}, groupRight[interval] = {};
        for (Voice& voice : voices_) {
            if (!voice.sounds()) continue;
            voice.tap.render(history_, passed_, count, sung);
            if (voice.isSteady()) {
                for (int i = 0; i < interval; ++i) {
                    groupLeft[i] += sung[i] * voice.left.current;
                    groupRight[i] += sung[i] * voice.right.current;
                }
                continue;
            }
            const float levelStep = (voice.wanted ? 1 : -1) / settings_.fadeLength;
            for (int i = 0; i < count; ++i) {
                voice.level = std::clamp(voice.level + levelStep, 0.0f, 1.0f);
                groupLeft[i] += sung[i] * voice.level * voice.left.next();
                groupRight[i] += sung[i] * voice.level * voice.right.next();
            }
        }
        for (int i = 0; i < count; ++i) {
            left[i] = left[i] * leadLevel_.current + groupLeft[i] * groupLevel_.current;
            right[i] = right[i] * leadLevel_.current * leadRight_.next() + groupRight[i] * groupLevel_.current;
            glides_.next();
        }
    }

    SoundRing history_;
    CrossingPeriod crossings_;
    WanderingTap::Settings settings_;
    Voice voices_[mostVoices];
    Noise noise_;
    int passed_ = 0;  // frames of the interval
    Glide leadLevel_{glides_}, groupLevel_{glides_};
    PanGain leadRight_;
};

const RegisteredModule<VocalDoubler> registered("VocalDoubler", EffectModule);

}  // namespace
}  // namespace Zov::N4
