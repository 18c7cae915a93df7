#include "synth/Engine.h"

#include <algorithm>
#include <cmath>

namespace Zov::Spectral {
namespace {

constexpr int partFrames = 64;         // between two steps of values on their way
constexpr float glideSeconds = 0.01f;  // in which a turned knob takes effect
// No partial needs a higher one: from twice this rate on, the voices are computed at a half, a quarter or an eighth.
constexpr float leastVoiceRate = 44100;

}  // namespace

Engine::Engine() : memory_(std::size_t{voiceCount} * slotCount * shaperMemory) {
    for (int i = 0; i < voiceCount; ++i) voices_[i].setMemory(&memory_[std::size_t(i) * slotCount * shaperMemory]);
    performance_.settings = &settings_.settings();
    performance_.scratch = &spectrum_;
    performance_.shot = &shot;
    for (const ParameterRecord& record : parameterRecords()) values_[record.index] = record.defaultValue;
    for (int i = 0; i < ParameterCount; ++i) applyBlended(i, true);
}

void Engine::prepare(float sampleRate) {
    upsampler_ = Upsampler(sampleRate, leastVoiceRate);
    performance_.sampleRate = sampleRate / static_cast<float>(upsampler_.factor());
    noiseBands_ = NoiseBands::forRate(performance_.sampleRate);
    performance_.noiseBands = noiseBands_.get();
    for (Voice& voice : voices_) voice.stop();
    heldSince_.fill(0);
}

void Engine::setParameter(int parameter, float value) {
    values_[parameter] = value;
    changes_.set(parameter, value);
}

void Engine::setShaper(int slot, const Shaper* kind) {
    kinds_[slot].store(kind);
}

MacroState Engine::macros() const {
    MacroState state;
    for (int i = 0; i < slotCount; ++i) state.kinds[i] = kinds_[i].load(std::memory_order_acquire);
    state.userTarget = userTarget_.load(std::memory_order_relaxed);
    return state;
}

void Engine::applyBlended(int parameter, bool atOnce) {
    const ParameterRecord& record = parameterRecords()[parameter];
    const kxParameterType* type = record.type;
    const int inSlots = parameter - Shaper1Main;
    if (inSlots >= 0 && inSlots < slotCount * slotStride && inSlots % slotStride < ModSrc1)
        if (const Shaper* kind = macros_.kinds[inSlots / slotStride]) type = kind->controls[inSlots % slotStride].type;
    const bool stepped = type && type->getStepCount() > 0;
    settings_.set(parameter, blendedValue(values_, macros_, parameter), atOnce || stepped);
}

void Engine::absorbChanges() {
    const unsigned loadingSteps = loadingSteps_;
    const MacroState now = macros();
    const float preGain = preGain_;
    if (loadingSteps % 2 != 0 || loadingSteps != loadingSteps_) return;
    const bool loaded = std::exchange(seenLoadingSteps_, loadingSteps) != loadingSteps;
    const MacroState before = std::exchange(macros_, now);
    gain_ = macroGain(values_) * preGain;
    const bool rescaled = std::exchange(seenPreGain_, preGain) != preGain && loaded;
    if (rescaled)  // what a Tail holds would ring on as much too loud or too soft
        for (Voice& voice : voices_) voice.forgetEchoes();
    performance_.kinds = macros_.kinds;
    bool blendAll = macros_ != before;
    // Of a sound with other shapers no value may lag behind: it may be what tames one of them.
    const bool atOnce = !anyVoice() || rescaled || (loaded && macros_.kinds != before.kinds);
    if (atOnce) performance_.gain = gain_;
    changes_.collect([&](int parameter, float) {
        blendAll |= parameter >= MorphSpectralStyle || isMacroOffset(parameter);
        applyBlended(parameter, atOnce);
    });
    if (!blendAll) return;
    for (int i = firstSynthParameter; i < presetParameterCount; ++i) applyBlended(i, atOnce);
    // A new shaper starts with its own values, not on the way from the old one's.
    for (int slot = 0; slot < slotCount; ++slot)
        for (int i = 0; i < ModSrc1 && macros_.kinds[slot] != before.kinds[slot]; ++i)
            applyBlended(slotParameter(slot, i), true);
}

Voice& Engine::takeVoice() {
    const Voice* bass = nullptr;
    for (const Voice& voice : voices_)
        if (voice.state() == Voice::Held || voice.state() == Voice::Sustained)
            if (!bass || voice.note() < bass->note()) bass = &voice;
    // Released notes go first, then those that only the pedal holds; the oldest of each. The bass goes last.
    const auto before = [bass](const Voice* a, const Voice* b) {
        if (a == bass || b == bass) return a != bass;
        return a->state() != b->state() ? a->state() > b->state() : a->age < b->age;
    };
    std::array<Voice*, voiceCount> sounding;
    int count = 0;
    for (Voice& voice : voices_)
        if (voice.state() != Voice::Idle && voice.state() != Voice::Fading) sounding[count++] = &voice;
    std::sort(sounding.begin(), sounding.begin() + count, before);
    for (int i = 0; i <= count - settings_.settings().polyphony; ++i) sounding[i]->fade();

    const auto idle =
        std::find_if(voices_.begin(), voices_.end(), [](const Voice& v) { return v.state() == Voice::Idle; });
    if (idle != voices_.end()) return *idle;
    return *std::min_element(voices_.begin(), voices_.end(), [](const Voice& a, const Voice& b) {
        return a.state() != b.state() ? a.state() > b.state() : a.age < b.age;
    });
}

void Engine::noteOn(const NoteStart& note) {
    if (note.note < 0 || note.note > 127) return;
    absorbChanges();
    const bool legato = settings_.settings().polyphony == 1;
    heldSince_[note.note] = ++notesPlayed_;
    lastStart_[note.note] = note;
    if (legato) {
        Voice* gliding = nullptr;
        for (Voice& voice : voices_) {
            if (voice.state() != Voice::Held) continue;
            if (gliding) voice.fade();  // left of a chord from before there was only one voice
            gliding = gliding ? gliding : &voice;
        }
        if (gliding) return gliding->retarget(note, performance_);
    }

    // The same key again takes over from its released note, so that repeated notes don't pile up. The notes of a
    // chord that was made of one key differ in their tuning, and all stay.
    for (Voice& voice : voices_)
        if (voice.plays(note) && (voice.state() == Voice::Held || voice.state() == Voice::Sustained)) voice.release();

    Voice& voice = takeVoice();
    voice.age = notesPlayed_;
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
    const auto last = std::max_element(heldSince_.begin(), heldSince_.end());
    const auto held =
        std::count_if(voices_.begin(), voices_.end(), [](const Voice& v) { return v.state() == Voice::Held; });
    for (Voice& voice : voices_) {
        if (voice.state() != Voice::Held || voice.note() != note) continue;
        if (settings_.settings().polyphony == 1 && held == 1 && *last > 0)
            voice.retarget(lastStart_[last - heldSince_.begin()], performance_);
        else
            releaseOrHold(voice);
    }
}

void Engine::controller(int number, int value) {
    const float position = static_cast<float>(value) / 127;
    switch (number) {
        case MidiController::ModWheel: wheels_.modulation = position; break;
        case MidiController::Expression: wheels_.expression = position; break;
        case MidiController::Sustain:
            pedal_ = value >= 64;
            if (!pedal_)
                for (Voice& voice : voices_)
                    if (voice.state() == Voice::Sustained) voice.release();
            break;
        case MidiController::AllSoundOff:
            for (Voice& voice : voices_) voice.fade();
            heldSince_.fill(0);
            break;
        case MidiController::ResetControllers:
            wheels_ = Wheels();
            controller(MidiController::Sustain, 0);
            break;
        case MidiController::AllNotesOff:
            for (Voice& voice : voices_)
                if (voice.state() == Voice::Held) releaseOrHold(voice);
            heldSince_.fill(0);
            break;
        default: break;
    }
}

bool Engine::anyVoice() const {
    return std::any_of(voices_.begin(), voices_.end(), [](const Voice& v) { return v.state() != Voice::Idle; });
}

void Engine::render(float* left, float* right, int frames, double beat, double beatsPerFrame) {
    absorbChanges();
    const RtPublished<const WaveFiles>::Reader waves(waves_);
    performance_.waves = waves.get();
    performance_.beatsPerFrame = beatsPerFrame * upsampler_.factor();
    for (int done = 0; done < frames;) {
        const int part = std::min(partFrames * upsampler_.factor(), frames - done);
        alignas(32) float voicesLeft[partFrames] = {}, voicesRight[partFrames] = {};
        performance_.beat = beat + (done + upsampler_.waiting()) * beatsPerFrame;
        renderPart(voicesLeft, voicesRight, upsampler_.inputFor(part));
        upsampler_.add(voicesLeft, voicesRight, left + done, right + done, part);
        done += part;
    }
}

void Engine::renderPart(float* left, float* right, int frames) {
    const float seconds = static_cast<float>(frames) / performance_.sampleRate;
    const float share = std::min(1.0f, seconds / glideSeconds);
    settings_.advance(share);
    const auto follow = [share](float& value, float aim) { value += (aim - value) * share; };
    follow(performance_.gain, gain_);
    follow(performance_.wheels.bend, wheels_.bend);
    follow(performance_.wheels.modulation, wheels_.modulation);
    follow(performance_.wheels.touch, wheels_.touch);
    follow(performance_.wheels.expression, wheels_.expression);

    performance_.newestNote = 0;
    for (const Voice& voice : voices_)
        if (voice.state() != Voice::Idle && voice.state() != Voice::Fading)
            performance_.newestNote = std::max(performance_.newestNote, voice.age);

    int partials = 0;
    for (Voice& voice : voices_) {
        if (voice.state() == Voice::Idle) continue;
        if (voice.state() != Voice::Fading) lastPitch_ = voice.pitch();
        if (voice.render(performance_, left, right, frames)) partials += voice.soundingPartials();
    }
    soundingPartials_ = partials;

    performance_.seconds += seconds;
    for (int i = 0; i < 3; ++i) {
        float& phase = performance_.lfoPhase[i];
        phase += settings_.settings().lfos[i].freeRate * seconds;
        phase -= std::floor(phase);
    }
}

}  // namespace Zov::Spectral
