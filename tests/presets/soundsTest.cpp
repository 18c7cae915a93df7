// What every factory sound owes the player.
#include <gtest/gtest.h>

#include <cmath>
#include <filesystem>
#include <functional>
#include <numeric>
#include <set>

#include "framework/keyedData.h"
#include "plugin/ZelkInitObject.h"
#include "plugin/ZelkPlugin.h"
#include "plugin/zovTfx.h"
#include "synth/ZelkDSP.h"
#include "tests/support/signals.h"

namespace {

using namespace Zov::Spectral;

constexpr int rate = 48000, quarter = rate / 4;  // frames in a second, and in a quarter of it
const std::filesystem::path folder = ZELK_PRESETS "/Presets";

// As "Bass/Round Bass". "Default", which stands in no folder, is the bare sawtooth of a new instance.
std::vector<std::string> soundNames() {
    std::set<std::string> names;
    for (const auto& entry : std::filesystem::recursive_directory_iterator(folder))
        if (entry.is_regular_file() && entry.path().parent_path() != folder)
            names.insert(entry.path().lexically_relative(folder).replace_extension().string());
    return {names.begin(), names.end()};
}

// A new instance with the sound, so that chance falls the same way each time.
class Take {
public:
    explicit Take(const std::string& name) {
        static const std::array noiseBands = {NoiseBands::forRate(44100), NoiseBands::forRate(rate)};  // made only once
        plugin_.queryInterface(zov::InterfaceId::DspRoot);
        stream_ = dynamic_cast<kxStreamInfo*>(plugin_.queryInterface(zov::InterfaceId::StreamInfo));
        stream_->setSampleRate(rate);
        stream_->setMaxBlockSize(block);
        stream_->setPlaying(true);
        plugin_.router()->setStreamInfo(stream_);
        load(name);
    }

    void load(const std::string& name) {
        const auto file = zovTfxReader(fourCharCode("Zelk")).read(QString::fromStdString(folder / (name + ".tfx")));
        const std::vector<char>& state = file.value().chunks.at(fourCharCode("Kxlm"));
        EXPECT_TRUE(plugin_.setChunk(DataKey::State, state.data(), static_cast<int>(state.size())));
    }

    ZelkDSP& root() { return static_cast<ZelkDSP&>(*plugin_.router()->root()); }
    void midi(int status, int data1, int data2 = 0) {
        MidiEvent event = midiMessage(status, data1, data2);
        root().midiIn(event);
    }
    // Times are in quarters of a second.
    void play(const std::vector<int>& notes, int velocity, int held, int after) {
        for (const int note : notes) midi(0x90, note, velocity);
        run(held);
        for (const int note : notes) midi(0x80, note);
        run(after);
    }

    std::vector<float> sides[2];

private:
    static constexpr int block = 500;

    void run(int quarters) {
        for (int done = 0; done < quarters * quarter; done += block) {
            for (auto& side : sides) side.resize(side.size() + block);
            float* const out[] = {&sides[0].end()[-block], &sides[1].end()[-block]};
            int flags = zovPlugin::ProcessFlags::ClearOutputs;
            root().process(nullptr, out, block, flags, 0);
            stream_->advance(block);
        }
    }

    ZelkPlugin plugin_{nullptr};
    kxStreamInfo* stream_;
};

using Levels = std::vector<double>;  // dB

// By how much two sounds differ, in the bands that lie within 50 dB of the loudest.
Levels differences(const Levels& a, const Levels& b) {
    const double floor = std::max(std::ranges::max(a), std::ranges::max(b)) - 50;
    Levels found;
    for (std::size_t i = 0; i < a.size(); ++i)
        if (a[i] > floor || b[i] > floor) found.push_back(std::max(a[i], floor) - std::max(b[i], floor));
    return found;
}

double mean(const Levels& levels) {
    return std::accumulate(levels.begin(), levels.end(), 0.0) / static_cast<double>(levels.size());
}

double meanDistance(Levels levels, double from = 0) {
    for (double& level : levels) level = std::abs(level - from);
    return mean(levels);
}

// LUFS, as in ITU-R BS.1770.
double loudnessOf(const Take& take) {
    constexpr double filters[2][5] = {{1.53512486, -2.69169619, 1.19839281, -1.69065929, 0.73248077},
                                      {1, -2, 1, -1.99004745, 0.99007225}};
    std::vector<double> tenths(take.sides[0].size() / (rate / 10) + 1), blocks;
    for (const auto& side : take.sides) {
        double states[2][2] = {};
        for (std::size_t i = 0; i < side.size(); ++i) {
            double x = side[i];
            for (int k = 0; k < 2; ++k) {
                const double *c = filters[k], y = c[0] * x + states[k][0];
                states[k][0] = c[1] * x - c[3] * y + states[k][1];
                states[k][1] = c[2] * x - c[4] * y;
                x = y;
            }
            tenths[i / (rate / 10)] += x * x;
        }
    }
    for (auto first = tenths.begin(); first + 4 < tenths.end(); ++first)
        blocks.push_back(std::accumulate(first, first + 4, 0.0) / (0.4 * rate));
    std::erase_if(blocks, [gate = mean(blocks) / 10](double power) { return power < gate; });
    return 10 * std::log10(mean(blocks)) - 0.691;
}

class Sound : public testing::TestWithParam<std::string> {
protected:
    struct Heard {
        Levels colour;  // bands of the held notes
        Levels course;  // bands of each quarter second, also after the notes
    };

    Heard hear(
        const std::function<void(Take&)>& prepare = [](Take&) {}, int velocity = 100) {
        Take take(GetParam());
        prepare(take);
        take.play({}, 0, 0, 1);
        take.play(GetParam().starts_with("Bass") ? std::vector{36} : std::vector{48, 55, 64}, velocity, 5, 3);
        Heard heard;
        for (int i = 1; i <= 8; ++i) {
            const std::vector<Band> moment = bands(std::span(take.sides[0]).subspan(i * quarter, 8192), rate);
            heard.colour.resize(moment.size());
            for (std::size_t b = 0; b < moment.size(); ++b) {
                heard.course.push_back(moment[b].db);
                if (i <= 5) heard.colour[b] += moment[b].db / 5;
            }
        }
        return heard;
    }
    static double distance(const Heard& a, const Heard& b) { return meanDistance(differences(a.course, b.course)); }
    static double colourDistance(const Heard& a, const Heard& b) {  // whatever the volume
        const Levels apart = differences(a.colour, b.colour);
        return meanDistance(apart, mean(apart));
    }

    const ZelkInitObject init;
};

TEST_P(Sound, HearsAllMacrosButWaveMorph) {
    const Heard plain = hear();
    for (int macro = 0; macro < macroCount; ++macro) {
        if (macro == Wave2Morph) continue;
        const int knob = MorphSpectralStyle + macro;
        const auto isHeardAt = [&](float value) {
            return distance(plain, hear([&](Take& take) { take.root().setParameter(knob, value); })) > 0.5;
        };
        EXPECT_TRUE(isHeardAt(1) || isHeardAt(0)) << parameterRecords()[knob].key;
    }
}

TEST_P(Sound, AnswersVelocityTouchAndWheel) {
    const Heard plain = hear();
    EXPECT_GT(colourDistance(hear([](Take&) {}, 50), hear([](Take&) {}, 127)), 1);
    EXPECT_GT(colourDistance(plain, hear([](Take& take) { take.midi(0xD0, 127); })), 1);
    const Levels wheel = differences(plain.colour, hear([](Take& take) { take.midi(0xB0, 1, 127); }).colour);
    EXPECT_GT(std::max(std::ranges::max(wheel), -std::ranges::min(wheel)), 3);
}

TEST_P(Sound, HasFourCornersThatDiffer) {
    std::vector<Heard> corners;
    for (const MorphPoint place : cornerPlaces) {
        const Heard heard = hear([place](Take& take) {
            take.root().setParameter(MorphStateX, place.x);
            take.root().setParameter(MorphStateY, place.y);
        });
        for (const Heard& other : corners) EXPECT_GT(distance(heard, other), 2) << corners.size();
        corners.push_back(heard);
    }
}

TEST_P(Sound, IsAsLoudAsTheOthersAndClearsTheLimiter) {
    Take line(GetParam()), chord(GetParam());
    for (const int note : {45, 57, 64, 69}) line.play({note}, 100, 3, 1);
    EXPECT_NEAR(loudnessOf(line), -22.4, 1.5);
    chord.play({60, 64, 67}, 127, 8, 0);
    for (const auto& side : chord.sides) EXPECT_LT(std::max(std::ranges::max(side), -std::ranges::min(side)), 0.95f);
}

TEST_P(Sound, NeitherShoutsNorFallsSilentUnderAMacro) {
    const auto loudnessWith = [](int knob, float value) {
        Take line(GetParam());
        line.root().setParameter(knob, value);
        for (const int note : {45, 60}) line.play({note}, 100, 3, 0);
        return loudnessOf(line);
    };
    const double plain = loudnessWith(MorphSpectralStyle, 0.5f);
    for (int macro = 0; macro < macroCount; ++macro) {
        if (macro == Gain) continue;
        const int knob = MorphSpectralStyle + macro;
        const double lowest = macro == Punch ? -27 : -20;  // a slow attack leaves little of a short note
        for (const float value : {0.0f, 1.0f}) {
            const double change = loudnessWith(knob, value) - plain;
            EXPECT_TRUE(change > lowest && change < 9)
                << parameterRecords()[knob].key << " at " << value << ": " << change;
        }
    }
}

INSTANTIATE_TEST_SUITE_P(Factory, Sound, testing::ValuesIn(soundNames()), [](const auto& info) {
    std::string name = info.param;
    std::erase_if(name, [](char c) { return !std::isalnum(static_cast<unsigned char>(c)); });
    return name;
});

TEST(Sounds, FollowEachOtherUnderHeldNotesWithoutABang) {
    const ZelkInitObject init;
    for (const auto& [first, second] : {std::pair("Lead/Hollow Lead", "Lead/Talking Lead"),
                                        {"Pads/Ember Glow", "Pads/Slow Choir"},
                                        {"Rhythm/Clockwork", "Bass/Growl Bass"}}) {
        Take take(first);
        const auto loudest = [&take](int from, int to) {
            const auto moment = std::span(take.sides[0]).subspan(from * quarter, (to - from) * quarter);
            return std::max(std::ranges::max(moment), -std::ranges::min(moment));
        };
        for (const int note : {48, 55, 64}) take.midi(0x90, note, 100);
        take.play({}, 0, 3, 0);
        take.load(second);
        take.play({}, 0, 3, 0);
        EXPECT_LT(loudest(3, 4), 1.25f * std::max(loudest(1, 3), loudest(4, 6))) << first << " to " << second;
    }
}

TEST(Sounds, FillFiveToEightSlotsAndShowEveryShaperThatNeedsNoFile) {
    const ZelkInitObject init;
    std::set<const Shaper*> used;
    for (const std::string& name : soundNames()) {
        Take take(name);
        int filled = 0;
        for (int slot = 0; slot < slotCount; ++slot) {
            const Shaper* shaper = take.root().synth().shaper(slot);
            used.insert(shaper);
            filled += shaper != nullptr;
        }
        EXPECT_TRUE(filled >= 5 && filled <= 8) << name;
    }
    for (const Shaper* shaper : allShapers())
        EXPECT_TRUE(used.contains(shaper) || shaper->group == Shaper::WaveBased) << shaper->name;
}

}  // namespace
