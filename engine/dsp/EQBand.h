// The parts of an equaliser: a second-order filter and a gain, which take 20 ms for the way to each new setting.
// Both belong to the thread that processes them: a module designs them in its update().
#pragma once

#include <array>
#include <span>

// The share of a glide that still lies ahead. It heads for a point beyond 0, and so arrives.
class EQGlide {
public:
    void init(float sampleRate);
    void start() { ahead_ = 1; }
    void stop() { ahead_ = 0; }
    bool isRunning() const { return ahead_ > 0; }
    float next();

private:
    float ahead_ = 0, coefficient_ = 0;
};

class EQBand {
public:
    enum Type { LowPass1, HighPass1, LowPass2, HighPass2, Bell, LowShelf, HighShelf, Flat };
    static constexpr int maxChannels = 5;

    EQBand() { init(44100); }
    void init(float sampleRate);  // flat and silent

    // `frequency`: 0..1 of half the sample rate; `width`: 1 / Q; `gain`: dB, of bells and shelves. The glide starts
    // when a block has ended without one; the same design again costs nothing.
    void design(float frequency, float width, float gain, Type type, bool on = true);
    void settle();  // takes the design at once
    bool isMoving() const { return glide_.isRunning() || heading_ != wanted_; }

    // In place, for 1 to 5 channels. A band that is off costs nothing.
    void process(float* const* channels, int count, int frames, int offset = 0) {
        process({this, 1}, channels, count, frames, offset);
    }
    // One band after the other, at a fraction of the cost that they have alone.
    static void process(std::span<EQBand> bands, float* const* channels, int count, int frames, int offset = 0);

    // Of the design, for displays. Up to 96 kHz it is that of a filter at twice the rate, which keeps its shape near
    // the top.
    double magnitude(double frequency) const;

private:
    using Pair = double __attribute__((vector_size(16)));  // two channels

    struct Design {
        float frequency = 0.5f, width = 1, gain = 0;
        Type type = Flat;
        bool on = false;
        bool operator==(const Design&) const = default;
    };
    // (b0 + b1 / z + b2 / z^2) / (1 - c1 / z - c2 / z^2)
    struct Coefficients {
        double b0, b1, b2, c1, c2;
    };
    struct State {
        Pair first = {}, second = {};
        Pair process(Pair x, const Coefficients& k);
    };
    struct Block {
        float* const* channels;
        int count, begin, end;
    };

    static Coefficients calculate(const Design& design);
    template <int BandCount>
    static void runSteady(EQBand* const* bands, const Block& block);
    void runGliding(const Block& block);
    void endBlock();
    void startGlide();

    float sampleRate_;
    Design wanted_, heading_;  // the last one given; where the glide leads or led, at most two octaves further
    Coefficients from_, to_;
    EQGlide glide_;
    bool wasGliding_;  // in this block
    std::array<State, (maxChannels + 1) / 2> states_;
};

class EQGain {
public:
    void init(float sampleRate);  // 0 dB
    void setGain(float dB);
    void settle();
    bool isMoving() const { return glide_.isRunning() || to_ != wanted_; }
    void process(float* const* channels, int count, int frames, int offset = 0);  // in place

private:
    float wanted_ = 1, from_ = 1, to_ = 1;
    EQGlide glide_;
};
