#include <gtest/gtest.h>

#include <cmath>
#include <numbers>
#include <random>

#include "engine/content/BeatAnalysis.h"
#include "engine/content/Chromagram.h"
#include "engine/content/PitchAnalysis.h"
#include "engine/content/PitchCorrelator.h"
#include "engine/content/WarpMap.h"
#include "engine/content/WaveformOverview.h"

using namespace Zov::N4;

namespace {

constexpr float rate = 44100;
constexpr double turn = 2 * std::numbers::pi / rate;

std::vector<float> make(int frames, const std::function<double(int)>& signal) {
    std::vector<float> values(frames);
    for (int i = 0; i < frames; ++i) values[i] = static_cast<float>(signal(i));
    return values;
}

// Decaying hits at a tempo: the low, middle and high one in turn.
std::vector<float> makeLoop(double bpm, int beats, int hitsPerBeat) {
    std::mt19937 random(1);
    std::uniform_real_distribution<double> noise(-1, 1);
    const double hit = 60 / bpm / hitsPerBeat * rate;
    return make(static_cast<int>(std::lround(60 / bpm * beats * rate)), [&](int i) {
        const int number = static_cast<int>(i / hit);
        const double age = i - std::round(number * hit), decay = std::exp(-age / (0.04 * rate));
        const double sounds[] = {std::sin(turn * 60 * age), std::sin(turn * 800 * age), noise(random)};
        return age < 0 ? 0 : 0.7 * decay * sounds[number % 3];
    });
}

std::unique_ptr<Sample> makeSample(const std::vector<float>& values, int channels = 1, float sampleRate = rate) {
    const int frames = static_cast<int>(values.size()) / channels;
    auto data = Sample::allocate(Sample::Float32, channels, frames);
    std::ranges::copy(values, static_cast<float*>(data.get()));
    return std::make_unique<Sample>("made", std::move(data), Sample::Float32, channels, frames, sampleRate);
}

}  // namespace

TEST(BeatAnalysis, FindsSlicesAndTempoOfLoops) {
    // Evenly hit loops read the same at half and double tempo: these have their other reading out of range or taste.
    for (const double bpm : {98.0, 120.0, 133.37, 150.0})
        for (const int hits : {1, 2, 4}) {
            SCOPED_TRACE(std::to_string(bpm) + " bpm, hits " + std::to_string(hits));
            const auto loop = makeLoop(bpm, 8, hits);
            const BeatAnalysis beats(*makeSample(loop));
            ASSERT_EQ(beats.sliceCount(), 8 * hits);
            EXPECT_NEAR(beats.tempo, bpm, 0.01);
            for (int i = 0; i < beats.sliceCount(); ++i) {
                const auto& slice = beats.slices[i];
                EXPECT_NEAR(slice.onset, i * 60 / bpm / hits * rate, 0.00051 * rate);
                EXPECT_EQ(slice.flags, i % 3 == 0 ? BeatAnalysis::Low : i % 3 == 1 ? BeatAnalysis::Mid : 0u) << i;
                EXPECT_LE(slice.boundary, slice.onset);
                EXPECT_NEAR(beats.positions[i], static_cast<double>(i) / hits, 0.002);
            }
            EXPECT_EQ(beats.slices.back().onset, static_cast<int>(loop.size()));
            EXPECT_NEAR(beats.positions.back(), 8, 0.001);
        }
}

TEST(BeatAnalysis, ReadsASlowLoopAsSlow) {
    EXPECT_NEAR(BeatAnalysis(*makeSample(makeLoop(88, 8, 2))).tempo, 88, 0.01);
}

TEST(BeatAnalysis, AnswersATempoAndASliceForAnything) {
    for (const int frames : {1, 100, 50000}) {
        const BeatAnalysis beats(*makeSample(make(frames, [](int) { return 0; })));
        EXPECT_EQ(beats.tempo, 120);
        ASSERT_EQ(beats.sliceCount(), 1);
        EXPECT_EQ(beats.slices[0].onset, 0);
        EXPECT_EQ(beats.slices[1].boundary, frames);
    }
    EXPECT_NEAR(BeatAnalysis(*makeSample(makeLoop(280, 1, 1))).tempo, 120, 0.1) << "a single hit";
    const auto loop = makeSample(makeLoop(98, 4, 1));
    loop->tempo = 66;
    EXPECT_EQ(BeatAnalysis(*loop).tempo, 66) << "the file's own";
}

TEST(BeatAnalysis, TurnsSlicesWhereTheyAreSymmetric) {
    // Played backwards from a crest a sine goes on as it was.
    const auto sine = makeSample(make(20000, [](int i) { return std::sin(turn * 200 * i); }));
    int end = 15000;
    const float tail = BeatAnalysis::findSliceStart(*sine, 0, end, 44);
    EXPECT_LT(end, 15000);
    EXPECT_NEAR(std::abs(std::sin(turn * 200 * (end - 22 - 0.5))), 1, 0.001);
    EXPECT_FLOAT_EQ(tail, 0.35f);

    for (const auto& [start, last] : {std::pair(100, 200), {-1, 5000}, {0, 20001}, {5000, 100}}) {
        int unchanged = last;
        EXPECT_EQ(BeatAnalysis::findSliceStart(*sine, start, unchanged, 44), 0);
        EXPECT_EQ(unchanged, last);
    }
}

TEST(PitchAnalysis, FollowsTones) {
    for (const double hz : {27.5, 41.2, 55.0, 110.0, 220.0, 440.0, 880.0, 1760.0, 2637.0})
        for (const int harmonics : {1, 8}) {
            const auto sound = makeSample(make(30000, [&](int i) {
                double sum = 0;
                for (int n = 1; n <= harmonics; ++n) sum += std::sin(turn * hz * n * i) / n;
                return 0.3 * sum;
            }));
            const PitchAnalysis pitch(*sound);
            for (int frame = 2000; frame < 28000; frame += 1500)
                ASSERT_NEAR(pitch.pitchAt(frame) / (rate / hz), 1, hz < 100 ? 0.012 : 0.005)
                    << hz << " Hz, " << harmonics << " harmonics, frame " << frame;
            EXPECT_GT(pitch.entries()[50].confidence, 0.5f);
        }
}

TEST(PitchAnalysis, TakesNoOtherOctave) {
    const struct {
        const char* name;
        double hz;
        std::vector<double> overtones;
        float sampleRate;
    } tones[] = {
        {"as bright as a pulse", 110, std::vector<double>(20, 1), rate},
        {"a bass with a strong octave", 41.2, {0.4, 0.5, 0.13, 0.25, 0.08, 0.17, 0.06, 0.13}, rate},
        {"sung, with one strong overtone", 554, {0.45, 0, 0, 0.9}, rate},
        {"high, in a fine recording", 2637, {1, 0.5}, 96000},
    };
    for (const auto& tone : tones) {
        const double period = tone.sampleRate / tone.hz;
        const auto sound = make(30000, [&](int i) {
            double sum = 0, n = 0;
            for (const double level : tone.overtones) sum += level * std::sin(2 * std::numbers::pi * ++n * i / period);
            return 0.1 * sum;
        });
        const PitchAnalysis pitch(*makeSample(sound, 1, tone.sampleRate));
        for (int frame = 2000; frame < 28000; frame += 256)
            ASSERT_NEAR(pitch.pitchAt(frame) / period, 1, 0.01) << tone.name << ", frame " << frame;
    }
}

TEST(PitchAnalysis, IsSteadyInABreathyTone) {
    std::mt19937 random(1);
    std::normal_distribution<double> breath(0, 0.06);
    const PitchAnalysis pitch(
        *makeSample(make(30000, [&](int i) { return 0.3 * std::sin(turn * 520 * i) + breath(random); })));
    for (int frame = 2000; frame < 28000; frame += 256)
        ASSERT_NEAR(pitch.pitchAt(frame) / (rate / 520), 1, 0.005) << frame;
}

TEST(PitchAnalysis, AnswersNoPeriodBetweenTwoNotes) {
    const PitchAnalysis pitch(std::vector<PitchAnalysis::Entry>{{100, 0.9f}, {50, 0.9f}, {52, 0.9f}});
    EXPECT_EQ(pitch.pitchAt(200), 100);
    EXPECT_EQ(pitch.pitchAt(256 + 128), 51);
}

// Players step through the audio by this period: it may never be 0 or no number, whatever they analyse.
TEST(PitchAnalysis, KeepsPeriodsUsable) {
    std::mt19937 random(1);
    std::uniform_real_distribution<double> noise(-1, 1);
    const std::pair<const char*, std::function<double(int)>> sounds[] = {
        {"silence", [](int) { return 0; }},
        {"noise", [&](int) { return noise(random); }},
        {"constant", [](int) { return 0.5; }},
        {"loudest", [](int i) { return i % 300 < 150 ? 65535 : -65535; }},
    };
    for (const auto& [name, sound] : sounds)
        for (const int frames : {1, 255, 256, 20000}) {
            SCOPED_TRACE(std::string(name) + ", frames " + std::to_string(frames));
            const PitchAnalysis pitch(*makeSample(make(frames, sound)));
            EXPECT_TRUE(PitchAnalysis::valid(pitch.entries(), frames, rate));
            EXPECT_GT(pitch.pitchAt(frames), 0);
            EXPECT_GT(pitch.pitchAt(-1), 0);
            EXPECT_GT(pitch.pitchAt(frames + 256.0), 0);
            if (std::string_view(name) == "silence" || std::string_view(name) == "noise") {
                for (const auto& entry : pitch.entries()) EXPECT_LT(entry.confidence, 0);
            }
        }
}

TEST(WaveformOverview, ShowsEveryPeakAtEveryZoom) {
    std::vector<float> stereo(2 * 10000);
    stereo[2 * 1234 + 1] = 1;
    stereo[2 * 9999] = -0.5f;
    const auto sample = makeSample(stereo, 2);
    const auto& overview = sample->analysis<WaveformOverview>();
    for (const int cells : {1, 100, 500, 5000}) {
        std::vector<WaveformOverview::Range> out(cells);
        overview.render(0, 1, 65536, cells, out.data());
        int high = 0, low = 0;
        for (const auto& range : out) {
            high = std::max<int>(high, range.high);
            low = std::min<int>(low, range.low);
        }
        EXPECT_EQ(high, 32767) << cells;
        EXPECT_EQ(low, -16384) << cells;
        EXPECT_EQ(out[1234 * cells / 10000].high, 32767) << cells;
    }
    WaveformOverview::Range cell;
    overview.render(NAN, 7, 4 * 65536, 1, &cell);  // clamped, and too loud to show
    EXPECT_EQ(cell.high, 32767);
    overview.render(1, 1, 65536, 1, &cell);
    EXPECT_EQ(cell.low, -16384);
}

TEST(Chromagram, NamesEveryTriad) {
    for (int root = 0; root < 12; ++root)
        for (const bool isMinor : {false, true})
            for (int strongest = 0; strongest < 3; ++strongest) {
                Chromagram chroma;
                const int notes[] = {root, root + (isMinor ? 3 : 4), root + 7};
                for (int i = 0; i < 3; ++i)
                    for (const int harmonic : {1, 2, 3, 4, 5, 6}) {
                        constexpr int above[] = {0, 0, 0, 7, 0, 4, 7};
                        chroma.bins[(notes[i] + above[harmonic]) % 12] += (i == strongest ? 1.2f : 1.f) / harmonic;
                    }
                bool minor = !isMinor;
                EXPECT_EQ(chroma.pickStrongest(&minor), root);
                EXPECT_EQ(minor, isMinor);
                EXPECT_EQ(chroma.pickStrongest(), (root + 3) % 12);
            }
}

TEST(WarpMap, MapsPositionsAndRefusesDamage) {
    const auto word = [](auto value) { return std::bit_cast<std::uint32_t>(value); };
    const std::vector<std::uint32_t> saved = {3, word(1.f), 100, word(3.f), 200, word(0.f)};
    std::vector<std::uint32_t> turned;
    for (const auto value : saved) turned.push_back(__builtin_bswap32(value));
    for (const auto& bytes : {saved, turned}) {
        const auto curve = WarpMap::parse(bytes.data(), 24, 0.5f);
        ASSERT_TRUE(curve);
        WarpMapCursor cursor;
        const std::pair<double, float> expected[] = {{50, 2}, {150, 1.5f}, {300, 0}, {25, 1.5f}, {-5, 1}, {200, 0}};
        for (const auto& [frame, value] : expected) EXPECT_FLOAT_EQ(cursor.map(*curve, frame), value) << frame;
        EXPECT_FLOAT_EQ(cursor.map(WarpMap(0.25f), 150), 0.25f) << "a shorter curve under the same cursor";
    }
    EXPECT_FLOAT_EQ(WarpMap::parse(nullptr, 0, 0.7f)->entries[0].value, 0.7f);
    const std::vector<std::uint32_t> wrongCount = {2, 0, 0, 0, 0, 0}, noNumber = {1, word(NAN)}, tooLong(2002, 1001);
    EXPECT_FALSE(WarpMap::parse(wrongCount.data(), 24, 0.5f));
    EXPECT_FALSE(WarpMap::parse(noNumber.data(), 8, 0.5f));
    EXPECT_FALSE(WarpMap::parse(saved.data(), 23, 0.5f));
    EXPECT_FALSE(WarpMap::parse(tooLong.data(), 8008, 0.5f));
}
