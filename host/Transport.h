// The host's song position. Set and moved on between render calls.
#pragma once

#include <cmath>

#include "host/Song.h"
#include "platform/aax/host.h"

class Transport final : public aax::Transport, public aax::TransportNode {
public:
    explicit Transport(double sampleRate) : sampleRate_(sampleRate) {}

    double tempo = 120;  // quarter notes a minute
    std::int32_t numerator = 4, denominator = 4;
    bool playing = false;

    std::int64_t position() const { return sample_; }
    void locate(std::int64_t sample, double quarterNotes) {
        sample_ = sample;
        quarterNotes_ = quarterNotes;
    }
    void advance(int frames) {
        if (!playing) return;
        sample_ += frames;
        quarterNotes_ += frames / sampleRate_ * tempo / 60;
    }

    aax::Transport* GetTransport() override { return this; }
    aax::Result IsTransportPlaying(bool& result) override {
        result = playing;
        return aax::Success;
    }
    aax::Result GetCurrentTempo(double& result) override {
        result = tempo;
        return aax::Success;
    }
    aax::Result GetCurrentMeter(std::int32_t& resultNumerator, std::int32_t& resultDenominator) override {
        resultNumerator = numerator;
        resultDenominator = denominator;
        return aax::Success;
    }
    aax::Result GetCurrentNativeSampleLocation(std::int64_t& sample) override {
        sample = sample_;
        return aax::Success;
    }
    // Of the present position; nobody asks for others.
    aax::Result GetBarBeatPosition(std::int32_t& bars, std::int32_t& beats, std::int64_t& ticks,
                                   std::int64_t) override {
        const double bar = 4.0 * numerator / denominator;
        bars = static_cast<std::int32_t>(quarterNotes_ / bar);
        const double inBar = quarterNotes_ - bars * bar;
        beats = static_cast<std::int32_t>(inBar) + 1;
        ticks = std::llround((inBar - (beats - 1)) * 960000);
        return aax::Success;
    }

private:
    double sampleRate_;
    std::int64_t sample_ = 0;
    double quarterNotes_ = 0;
};
