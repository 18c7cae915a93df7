#include "engine/modules/voice/pitch/AutoTuneVoice.h"

#include <algorithm>
#include <cmath>

#include "engine/dsp/Lanes.h"

namespace Zov::N4 {

const kxParameterTypeString detectionType("Unworried|Default|Seletive|Picky|Blind");

namespace {

// Confidence above `low` must last for some periods; above `high` it is believed at once.
constexpr struct {
    float low, high;
} voicingThresholds[] = {{0.4f, 0.6f}, {0.7f, 1.1f}, {0.85f, 1.3f}, {1.0f, 1.5f}, {1.1f, 1.6f}};
constexpr int voicingCount = 10;

constexpr float seamShare = 0.1f;  // of a grain, over which its end fades into its start
constexpr int grainSpare = 8;      // samples behind the seam: for reading between them, and for copying four at once

}  // namespace

void AutoTuneVoice::Grain::fill(const float* sound, float fraction, float period) {
    length = period;
    seam = seamShare * period;
    wrapped = false;
    for (int i = 0, count = static_cast<int>(length + seam) + 2; i < count; i += 4) {
        const Lanes earlier = loadLanes(sound + i);
        storeLanes(&samples[i], earlier + (loadLanes(sound + i + 1) - earlier) * fraction);
    }
}

void AutoTuneVoice::Grain::play(float* out, int frames) {
    const auto read = [first = samples.data()](float place) {
        const int whole = static_cast<int>(place);
        return first[whole] + (first[whole + 1] - first[whole]) * (place - static_cast<float>(whole));
    };
    const float end = length, step = speed;
    if (end == 0) std::fill_n(out, frames, 0.0f);
    float place = position;
    for (int i = 0; end > 0 && i < frames;) {
        for (; place >= end; place -= end) wrapped = true;
        for (; wrapped && place < seam && i < frames; place += step)
            out[i++] = read(place + end) + (read(place) - read(place + end)) * (place / seam);
        for (; place < end && i < frames; place += step) out[i++] = read(place);
    }
    position = place;
}

void AutoTuneVoice::prepare(float sampleRate, AutoTuneVoiceUser& user, int index, float driftRate) {
    user_ = &user;
    index_ = index;
    sampleRate_ = sampleRate;
    finder_.reset(sampleRate);
    for (Grain& grain : grains_) {
        grain.samples.resize(static_cast<std::size_t>(0.025f * sampleRate) + grainSpare);  // 55 Hz and its seam
        grain.length = 0;
        grain.speed = grain.ratio = 1;
        grain.voiced = false;
    }
    voicing_ = 0;
    period_ = outputPeriod_ = countdown_ = distance_ = 0;
    driftPhase_ = 0;
    driftStep_ = driftRate / sampleRate;
}

void AutoTuneVoice::process(const PeriodFinder::Input& input, float* out, int frames) {
    for (int i = 0; i < frames;) {
        if (countdown_ <= 0) newPeriod(input, input.now() - static_cast<PeriodFinder::Time>(frames - i));
        const int count = std::min(frames - i, static_cast<int>(std::ceil(countdown_)));
        grains_[active_].play(out + i, count);
        fadeOver(out + i, count);
        countdown_ -= static_cast<float>(count);
        i += count;
    }
}

void AutoTuneVoice::fadeOver(float* out, int frames) {
    const int count = std::min(frames, static_cast<int>(fadeLeft_));
    float old[longestBlock];
    grains_[1 - active_].play(old, count);
    const float perFrame = 1 / fadeLength_;
    float left = fadeLeft_;
    for (int i = 0; i < count; ++i) out[i] += (old[i] - out[i]) * (--left * perFrame);
    fadeLeft_ = left;
}

// Each voiced grain takes the next period of the input, so the distance grows or shrinks with the pitch ratio. Whole
// periods are left out or repeated to keep it near its target. True after such a jump.
bool AutoTuneVoice::keepDistance() {
    const bool voiced = grains_[active_].voiced;
    if (voiced) distance_ += outputPeriod_ - period_;
    const float target =
        static_cast<float>(finder_.span()) + options.timingDrift * sampleRate_ * static_cast<float>(driftPhase_);
    const float excess = distance_ - target;
    if (std::abs(excess) <= period_) return false;
    if (voiced || std::abs(excess) <= 2 * period_)
        distance_ = target + std::fmod(excess, period_);
    else
        distance_ = target;
    return true;
}

void AutoTuneVoice::judgeVoicing(const PeriodFinder::Result& found) {
    const auto [low, high] = voicingThresholds[detection_];
    voicing_ = found.confidence > high  ? voicingCount
               : found.confidence > low ? std::min(voicing_ + 1, voicingCount)
                                        : 0;
    // After a leap below the window a formant still passes the lowest thresholds for a voice. Closing in on it would
    // shut the voice out.
    const bool isDoubtful = detection_ == 0 && found.score < 0.8f;
    finder_.follow(voicing_ == voicingCount && !isDoubtful ? found.period : 0);
}

// Far from the input's pitch a grain at its own speed no longer makes a voice, so the formants give way.
float AutoTuneVoice::grainSpeed(float ratio) const {
    if (!options.keepsFormants) return ratio;
    const float givenWay = std::clamp((std::max(ratio, 1 / ratio) - 1.8f) * 1.2f, 0.0f, 1.0f);
    return options.formantFactor + (ratio - options.formantFactor) * givenWay;
}

void AutoTuneVoice::newPeriod(const PeriodFinder::Input& input, PeriodFinder::Time now) {
    driftPhase_ += driftStep_ * outputPeriod_;
    driftPhase_ -= std::floor(driftPhase_);
    bool jumped = keepDistance();
    const float late = -countdown_;  // the period began between the last frame and this one

    Grain &old = grains_[active_], &grain = grains_[active_ ^= 1];
    const float sureConfidence = voicingThresholds[detection_].high;
    const auto searched = static_cast<PeriodFinder::Time>(std::max(static_cast<int>(distance_ + late), finder_.span()));
    const auto found =
        finder_.find(input, now - searched, {old.voiced ? period_ : 0, 0.3f * sureConfidence, options.refine});
    judgeVoicing(found);
    grain.voiced = voicing_ == voicingCount;
    period_ = found.period > 0 ? found.period : finder_.middlePeriod();
    for (; distance_ < (1 + seamShare) * period_ + grainSpare; distance_ += period_) jumped = true;

    const float heard = sampleRate_ / period_;
    const float drifted = heard * (1 + (2 * static_cast<float>(driftPhase_) - 1) * options.pitchDrift);
    const float wanted = user_->targetFrequency(grain.voiced, drifted, 1000 / heard, index_);
    grain.ratio = grain.voiced ? std::clamp(wanted, 10.0f, sampleRate_ / 4) / heard : 1;
    grain.speed = grainSpeed(grain.ratio);
    if (grain.voiced && old.voiced && grain.ratio < 1.2f * old.ratio && old.ratio < 1.2f * grain.ratio)
        old.speed = grain.speed;

    const float back = std::ceil(distance_ + late);
    grain.fill(input.frames(now - static_cast<PeriodFinder::Time>(back)), back - (distance_ + late), period_);
    grain.position = late * grain.speed;
    outputPeriod_ = grain.voiced ? period_ / grain.ratio : 0.9f * period_;
    countdown_ += outputPeriod_;

    // With formants kept a jump comes every few periods. A fade of its own each time would be heard as a lower tone.
    if (options.keepsFormants && grain.voiced) jumped = false;
    const auto isUnshifted = [](const Grain& one) { return one.ratio == 1 && one.speed == 1; };
    float fadeLength = std::max(options.keepsFormants ? outputPeriod_ / 2 : period_ / 4, 0.001f * sampleRate_);
    if (grain.voiced && !old.voiced && found.confidence <= sureConfidence)
        fadeLength = sampleRate_ / 6000;
    else if (grain.voiced != old.voiced || jumped)
        fadeLength = period_ / 2;
    else if (isUnshifted(grain) && isUnshifted(old))
        fadeLength = 0.0005f * sampleRate_;
    fadeLength_ = std::min(fadeLength, outputPeriod_);
    fadeLeft_ = fadeLength_ + 1 - late;
}

}  // namespace Zov::N4
