// Audio on its way into a WAV file.
#pragma once

#include <filesystem>
#include <vector>

struct Wave {
    enum Coding { Int16 = 16, Float32 = 32 };

    std::vector<float> samples;  // channels interleaved; Int16 cuts off what lies outside -1..1
    int channels = 1;
    int rate = 44100;
    Coding coding = Float32;
    int loopFrames = 0;  // from the first frame on; 0: no loop

    void write(const std::filesystem::path& file) const;  // makes the folders too; throws when it can't
};
