// Drives, filters and equalisers cost most with all their stages switched on.
#include "benchmarks/engine/modules/moduleCost.h"

namespace {

const Playing allSections = {.values = {{"LowCutIn", 1},
                                        {"LowCutType", 1},
                                        {"LowGain", 0.7f},
                                        {"LowMidGain", 0.3f},
                                        {"HighMidGain", 0.7f},
                                        {"HighGain", 0.3f},
                                        {"HighCutIn", 1},
                                        {"HighCutType", 1},
                                        {"Gain", 0.4f}}};

const PlayedAs played[] = {
    {"ParametricEQ", allSections},
    {"SurroundParametricEQ", allSections},
    {"ThreeBandEQ", {.values = {{"LowGain", 0.7f}, {"MidGain", 0.3f}, {"HighGain", 0.7f}}}},
    {"Enhancer", {.values = {{"LowGain", 0.5f}, {"HighGain", 0.5f}, {"Harmonics", 0.5f}}}},
    {"TubeDrive", {.values = {{"Drive", 0.5f}}}},
    {"FuzzWah", {.values = {{"Fuzz", 1}, {"ModDepth", 0.8f}}}},
    {"AmpSimulator", {.values = {{"Drive", 0.7f}, {"Feedback", 0.5f}, {"Stereo", 1}}}},
    {"Decimator",
     {.values = {{"AntiAlias", 1}, {"SampleRate", 0.6f}, {"Clip", 0.3f}, {"Noise", 0.3f}, {"LfoDepth", 0.8f}}}},
    {"VintageFilter", {.values = {{"EnvDepth", 0.6f}, {"LfoDepth", 0.3f}}}},
    {"SaturationFilter", {.values = {{"FilterType", 1}, {"DistortionGain", 0.5f}, {"CutoffFrequency", 0.7f}}}},
};

}  // namespace
