#include "tests/engine/modules/rig/SetModule.h"

#include <cmath>

#include "tests/support/signals.h"

Settings operator+(Settings first, const Settings& second) {
    first.insert(first.end(), second.begin(), second.end());
    return first;
}

void setAll(RunningModule& module, const Settings& settings) {
    for (const auto& [key, value, text] : settings)
        if (text.empty())
            module.set(key, value);
        else
            module.choose(key, text);
}

SetModule::SetModule(std::string_view type, const Settings& settings, float sampleRate)
    : RunningModule(type, sampleRate) {
    setAll(*this, settings);
    reset();
}

std::vector<float> SetModule::answerTo(double hz, float level, int side) {
    const int frames = static_cast<int>(stream.sampleRate());
    const std::vector<float> answer = process(sine(frames, hz, level, frames))[side];
    return {answer.begin() + frames / 2, answer.end()};
}

double SetModule::gainDb(double hz, double heardHz, float level, int side) {
    return toneDb(answerTo(hz, level, side), heardHz, stream.sampleRate()) - 20 * std::log10(level);
}
