#include "engine/modules/level/pan/PanCircle.h"

#include "engine/dsp/noteValues.h"
#include "engine/dsp/songPhase.h"

namespace Zov::N4 {

const kxParameterTypeString PanCircle::rearOrderType("LR|RL"), PanCircle::autoType("Off|Left|Right");
const kxParameterTypedB PanCircle::lfeLevelType(-100, 12, "%+.1f");
const kxParameterTypeLfoRate PanCircle::rateType(0.01f, 10);

PanCircle::PanCircle(kxDSP* owner, kxStreamInfo* stream, std::span<const ParameterRecord> parameters)
    : N4Effect(owner, stream, parameters),
      firstShared_(static_cast<int>(parameters.size()) - SharedCount),
      syncedRate_(parameters.back()) {
    syncedRate_.type = &lfoNoteValues.type;
    showWhileOn(firstShared_ + Sync, syncedRate_);
}

float PanCircle::bell(float distance) {
    const float square = distance * distance;
    return square < 1 ? 1 - square * (1.225f - 0.225f * square) : 0;
}

PanCircle::Ring PanCircle::ringPan(float turns, float gain) {
    const SongStep segment(static_cast<double>(turns) * int{PlaceCount});
    const int place = segment.inCycle(PlaceCount);
    const auto passed = static_cast<float>(segment.passed);
    Ring ring{};
    ring[place] = bell(passed) * gain;
    ring[(place + 1) % PlaceCount] = bell(1 - passed) * gain;
    return ring;
}

void PanCircle::applyCentreLevel(Ring& ring, float level) {
    const float phantom = ring[Centre] * bell(1 - 0.5008f * (1 - level));  // -3 dB on each side at most
    ring[Left] += phantom;
    ring[Right] += phantom;
    ring[Centre] *= bell(1 - level);
}

void PanCircle::applyDivergence(Ring& ring, float divergence, float sameGain) {
    for (float& gain : ring) gain = divergence * gain + (1 - divergence) * sameGain;
}

void PanCircle::applyRearOrder(Ring& ring) const {
    if (rearsExchanged_) std::swap(ring[RearLeft], ring[RearRight]);
}

void PanCircle::reset() {
    interval_ = std::max(1, static_cast<int>(64 * sampleRate_ / 44100));
    phase_ = 0;
    countdown_ = 0;
    stale_ = true;
}

void PanCircle::update() {
    constexpr float directions[] = {0, -1, 1};
    const float lfeLevel = getParameter(firstShared_ + LfeLevel);
    rearsExchanged_ = stepOf(firstShared_ + RearOrder);
    lfeGain_ = 2 * lfeLevel * lfeLevel;
    rotation_ = 2 * getParameter(firstShared_ + Rotate) - 1;
    direction_ = directions[stepOf(firstShared_ + Auto)];
    synced_ = stepOf(firstShared_ + Sync);
    cyclesPerFrame_ = realValue(firstShared_ + Rate) / sampleRate_;
    cyclesPerQuarterNote_ = lfoNoteValues.at(getParameter(firstShared_ + Rate));
    if (direction_ == 0) phase_ = 0;
}

void PanCircle::rest(int frames) {
    turnBy(frames - std::exchange(countdown_, 0));
    stale_ = true;
}

void PanCircle::turnBy(int frames) {
    if (direction_ != 0) phase_ = SongStep(phase_ + frames * cyclesPerFrame_).passed;
}

PanCircle::Feeds PanCircle::feedsNow() const {
    constexpr Place placeOfChannel[] = {Left, Right, RearLeft, RearRight, Centre};
    const Gains gains = gainsAt(direction_ * static_cast<float>(phase_) + rotation_);
    Feeds feeds;
    for (int channel = 0; channel < PlaceCount; ++channel) {
        const Ring& ring = gains[placeOfChannel[channel]];
        feeds[channel] = {Lanes{ring[Left], ring[Right], ring[RearLeft], ring[RearRight]},
                          Lanes{ring[Centre], channel <= SurroundChannel::Right ? lfeGain_ : 0}};
    }
    return feeds;
}

void PanCircle::startRamp(int frame) {
    const bool followsSong = synced_ && direction_ != 0;
    const auto songPhaseAt = [&](int at) { return phaseOf(songTime(*stream_, at) * cyclesPerQuarterNote_ + 0.5); };
    if (std::exchange(stale_, false)) {
        if (followsSong) phase_ = songPhaseAt(frame);
        feeds_ = feedsNow();
    }
    if (followsSong)
        phase_ = songPhaseAt(frame + interval_);
    else
        turnBy(interval_);
    const Feeds targets = feedsNow();
    const float share = 1 / static_cast<float>(interval_);
    for (int channel = 0; channel < PlaceCount; ++channel)
        steps_[channel] = {(targets[channel].corners - feeds_[channel].corners) * share,
                           (targets[channel].centreAndLfe - feeds_[channel].centreAndLfe) * share};
    countdown_ = interval_;
}

void PanCircle::render(const Block& block) {
    block.flags |= widthFlags(6);
    float* channels[6];
    for (int channel = 0; channel < 6; ++channel) channels[channel] = block.channel(channel);

    for (int i = 0; i < block.frames;) {
        if (countdown_ == 0 || stale_) startRamp(i);
        const int end = std::min(block.frames, i + countdown_);
        countdown_ -= end - i;
        Feeds feeds = feeds_;
        for (; i < end; ++i) {
            Feed sum{};
#pragma GCC unroll 5
            for (int channel = 0; channel < PlaceCount; ++channel) {
                sum.corners += (feeds[channel].corners += steps_[channel].corners) * channels[channel][i];
                sum.centreAndLfe +=
                    (feeds[channel].centreAndLfe += steps_[channel].centreAndLfe) * channels[channel][i];
            }
#pragma GCC unroll 4
            for (int channel = 0; channel < 4; ++channel) channels[channel][i] = sum.corners[channel];
            channels[SurroundChannel::Centre][i] = sum.centreAndLfe[0];
            channels[SurroundChannel::LowFrequency][i] += sum.centreAndLfe[1];
        }
        feeds_ = feeds;
    }
}

}  // namespace Zov::N4
