#include "engine/modules/instruments/players/SliceVoice.h"

#include <cmath>

#include "engine/modules/instruments/players/PlayerContent.h"

namespace Zov::N4 {
namespace {

constexpr int tickFrames = 32;

}  // namespace

void SliceVoice::start(const MidiEvent& event, const SliceList& list, int index, const kxStreamInfo& stream) {
    using Stage = EnvelopeParams;
    const SliceSettings& s = settings_;
    const Slice& slice = list.slices[index];
    const Sample& sample = *list.sample;
    list_ = &list;
    note = event.data1;
    version_ = s.version;
    guard_ = event.releaseHeld ? static_cast<int>(0.03f / s.inverseRate) : 0;
    tailFrames_ = preDelay_ = 0;
    ampEnv_.stageOffset = filterEnv_.stageOffset = {};

    const float bend = slice.pitch - 0.5f;  // up to two octaves either way
    baseRate_ = sample.rate * s.inverseRate * std::exp(std::abs(bend) * bend * 5.5451775f);
    if (s.useRootNote && sample.rootKey() > 0)
        baseRate_ *= std::exp2(static_cast<float>(60 - foldRootKey(sample.rootKey())) / 12);
    if (event.status == MidiEvent::Hit) baseRate_ *= std::exp2(std::clamp(event.finePitch, -120.f, 120.f) / 12);

    int length = slice.end - slice.start;
    float fade = 0;  // share of a source frame
    const float extension = s.extension;
    if (extension > 0.01f && slice.rev - slice.start >= 3 * list.fadeFrames) {
        tailFrames_ = static_cast<int>(extension * slice.tail * static_cast<float>(length));
        if (tailFrames_ >= 1) length = slice.rev - slice.start - list.fadeFrames;
    } else if (extension < -0.01f) {
        fade = 1 / ((0.66f * extension + 1.33f) * static_cast<float>(length));
    }

    for (const auto head : {SampleReader::A1, SampleReader::A2, SampleReader::B1, SampleReader::B2})
        reader_.heads[head].gain = head == SampleReader::A1 || head == SampleReader::B1;
    reader_.crossfadePhase = -0.5f;
    reader_.crossfadeIncrement = 0;
    reader_.ended = false;
    reader_.backwardsA = reader_.backwardsB = false;
    double first = 0;
    if (s.reverseHeld || (event.status == MidiEvent::Hit && event.start > 0)) {
        // It ends where its slot does.
        const float beats = event.start > 0 ? event.start : list.slices[index + 1].position - slice.position;
        const int slot = static_cast<int>(std::min(beats * stream.samplesPerQuarterNote(), 1e9));
        const float rate = pitchRatio() * baseRate_;
        const int needed = static_cast<int>(static_cast<float>(length) / rate);
        if (slot > needed)
            preDelay_ = slot - needed;
        else
            length = std::max(std::min(length, static_cast<int>(static_cast<float>(slot) * rate)), 8);
        length = std::min(length, sample.frames - slice.start);
        tailFrames_ = 0;
        reader_.backwardsA = reader_.backwardsB = true;
        first = length - 1;
        ampEnv_.stageOffset[Stage::Attack] = 0.2f;
    } else {
        const float start = s.start;
        first = static_cast<double>(start) * start * start * length;
        if (start != 0) ampEnv_.stageOffset[Stage::Attack] = 0.025f;
        reader_.crossfadeIncrement = fade;
        if (fade > 0) reader_.heads[SampleReader::B1].gain = 0;
    }
    reader_.setSource(sample, slice.start, length, 0);
    if (reader_.crossfadeIncrement > 0)
        reader_.setEqualPowerWindow();
    else
        reader_.setWindow(0.5f, 1, 0, 0);
    for (const auto head : {SampleReader::A1, SampleReader::A2, SampleReader::B1, SampleReader::B2})
        reader_.place(head, first);

    const float decay = s.decay;
    pan_ = slice.pan;
    cutoffOffset_ = (slice.cutoff - 1) * 6.9f;
    reso_ = slice.reso;
    ampEnv_.stageOffset[Stage::Decay] = (slice.decay - 1) * decay;
    if (event.status == MidiEvent::Hit) {
        pan_ = std::clamp(event.pan + pan_ - 0.5f, 0.f, 1.f);
        cutoffOffset_ += (event.cutoff - 1) * 6.9f;
        ampEnv_.stageOffset[Stage::Decay] += (event.decay - 1) * decay;
    }

    const float velocity = event.data2 / 127.f;
    filterEnv_.start(s.filterEnv, velocity, 0);
    memory_[0] = memory_[1] = {};
    dc_[0] = dc_[1] = 0;
    dcCoefficient_ = 190 * s.inverseRate;
    level_ = 4 * event.gain * slice.lev * slice.lev;
    const float gain = ampEnv_.start(s.ampEnv, velocity, 0) * level_ * s.level;
    gains_[0] = gain * (1 - pan_);
    gains_[1] = gain * pan_;
    countdown_ = 0;
}

float SliceVoice::pitchRatio() const {
    return std::exp2(std::clamp<float>(settings_.totalSemis, -120, 120) / 12);
}

void SliceVoice::control() {
    const SliceSettings& s = settings_;
    const float envelope = filterEnv_.tick();
    rate_ = std::exp(envelope * s.pitchEnvDepth) * pitchRatio() * baseRate_;
    const float damping = s.damping + (0.003f - s.damping) * reso_;
    filter_ = PlayerFilter(std::exp(s.cutoff + cutoffOffset_ + envelope * s.filterEnvDepth), damping, s.filterOn,
                           s.filterMode, rate_);
    const float gain = level_ * s.level * filter_.gain() * ampEnv_.tick();
    gainSteps_[0] = (gain * (1 - pan_) - gains_[0]) / tickFrames;
    gainSteps_[1] = (gain * pan_ - gains_[1]) / tickFrames;
}

// A lengthened slice turns back at its end and fades out while it plays backwards.
void SliceVoice::read(int done, int frames) {
    float* const left = settings_.left.data() + done;
    float* const right = settings_.right.data() + done;
    int count = 0;
    while (true) {
        count += reader_.render(left + count, right + count, frames - count, rate_);
        if (count == frames) return;
        if (tailFrames_ > 0 && !reader_.backwardsB) {
            const int end = reader_.frames() + list_->fadeFrames;  // the way on past the turning point
            reader_.setRegion(end, 0);
            reader_.place(SampleReader::B1, end - 2);
            reader_.place(SampleReader::B2, end - 2);
            reader_.backwardsB = true;
            reader_.crossfadePhase = -0.5f;
            reader_.crossfadeIncrement = 1 / static_cast<float>(list_->fadeFrames - 1);
            reader_.ended = false;
        } else if (tailFrames_ > 0) {
            reader_.heads[SampleReader::B1].gain = 0;
            reader_.crossfadeIncrement = 1 / static_cast<float>(tailFrames_);
            reader_.ended = false;
            tailFrames_ = 0;
        } else {
            reader_.ended = true;
            break;
        }
    }
    std::fill(left + count, left + frames, 0.f);
    std::fill(right + count, right + frames, 0.f);
}

bool SliceVoice::render(float* left, float* right, int frames) {
    const SliceSettings& s = settings_;
    const int delay = std::min(preDelay_, frames);
    preDelay_ -= delay;
    if (delay == frames) return true;
    if (version_ != s.version) {
        version_ = s.version;
        filterEnv_.update();
        ampEnv_.update();
    }

    const bool isStereo = list_->sample->channels == 2;
    for (int done = delay; done < frames;) {
        if (countdown_ == 0) {
            control();
            countdown_ = tickFrames;
        }
        const int end = done + std::min(countdown_, frames - done);
        countdown_ -= end - done;
        read(done, end - done);
        for (; done < end; ++done) {
            const auto shape = [&](int channel, float x) {
                const float out = filter_.run(memory_[channel], x) + 1e-8f - dc_[channel];
                dc_[channel] += out * dcCoefficient_;
                return out;
            };
            const float valueLeft = shape(0, settings_.left[done]);
            left[done] += valueLeft * gains_[0];
            right[done] += (isStereo ? shape(1, settings_.right[done]) : valueLeft) * gains_[1];
            gains_[0] += gainSteps_[0];
            gains_[1] += gainSteps_[1];
        }
    }

    if (guard_ > 0 && (guard_ -= frames) <= 0) guard_ = -1;
    score = static_cast<float>(state) + priority + gains_[0] + gains_[1];
    float ringing = 0;
    for (int channel = 0; channel < 2; ++channel)
        for (const float x : {memory_[channel].band, memory_[channel].low, dc_[channel]}) ringing += x * x;
    return ampEnv_.stage() < EnvelopeState::done && !(reader_.ended && ringing < 1e-8f);
}

void SliceVoice::release(bool killed) {
    state = killed ? Stopped : Released;
    filterEnv_.release();
    ampEnv_.release(killed);
}

}  // namespace Zov::N4
