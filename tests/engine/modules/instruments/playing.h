// For the tests of the instruments: one that is set up in one line, and what one hears of it.
#pragma once

#include <gtest/gtest.h>

#include <cmath>
#include <variant>

#include "engine/core/N4Voice.h"
#include "framework/keyedData.h"
#include "tests/engine/modules/rig/RunningModule.h"
#include "tests/support/signals.h"

class Played : public RunningModule {
public:
    struct Setting {
        std::string key;
        std::variant<double, const char*> value;  // normalised, or as it is shown
    };
    using Settings = std::vector<Setting>;

    explicit Played(std::string_view type, const Settings& settings = {}, float rate = 48000)
        : RunningModule(type, rate) {
        setAll(settings);
        reset();
    }
    void setAll(const Settings& settings) {
        for (const auto& [key, value] : settings)
            if (const double* const number = std::get_if<double>(&value))
                set(key, static_cast<float>(*number));
            else
                choose(key, std::get<const char*>(value));
    }
    void controller(int number, int value) { midi(MidiEvent::Controller, number, value); }
    int voices() const { return instance->context().voices->activeCount(); }
    std::string shown(std::string_view key) {
        const kxParameterType& type = *module->getParameterInfo(indexOf(key))->type;
        const float x = module->getParameter(indexOf(key));
        return type.getValueText(x) + type.getUnitText(x);
    }

    // These go on for so many seconds, and tell of the left channel.
    std::vector<float> hear(double seconds) { return render(static_cast<int>(seconds * stream.sampleRate()))[0]; }
    double level(double seconds) { return levelDb(hear(seconds)); }
    double hertz(double seconds) { return fundamentalOf(hear(seconds), stream.sampleRate()); }
    double note(double seconds) { return 69 + 12 * std::log2(hertz(seconds) / 440); }
    // How far a harmonic lies above the fundamental, in dB.
    double harmonic(double number, double fundamental, double seconds = 0.25) {
        const std::vector<float> sound = hear(seconds);
        return toneDb(sound, number * fundamental, stream.sampleRate()) -
               toneDb(sound, fundamental, stream.sampleRate());
    }

    double secondsToSilence() { return static_cast<double>(ringOut(40 * 48000)[0].size()) / stream.sampleRate(); }
};

inline Played::Settings operator+(Played::Settings first, const Played::Settings& second) {
    first.insert(first.end(), second.begin(), second.end());
    return first;
}

inline double hertzOfNote(double note) {
    return 440 * std::exp2((note - 69) / 12);
}

// Hz, from the rising zero crossings of a wave that has one in each period.
inline double pitchOf(std::span<const float> signal, double sampleRate = 48000) {
    double first = 0, last = 0;
    int crossings = 0;
    for (std::size_t i = 1; i < signal.size(); ++i)
        if (signal[i - 1] < 0 && signal[i] >= 0) {
            last = static_cast<double>(i) - signal[i] / (signal[i] - signal[i - 1]);
            if (crossings++ == 0) first = last;
        }
    return crossings < 2 ? 0 : (crossings - 1) * sampleRate / (last - first);
}

// A note as sequencers send it.
inline MidiEvent hit(int note, int velocity = 100) {
    MidiEvent event = midiMessage(MidiEvent::Hit, note, velocity);
    event.gain = event.cutoff = event.decay = 1;
    event.pan = 0.5f;
    return event;
}
