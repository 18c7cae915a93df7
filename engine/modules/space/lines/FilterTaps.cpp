#include "engine/modules/space/lines/FilterTaps.h"

#include <algorithm>
#include <cmath>

namespace Zov::N4 {

// What the lanes work with for one block; all 0 for a tap that rests.
struct FilterTaps::Run {
    Lanes gain{}, gainStep{}, pan{}, panStep{}, blend{}, blendStep{};
    Lanes cutoff{}, damping{};
    Lanes shares[4]{};  // 1 for the tap's kind of filter
    int current[count]{}, previous[count]{};
};

void FilterTaps::clear() {
    filters_ = {};
    lastInput_ = Lanes{};
    for (FilterTap& tap : taps) tap.gain.current = 0;
}

void FilterTaps::settle() {
    for (FilterTap& tap : taps) {
        tap.pan.settle();
        tap.delay.settle();
        tap.filter = tap.wantedFilter;
    }
    jumps_ = true;
}

void FilterTaps::start(int lane, Run& run, float cutoffFactor, float controlStep) {
    FilterTap& tap = taps[lane];
    const bool wakes = std::exchange(tap.isResting, false);
    if (wakes) {
        tap.pan.settle();
        tap.delay.settle();
    }
    if (wakes || std::abs(tap.gain.current) < 0.01f) tap.filter = tap.wantedFilter;
    for (Lanes* state : {&filters_.low, &filters_.band, &lastInput_})
        if (wakes || std::abs((*state)[lane]) < 1e-8f) (*state)[lane] = 0;

    const float cutoff = std::min(tap.cutoff * cutoffFactor, 1.9f - 0.8f * tap.damping);  // stable up to there
    float gain = tap.filter == tap.wantedFilter ? static_cast<float>(tap.gain.target) : 0;
    if (tap.filter != FilterTap::Off) {
        // Takes back some of the resonance, and what the filter itself adds: the others hear two samples summed.
        gain *= (0.8f * tap.damping + 0.2f) * (tap.filter == FilterTap::HighPass ? 1 - 0.2f * cutoff * cutoff : 0.5f);
        run.cutoff[lane] = cutoff;
    }
    if (jumps_) tap.gain.current = gain;
    tap.gain.start(gain, controlStep);
    tap.pan.start(controlStep);
    tap.delay.startBlock(controlStep);

    const auto take = [lane](const Glide& glide, Lanes& value, Lanes& step) {
        value[lane] = glide.current;
        step[lane] = glide.step;
    };
    take(tap.gain, run.gain, run.gainStep);
    take(tap.pan, run.pan, run.panStep);
    take(tap.delay.blend, run.blend, run.blendStep);
    run.damping[lane] = tap.damping;
    run.shares[tap.filter][lane] = 1;
    run.current[lane] = tap.delay.current;
    run.previous[lane] = tap.delay.previous;
}

template <bool blending>
void FilterTaps::render(const Block& block, const DelayRing& line, Run& run) {
    const Lanes summing = run.shares[FilterTap::LowPass] + run.shares[FilterTap::BandPass];
    StateVariable<Lanes> filters = filters_;
    Lanes last = lastInput_, gain = run.gain, pan = run.pan;
    for (int i = 0, age = block.frames - 1; age >= 0; ++i, --age) {
        const auto read = [&](const int* at) {
            return Lanes{line[at[0] + age], line[at[1] + age], line[at[2] + age], line[at[3] + age]};
        };
        Lanes x = read(run.current);
        if (blending) {
            const Lanes old = read(run.previous);
            x = old + (x - old) * (run.blend += run.blendStep);
        }
        const Lanes high = filters.process(x + summing * last, run.cutoff, run.damping);
        last = x;
        const Lanes y = run.shares[FilterTap::Off] * x + run.shares[FilterTap::LowPass] * filters.low +
                        run.shares[FilterTap::BandPass] * filters.band + run.shares[FilterTap::HighPass] * high;
        const Lanes both = y * (gain += run.gainStep), right = both * (pan += run.panStep), left = both - right;
        const Lanes halves = Lanes{left[0], right[0], left[1], right[1]} + Lanes{left[2], right[2], left[3], right[3]};
        block.left[i] += halves[0] + halves[2];
        block.right[i] += halves[1] + halves[3];
    }
    filters_ = filters;
    lastInput_ = last;
    run.gain = gain;
    run.pan = pan;
}

void FilterTaps::addTo(const Block& block, const DelayRing& line, float cutoffFactor, float controlStep) {
    Run run;
    bool sounds = false, blending = false;
    for (int lane = 0; lane < count; ++lane) {
        FilterTap& tap = taps[lane];
        if (std::abs(tap.gain.target) < 1e-8f && (jumps_ || std::abs(tap.gain.current) < 1e-8f)) {
            tap.isResting = true;
            tap.gain.current = 0;
            continue;
        }
        start(lane, run, cutoffFactor, controlStep);
        sounds = true;
        blending |= tap.delay.blend.step != 0;
    }
    jumps_ = false;
    if (!sounds) return;

    if (blending)
        render<true>(block, line, run);
    else
        render<false>(block, line, run);
    for (int lane = 0; lane < count; ++lane) {
        taps[lane].gain.current = run.gain[lane];
        taps[lane].pan.current = run.pan[lane];
        taps[lane].delay.blend.current = run.blend[lane];
    }
}

}  // namespace Zov::N4
