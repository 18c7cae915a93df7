// Measures signals and compares them by what one hears: level and spectrum, not sample by sample.
#pragma once

#include <gtest/gtest.h>

#include <span>
#include <vector>

// Root mean square in dB; a square wave at full scale has 0 dB, silence -200 dB.
double levelDb(std::span<const float> signal);

// Amplitude in dB of the sine at one frequency; a sine at full scale has 0 dB. Needs some ten periods, and other
// sines at least four periods per length away.
double toneDb(std::span<const float> signal, double hz, double sampleRate);

// The largest step from one sample to the next, which tells a click; infinite when a sample isn't a number.
float largestStep(std::span<const float> signal);

// The frequency at which a signal repeats itself; 0 when it doesn't. Needs more than two periods.
double fundamentalOf(std::span<const float> signal, double sampleRate);

// Mean power in dB of each third of an octave, from 50 Hz up to half the sample rate.
struct Band {
    double hz, db;
};
std::vector<Band> bands(std::span<const float> signal, double sampleRate);

// EXPECT_TRUE(soundAlike(...)) passes when the level and every band that lies less than 60 dB below the whole
// agree within the tolerance. Two seconds of noise need 3 dB.
testing::AssertionResult soundAlike(std::span<const float> a, std::span<const float> b, double sampleRate,
                                    double toleranceDb = 1);
