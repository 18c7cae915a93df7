#include "synth/Engine.h"

#include <algorithm>
#include <cmath>

namespace Zov::Spectral {

Engine::Engine() : memory_(std::size_t{voiceCount} * slotCount * moduleMemory) {
    for (int i = 0; i < voiceCount; ++i) voices_[i].setMemory(&memory_[std::size_t(i) * slotCount * moduleMemory]);
    performance_.settings = &settings_;
    performance_.scratch = &spectrum_;
    performance_.shot = &shot;
    for (const ParameterRecord& record : parameterRecords()) values_[record.index] = record.defaultValue;
    for (int i = 0; i < ParameterCount; ++i) applyBlended(i);
}

void Engine::prepare(float sampleRate) {
    performance_.sampleRate = sampleRate;
    noiseBands_ = NoiseBands::forRate(sampleRate);
    performance_.noiseBands = noiseBands_.get();
    for (Voice& voice : voices_) voice.stop();
}

void Engine::setParameter(int parameter, float value) {
    values_[parameter] = value;
    changes_.set(parameter, value);
}

void Engine::setModule(int slot, const ModuleKind* kind) {
    kinds_[slot].store(kind);
}

void Engine::applyBlended(int parameter) {
    settings_.apply(parameter, blendedValue(values_, macros_, parameter));
}

MacroState Engine::macros() const {
    MacroState state;
    for (int i = 0; i < slotCount; ++i) state.kinds[i] = kinds_[i].load(std::memory_order_acquire);
    state.userTarget = userTarget_.load(std::memory_order_relaxed);
    return state;
}

void Engine::absorbChanges() {
    const MacroState macros = this->macros();
    bool blendAll = macros != macros_;
    macros_ = macros;
    performance_.kinds = macros.kinds;
    changes_.collect([&](int parameter, float) {
        blendAll |= parameter >= MorphSpectralStyle || (parameter >= EasySpectralStyle && parameter <= EasyUserAssign);
        applyBlended(parameter);
    });
    if (blendAll)
        for (int i = firstSynthParameter; i < presetParameterCount; ++i) applyBlended(i);
    performance_.gain = macroGain(values_) * preGain_;
}

Voice& Engine::takeVoice() {
    int sounding = 0;
    Voice *oldest = nullptr, *idle = nullptr, *fading = nullptr;
    for (Voice& voice : voices_) {
        if (voice.state() == Voice::Idle) {
            idle = &voice;
        } else if (voice.state() == Voice::Fading) {
            if (!fading || voice.age < fading->age) fading = &voice;
        } else {
            ++sounding;
            // Released notes go first, then those that only the pedal holds, the oldest of each.
            const auto rank = [](const Voice& v) { return std::pair(-int(v.state()), v.age); };
            if (!oldest || rank(voice) < rank(*oldest)) oldest = &voice;
        }
    }
    if (sounding >= settings_.polyphony && oldest) oldest->fade();
    return idle ? *idle : fading ? *fading : *oldest;
}

void Engine::noteOn(const NoteStart& note) {
    if (note.note < 0 || note.note > 127) return;
    absorbChanges();
    const bool legato = settings_.polyphony == 1;
    heldSince_[note.note] = ++notesPlayed_;
    lastStart_[note.note] = note;
    if (legato)
        for (Voice& voice : voices_)
            if (voice.state() == Voice::Held) return voice.retarget(note, performance_);

    // The same key again takes over from its released note, so that repeated notes don't pile up.
    for (Voice& voice : voices_)
        if (voice.note() == note.note && (voice.state() == Voice::Held || voice.state() == Voice::Sustained))
            voice.release();

    Voice& voice = takeVoice();
    voice.age = performance_.newestNote = notesPlayed_;
    voice.start(note, performance_, legato ? lastPitch_ : -1, static_cast<std::uint32_t>(notesPlayed_ * 2654435761u));
}

void Engine::releaseOrHold(Voice& voice) {
    if (pedal_)
        voice.sustain();
    else
        voice.release();
}

void Engine::noteOff(int note) {
    if (note < 0 || note > 127) return;
    heldSince_[note] = 0;
    for (Voice& voice : voices_) {
        if (voice.state() != Voice::Held || voice.note() != note) continue;
        const auto last = std::max_element(heldSince_.begin(), heldSince_.end());
        if (settings_.polyphony == 1 && *last > 0)
            voice.retarget(lastStart_[last - heldSince_.begin()], performance_);
        else
            releaseOrHold(voice);
    }
}

void Engine::controller(int number, int value) {
    const float position = static_cast<float>(value) / 127;
    switch (number) {
        case 1: performance_.modWheel = position; break;
        case 11: performance_.expression = position; break;
        case 64:
            pedal_ = value >= 64;
            if (!pedal_)
                for (Voice& voice : voices_)
                    if (voice.state() == Voice::Sustained) voice.release();
            break;
        case 120:
            for (Voice& voice : voices_) voice.fade();
            heldSince_.fill(0);
            break;
        case 121:
            performance_.modWheel = performance_.touch = performance_.bend = 0;
            performance_.expression = 1;
            controller(64, 0);
            break;
        case 123:
            for (Voice& voice : voices_)
                if (voice.state() == Voice::Held) releaseOrHold(voice);
            heldSince_.fill(0);
            break;
        default: break;
    }
}

void Engine::bend(float position) {
    performance_.bend = position * static_cast<float>(settings_.bendRange);
}

bool Engine::sounding() const {
    return std::any_of(voices_.begin(), voices_.end(), [](const Voice& v) { return v.state() != Voice::Idle; });
}

void Engine::render(float* left, float* right, int frames, double beat, double beatsPerFrame) {
    absorbChanges();
    const RtPublished<const WaveFiles>::Reader waves(waves_);
    performance_.waves = waves.get();
    performance_.beat = beat;
    performance_.beatsPerFrame = beatsPerFrame;
    int partials = 0;
    for (Voice& voice : voices_) {
        if (voice.state() == Voice::Idle) continue;
        if (voice.state() != Voice::Fading) lastPitch_ = voice.pitch();
        if (voice.render(performance_, left, right, frames)) partials += voice.soundingPartials();
    }
    soundingPartials_ = partials;
    for (int i = 0; i < 3; ++i) {
        float& phase = performance_.lfoPhase[i];
        phase += settings_.lfos[i].freeRate * static_cast<float>(frames) / performance_.sampleRate;
        phase -= std::floor(phase);
    }
}

}  // namespace Zov::Spectral
