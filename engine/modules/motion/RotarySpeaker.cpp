// An organ's cabinet: an amplifier that overdrives, a turning horn for the highs and a turning drum for the lows, heard
// from two sides. Its numbers are all by ear.
#include "engine/core/commonTypes.h"
#include "engine/core/registry.h"
#include "engine/dsp/BandBuffer.h"
#include "engine/dsp/MovingTap.h"
#include "engine/dsp/StateVariable.h"
#include "engine/dsp/songPhase.h"
#include "engine/modules/motion/common/StereoFrame.h"
#include "engine/modules/motion/common/curves.h"

namespace Zov::N4 {
namespace {

enum {
    Speed,
    Slow,
    Fast,
    Xover,
    Balance,
    Drive,
    Width,
    Mix,
    Model,
    ShownCount,
    Chorus = ShownCount,
    FlaDepth,
    ChoDepth
};
enum { RunsSlow, Stops, RunsFast };

const kxParameterTypeString speedType("Slow|Stop|Fast");
const kxParameterTypeFloat slowType(0.5f, 1.5f, "%.1f", "Hz");
const kxParameterTypeFloat fastType(3, 9, "%.1f", "Hz");
const kxParameterTypeExp crossoverType(400, 1600, nullptr, "Hz");
const kxParameterTypeLoHiBal balanceType;
const kxParameterTypeString modelType("A|B");

const ParameterRecord parameters[] = {
    {Speed, "Speed", 0, 1, "Speed", &speedType},
    {Slow, "Slow", 0, 0.5f, "Slow Speed", &slowType},
    {Fast, "Fast", 0, 0.5f, "Fast Speed", &fastType},
    {Xover, "Xover", 0, 0.5f, "Crossover", &crossoverType},
    {Balance, "Balance", 0, 0.5f, "Lo/Hi Balance", &balanceType},
    {Drive, "Drive", 0, 0.2f, "Overdrive", &percentType},
    {Width, "Width", 0, 1, "Width", &percentType},
    {Mix, "Mix", 0, 1, "Mix", &percentType},
    {Model, "Model", 0, 0, "Model", &modelType},
    {Chorus, "Chorus", 0, 0.5f, "Chorus", &percentType},
    {FlaDepth, "FlaDepth", 0, 0.45f, "Fla Mix", &percentType},
    {ChoDepth, "ChoDepth", 0, 0.5f, "Cho Mix", &percentType},
};

constexpr int controlPeriod = 16;      // frames
constexpr float highestCorner = 1.1f;  // the filters are stable up to there

// How loud and how late the horn is heard, over one turn.
constexpr int hornSteps = 16;
constexpr float hornProfile[hornSteps] = {0.31f, 0.28f, 0.32f, 0.13f, 0.05f, 0.24f, 0.5f,  0.77f,
                                          0.97f, 0.67f, 0.33f, 0.28f, 0.21f, 0.28f, 0.16f, 0.38f};

// The resonances of model B's horn, for the families of 44.1 and of 48 kHz.
constexpr struct Resonances {
    float gain, reflections[20];
} resonances[] = {
    {0.3556f,
     {-0.486413f, 0.418845f, 0.190945f, 0.295647f, 0.014368f, 0.232066f, 0.268487f, 0.156058f, 0.275748f,  0.212702f,
      0.108999f,  0.026464f, 0.236691f, 0.23234f,  -0.0814f,  0.179234f, 0.069965f, 0.258535f, -0.078043f, 0.236505f}},
    {0.4028f,
     {-0.470516f, 0.273727f, 0.270388f,  0.210434f, 0.149565f, 0.047009f, 0.272814f,  0.213043f, 0.108029f, 0.314345f,
      0.127739f,  0.153639f, -0.043008f, 0.209059f, 0.216511f, 0.004638f, -0.030756f, 0.149969f, 0.039422f, 0.152509f}},
};

struct Rotor {
    double position = 0, speed = 0, targetSpeed = 0;  // turns; turns a second

    void turn(double seconds) { position = SongStep(position + speed * seconds).passed; }
    void drive(double acceleration, double seconds) {
        speed += std::clamp(targetSpeed - speed, -acceleration * seconds, acceleration * seconds);
        turn(seconds);
    }
};

class RotarySpeaker final : public N4Effect {
public:
    RotarySpeaker(kxDSP* owner, kxStreamInfo* stream) : N4Effect(owner, stream, parameters, ShownCount) {}

private:
    void reset() override {
        const LatticeRate rate(sampleRate_);
        resonances_ = &resonances[rate.high];
        lattice_.resize(std::size(resonances_->reflections), rate.sets);
        line_.resize(static_cast<int>(0.003f * sampleRate_));
        horn_ = drum_ = {};
        signal_ = {};
        untilControl_ = 0;
        startingBlocks_ = 2;
    }

    void update() override {
        const int speed = stepOf(Speed);
        horn_.targetSpeed = speed == RunsSlow ? 0.85 * realValue(Slow) : speed == Stops ? 0 : 1.08667 * realValue(Fast);
        drum_.targetSpeed = speed == RunsSlow ? 1.42 * realValue(Slow) : speed == Stops ? 0 : 0.96167 * realValue(Fast);
        const float drive = getParameter(Drive);
        driveGain_.target = 8 * drive;
        driveBlend_.target = drive - 0.5f * drive * drive;
        driveCorner_ = (5000 * drive * drive + 3160) / sampleRate_;
        hornCorner_ = std::min(std::exp(1.386f * getParameter(Xover) + 8.7f) / sampleRate_, highestCorner);
        hornDamping_ = 0.6f - 0.35f * getParameter(FlaDepth);
        isModelB_ = stepOf(Model);
        doppler_ = 0.00136f * sampleRate_ * getParameter(Chorus);
        narrowing_ = 0.5f - 0.65f * getParameter(Width);
        balance_.target = getParameter(Balance) + 1e-8f;
        mix_.target = getParameter(Mix);
    }

    void settle() override { balance_.settle(); }

    void rest(int frames) override {
        const double seconds = frames / sampleRate_;
        horn_.speed += (horn_.targetSpeed - horn_.speed) * std::min(seconds, 0.1);
        horn_.turn(seconds);
    }

    void render(const Block& block) override {
        if (startingBlocks_ > 0) {  // a preset begins at its speed
            --startingBlocks_;
            horn_.speed = horn_.targetSpeed;
            drum_.speed = drum_.targetSpeed;
            if (horn_.targetSpeed == 0) horn_.position = hornParking, drum_.position = drumParking;
        }
        Signal& s = signal_;
        const float cabinetCorner = std::min(20000 / sampleRate_, highestCorner), bassCorner = 1200 / sampleRate_;
        for (int i = 0; i < block.frames; ++i) {
            glides_.next();
            if (untilControl_-- == 0) {
                untilControl_ = controlPeriod - 1;
                turnRotors();
                aimHorn();
                aimDrum();
            }
            const StereoFrame in = frameAt(block, i);
            float x = 2 * (in[0] + in[1]);
            const float driven = cubicSaturation(std::clamp(driveGain_.current * x, -2.0f, 2.0f));
            s.distortion += (driven - x + 1e-8f - s.distortion) * driveCorner_;
            x += s.distortion * driveBlend_.current;
            if (!isModelB_) {
                s.cabinet.process(-x - 1e-8f, cabinetCorner, 1.0f);
                s.bass += (s.cabinet.low - s.bass) * bassCorner;
                x = s.cabinet.low + s.bass;
            }
            const float horn = filterHorn(s.crossover.process(x, 0.33f * hornCorner_, 1.0f) + 1e-8f);

            line_.push(horn);
            const StereoFrame taps{line_.linear(s.taps[0].delay()), line_.linear(s.taps[1].delay())};
            for (MovingTap& tap : s.taps) tap.next();
            s.drumLevels += (s.drumTargets - s.drumLevels) * 0.002f;
            StereoFrame y =
                (horn * s.direct + taps) * s.hornLevels + s.crossover.low * s.drumLevels + swapped(taps) * s.crossed;
            y += (swapped(y) - y) * narrowing_;
            setFrame(block, i, in + mix_.current * (y - in));
            s.hornLevels += s.hornLevelSteps;
        }
    }

    float filterHorn(float highs) {
        StateVariable<>& filter = signal_.hornFilter;
        if (!isModelB_) {
            filter.process(-highs, hornCorner_, hornDamping_);
            return filter.band;
        }
        const float before = filter.band;  // its first integrator alone is a low-pass
        filter.band += hornCorner_ * (highs - before);
        return lattice_.filterSample((filter.band + before) * resonances_->gain, resonances_->reflections);
    }

    // Stopped, both creep to a place where they sound well, the horn only forwards.
    void turnRotors() {
        const double seconds = controlPeriod / sampleRate_;
        if (horn_.targetSpeed == 0) {
            const double goal = horn_.position > hornParking + 0.1 / hornSteps ? 1 + 0.1 / hornSteps : hornParking;
            horn_.position += (goal - horn_.position) * seconds;
            drum_.position += (drumParking - drum_.position) * seconds;
        }
        horn_.drive(5.371, seconds);
        drum_.drive(1.172, seconds);
    }

    void aimHorn() {
        const SongStep place(horn_.position * hornSteps);
        const auto profile = [&](int stepsAhead) {
            const float from = hornProfile[(place.number + stepsAhead) % hornSteps];
            return from +
                   (hornProfile[(place.number + stepsAhead + 1) % hornSteps] - from) * static_cast<float>(place.passed);
        };
        const StereoFrame heard{profile(0), profile(5)};
        const StereoFrame levels = (heard * 1.5f + 0.2f) * (0.333f * balance_.current);
        signal_.hornLevelSteps = (levels - signal_.hornLevels) * (1.0f / controlPeriod);
        const float nearest = 0.0004f * sampleRate_ + 1;
        signal_.taps[0].aim(heard[0] * doppler_ + nearest, controlPeriod);
        signal_.taps[1].aim(heard[1] * doppler_ + 1.25f * nearest, controlPeriod);

        balance_.current += (balance_.target - balance_.current) * 0.01f;
        signal_.crossed = 0.333f * balance_.current * getParameter(FlaDepth);
        signal_.direct = 0.333f * balance_.current * getParameter(ChoDepth);
    }

    void aimDrum() {
        const auto triangle = [](double turns) { return 0.5f - std::abs(phaseOf(turns) - 0.5f); };
        const StereoFrame heard{triangle(drum_.position + 0.25), triangle(drum_.position)};
        signal_.drumTargets = heard * ((1 - balance_.current) * 0.7f) + 0.05f;
    }

    static constexpr double hornParking = 2.2 / hornSteps, drumParking = 0.33;  // turns

    struct Signal {
        float distortion = 0, bass = 0;
        StateVariable<> cabinet, crossover, hornFilter;
        MovingTap taps[2];
        float direct = 0, crossed = 0;  // gains of the horn without delay, and of the other side's tap
        StereoFrame hornLevels{}, hornLevelSteps{}, drumLevels{}, drumTargets{};
    };

    Glide driveGain_{glides_}, driveBlend_{glides_}, mix_{glides_};
    Glide balance_;  // moves once a control period
    float driveCorner_ = 0, hornCorner_ = 0, hornDamping_ = 0, narrowing_ = 0;
    float doppler_ = 0;  // frames
    bool isModelB_ = false;
    int untilControl_ = 0, startingBlocks_ = 0;
    Rotor horn_, drum_;
    Signal signal_;
    const Resonances* resonances_ = resonances;
    BandBuffer<> lattice_;
    DelayRing line_;
};

const RegisteredModule<RotarySpeaker> registered("RotarySpeaker", EffectModule);

}  // namespace
}  // namespace Zov::N4
