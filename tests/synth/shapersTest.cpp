// What every shaper has to keep to.
#include "synth/shapers/Shaper.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <complex>
#include <filesystem>
#include <memory>
#include <string>
#include <vector>

#include "engine/dsp/Fourier.h"
#include "synth/Engine.h"
#include "synth/shapers/spectrumTools.h"

namespace {

using namespace Zov::Spectral;

class EveryShaper : public testing::TestWithParam<const Shaper*> {
protected:
    const Shaper& kind = *GetParam();
};

std::shared_ptr<const WaveSpectrum> someWave() {
    auto wave = std::make_shared<WaveSpectrum>();
    wave->frames = 40;
    for (int i = 0; i < wave->frames * WaveSpectrum::harmonics; ++i)
        wave->levels.push_back(static_cast<std::uint8_t>(255 - (i * 7 + i / 256 * 13) % 256 / 2));
    wave->measureGain();
    return wave;
}
const WaveFiles files = {someWave(), someWave(), someWave()};

TEST_P(EveryShaper, HasCaptionsThatFit) {
    const bool hasControls = std::string(kind.name) != "Double Wave";  // its controls have a page of their own
    EXPECT_EQ(kind.controls[0].type != nullptr, hasControls);
    for (const ShaperControl& control : kind.controls) {
        EXPECT_EQ(control.type != nullptr, std::string(control.label).size() >= 2) << control.label;
        EXPECT_LE(std::string(control.label).size(), 9u) << control.label;
        EXPECT_EQ(control.type != nullptr, *control.info != 0) << control.label;
    }
    EXPECT_LE(kind.memory, shaperMemory);
}

TEST_P(EveryShaper, HasAHelpText) {
    std::string name = kind.name;
    std::erase_if(name, [](char c) { return c == ' ' || c == '/'; });
    EXPECT_TRUE(std::filesystem::exists("resources/txt/" + name + ".txt")) << name << ".txt";
}

// The versions for this processor do what the plain one does.
TEST_P(EveryShaper, IsTheSameInVectors) {
    if (!hasAvx2()) GTEST_SKIP() << "not on this processor";
    const ShapeFunction functions[] = {kind.shape.plain, kind.shape.avx2, kind.shape.avx512};
    const int versions = hasAvx512() ? 3 : 2;
    std::vector<float> memories[3];
    WaveReader waves[3];
    const auto spectra = std::make_unique<Spectrum[]>(versions);
    for (int version = 0; version < versions; ++version) {
        Spectrum& s = spectra[version];
        memories[version].resize(shaperMemory);
        waves[version].files = &files;
        ShaperMoment moment;
        moment.main = 0.63f;
        for (int i = 0; i < 4; ++i) moment.adjust[i] = kind.controls[i + 1].initial;
        moment.memory = memories[version].data();
        moment.waves = &waves[version];
        for (int tick = 0; tick < 40; ++tick) {
            for (int i = 0; i < s.count; ++i) {
                s.level[i] = 1 / static_cast<float>(i + 1);
                s.left[i] = s.right[i] = 1;
                s.ratio[i] = static_cast<float>(i + 1);
            }
            functions[version](moment, s);
            moment.seconds += moment.tick;
            moment.beat += 0.01;
        }
    }
    for (int version = 1; version < versions; ++version)
        for (int i = 0; i < spectra[0].count; ++i) {
            EXPECT_NEAR(spectra[0].level[i], spectra[version].level[i], 1e-4f) << version << ", " << i;
            EXPECT_NEAR(spectra[0].left[i], spectra[version].left[i], 1e-3f) << version << ", " << i;
            EXPECT_NEAR(spectra[0].ratio[i], spectra[version].ratio[i], 1e-3f) << version << ", " << i;
        }
}

// A note of 64 partials, which end at 4.2 kHz, or of two tones of 32, while one control follows a course from 0 to 1.
// `main` is where the first control stands otherwise.
std::vector<float> play(const Shaper& kind, float main, int control, float (*course)(float)) {
    static const auto noiseBands = NoiseBands::forRate(44100);  // made once for all engines
    const auto engine = std::make_unique<Engine>();
    engine->prepare(44100);
    engine->setWaves(std::make_unique<const WaveFiles>(files));
    engine->setParameter(NumSine, std::string(kind.name) == "Second Tone" ? 0.2f : 0.4f);
    engine->setParameter(Env1Attack, 0.35f);
    engine->setShaper(0, &kind);
    for (int i = 1; i < 5; ++i) engine->setParameter(slotParameter(0, i), kind.controls[i].initial);
    engine->setParameter(slotParameter(0, Main), main);
    engine->noteOn({36, 0.8f});
    constexpr int block = 128, blocks = 250;
    std::vector<float> left(block * blocks), right(left.size());
    for (int i = 0; i < blocks; ++i) {
        if (i == blocks * 2 / 3) engine->noteOff(36);
        engine->setParameter(slotParameter(0, control), course(static_cast<float>(i) / (blocks - 1)));
        engine->render(&left[i * block], &right[i * block], block, i * block / 22050.0, 1 / 22050.0);
    }
    return left;
}

float low(float) {
    return 0;
}
float high(float) {
    return 1;
}
float rising(float time) {
    return time;
}
float jumping(float time) {
    return std::round(3 * time) / 3;
}

// The loudest burst above 6 kHz, in dB.
double loudestClick(const std::vector<float>& sound) {
    constexpr int window = 1024;
    std::vector<std::complex<float>> spectrum(window);
    double loudest = 0;
    for (std::size_t start = 0; start + window <= sound.size(); start += window / 2) {
        for (int i = 0; i < window; ++i) {
            const float hann = 0.5f - 0.5f * std::cos(6.2831853f * static_cast<float>(i) / window);
            spectrum[i] = sound[start + i] * hann * hann;
        }
        Fourier(spectrum.size()).forward(spectrum);
        double power = 0;
        for (int bin = 140; bin < window / 2; ++bin) power += std::norm(spectrum[bin]);
        loudest = std::max(loudest, power * 8 / (double(window) * window));
    }
    return 10 * std::log10(loudest + 1e-20);
}

TEST_P(EveryShaper, ControlsMoveTheSoundWithoutClicks) {
    for (int control = 0; control < 5; ++control) {
        if (!kind.controls[control].type) continue;
        SCOPED_TRACE(kind.controls[control].label);
        bool matters = false;
        for (const float main : {0.3f, 0.75f}) {
            matters |= play(kind, main, control, low) != play(kind, main, control, high);
            const std::vector<float> swept = play(kind, main, control, rising);
            EXPECT_LT(loudestClick(swept), -70);
            EXPECT_LT(loudestClick(play(kind, main, control, jumping)), -60);
            for (const float sample : swept) ASSERT_LT(std::abs(sample), 3);
        }
        EXPECT_TRUE(matters);
    }
}

// Its partials were the high ones of the first tone, and go back there only when they are soft again.
TEST(Shapers, SecondToneLeavesWithoutClick) {
    const auto engine = std::make_unique<Engine>();
    engine->prepare(44100);
    engine->setShaper(0, findShaper("Second Tone"));
    engine->setParameter(slotParameter(0, Main), 1);
    engine->setShaper(1, findShaper("Lowpass Filter"));
    engine->setParameter(slotParameter(1, Main), 0.45f);
    engine->noteOn({36, 1});
    std::vector<float> left(22050), right(left.size());
    engine->render(left.data(), right.data(), 11025, 0, 0);
    engine->setShaper(0, nullptr);
    engine->render(&left[11025], &right[11025], 11025, 0, 0);
    left.erase(left.begin(), left.begin() + 8192);
    EXPECT_LT(loudestClick(left), -70);
}

// A shaper at work on a sawtooth, with its controls as it is loaded.
struct Bench {
    explicit Bench(const char* name, float fundamental = 261.6f) : kind(*findShaper(name)) {
        moment.main = kind.controls[0].initial;
        for (int i = 0; i < 4; ++i) moment.adjust[i] = kind.controls[i + 1].initial;
        moment.fundamental = fundamental;
        moment.tickBeats = 0.003;
    }
    const Spectrum& tick() {
        spectrum.partials = Spectrum::size;
        spectrum.count = std::min(static_cast<int>(20000 / moment.fundamental + 16) / 16 * 16, Spectrum::size);
        spectrum.level = harmonic.inverse;
        spectrum.ratio = harmonic.number;
        spectrum.left.fill(1);
        spectrum.right.fill(1);
        moment.memory = memory.data();
        kind.shape.plain(moment, spectrum);
        moment.seconds += moment.tick;
        moment.beat += moment.tickBeats;
        return spectrum;
    }
    float level(int ticks = 1) {  // dB over the sawtooth's
        float power = 0;
        for (int i = 0; i < ticks; ++i) power += powerOfLevels(tick());
        return 10 * std::log10(power / static_cast<float>(ticks) / 1.64f);
    }

    const Shaper& kind;
    ShaperMoment moment;
    Spectrum spectrum;
    std::vector<float> memory = std::vector<float>(shaperMemory);
};

TEST_P(EveryShaper, LoadingItKeepsTheLevel) {
    if (kind.group == Shaper::WaveBased || std::string(kind.name) == "Decay") return;
    EXPECT_NEAR(Bench(kind.name).level(4000), 0, 4.5f);
}

TEST(Shapers, KeptFactorsFollowControlsAndPitch) {
    for (const char* name : {"Sync", "Comb Filter", "Band EQ"})
        for (int change = 0; change < 4; ++change) {
            Bench used(name), fresh(name);
            used.tick();
            for (ShaperMoment* t : {&used.moment, &fresh.moment})
                *std::array{&t->main, &t->adjust[0], &t->adjust[1], &t->fundamental}[change] *= 0.6f;
            EXPECT_EQ(used.tick().level, fresh.tick().level) << name << change;
        }
}

TEST(Shapers, DoWhatTheirControlsShow) {
    constexpr int ticks = 200;
    constexpr float seconds = ticks * 0.00145f;
    const struct {
        const char* name;
        int control;
        const char* typed;
        int partial;  // of 261.6 Hz
        float decibels;
    } cases[] = {
        {"Gain", 0, "-7", 1, -7},
        {"Highpass Filter", 0, "1308", 5, 2.2f - 0.7f - 3},  // resonance, its loss, the second stage
        {"Band EQ", 1, "-10", 7, -10},
        {"Comb Filter", 0, "784.9", 3, 0},
        {"Decay", 0, "500 ms", 1, -8.686f * seconds / 0.5f},
    };
    for (const auto& [name, control, typed, partial, decibels] : cases) {
        Bench bench(name);
        (control ? bench.moment.adjust[control - 1] : bench.moment.main) =
            bench.kind.controls[control].type->valueFromText(typed, 0);
        bench.level(ticks);
        EXPECT_NEAR(20 * std::log10(bench.tick().level[partial - 1] * static_cast<float>(partial)), decibels, 0.2f)
            << name;
    }
}

TEST(Shapers, NoNoteFallsThroughAFilter) {
    for (float fundamental = 130; fundamental < 520; fundamental *= 1.03f) {
        Bench band("Bandpass Filter", fundamental), low("Lowpass Filter", 2 * fundamental);
        band.moment.adjust[0] = 1;
        EXPECT_GT(band.level(), -7) << fundamental;
        low.moment.main = 0;
        EXPECT_GT(low.level(), -28) << fundamental;
    }
}

TEST(Shapers, ControlsThatCountPartialsStayWithinHearing) {
    for (const auto& [name, control] : {std::pair{"Adder", 1}, {"Noise", 1}, {"Discrete Adder", 0}, {"5 Sines", 0}}) {
        Bench near(name, 1047), end(name, 1047);
        near.moment.adjust[control] = 0.9f;
        end.moment.adjust[control] = 1;
        const float* const levels = near.tick().level.data();
        EXPECT_FALSE(std::equal(levels, levels + 17, end.tick().level.data())) << name;  // up to 18 kHz
    }
}

TEST(Shapers, RhythmsTakeFourMillisecondsToOpen) {
    for (const char* name : {"Phrase", "Random Drops"}) {
        Bench bench(name);
        bench.moment.main = 1;
        float steepest = 0, last = bench.tick().level[0];
        for (int i = 0; i < 1000; ++i) {
            const float level = bench.tick().level[0];
            steepest = std::max(steepest, level - last);
            last = level;
        }
        EXPECT_NEAR(steepest, 1.45f / 4, 0.05f) << name;
    }
}

TEST(Shapers, SecondToneLeavesTheFirstItsPartials) {
    Bench bench("Second Tone", 65.4f);
    const Spectrum& s = bench.tick();
    EXPECT_EQ(s.ratio[305], 306);  // 20 kHz
    EXPECT_EQ(s.count, Spectrum::size);
}

// Its partials stand far up in the bank, where the first tone's would beat hundreds of times a second.
TEST(Shapers, SecondToneBeatsAsSlowlyAsTheFirst) {
    Bench tones("Second Tone"), detuned("Detuned");
    const int second = tones.tick().count / 2;  // its fundamental
    detuned.moment.memory = detuned.memory.data();
    float last = 0;
    for (int i = 0; i < 100; ++i) {
        Spectrum s = tones.tick();
        ASSERT_NEAR(s.ratio[second], 1, 0.01f);
        detuned.kind.shape.plain(detuned.moment, s);
        ASSERT_TRUE(i == 0 || std::abs(s.left[second] - last) < 0.02f) << i;
        last = s.left[second];
    }
}

TEST(Shapers, NeighbourMeansAreThePlainOnes) {
    Bench bench("Gain");
    const Spectrum& s = bench.tick();
    for (const float reach : {0.0f, 0.4f, 7.7f, 31.0f}) {
        float means[Spectrum::size];
        neighbourMeans(s, reach, means);
        for (int i = 0; i < s.count; ++i) {
            float sum = 0, weights = 0;
            for (int k = 0; k < s.count; ++k) {
                const float weight = clamp01(reach + 1 - static_cast<float>(std::abs(k - i)));
                sum += weight * s.level[k];
                weights += weight;
            }
            ASSERT_NEAR(means[i], sum / weights, 1e-5f) << reach << ' ' << i;
        }
    }
}

TEST(Shapers, WalksAreThePlainOnes) {
    const auto walks = std::make_unique<Walks>();
    Spectrum s;
    float time = 0, values[Spectrum::size];
    for (int tick = 0; tick < 60; ++tick) {
        s.count = tick < 15 ? 32 : 64;
        const std::uint32_t seed = tick < 35 ? 0 : 65537;
        walks->advance(s, seed, 0.1f, values);
        time += 0.1f;
        for (int i = 0; i < s.count; ++i)
            ASSERT_NEAR(values[i], wander(seed + i * 4099u, time + harmonic.scatter[i]), 1e-5f) << tick << ' ' << i;
    }
}

INSTANTIATE_TEST_SUITE_P(All, EveryShaper, testing::ValuesIn(allShapers()), [](const auto& info) {
    std::string name = info.param->name;
    std::erase_if(name, [](char c) { return !std::isalnum(static_cast<unsigned char>(c)); });
    return name;
});

// Presets store these names.
TEST(Shapers, KeepTheirNamesAndOrder) {
    const char* names[] = {"Gain",
                           "Odd/Even",
                           "Sync",
                           "Second Tone",
                           "Octaver",
                           "Organ I",
                           "Organ II",
                           "Discrete",
                           "5 Sines",
                           "Lowpass Filter",
                           "Highpass Filter",
                           "Bandpass Filter",
                           "Comb Filter",
                           "Band EQ",
                           "Decay",
                           "Linear Lowpass",
                           "Moving Filter",
                           "Brenn",
                           "Detuned",
                           "Modulator",
                           "Phaser",
                           "Stereo",
                           "Pan",
                           "Blur",
                           "Phrase",
                           "Random Drops",
                           "Tail",
                           "Repeater",
                           "Adder",
                           "Constant",
                           "Enhancer",
                           "Clip",
                           "Threshhold",
                           "Noise",
                           "Discrete Adder",
                           "Wave",
                           "Double Wave"};
    auto last = allShapers().begin();
    for (const char* name : names) {
        last = std::find(last, allShapers().end(), findShaper(name));
        ASSERT_NE(last, allShapers().end()) << name;
    }
}

}  // namespace
