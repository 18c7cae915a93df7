#include "synth/ZelkFXGroup.h"

#include <algorithm>
#include <cmath>

#include "synth/parameters.h"

using Zov::N4::N4Patch;
using Zov::N4::PartEntry;
using Zov::Spectral::parameterRecords;

namespace {

constexpr int firstRecord = Zov::Spectral::MasterVolume;
constexpr float ceiling = 0.966f;   // -0.3 dB
constexpr float loudestInput = 20;  // whatever is above, or no number at all, is a fault and would stay in the echoes
constexpr float glideSeconds = 0.005f, releaseSeconds = 0.1f;
constexpr float holdSeconds = 0.025f;  // a period at 40 Hz: a gain that rose between its peaks would bend the wave

bool isOn(float value) {
    return value >= 0.5f;
}

}  // namespace

ZelkFXGroup::ZelkFXGroup(kxDSP* owner, kxStreamInfo* stream) : N4MidiPart(owner, stream) {
    setParameterTable(&parameterRecords()[firstRecord], ParameterCount, ParameterCount);
    for (int i = 0; i < ParameterCount; ++i) ZelkFXGroup::setParameter(i, getParameter(i));
    ZelkFXGroup::prepare(stream);
}

bool ZelkFXGroup::prepare(kxStreamInfo* stream) {
    N4MidiPart::prepare(stream);
    const float rate = stream_ ? stream_->sampleRate() : 44100;
    glideStep_ = 1 / (glideSeconds * rate);
    limiterRelease_ = 1 - std::exp(-1 / (releaseSeconds * rate));
    resting_ = true;
    limiterGain_ = 1;
    holdFrames_ = static_cast<int>(holdSeconds * rate);
    limiterHold_ = lightHold_ = 0;
    return true;
}

void ZelkFXGroup::setParameter(int index, float value) {
    N4MidiPart::setParameter(index, value);
    if (index == Volume)
        volume_.target = value > 0 ? std::pow(10.0f, getParameterInfo(Volume)->type->realValue(value) / 20) : 0;
    if (index == Width) width_.target = 2 * value;

    const bool modulates = isOn(getParameter(ModOn)), phaser = getParameter(ModType) >= 0.25f;
    runs_[Distortion] = isOn(getParameter(DistOn));
    runs_[Chorus] = modulates && !phaser;
    runs_[Phaser] = modulates && phaser;
    runs_[Delay] = isOn(getParameter(DelayOn));
    runs_[Reverb] = isOn(getParameter(ReverbOn));
}

void ZelkFXGroup::process(float* const* in, float* const* out, int frames, int& flags, int offset) {
    if (!(flags & zovPlugin::ProcessFlags::InputSilent))
        for (int channel = 0; channel < 2; ++channel)
            for (float* sample = out[channel] + offset; sample < out[channel] + offset + frames; ++sample)
                if (!(std::abs(*sample) <= loudestInput)) *sample = 0;

    // What is switched off plays the rest of its echoes later; muting forgets them.
    if (const PartEntry* self = entry()) {
        const bool muted = isOn(getParameter(MuteFX));
        int child = 0;
        forEachChild(*self, [&](const PartEntry& entry) {
            if (child < ChildCount) {
                N4Patch::setResting(entry, !runs_[child]);
                N4Patch::setBypassed(entry, muted && runs_[child]);
            }
            ++child;
        });
    }
    N4MidiPart::process(in, out, frames, flags, offset);
    if (resting_) {  // nothing sounded that a jump could be heard in
        volume_.settle();
        width_.settle();
    }
    resting_ = flags & zovPlugin::ProcessFlags::OutputSilent;
    if (resting_)
        limiting_ = false;
    else
        finish(out[0] + offset, out[1] + offset, frames);
}

void ZelkFXGroup::finish(float* left, float* right, int frames) {
    const float step = std::min(glideStep_, 1 / static_cast<float>(frames));
    volume_.start(step);
    width_.start(step);
    bool limited = false;
    for (int i = 0; i < frames; ++i) {
        const float volume = volume_.next() / 2, width = width_.next();
        const float middle = (left[i] + right[i]) * volume, side = (left[i] - right[i]) * volume * width;
        const float l = middle + side, r = middle - side;
        const float peak = std::max(std::abs(l), std::abs(r));
        if (limiterHold_ > 0)
            --limiterHold_;
        else
            limiterGain_ += (1 - limiterGain_) * limiterRelease_;
        if (peak * limiterGain_ > 0.999f * ceiling) {  // also a peak that is just as high as the last
            limiterGain_ = std::min(limiterGain_, ceiling / peak);
            limiterHold_ = holdFrames_;
            limited = true;
        }
        left[i] = l * limiterGain_;
        right[i] = r * limiterGain_;
    }
    lightHold_ = limited ? static_cast<int>(releaseSeconds * stream_->sampleRate()) : std::max(lightHold_ - frames, 0);
    limiting_ = lightHold_ > 0;
}

kxDSP* createZelkFXGroup(kxDSP* owner, kxStreamInfo* stream) {
    return new ZelkFXGroup(owner, stream);
}
