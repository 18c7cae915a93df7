// The organ's 96 wheels, in the layout that engine/modules/instruments/organ/Tonewheels.h tells.
#include <cmath>
#include <cstdint>
#include <fstream>
#include <numbers>
#include <vector>

#include "presets/content/content.h"

void makeTonewheels(const std::filesystem::path& folder) {
    constexpr int rate = 44100, octaves = 8, cyclesOfLowest = 4;
    constexpr double harmonics[] = {0.9, 0.025, 0.018};  // by ear: no wheel is quite round

    std::vector<std::int16_t> values(56);  // the head; its zeros stand for 44.1 kHz
    const auto setWord = [&values](int offset, std::size_t word) {
        values[offset / 2] = static_cast<std::int16_t>(word);
        values[offset / 2 + 1] = static_cast<std::int16_t>(word >> 16);
    };
    for (int group = 0; group < 12; ++group) {
        const double lowest = 440 * std::exp2((24 + group - 69) / 12.0);
        const int frames = static_cast<int>(std::lround(cyclesOfLowest * rate / lowest));
        setWord(16 + 4 * group, values.size());
        setWord(64 + 4 * group, frames * octaves);
        for (int frame = 0; frame < frames; ++frame)
            for (int octave = 0; octave < octaves; ++octave) {
                double value = 0;
                for (int i = 0; i < std::ssize(harmonics); ++i)
                    if (const int cycles = (i + 1) * (cyclesOfLowest << octave); cycles < 0.4 * frames)
                        value += harmonics[i] * std::sin(2 * std::numbers::pi * cycles * frame / frames);
                values.push_back(static_cast<std::int16_t>(std::lround(32767 * value)));
            }
    }

    const auto file = folder / "tonewheels/organ.bin";
    std::filesystem::create_directories(file.parent_path());
    std::ofstream out(file, std::ios::binary);
    if (!out.write(reinterpret_cast<const char*>(values.data()), 2 * std::ssize(values)).flush())
        throw std::runtime_error(file.string() + " can't be written");
}
