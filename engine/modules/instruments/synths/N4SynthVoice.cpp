#include "engine/modules/instruments/synths/N4SynthVoice.h"

#include "engine/modules/instruments/synths/voiceParts.h"

namespace Zov::N4 {
namespace {

namespace From = ModSource;
namespace To = ModDestination;

constexpr int tickFrames = SynthSettings::tickFrames;
constexpr float loudest = 64;  // rows that multiply the amplitude could take it anywhere

// In the order of the matrix's destinations.
constexpr int timedStages[] = {EnvelopeParams::Attack, EnvelopeParams::Hold, EnvelopeParams::Decay,
                               EnvelopeParams::Release};

}  // namespace

void N4SynthVoice::startVoice(const Start& start) {
    SynthSettings& s = settings_;
    const MidiEvent& event = start.event;
    const float key = static_cast<float>(event.data1) + static_cast<float>(event.transposition);
    const float velocity = static_cast<float>(std::min<int>(event.data2, 127) - 1) / 126;
    note = event.data1;
    noise_ = Noise(s.matrix.random().next());
    targetPitch_ = (key - 60 + event.finePitch) * semitone * s.pitchKeytrack;
    pitch_ = start.glideFrom ? *start.glideFrom : targetPitch_;
    cutoffOffset_ = (velocity - 1) * s.filterVelocity;
    eventGain_ = event.gain;

    sources_ = {};
    sources_[From::Constant] = 1;
    sources_[From::Random] = noise_.bipolar();
    sources_[From::Alternate] = static_cast<float>(start.alternation & 1);
    sources_[From::Legato] = !start.isOnlyNote;
    sources_[From::Velocity] = velocity;
    sources_[From::OffVelocity] = 0.5f;
    sources_[From::Key] = (key - 60) * semitone;
    for (int i = 0; i < 4; ++i) {
        lfos_[i] = {};
        if (s.lfos[i]) sources_[From::Lfo1 + i] = lfos_[i].start(*s.lfos[i], start.isOnlyNote);
    }
    const auto startEnvelopes = [&] {
        filterEnvelope_.start(s.filterEnvelope, velocity, sources_[From::Key]);
        ampEnvelope_.start(s.ampEnvelope, velocity, sources_[From::Key]);
        readEnvelopes();
    };
    filterEnvelope_ = ampEnvelope_ = {};
    startEnvelopes();

    // One pass of the matrix tells this note's delay and attack times.
    destinations_ = {};
    for (ModMatrixEntry& entry : entries_) entry.forgetState();
    matrixGeneration_ = s.matrix.generation() - 1;
    refreshVoice();
    modulate();
    startEnvelopes();
    ampEnvelope_.oneShot = event.releaseHeld || key > static_cast<float>(s.oneShotAbove);
    delay_ = static_cast<std::int64_t>(envelopeSeconds(destinations_[To::Delay]) * s.delayUnit);
    gains_ = gains();
    countdown_ = 0;
}

void N4SynthVoice::retargetVoice(int newNote, bool glides) {
    const float interval = static_cast<float>(newNote - note) * semitone;
    note = newNote;
    state = KeyDown;
    sources_[From::Key] += interval;
    targetPitch_ += interval * settings_.pitchKeytrack;
    if (!glides) pitch_ = targetPitch_;
}

void N4SynthVoice::releaseVoice(bool quick, int velocity) {
    if (state <= (quick ? Stopped : Released)) return;
    state = quick ? Stopped : Released;
    if (!quick && velocity >= 0) sources_[From::OffVelocity] = static_cast<float>(std::max(velocity - 1, 0)) / 126;
    filterEnvelope_.release();
    ampEnvelope_.release(quick);
    for (StepCycle& lfo : lfos_) lfo.release();
}

const float* N4SynthVoice::sourcePointer(int source) const {
    if (source == From::BusA) return &destinations_[To::BusA];
    if (source == From::BusB) return &destinations_[To::BusB];
    if (source == From::Pitch) return &destinations_[To::Pitch];
    const bool isShared = source >= From::PitchBend && source <= From::Knob6 && source != From::PolyPressure;
    return isShared ? &settings_.sources[source] : &sources_[source];
}

void N4SynthVoice::refreshVoice() {
    const SynthSettings& s = settings_;
    filterEnvelope_.update();
    ampEnvelope_.update();
    for (StepCycle& lfo : lfos_)
        if (lfo.isOutdated()) lfo.update();

    if (std::exchange(matrixGeneration_, s.matrix.generation()) == s.matrix.generation()) return;
    const float tickScale = std::log(100 * tickFrames / s.sampleRate);
    entryCount_ = patchRows + s.matrix.usedRows();
    for (int i = 0; i < entryCount_; ++i) {
        const ModMatrixRow& row = i < patchRows ? s.patch->rows[i] : s.matrix.row(i - patchRows);
        const int modifier = row.modifier;
        entries_[i].compile(row, sourcePointer(row.source),
                            modifier > From::None && modifier < From::Count ? sourcePointer(modifier) : nullptr,
                            destinationPointer(row.destination), tickScale, noise_);
    }
}

void N4SynthVoice::readEnvelopes() {
    sources_[From::FilterEnvelope] = filterEnvelope_.output();
    sources_[From::AmpEnvelope] = ampEnvelope_.output();
    sources_[From::Gate] = ampEnvelope_.stage() < EnvelopeParams::Release;
}

void N4SynthVoice::modulate() {
    const SynthSettings& s = settings_;
    decltype(destinations_) bases{};
    bases[To::Delay] = s.delay;
    bases[To::Pitch] = pitch_ + s.pitch;
    bases[To::Cutoff] = s.cutoff + cutoffOffset_ + sources_[From::FilterEnvelope] * s.filterEnvelopeAmount;
    bases[To::Resonance] = s.resonance;
    bases[To::Amp] = s.gain * eventGain_;
    bases[To::Pan] = s.pan + 0.5f;
    bases[detuneDestination] = s.detune;

    destinations_ = bases;
    for (int i = 0; i < entryCount_; ++i) entries_[i].apply();
    // A chain of operators may overflow, and the filter would keep that for ever.
    for (std::size_t i = 0; i < bases.size(); ++i)
        destinations_[i] = std::isfinite(destinations_[i]) ? destinations_[i] : bases[i];
    for (int i = 0; i < 4; ++i) {
        filterEnvelope_.stageOffset[timedStages[i]] = destinations_[To::FilterAttack + i];
        ampEnvelope_.stageOffset[timedStages[i]] = destinations_[To::AmpAttack + i];
    }
}

std::array<float, 2> N4SynthVoice::gains() const {
    const float pan = std::clamp(destinations_[To::Pan], 0.0f, 1.0f);
    const float gain = (1 - std::abs(pan - 0.5f) * 0.585786f) *  // the sides have 3 dB more than the centre
                       sources_[From::AmpEnvelope] * std::clamp(destinations_[To::Amp], -loudest, loudest);
    return {gain * (1 - pan), gain * pan};
}

void N4SynthVoice::updateVoice() {
    filterEnvelope_.tick();
    ampEnvelope_.tick();
    readEnvelopes();
    pitch_ += (targetPitch_ - pitch_) * settings_.glide;
    modulate();

    const float pitch = destinations_[To::Pitch];
    control({.pitch = pitch,
             .cutoff = std::exp(pitch * settings_.filterKeytrack + destinations_[To::Cutoff]),
             .resonance = std::clamp(destinations_[To::Resonance], 0.0f, 1.0f),
             .detune = destinations_[detuneDestination]});
    const auto goals = gains();
    for (int side = 0; side < 2; ++side) gainSteps_[side] = (goals[side] - gains_[side]) / tickFrames;

    for (int i = 0; i < 4; ++i) {
        const float speed = i < 2 ? 0 : destinations_[To::Lfo3Rate + i - 2];
        sources_[From::Lfo1 + i] = speed == 0 ? lfos_[i].next() : lfos_[i].nextScaled(std::exp(speed));
    }
    countdown_ = tickFrames;
}

bool N4SynthVoice::renderVoice(float* left, float* right, int frames) {
    if (delay_ > 0 && state == Stopped) return false;
    int done = static_cast<int>(std::min<std::int64_t>(delay_, frames));
    delay_ -= done;
    if (done == frames) return true;

    refreshVoice();
    while (done < frames) {
        if (countdown_ == 0) {
            if (ampEnvelope_.stage() == EnvelopeState::done) return false;  // the gains have had their tick to reach 0
            updateVoice();
        }
        const int count = std::min(countdown_, frames - done);
        float sound[2][tickFrames];
        generate(sound[0], sound[1], count);
        for (int side = 0; side < 2; ++side) {
            float* const out = (side == 0 ? left : right) + done;
            const float gain = gains_[side], step = gainSteps_[side];
            for (int i = 0; i < count; ++i) out[i] += sound[side][i] * (gain + step * static_cast<float>(i));
            gains_[side] += step * static_cast<float>(count);
        }
        countdown_ -= count;
        done += count;
    }
    score = static_cast<float>(state) + priority + destinations_[To::Amp];
    return !hasRunOut();
}

}  // namespace Zov::N4
