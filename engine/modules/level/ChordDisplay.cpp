// Names the chord that its input plays, in a debug line some seven times a second. The sound passes.
#include <numbers>

#include "engine/content/Chromagram.h"
#include "engine/core/N4Effect.h"
#include "engine/core/registry.h"
#include "engine/dsp/DelayRing.h"
#include "engine/dsp/Fourier.h"
#include "engine/dsp/TunedFilterPair.h"
#include "framework/log.h"

namespace Zov::N4 {
namespace {

constexpr int windowLength = 2048;  // samples at about 8 kHz; windows overlap by half
constexpr int binCount = 820;       // up to 0.4 of that rate

class ChordDisplay final : public N4Effect {
public:
    ChordDisplay(kxDSP* owner, kxStreamInfo* stream) : N4Effect(owner, stream) {
        for (int i = 0; i < windowLength; ++i)
            window_[i] = static_cast<float>(0.5 - 0.5 * std::cos(2 * std::numbers::pi * i / windowLength));
    }

private:
    void reset() override {
        decimation_ = untilSample_ = std::max(1, static_cast<int>(sampleRate_ / 8000 + 0.5f));
        untilAnalysis_ = windowLength / 2;
        lowPass_ = {};
        lowPass_.setPosition(0.47f / static_cast<float>(decimation_));
        history_.resize(windowLength - 1);

        const double binWidth = sampleRate_ / static_cast<float>(decimation_ * windowLength);  // Hz
        firstBin_ = static_cast<int>(70 / binWidth + 0.5);
        for (int bin = firstBin_; bin < binCount; ++bin)
            pitchClasses_[bin] = static_cast<int>(69.5 + 12 * std::log2(bin * binWidth / 440)) % 12;
    }

    bool isBusy() const override { return true; }

    void render(const Block& block) override {
        block.passSilence();
        for (int i = 0; i < block.frames; ++i) {
            const float low = lowPass_.process(block.left[i] + block.right[i] + 1e-8f);
            if (--untilSample_ > 0) continue;
            untilSample_ = decimation_;
            history_.push(low);
            if (--untilAnalysis_ > 0) continue;
            untilAnalysis_ = windowLength / 2;
            analyse();
        }
    }

    void analyse() {
        float peak = 0;
        for (int i = 0; i < windowLength; ++i) {
            const float sample = history_[windowLength - 1 - i];
            peak = std::max(peak, std::abs(sample));
            spectrum_[i] = sample * window_[i];
        }
        if (peak <= 0.001f) return;
        fourier_.forward(spectrum_);

        std::array<float, binCount> magnitudes;
        for (int bin = 0; bin < binCount; ++bin) magnitudes[bin] = std::sqrt(std::norm(spectrum_[bin]));
        Chromagram chroma;
        for (int bin = firstBin_; bin < binCount; ++bin)  // a note shows in three octaves at once
            chroma.bins[pitchClasses_[bin]] += magnitudes[bin] * magnitudes[bin / 2] * magnitudes[bin / 4];
        print(chroma);
    }

    // A digit for each pitch class from C on, then the chord.
    static void print(const Chromagram& chroma) {
        constexpr const char* roots[] = {"C", "C#", "D", "D#", "E", "F", "F#", "G", "G#", "A", "A#", "B"};
        const float strongest = std::ranges::max(chroma.bins);
        char digits[13] = {};
        for (int i = 0; i < 12; ++i) {
            const float share = chroma.bins[i] / strongest;
            digits[i] = static_cast<char>('0' + (share > 0 ? std::lrint(9 * std::sqrt(share)) : 0));
        }
        bool minor = false;
        const int root = chroma.pickStrongest(&minor);
        debugPrint(DebugMask::Always, "%s %s%s", digits, roots[root], minor ? "m" : "");
    }

    TunedFilterPair lowPass_;
    int decimation_ = 1, untilSample_ = 1, untilAnalysis_ = 1, firstBin_ = 0;
    DelayRing history_;
    std::array<float, windowLength> window_;
    std::array<Fourier::Complex, windowLength> spectrum_;
    std::array<int, binCount> pitchClasses_{};  // C is 0
    Fourier fourier_{windowLength};
};

const RegisteredModule<ChordDisplay> registered("ChordDisplay", EffectModule);

}  // namespace
}  // namespace Zov::N4
