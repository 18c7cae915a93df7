// A stereo loop as a 24-bit WAV file that tells its tempo.
#pragma once

#include <span>
#include <string>

namespace Zov::N4 {

// `samples` are left and right by turns. True when every byte was written.
bool writeLoopFile(const std::string& path, std::span<const float> samples, float sampleRate, float tempo);

}  // namespace Zov::N4
