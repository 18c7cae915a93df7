#include "engine/modules/instruments/players/StretchVoice.h"

#include <cmath>

namespace Zov::N4 {
namespace {

constexpr int tickFrames = 32;
constexpr int shortestLoop = 44;            // frames
constexpr float vocoderPitch = 261.62558f;  // Hz, of the sample's root

}  // namespace

double StretchVoice::position() const {
    return mode_ == StretchSettings::Varispeed ? std::floor(reader_.frameOf(SampleReader::A1)) : position_;
}

void StretchVoice::start(const MidiEvent& event, const StretchContent& content, double position, bool caughtUp) {
    StretchSettings& s = settings_;
    const Sample& sample = *content.sample;
    content_ = &content;
    note = event.data1;
    releasesOthers = event.releaseHeld != 0;
    slice_ = 0;
    nearsSlice_ = false;
    version_ = s.version;
    formantShift_ = s.formantShift;
    semis_ = static_cast<float>(event.data1) + static_cast<float>(event.transposition) + event.finePitch +
             sample.fineTune() - static_cast<float>(content.rootNote);
    retuned_ = 0;
    rateRatio_ = sample.rate * s.inverseRate;
    setSpeed(s.speedRatio);

    const int keyPan = s.keyPan;
    if (keyPan == 11)
        panOffset_ = s.alternatePan = -s.alternatePan;
    else if (keyPan == 12)
        panOffset_ = 0.5f * s.random.bipolar();
    else
        panOffset_ = static_cast<float>((note - 60) * keyPan * keyPan) * 0.00083333f;
    ampEnv_.stageOffset = filterEnv_.stageOffset = {};
    eventGain_ = 1;
    cutoffOffset_ = 0;
    if (event.status == MidiEvent::Hit) {
        eventGain_ = event.gain;
        panOffset_ += event.pan - 0.5f;
        cutoffOffset_ = (event.cutoff - 1) * 7.6009f;
        ampEnv_.stageOffset[EnvelopeParams::Decay] = (event.decay - 1) * s.decay;
    }

    startSeen_ = s.start;
    position_ = mark_ = position;
    looped_ = s.looped;
    reader_.setSource(sample, 0, sample.frames, 0);
    takeLoop();

    mode_ = s.mode;
    if (mode_ < StretchSettings::Cyclic && (!content.pitch || (mode_ == StretchSettings::Polyphonic && !content.beats)))
        mode_ = StretchSettings::Cyclic;
    const float pitch = std::exp2(std::clamp(s.totalSemis + semis_, -120.f, 120.f) / 12);
    float increment = 0;
    switch (mode_) {
        case StretchSettings::Polyphonic: increment = 50 / sample.rate; break;
        case StretchSettings::Monophonic: increment = pitch / static_cast<float>(period(position)); break;
        case StretchSettings::Vocoder: increment = pitch * vocoderPitch / sample.rate; break;
        case StretchSettings::Cyclic: increment = s.grainRate / sample.rate * std::max(pitch, 1.f); break;
        default: break;
    }
    reader_.crossfadeIncrement = std::min(increment, 1.f);
    reader_.crossfadePhase = -0.5f;
    reader_.ended = false;
    for (const auto head : {SampleReader::A1, SampleReader::A2, SampleReader::B1, SampleReader::B2})
        reader_.place(head, position);
    reader_.heads[SampleReader::A1].gain = reader_.heads[SampleReader::B1].gain = 1;
    reader_.heads[SampleReader::A2].gain = reader_.heads[SampleReader::B2].gain = 0;
    if (mode_ == StretchSettings::Cyclic)
        reader_.setEqualPowerWindow();
    else
        reader_.setEqualGainWindow();

    const float velocity = event.data2 / 127.f;
    filterEnv_.start(s.filterEnv, velocity, 0);
    channels_[0] = channels_[1] = {};
    dcCoefficient_ = 250 * s.inverseRate;
    if (caughtUp) ampEnv_.stageOffset[EnvelopeParams::Attack] = 0.05f;
    levelCursor_ = panCursor_ = {};
    const float curve = levelCursor_.map(*s.levelCurve.current(), position);
    gain_ = ampEnv_.start(s.ampEnv, velocity, 0) * eventGain_ * s.level * curve * curve;
    if (mode_ == StretchSettings::Cyclic) gain_ *= 0.7f;
    if (mode_ == StretchSettings::Polyphonic) gain_ *= 0.85f;
    countdown_ = 0;
}

// Once the module has another file, its view and tempo mean nothing to a note of the old one.
bool StretchVoice::followsModule() const {
    const StretchContent* current = settings_.content.current();
    return current && current->sample == content_->sample;
}

// The module tells the loop as shares of its view, which may lie anywhere.
void StretchVoice::takeLoop() {
    const int frames = content_->sample->frames;
    const double viewStart = settings_.viewStart, range = settings_.viewEnd - viewStart;
    loopLengthSeen_ = settings_.loopLength;
    loopEndSeen_ = settings_.loopEnd;
    // What was a whole frame stays one, although the share isn't exact.
    const auto frameAt = [&](double share) { return static_cast<int>(share * frames + 0.1); };
    loopEnd_ = std::clamp(frameAt(range * loopEndSeen_ + viewStart), 0, frames);
    loopLength_ = looped_ ? std::clamp(frameAt(range * loopLengthSeen_), 0, loopEnd_) : 0;
    if (looped_ && loopLength_ < shortestLoop) {
        looped_ = loopEnd_ > shortestLoop;
        loopLength_ = looped_ ? shortestLoop : 0;
    }
    reader_.setRegion(loopEnd_ + looped_, loopLength_);  // on to the frame that stands for the loop's first one
}

double StretchVoice::fold(double frame) const {
    if (loopLength_ == 0 || frame < loopEnd_) return frame;
    return loopEnd_ - loopLength_ + std::fmod(frame - loopEnd_, loopLength_);
}

void StretchVoice::setSpeed(float ratio) {
    speedRatio_ = ratio;
    advance_ = static_cast<double>(ratio) * rateRatio_;
}

void StretchVoice::moveStart() {
    const float start = settings_.start;
    if (start == startSeen_) return;
    const double range = settings_.viewEnd - settings_.viewStart;
    position_ += range * (start - startSeen_) * content_->sample->frames;
    position_ = mark_ = fold(std::max(position_, 0.0));
    startSeen_ = start;
}

bool StretchVoice::render(float* left, float* right, int frames) {
    StretchSettings& s = settings_;
    if (version_ != s.version) {
        version_ = s.version;
        if (followsModule()) {
            setSpeed(s.speedRatio);
            moveStart();
        }
        filterEnv_.update();
        ampEnv_.update();
    }
    formantShift_ += (s.formantShift - formantShift_) * 0.1f;
    if (looped_ && (loopLengthSeen_ != s.loopLength || loopEndSeen_ != s.loopEnd) && followsModule()) {
        takeLoop();
        position_ = fold(position_);
        mark_ = fold(mark_);
        for (const auto head : {SampleReader::A1, SampleReader::A2, SampleReader::B1, SampleReader::B2})
            reader_.place(head, fold(reader_.frameOf(head)));
    }

    const float semis = std::clamp(s.totalSemis + semis_, -120.f, 120.f);
    Speeds speeds{std::exp2(semis / 12), 1, 0};
    switch (mode_) {
        case StretchSettings::Monophonic:
        case StretchSettings::Vocoder:
            speeds.formants = std::exp(semis * s.formantKeyscale + formantShift_);
            speeds.rate = speeds.formants * rateRatio_;
            break;
        case StretchSettings::Varispeed: speeds.rate = speeds.pitch * speedRatio_ * rateRatio_; break;
        default: speeds.rate = speeds.pitch * rateRatio_;
    }
    double shown = position_;
    read(frames, speeds);

    const bool isStereo = content_->sample->channels == 2;
    for (int i = 0; i < frames; ++i) {
        if (countdown_ == 0) {
            control(shown, speeds.rate);
            shown += tickFrames * advance_;
            countdown_ = tickFrames;
        }
        --countdown_;
        const float valueLeft = shape(channels_[0], s.left[i]) * gain_;
        const float valueRight = isStereo ? shape(channels_[1], s.right[i]) * gain_ : valueLeft;
        left[i] += valueLeft * (1 - pan_);
        right[i] += valueRight * pan_;
        gain_ += gainStep_;
    }

    score = static_cast<float>(state) + priority + gain_;
    if (ampEnv_.stage() >= EnvelopeState::done) return false;
    const auto rings = [](const Channel& channel) {
        return std::abs(channel.filter.band) + std::abs(channel.filter.low) > 1e-6f ||
               std::abs(channel.dc1) + std::abs(channel.dc2) > 1e-6f;
    };
    return !reader_.ended || rings(channels_[0]) || rings(channels_[1]);
}

// Fills the module's work buffers, one grain after the other.
void StretchVoice::read(int frames, const Speeds& speeds) {
    float* const left = settings_.left.data();
    float* const right = settings_.right.data();
    int done = 0;
    while (done < frames && !reader_.ended) {
        const int count = reader_.render(left + done, right + done, frames - done, speeds.rate);
        done += count;
        const double next = position_ + count * advance_;
        position_ = fold(next);
        mark_ -= next - position_;
        if (reader_.ended || done == frames) break;
        planGrain(speeds);
    }
    if (reader_.ended && (mode_ == StretchSettings::Monophonic || mode_ == StretchSettings::Vocoder)) {
        // These modes may stop in the middle of a period.
        const int faded = std::min(done, static_cast<int>(0.001f / settings_.inverseRate));
        for (int k = 1; k <= faded; ++k) {
            const float factor = 1 - static_cast<float>(k) / static_cast<float>(faded + 1);
            left[done - faded + k - 1] *= factor;
            right[done - faded + k - 1] *= factor;
        }
    }
    std::fill(left + done, left + frames, 0.f);
    std::fill(right + done, right + frames, 0.f);
}

// A crossfade is over: says where the next pair of heads starts, and how long it takes to fade in.
void StretchVoice::planGrain(const Speeds& speeds) {
    switch (mode_) {
        case StretchSettings::Polyphonic: planPolyphonic(speeds); break;
        case StretchSettings::Monophonic:
        case StretchSettings::Vocoder: planPitched(speeds); break;
        default: {
            const float depth = settings_.randomDepth;
            const float rate = settings_.grainRate * (depth > 0 ? std::exp(depth * settings_.random.bipolar()) : 1);
            placeGrain(position_, content_->sample->rate / rate);
        }
    }
}

// Grains of whole periods that stay in step with the sound, and end where the next slice starts.
void StretchVoice::planPolyphonic(const Speeds& speeds) {
    const StretchSettings& s = settings_;
    const Sample& sample = *content_->sample;
    const auto& slices = content_->beats->slices;
    const double time = std::min<double>(position_, loopEnd_ - 1);
    while (slice_ + 1 < content_->beats->sliceCount() && time >= slices[slice_ + 1].boundary) ++slice_;
    while (slice_ > 0 && time < slices[slice_].boundary) --slice_;
    const double sliceStart = slices[slice_].boundary, sliceEnd = slices[slice_ + 1].boundary;

    const double longest = std::max((1 - s.transients) * (sliceEnd - sliceStart), sample.rate * 0.001);
    const double period = this->period(time);
    double length = std::min<double>(sample.rate / s.grainRate, longest);
    length = (std::floor(length / period) + 1) * period;

    // The grain that sounds now, moved by whole periods to where the time has got to.
    double frame = reader_.frameOf(SampleReader::B1);
    if (!nearsSlice_) {
        const double distance = time - frame;
        if (std::abs(distance) > 64 * period) frame += std::trunc(distance / period) * period;
        if (frame >= time) {
            do frame -= this->period(frame);
            while (frame > time);
        } else {
            while (frame < time) frame += this->period(frame);
        }
    }
    nearsSlice_ = false;

    // Steady tones need equal gain, noises equal power.
    float noisy = 0.5f;
    if (std::abs(speeds.rate * speedRatio_ - 1) <= 1e-8f)
        noisy = 0;
    else if (frame >= 0 && frame < sample.frames)
        noisy = std::clamp(
            4 - 4 * std::abs(
                        content_->pitch->entries()[static_cast<int>(frame) / PitchAnalysis::entryFrames].confidence),
            0.f, 1.f);
    reader_.setWindow(0.2071f * noisy + 0.5f, 1.5f - 0.5f * noisy, -0.8284f * noisy, 2 * noisy - 2);

    if (s.transients > 0) {
        const double framesLeft = (sliceEnd - time) / advance_;  // of the output; infinite when time stands still
        if (framesLeft < 1.5 * length / speeds.rate && sliceEnd - time > 32) {
            nearsSlice_ = true;
            length = framesLeft * speeds.rate + 1;
            frame = sliceEnd - speeds.rate * framesLeft;
        } else {
            while (frame > 0 && frame + 2 * length >= sliceEnd) frame -= this->period(frame);
        }
        frame = std::max(frame, sliceStart);
    }
    placeGrain(frame, length);
}

void StretchVoice::placeGrain(double frame, double length) {
    frame = std::max(frame, 0.0);
    if (frame >= loopEnd_) frame = looped_ ? fold(frame) : reader_.frameOf(SampleReader::A1);
    reader_.heads[SampleReader::B2].gain = 0;
    reader_.place(SampleReader::B1, frame);
    reader_.place(SampleReader::B2, frame);
    double increment = 1 / std::max(length, 1.0);
    if (!looped_) {
        const double current = std::floor(reader_.frameOf(SampleReader::A1)), next = std::floor(frame);
        if (current > next && loopEnd_ <= length + current)
            increment = 0.000001;  // the grain that sounds goes on to the end
        else if (next >= current && next < loopEnd_ && loopEnd_ <= length + next)
            increment = 1 / (loopEnd_ - next);
    }
    reader_.crossfadeIncrement = static_cast<float>(increment);
}

// One grain for each period of the output, mixed from the two periods of the sample around the position.
void StretchVoice::planPitched(const Speeds& speeds) {
    const double time = std::min<double>(position_, loopEnd_ - 1);
    const auto periodAt = [&](double frame) { return period(frame < 0 ? frame + loopLength_ : frame); };
    double length = periodAt(mark_);
    if (time - mark_ > 64 * length) mark_ += std::trunc((time - mark_) / length) * length - length;
    while (mark_ + length < time) {
        mark_ += length;
        length = periodAt(mark_);
    }
    if (looped_) mark_ = fold(mark_);

    const double late = (reader_.crossfadePhase + 0.5) * length * speeds.formants / speeds.pitch;
    const double first = std::max(fold(mark_ + late), 0.0);
    reader_.place(SampleReader::B1, first);
    reader_.place(SampleReader::B2, fold(first + length));
    const auto share = static_cast<float>(std::clamp((position_ - mark_) / length, 0.0, 1.0));
    reader_.heads[SampleReader::B1].gain = 1 - share;
    reader_.heads[SampleReader::B2].gain = share;
    const double increment = mode_ == StretchSettings::Monophonic
                                 ? speeds.pitch / (period(time) * speeds.formants)
                                 : speeds.pitch * vocoderPitch * settings_.inverseRate / speeds.rate;
    reader_.crossfadeIncrement = static_cast<float>(std::min(increment, 1.0));
}

void StretchVoice::control(double position, float rate) {
    const StretchSettings& s = settings_;
    const float envelope = filterEnv_.tick();
    const float omega = std::exp(envelope * s.filterEnvDepth + s.cutoff + cutoffOffset_ +
                                 std::clamp(s.totalSemis + semis_, -120.f, 120.f) * s.keytrack);
    filter_ = PlayerFilter(omega, s.damping, s.filterOn, s.filterMode, rate);
    pan_ = std::clamp(panCursor_.map(*s.panCurve.current(), position) + panOffset_, 0.f, 1.f);
    const float curve = levelCursor_.map(*s.levelCurve.current(), position);
    const float target = s.level * eventGain_ * filter_.gain() * curve * curve * ampEnv_.tick();
    gainStep_ = (target - gain_) / tickFrames;
}

float StretchVoice::shape(Channel& channel, float x) const {
    const float out = filter_.run(channel.filter, x) + 1e-8f - channel.dc1 - channel.dc2;
    channel.dc1 += out * dcCoefficient_;
    channel.dc2 += channel.dc1 * dcCoefficient_;
    return out;
}

void StretchVoice::release(bool killed) {
    state = killed ? Stopped : Released;
    filterEnv_.release();
    ampEnv_.release(killed);
}

void StretchVoice::glideTo(int newNote) {
    semis_ += static_cast<float>(newNote - note) + retuned_;
    retuned_ = 0;
    note = newNote;
}

void StretchVoice::retune(float semitones) {
    semis_ += semitones;
    retuned_ -= semitones;
}

}  // namespace Zov::N4
