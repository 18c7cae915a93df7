#include "engine/modules/instruments/synths/N4Synth.h"

#include <numbers>

#include "engine/modules/instruments/synths/voiceParts.h"
#include "framework/keyedData.h"

namespace Zov::N4 {
namespace {

namespace P = SynthParameter;

constexpr float cutoffSpan = 7.6009f;  // ln 2000: from 20 Hz to 40 kHz
const PatchState noPatch;

}  // namespace

N4Synth::N4Synth(kxDSP* owner, kxStreamInfo* stream, const SynthTable& table)
    : N4Instrument(owner, stream, table, P::ShownCount), N4VoiceUser(voicePool(owner)), context_(patchContext(owner)) {
    handedOn_.fill(-1);
    settings_.patch = context_ ? &context_->state : &noPatch;
    for (int i = 0; i < 2; ++i) {
        settings_.lfos[i] = context_ ? &context_->lfo[i] : nullptr;
        settings_.lfos[2 + i] = &lfos_[i];
    }
}

const ParameterRecord* N4Synth::getParameterInfo(int index) {
    const ParameterRecord* const switched = switchedSynthRecord(index, *this);
    return switched ? switched : kxDSP::getParameterInfo(index);
}

std::string* N4Synth::nameAt(int key) {
    constexpr int keys[] = {P::Mod3Name, P::Mod4Name, P::FiltEnvName, P::AmpEnvName};
    const auto found = std::ranges::find(keys, key);
    return found == std::end(keys) ? nullptr : &names_[found - keys];
}

bool N4Synth::setData(int key, const void* bytes, int length) {
    if (key == P::Mod3Data || key == P::Mod4Data)
        return lfos_[key == P::Mod4Data].setStepData(bytes, static_cast<int>(bytesOf(bytes, length).size()));
    std::string* const name = nameAt(key);
    if (name) *name = textOf(bytes, length);
    return name;
}

const void* N4Synth::getData(int key, int& length) {
    if (key == P::Mod3Data || key == P::Mod4Data) return lfos_[key == P::Mod4Data].stepData(length);
    const std::string* const name = nameAt(key);
    return name ? answer(*name, length) : noAnswer(length);
}

void N4Synth::tempoChanged(int flags, double) {
    if (!(flags & zovPlugin::Transport::Tempo)) return;
    for (ModulatorParams& lfo : lfos_) lfo.tempoChanged();
    changed();
}

void N4Synth::patchStateChanged(const PatchState& state) {
    settings_.patch = &state;
    settings_.matrix.stateChanged();
    changed();
}

void N4Synth::reset() {
    freeAllVoices();
    held_.clear();
    sostenutoNotes_.reset();
    sostenuto_ = false;
    expression_ = 1;
    bendSemitones_ = tuning_ = lastPitch_ = 0;
    alternation_ = 0;
    goals_ = {};

    const float tickRate = sampleRate_ / SynthSettings::tickFrames;
    settings_.sampleRate = sampleRate_;
    settings_.sources = {};
    settings_.matrix.prepare();
    settings_.filterEnvelope.setControlRate(tickRate);
    settings_.ampEnvelope.setControlRate(tickRate);
    for (ModulatorParams& lfo : lfos_) lfo.prepare(stream_, tickRate);
}

// Settings.

void N4Synth::update() {
    updateBlocks();
    updatePlaying();
    updateSound();
}

// Only what has changed: running envelopes and rows are worked out anew whenever their block is told anything.
void N4Synth::updateBlocks() {
    for (int index = P::FilterEnvelope; index < P::ShownCount; ++index) {
        const float x = value(index);
        if (std::exchange(handedOn_[index], x) == x) continue;
        if (index >= P::Matrix)
            settings_.matrix.setParameter(index - P::Matrix, x, stepOf(index));
        else if (index >= P::Lfo4)
            lfos_[1].setParameter(index - P::Lfo4, x);
        else if (index >= P::Lfo3)
            lfos_[0].setParameter(index - P::Lfo3, x);
        else if (index == P::Overlap)
            settings_.ampEnvelope.setStage(x, EnvelopeParams::Overlap);
        else if (index >= P::AmpEnvelope && index < P::Redamper)
            settings_.ampEnvelope.setStage(x, index - P::AmpEnvelope);
        else if (index < P::Level)
            settings_.filterEnvelope.setStage(x, index - P::FilterEnvelope);
    }
    // A synced time of one second is two quarter notes.
    const auto syncedSecond = static_cast<float>(2 * stream_->samplesPerQuarterNote());
    settings_.filterEnvelope.setSyncScale(syncedSecond / sampleRate_);
    settings_.ampEnvelope.setSyncScale(syncedSecond / sampleRate_);
    settings_.delayUnit = value(P::DelaySync) >= 0.5f ? syncedSecond : sampleRate_;
}

void N4Synth::updatePlaying() {
    SynthSettings& s = settings_;
    const PatchState& patch = *s.patch;
    const auto zoneFrom = [this](int low) {
        return FadeZone{realValue(low), realValue(low + 2), 1 / (realValue(low + 1) + 1), 1 / (realValue(low + 3) + 1)};
    };
    keyZone_ = zoneFrom(P::KeyLow);
    velocityZone_ = zoneFrom(P::VelLow);
    mono_ = patch.monoOverride == 0 ? stepOf(P::Mono) != 0 : patch.monoOverride == 2;
    held_.mode = stepOf(P::MonoMode);
    setMaxVoices(stepOf(P::MaxPoly));
    setPriority(realValue(P::Priority));
    s.delay = value(P::Delay);
    s.oneShotAbove = value(P::OneShot) < 0.5f ? 999 : stepOf(P::OneShotAbove);

    glideMode_ = patch.glideOverride == 0 ? stepOf(P::GlideMode) : patch.glideOverride - 1;
    const float glideFrames = realValue(P::GlideTime) * patch.glideTimeScale * sampleRate_;  // for 97 % of the way
    s.glide = glideFrames > 0 ? -std::expm1(-3.5f * SynthSettings::tickFrames / glideFrames) : 1;
    s.pitchKeytrack = std::floor(40000 * value(P::PitchKeytrack) + 1) * 0.0001f - 1;
    s.pitch = semitone * (12 * realValue(P::Octave) + realValue(P::Semitones) + 0.01f * realValue(P::Cents) +
                          tuning_ * s.pitchKeytrack + (switchedOn(P::PitchBend) ? bendSemitones_ : 0));
    std::copy(std::begin(patch.knobs), std::end(patch.knobs), &s.sources[ModSource::Knob1]);
}

void N4Synth::updateSound() {
    SynthSettings& s = settings_;
    s.detune = value(P::Detune);
    s.shape = value(P::Shape);
    s.sub = value(P::Sub) * value(P::Sub);

    s.resonance = value(P::Resonance);
    s.filterKeytrack = 2 * value(P::FilterKeytrack);
    goals_.cutoff = std::log(2 * std::numbers::pi_v<float> * 20 / sampleRate_) + 7.6f * value(P::Cutoff) +
                    (60 - realValue(P::FilterRootKey)) * semitone * s.filterKeytrack;
    const float sensitivity = 2 * value(P::FilterVelSens) - 1, depth = value(P::FilterEnvDepth);
    s.filterVelocity = cutoffSpan * sensitivity * std::abs(sensitivity);
    const float direction = !switchedOn(P::FiltEnvOn) ? 0 : value(P::FilterEnvInvert) >= 0.5f ? -1 : 1;
    goals_.filterEnvelopeAmount = direction * cutoffSpan * (depth * depth * depth * depth + depth) / 2;

    goals_.gain = value(P::Level) * value(P::Level) * expression_ * expression_;
    goals_.pan = value(P::Pan) - 0.5f + s.patch->panOffset;
}

// A tenth of the way in each block, whatever its length.
void N4Synth::smooth(bool atOnce) {
    SynthSettings& s = settings_;
    const std::pair<float&, float> values[] = {{s.cutoff, goals_.cutoff},
                                               {s.filterEnvelopeAmount, goals_.filterEnvelopeAmount},
                                               {s.gain, goals_.gain},
                                               {s.pan, goals_.pan},
                                               {s.sources[ModSource::ModWheel], goals_.modWheel},
                                               {s.sources[ModSource::Aftertouch], goals_.aftertouch}};
    float distance = 0;
    for (const auto& [now, goal] : values) distance += std::abs(goal - now);
    for (const auto& [now, goal] : values) now = atOnce || distance <= 0.01f ? goal : now + 0.1f * (goal - now);
}

// Playing.

bool N4Synth::play(const MidiEvent& event) {
    if (startsNote(event)) return noteOn(event);
    if (endsNote(event)) {
        noteOff(event);
        return true;
    }
    const float first = static_cast<float>(event.data1) / 127, second = static_cast<float>(event.data2) / 127;
    switch (event.status & 0xF0) {
        case MidiEvent::Controller: controller(event.data1, second); return true;
        case MidiEvent::ChannelPressure: goals_.aftertouch = first; return true;
        case MidiEvent::KeyPressure:
            eachVoice([&](N4SynthVoice& voice) {
                if (voice.note == event.data1) voice.setPressure(second);
            });
            return true;
        case MidiEvent::PitchState:
            settings_.sources[ModSource::PitchBend] = event.pitch;
            bendSemitones_ = bendSemitones(event);
            tuning_ = event.finePitch;
            changed();
            return true;
        default: return false;
    }
}

bool N4Synth::noteOn(MidiEvent event) {
    const float key = static_cast<float>(event.data1) + static_cast<float>(event.transposition);
    event.gain = noteGain(event) * zoneGain(keyZone_, key) * zoneGain(velocityZone_, event.data2);
    if (switchedOn(P::MidiMute) || event.gain < 0.001f) return false;
    if (!held_.push(event) && mono_) return false;

    const bool overlaps = held_.count() > 1;
    const bool glides = glideMode_ == GlideAlways || (glideMode_ == GlideLegato && overlaps);
    if (mono_) {
        bool moved = false;
        eachVoice([&](N4SynthVoice& voice) {
            if (!overlaps || stepOf(P::Legato) == 0 || voice.state <= N4Voice::Released) return;
            voice.retargetVoice(event.data1, glides);
            lastPitch_ = voice.targetPitch();
            moved = true;
        });
        if (moved) return true;
        resetAllVoices();
    } else if (int left = stepOf(P::KeyPoly); left > 0) {
        eachVoice([&](N4SynthVoice& voice) {
            if (voice.note == event.data1 && --left == 0) voice.releaseVoice(true);
        });
    }
    startNote(event, glides);
    return true;
}

N4SynthVoice* N4Synth::startVoice(const MidiEvent& event, bool glides) {
    auto* const voice = static_cast<N4SynthVoice*>(allocateVoice());
    if (!voice) return nullptr;
    voice->startVoice(
        {.event = event,
         .isOnlyNote = held_.count() <= 1,
         .alternation = event.alternation != 0 ? ~event.alternation & 1 : static_cast<int>(++alternation_ & 1),
         .glideFrom = glides ? &lastPitch_ : nullptr});
    lastPitch_ = voice->targetPitch();
    return voice;
}

void N4Synth::noteOff(const MidiEvent& event) {
    const MidiEvent* const before = held_.remove(event.data1);
    const int velocity = (event.status & 0xF0) == MidiEvent::NoteOff ? event.data2 : -1;
    bool returns = false;
    eachVoice([&](N4SynthVoice& voice) {
        if (voice.note != event.data1 || voice.state <= N4Voice::Released) return;
        if (sostenutoNotes_[event.data1]) {
            voice.state = N4Voice::HeldBySostenuto;
        } else if (isSustained()) {
            voice.state = N4Voice::HeldByPedal;
        } else if (!mono_ || !before) {
            voice.releaseVoice(killsNote(event), velocity);
        } else if (stepOf(P::Legato) != 0) {
            voice.retargetVoice(before->data1, glideMode_ != NoGlide);
            lastPitch_ = voice.targetPitch();
        } else {
            voice.releaseVoice(true);
            returns = true;
        }
    });
    if (returns) startNote(*before, glideMode_ != NoGlide);
}

void N4Synth::controller(int number, float position) {
    auto& sources = settings_.sources;
    switch (number) {
        case MidiController::ModWheel: goals_.modWheel = position; break;
        case MidiController::Breath: sources[ModSource::Breath] = position; break;
        case MidiController::Wheel3: sources[ModSource::Wheel3] = position; break;
        case MidiController::Foot: sources[ModSource::Foot] = position; break;
        case MidiController::SoftPedal: sources[ModSource::SoftPedal] = position; break;
        case MidiController::Sustain: setSustain(position); break;
        case MidiController::Sostenuto: setSostenuto(position >= 0.5f); break;
        case MidiController::Expression:
            expression_ = position;
            changed();
            break;
        case MidiController::AllSoundOff:
        case MidiController::AllNotesOff:
            held_.clear();
            eachVoice([&](N4SynthVoice& voice) { voice.releaseVoice(number == MidiController::AllSoundOff); });
            break;
        case MidiController::ResetControllers:
            goals_.modWheel = goals_.aftertouch = bendSemitones_ = 0;
            sources[ModSource::PitchBend] = sources[ModSource::SoftPedal] = 0;
            expression_ = 1;
            setSustain(0);
            setSostenuto(false);
            changed();
            break;
        default: break;
    }
}

void N4Synth::setSustain(float position) {
    settings_.sources[ModSource::Sustain] = position;
    eachVoice([&](N4SynthVoice& voice) {
        if (!isSustained() && voice.state == N4Voice::HeldByPedal) voice.releaseVoice(false);
    });
}

// Only the moment at which it goes down counts: a pedal that tells its position sends many values.
void N4Synth::setSostenuto(bool down) {
    if (std::exchange(sostenuto_, down) == down) return;
    sostenutoNotes_.reset();
    eachVoice([&](N4SynthVoice& voice) {
        if (down && voice.state == N4Voice::KeyDown) sostenutoNotes_[voice.note] = true;
        if (voice.state != N4Voice::HeldBySostenuto) return;
        if (isSustained())
            voice.state = N4Voice::HeldByPedal;
        else
            voice.releaseVoice(false);
    });
}

bool N4Synth::render(float* left, float* right, int frames) {
    smooth(false);
    for (ModulatorParams& lfo : lfos_) lfo.advance(frames);
    return renderVoices<N4SynthVoice>([&](N4SynthVoice& voice) { return voice.renderVoice(left, right, frames); });
}

}  // namespace Zov::N4
