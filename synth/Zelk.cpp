#include "synth/Zelk.h"

#include "framework/keyedData.h"

#include <algorithm>
#include <cmath>

using namespace Zov::Spectral;
using namespace ZelkData;

namespace {

std::string lastPart(const std::string& path) {
    return path.substr(path.rfind('/') + 1);
}

}  // namespace

Zelk::Zelk(kxDSP* owner, kxStreamInfo* stream)
    : kxDSP(owner, stream), records_(parameterRecords().begin() + firstSynthParameter, parameterRecords().end()) {
    setParameterTable(records_.data(), synthParameterCount, synthParameterCount);
}

// Shapers.

int Zelk::slotOf(std::string_view shaperName) const {
    for (int slot = 0; slot < slotCount; ++slot)
        if (shapers_[slot] && shapers_[slot]->name == shaperName) return slot;
    return -1;
}

bool Zelk::setShaper(int slot, std::string_view name) {
    const Shaper* kind = findShaper(name);
    if (slot < 0 || slot >= slotCount || (!kind && name != "None")) return false;
    const int holder = slotOf(name);
    if (kind && kind->group == Shaper::WaveBased && holder >= 0 && holder != slot) return false;

    const int first = slotParameter(slot, Main);
    for (int i = 0; i < 5; ++i) {
        ParameterRecord& record = recordOf(first + i);
        record = parameterRecords()[first + i];
        if (!kind) continue;
        const ShaperControl& control = kind->controls[i];
        record.label = control.label;
        if (control.type) record.type = control.type;
        record.info = control.info;
        record.defaultValue = control.initial;
    }
    // The shaper comes last: it must never run with values that were meant for the old one.
    for (int i = 0; i < 5; ++i) setParameter(first + i - firstSynthParameter, recordOf(first + i).defaultValue);
    shapers_[slot] = kind;
    engine_.setShaper(slot, kind);
    if (within(engine_.userTarget(), first, 5)) setUserTarget(engine_.userTarget());  // its name has changed
    displays_.drawSlotWave(slot, kind && kind->name == std::string_view("Wave") ? wave(0) : nullptr);
    reportData(ShaperChanged + slot);
    reportData(SlotSpectrum + slot);
    return true;
}

// Wave files.

void Zelk::setWave(int slot, std::shared_ptr<const WaveSpectrum> spectrum, const std::string& path) {
    auto files = std::make_unique<WaveFiles>(engine_.waves());
    (*files)[slot] = std::move(spectrum);
    engine_.setWaves(std::move(files));
    wavePaths_[slot] = path;
    waveNames_[slot] = lastPart(path);
    if (slot > 0) {
        displays_.drawWave(slot - 1, wave(slot));
        reportData(WaveOverview + slot - 1);
    } else if (const int holder = slotOf("Wave"); holder >= 0) {
        displays_.drawSlotWave(holder, wave(0));
        reportData(SlotSpectrum + holder);
    }
    reportWaves();
}

bool Zelk::loadWave(int slot, const std::string& path) {
    std::shared_ptr<const WaveSpectrum> spectrum = Zov::Spectral::loadWave(path);
    const bool loaded = spectrum != nullptr;
    if (loaded)
        setWave(slot, std::move(spectrum), path);
    else
        reportWaves();
    return loaded;
}

void Zelk::reportWaves() {
    for (int i = 0; i < waveSlots; ++i) {
        reportData(WaveName + i);
        reportData(WavePath + i);
    }
}

void Zelk::setWavePath(int slot, const std::string& path) {
    wavePaths_[slot] = path;
    reportData(WavePath + slot);
}

void Zelk::setPresetPath(const std::string& path) {
    presetPath_ = path;
    presetName_ = lastPart(path);
    reportData(PresetName);
}

// The macro that the player assigns.

void Zelk::setAssigning(bool on) {
    assigning_ = on;
    reportData(UserAssignName);
}

void Zelk::setUserTarget(int parameter) {
    const bool isTarget = isBlended(parameter);
    engine_.setUserTarget(isTarget ? parameter : -1);
    userTargetName_ = isTarget ? recordOf(parameter).label : "Click To Assign...";
    if (userTargetName_.empty())
        userTargetName_ = parameterRecords()[parameter].label;  // the module has no such control
    assigning_ = false;
    reportData(UserAssignName);
}

// Displays.

Zelk::View Zelk::slotView(int slot) const {
    View view{displays_.columns[slot + 1]};
    if (slot >= 0 && slot == slotOf("Wave") && wave(0))
        view.cursor = waveFrames_[0] / static_cast<float>(wave(0)->frames);
    return view;
}

Zelk::View Zelk::mainView() const {
    return {displays_.main, 0};
}

Zelk::View Zelk::waveView(int file) const {
    View view{displays_.waves[file]};
    if (!wave(file + 1)) return view;
    if (waveFrames_[file + 1] >= 0) view.cursor = waveFrames_[file + 1] / static_cast<float>(wave(file + 1)->frames);
    const ParameterValues& values = engine_.values();
    const float start = values[DoubleWaveStartPos1 + 6 * file], end = values[DoubleWaveEndPos1 + 6 * file];
    view.rangeStart = std::min(start, end);
    view.rangeEnd = std::max(start, end);
    return view;
}

void Zelk::clearDisplays() {
    displays_.clearSpectra(slotOf("Wave"));
}

// Data.

bool Zelk::setData(int key, const void* bytes, int length) {
    if (within(key, ShaperName, slotCount)) return setShaper(key - ShaperName, textOf(bytes, length));
    if (within(key, LoadWave, waveSlots)) return loadWave(key - LoadWave, textOf(bytes, length));
    switch (key) {
        case PresetPath: setPresetPath(textOf(bytes, length)); return true;
        case DebugText:
            debugText_ = textOf(bytes, length).substr(0, 255);
            reportData(DebugText);
            return true;
        default: return kxDSP::setData(key, bytes, length);
    }
}

const void* Zelk::getData(int key, int& length) {
    if (within(key, WaveName, waveSlots)) return answer(waveNames_[key - WaveName], length);
    if (within(key, WavePath, waveSlots)) return answer(wavePaths_[key - WavePath], length);
    if (within(key, ShaperName, slotCount)) {
        const Shaper* kind = shapers_[key - ShaperName];
        return answerText(kind ? kind->name : "None", length);
    }
    const auto number = [&](std::int32_t value) { return answers_.copy(key, value, length); };
    if (within(key, WaveFrames, waveSlots)) {
        const WaveSpectrum* file = wave(key - WaveFrames);
        return number(file ? file->frames : 0);
    }
    switch (key) {
        case PresetName: return answer(presetName_, length);
        case PresetPath: return answer(presetPath_, length);
        case EffectiveValues: {
            std::array<float, blendedParameterCount> values;
            for (int i = 0; i < blendedParameterCount; ++i) values[i] = engine_.blended(firstSynthParameter + i);
            return answers_.copy(key, values, length);
        }
        case DebugText: return answer(debugText_, length);
        case PartialCount: return number(engine_.soundingPartials());
        case UserAssignName: return answer(userTargetName_, length);
        case UserAssignOn: return answer(assigning_, length);
        default: return kxDSP::getData(key, length);
    }
}

// Parameters and sound.

bool Zelk::prepare(kxStreamInfo* stream) {
    kxDSP::prepare(stream);
    engine_.prepare(stream_ ? stream_->sampleRate() : 44100);
    return true;
}

void Zelk::setParameter(int index, float value) {
    if (index < 0 || index >= synthParameterCount || !std::isfinite(value)) return;
    const int parameter = index + firstSynthParameter;
    kxDSP::setParameter(index, value);
    engine_.setParameter(parameter, value);
    // Macros move envelopes too.
    const bool isMacro = within(parameter, EasySpectralStyle, macroCount) || parameter >= MorphSpectralStyle;
    for (int i = 0; i < 4; ++i)
        if (isMacro || within(parameter, Env1Attack + 5 * i, i < 3 ? 5 : 4)) envelopeChanged_[i] = true;
    for (int i = 0; i < 2; ++i)
        if (within(parameter, DoubleWaveStartPos1 + 6 * i, 2)) rangeChanged_[i] = true;
    // The panel shows a modulation's depth only while it has a source.
    const int inSlots = parameter - Shaper1Main;
    if (within(inSlots, 0, slotCount * slotStride) && within(inSlots % slotStride, ModSrc1, 3))
        sourceChanged_[inSlots / slotStride] = true;
}

std::vector<int> Zelk::refreshTypes() {
    std::vector<int> changed;
    const auto choose = [&](int parameter, const kxParameterType* type) {
        if (std::exchange(recordOf(parameter).type, type) != type) changed.push_back(parameter);
    };
    const auto value = [this](int parameter) { return getParameter(parameter - firstSynthParameter); };
    for (int i = 0; i < 3; ++i)
        choose(ModLfoRate + 4 * i, value(ModLfoSync + 4 * i) > 0.75f ? &lfoRateSynced : &lfoRateFree);
    choose(AutoMorphSpeed, value(AutoMorphSync) >= 0.5f ? &morphSpeedSynced : &morphSpeedFree);
    for (int slot = 0; slot < slotCount; ++slot) {
        const Shaper* shaper = shapers_[slot];
        if (!shaper || !shaper->synced.type) continue;
        const bool isSynced = value(slotParameter(slot, shaper->synced.control)) >= 0.5f;
        choose(slotParameter(slot, Main), isSynced ? shaper->synced.type : shaper->controls[Main].type);
    }
    return changed;
}

float Zelk::valueOffset(int index, bool& valid) {
    const int parameter = index + firstSynthParameter;
    valid = index >= 0 && index < synthParameterCount;
    if (!valid) return 0;
    const ParameterValues& values = engine_.values();
    // The ring on a macro's knob shows the fader beside it.
    if (parameter >= MorphSpectralStyle) return values[parameter - MorphSpectralStyle + EasySpectralStyle] - 0.5f;
    if (within(parameter, DoubleWaveLevel1, static_cast<int>(waveOffsets_.size())))
        return waveOffsets_[parameter - DoubleWaveLevel1];
    return parameter < presetParameterCount ? engine_.blended(parameter) - values[parameter] : 0;
}

bool Zelk::midiIn(MidiEvent& event) {
    const int note = event.data1 & 127;
    switch (event.status < 0x80 ? event.status : event.status & 0xF0) {
        case MidiEvent::NoteStart:
        case MidiEvent::Hit:
        case MidiEvent::NoteOn:
            if (event.data2 > 0) {
                const bool plain = event.status >= 0x80;
                const float detune = plain ? 0 : static_cast<float>(event.transposition) + event.finePitch;
                engine_.noteOn({note, static_cast<float>(event.data2) / 127, plain ? 1 : event.gain, detune});
                return true;
            }
            [[fallthrough]];
        case MidiEvent::NoteOff: engine_.noteOff(note); return true;
        case MidiEvent::Controller: engine_.controller(event.data1, event.data2); return true;
        case MidiEvent::ChannelPressure: engine_.touch(static_cast<float>(event.data1) / 127); return true;
        case MidiEvent::PitchState: engine_.bend(event.pitch); return true;
        default: return false;
    }
}

void Zelk::process(float* const*, float* const* out, int frames, int& flags, int offset) {
    const double beatsPerFrame = stream_->quarterNotesPerSample();
    if (stream_->playing()) beat_ = stream_->position() - stream_->positionOffset();
    if (engine_.sounding()) flags &= ~zovPlugin::ProcessFlags::OutputSilent;
    engine_.render(out[0] + offset, out[1] + offset, frames, beat_, beatsPerFrame);
    beat_ += frames * beatsPerFrame;
}

void Zelk::pollObserver() {
    for (int i = 0; i < 4; ++i)
        if (envelopeChanged_[i].exchange(false)) {
            reportData(Envelope + i);
            reportData(EnvelopeOffset + i);
        }
    for (int i = 0; i < slotCount; ++i)
        if (sourceChanged_[i].exchange(false)) reportData(ShaperChanged + i);
    for (int i = 0; i < 2; ++i)
        if (rangeChanged_[i].exchange(false)) reportData(WaveOverview + i);

    engine_.reclaimWaves();

    SpectrumShot& shot = engine_.shot;
    const bool sounding = engine_.soundingPartials() > 0;
    // A note's last shot arrives together with its end, and would stay.
    const bool taken = sounding && shot.state.load(std::memory_order_acquire) == SpectrumShot::Taken;
    if (taken) {
        displays_.draw(shot, slotOf("Wave"));
        waveFrames_ = shot.waveFrame;
        for (int i = 0; i < static_cast<int>(waveOffsets_.size()); ++i) {
            const WaveSettings::File& f = shot.waves.files[i / 6];
            const float modulated[] = {f.level, f.shift, f.speed, f.acceleration, f.start, f.end};
            waveOffsets_[i] = modulated[i % 6] - engine_.values()[DoubleWaveLevel1 + i];
        }
    } else if (!sounding && wasSounding_) {
        clearDisplays();
        waveFrames_.fill(-1);
        waveOffsets_.fill(0);
    }
    if (taken || sounding != wasSounding_) {
        for (int slot = 0; slot < slotCount; ++slot) reportData(SlotSpectrum + slot);
        for (const int key : {MainSpectrum + 0, DoubleWaveSpectrum + 0, WaveOverview + 0, WaveOverview + 1})
            reportData(key);
    }
    wasSounding_ = sounding;
    shot.state.store(SpectrumShot::Wanted, std::memory_order_release);
    kxDSP::pollObserver();
}

void Zelk::reportAll() {
    reportData(PresetName);
    reportWaves();
    for (int i = 0; i < slotCount; ++i) reportData(ShaperChanged + i);
    for (int i = 0; i < 4; ++i) envelopeChanged_[i] = true;
    reportData(UserAssignName);
}

kxDSP* createZelk(kxDSP* owner, kxStreamInfo* stream) {
    return new Zelk(owner, stream);
}
