// A loop to cut into slices, and what a slice player makes of it.
#pragma once

#include <cmath>
#include <numbers>

#include "tests/engine/content/contentFiles.h"
#include "tests/engine/content/makeAudio.h"
#include "tests/engine/modules/midi/sequencerChecks.h"
#include "tests/support/signals.h"

// Four beats at 100 a minute: 300, 600, 900 and 1,200 Hz.
inline std::string writeFourBeats() {
    constexpr int rate = 48000, beat = rate * 60 / 100;
    writeContent("beats.wav", makeAudio({Container::Wav, 16, false, 1, rate, 4 * beat}, [](int i, int) {
                     const double t = static_cast<double>(i % beat) / rate;
                     return 0.7 * std::exp(-12 * t) * std::sin(2 * std::numbers::pi * 300 * (1 + i / beat) * t);
                 }));
    return "beats.wav";
}

// Of the next four beats of the song, to the nearest 100 Hz.
inline Numbers pitchesOfBar(RunningModule& rig) {
    Numbers pitches;
    for (int beat = 0; beat < 4; ++beat) {
        const std::vector<float> sound = rig.render(24000)[0];
        const auto levelAt = [&](int hz) { return toneDb(std::span(sound).subspan(1200, 4800), hz, 48000); };
        int loudest = 100;
        for (int hz = 200; hz <= 3000; hz += 100) loudest = levelAt(hz) > levelAt(loudest) ? hz : loudest;
        pitches.push_back(levelAt(loudest) > -40 ? loudest : 0);
    }
    return pitches;
}
