#include "engine/core/N4Patch.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "engine/core/FileRecord.h"
#include "engine/core/ModMatrix.h"
#include "engine/core/N4Instance.h"
#include "engine/core/N4Voice.h"
#include "engine/core/OutputBuses.h"
#include "engine/core/patchParameters.h"
#include "engine/dsp/Glide.h"
#include "framework/keyedData.h"
#include "framework/log.h"

namespace Zov::N4 {

using namespace zovPlugin;

PartRecord::~PartRecord() {
    if (!module) return;
    debugPrint(DebugMask::Objects, "%s deleted", type->name.c_str());
    module->release();
}

N4PatchContext* patchContext(kxDSP* owner) {
    N4Patch* const patch = owner ? owner->patch() : nullptr;
    return patch ? &patch->context() : nullptr;
}

N4Patch::N4Patch(N4Instance& owner, kxStreamInfo* stream) : kxDSP(&owner, stream), tree_(std::make_unique<Tree>()) {
    const N4PatchContext& shared = owner.context();
    context_.content = shared.content;
    context_.voices = shared.voices;
    context_.outputs = shared.outputs;
    context_.hostInput = shared.hostInput;
    context_.instance = &owner;
    context_.patch = this;
    setParameterTable(patchParameters, PatchParameter::Count, PatchParameter::Count);
    for (int i = 0; i < PatchParameter::Count; ++i) setParameter(i, getParameter(i));
    if (stream) prepare(stream);
}

N4Patch::~N4Patch() = default;

bool N4Patch::setData(int key, const void* bytes, int length) {
    if (key >= PatchParameter::FirstText && key < PatchParameter::FirstText + static_cast<int>(std::size(texts_))) {
        if (key == PatchParameter::Mod1Data) return context_.lfo[0].setStepData(bytes, length);
        if (key == PatchParameter::Mod2Data) return context_.lfo[1].setStepData(bytes, length);
        const auto text = bytesOf(bytes, length);
        texts_[key - PatchParameter::FirstText].assign(text.begin(), text.end());
        return true;
    }
    if (key != PatchKey::FileReplaced && key != PatchKey::FileRemoved && key != PatchKey::GrooveChanged) return false;
    const TreeReader tree(tree_);
    bool taken = false;
    for (const PartEntry& entry : tree->entries)
        if (entry.record->module) taken |= entry.record->module->setData(key, bytes, length);
    return taken;
}

const void* N4Patch::getData(int key, int& length) {
    const TreeReader tree(tree_);
    if (key == PatchKey::Context) {
        length = sizeof(void*);
        return &context_;
    }
    if (key == PatchKey::AnySolo) return answerLive(anySolo_, length);
    if (key == PatchParameter::Mod1Data) return context_.lfo[0].stepData(length);
    if (key == PatchParameter::Mod2Data) return context_.lfo[1].stepData(length);
    if (key >= PatchParameter::FirstText && key < PatchParameter::FirstText + static_cast<int>(std::size(texts_))) {
        const std::string& text = texts_[key - PatchParameter::FirstText];
        return answer(std::span(text), length);
    }
    if (key == PatchKey::LoadedFiles || key == PatchKey::MissingFiles) {
        FileRecord* first = nullptr;
        FileRecord** last = &first;
        for (const PartEntry& entry : tree->entries)
            if (entry.record->module) last = appendFileRecords(last, *entry.record->module, key);
        return first ? answer(*first, length) : noAnswer(length);
    }
    if (key == DataKey::Latency) {
        latency_ = 0;
        for (const PartEntry& entry : tree->entries)
            if (entry.record->module) latency_ += ask<std::int32_t>(*entry.record->module, key).value_or(0);
        return answer(latency_, length);
    }
    if (key == PatchKey::MasterGroove)
        for (const PartEntry& entry : tree->entries)
            if (const void* groove = entry.record->module ? entry.record->module->getData(key, length) : nullptr)
                return groove;
    return noAnswer(length);
}

bool N4Patch::prepare(kxStreamInfo* stream) {
    kxDSP::prepare(stream);
    const std::lock_guard lock(edit_);
    if (stream) {
        maxBlockSize_ = stream->maxBlockSize();
        fadeStep_ = controlStep(*stream);
        makeRoomForFades(*tree_.current());
    }
    if (stream_)
        for (ModulatorParams& lfo : context_.lfo) lfo.prepare(stream_, stream_->sampleRate() / 32);
    for (const PartEntry& entry : tree_.current()->entries)
        if (kxDSP* const module = entry.record->module) {
            module->prepare(stream);
            greet(*module);
        }
    pitchChanged_ = true;  // a greeting brings the plain one, past the parts above
    return true;
}

template <typename Visit>
void N4Patch::forEachRunningPart(const Tree& tree, Visit visit) {
    for (const PartEntry& entry : tree.entries)
        if (entry.record->module && entry.record->bypassState.load(std::memory_order_acquire) == PartRecord::Running)
            visit(*entry.record->module);
}

void N4Patch::tempoChanged(int flags, double jump) {
    const TreeReader tree(tree_);
    for (ModulatorParams& lfo : context_.lfo) lfo.tempoChanged();
    forEachRunningPart(*tree, [&](kxDSP& part) { part.tempoChanged(flags, jump); });
}

MidiEvent N4Patch::pitchEvent() {
    const auto step = [this](int index) { return patchParameters[index].type->realValue(getParameter(index)); };
    MidiEvent event;
    event.status = MidiEvent::PitchState;
    event.data1 = static_cast<std::uint8_t>(step(PatchParameter::BendRangeUp));
    event.data2 = static_cast<std::uint8_t>(step(PatchParameter::BendRangeDown));
    event.pitch = bend_;
    event.finePitch =
        12 * step(PatchParameter::Octave) + step(PatchParameter::Semitones) + 0.01f * step(PatchParameter::Cents);
    return event;
}

void N4Patch::greet(kxDSP& part) {
    part.patchStateChanged(context_.state);
    if (stream_)
        part.tempoChanged(
            Transport::Jumped | Transport::Tempo | Transport::Meter | (stream_->playing() ? Transport::Started : 0), 0);
    MidiEvent event = pitchEvent();
    part.midiIn(event);
}

void N4Patch::updateState(const Tree& tree) {
    const auto value = [this](int index) { return getParameter(index); };
    const auto step = [this](int index) { return patchParameters[index].type->stepOf(getParameter(index)); };
    PatchState& state = context_.state;
    for (int i = 0; i < 6; ++i) {
        if (state.knobs[i] == value(PatchParameter::Knob1 + i)) continue;
        state.knobs[i] = value(PatchParameter::Knob1 + i);
        state.knobStamp = state.knobStamp + 1;
    }
    state.keyswitch = step(PatchParameter::Keyswitch) - 1;
    state.sendsOn = value(PatchParameter::SendsOn);
    state.outputOn = value(PatchParameter::OutputOn);
    state.mainGain = value(PatchParameter::Level) * value(PatchParameter::Level);
    state.panOffset = value(PatchParameter::Pan) - 0.5f;
    state.monoOverride = step(PatchParameter::Mono);
    state.glideOverride = step(PatchParameter::GlideMode);
    state.glideTimeScale = 2 * value(PatchParameter::GlideTime);
    for (int i = 0; i < 2 * ModMatrix::fieldCount; ++i)
        ModMatrix::setField(state.rows[i / ModMatrix::fieldCount], i % ModMatrix::fieldCount,
                            value(PatchParameter::ModSource1 + i), step(PatchParameter::ModSource1 + i));

    debugPrint(DebugMask::PatchState, "gain %.3f, pan %.2f, keyswitch %d, mono %d, glide %d", double{state.mainGain},
               double{state.panOffset}, int{state.keyswitch}, int{state.monoOverride}, int{state.glideOverride});

    forEachRunningPart(tree, [&](kxDSP& part) { part.patchStateChanged(state); });
}

// It takes the way of the notes, so that a part hears what those above it make of it, and nothing else.
void N4Patch::sendPitchState(const Tree& tree, std::uint8_t channel) {
    MidiEvent pitch = pitchEvent();
    pitch.channel = channel;
    sendDown(tree, pitch);
    sendToEffects(tree, pitch);
}

void N4Patch::sendDown(const Tree& tree, MidiEvent& event) {
    forEachTopEntry(tree.entries.data(), static_cast<int>(tree.entries.size()),
                    [&](const PartEntry& entry) { sendMidi(entry, event); });
}

void N4Patch::sendToEffects(const Tree& tree, MidiEvent& event) {
    for (const PartEntry& entry : tree.entries) {
        const PartRecord& record = *entry.record;
        if (record.kind() == EffectModule && record.bypassState.load(std::memory_order_acquire) == PartRecord::Running)
            record.module->midiIn(event);
    }
}

// Solo silences the players that neither are soloed nor contain or stand in something that is.
void N4Patch::updateSolo(const Tree& tree) {
    const auto& entries = tree.entries;
    const auto soloed = [](const PartEntry& entry) { return static_cast<bool>(entry.record->soloed); };
    const bool any = std::any_of(entries.begin(), entries.end(), soloed);
    std::size_t soloEnd = 0;
    for (std::size_t i = 0; i < entries.size(); ++i) {
        const auto first = entries.begin() + static_cast<std::ptrdiff_t>(i);
        if (soloed(*first)) soloEnd = std::max(soloEnd, i + first->below + 1);
        const int kind = first->record->kind();
        first->record->silencedBySolo = any && kind >= MidiModule && kind <= MidiEffectModule && i >= soloEnd &&
                                        std::none_of(first, first + first->below + 1, soloed);
    }
    anySolo_ = any ? 1 : 0;
}

void N4Patch::process(float* const*, float* const* out, int frames, int& flags, int offset) {
    const TreeReader tree(tree_);
    rendering_ = tree.get();
    if (!tree->entered) {
        for (PartRecord* record : tree->leaving)
            if (record->voices) record->voices->freeAllVoices();
        tree->entered = true;
        pitchChanged_ = true;  // new parts have been greeted
    }
    if (stateChanged_.exchange(false)) updateState(*tree);
    if (pitchChanged_.exchange(false)) sendPitchState(*tree, 0);
    if (soloChanged_.exchange(false)) updateSolo(*tree);
    if (disabledNow_.exchange(false)) forEachRunningPart(*tree, [](kxDSP& part) { part.patchDisabled(); });
    for (ModulatorParams& lfo : context_.lfo) lfo.advance(frames);
    for (const auto& assignment : tree->assignments)
        if (assignment->driverCount > 0) keepTurned(*assignment);

    flags = (flags & ~widthBits) | widthFlags(stream_ ? stream_->outputChannelCount() : 2);
    forEachTopEntry(tree->entries.data(), static_cast<int>(tree->entries.size()),
                    [&](const PartEntry& entry) { renderPart(out, frames, flags, offset, entry); });
    rendering_ = nullptr;
}

void N4Patch::stopParts(const PartEntry& entry, PartRecord::BypassState state) {
    for (const PartEntry* part = &entry; part <= &entry + entry.below; ++part) {
        if (part->record->voices) part->record->voices->freeAllVoices();
        part->record->bypassState.store(state, std::memory_order_release);
    }
}

void N4Patch::renderPart(float* const* channels, int frames, int& flags, int offset, const PartEntry& entry) {
    PartRecord& record = *entry.record;
    if (record.bypassState.load(std::memory_order_acquire) == PartRecord::Reset && !record.bypassed) {
        if (record.module) greet(*record.module);
        pitchChanged_ = true;  // see prepare()
        record.bypassState.store(PartRecord::Running, std::memory_order_relaxed);
    }
    if (record.bypassState.load(std::memory_order_relaxed) != PartRecord::Running) return;
    if (std::exchange(record.isNew, false)) {
        record.muteGain = record.muted || record.silencedBySolo ? 1 : 0;
        record.bypassGain = record.bypassed || record.resting ? 1 : 0;
        if (record.bypassed) return stopParts(entry, PartRecord::Reset);
    }
    if (record.resting && record.bypassGain == 1) return;

    const auto run = [&] {
        if (record.module) {
            if (flags & ProcessFlags::InputSilent)
                flags |= ProcessFlags::OutputSilent;
            else
                flags &= ~ProcessFlags::OutputSilent;
            record.module->process(channels, channels, frames, flags, offset);
            if (!(flags & ProcessFlags::OutputSilent)) flags &= ~ProcessFlags::InputSilent;
            // Channels that it has added need clearing, even when a later part drops them again.
            if (context_.outputs) context_.outputs->select(0, channelWidth(flags));
        }
        if (!record.runsChildren())
            forEachChild(entry, [&](const PartEntry& child) { renderPart(channels, frames, flags, offset, child); });
    };

    // How much of the input stands in for the output, at the start and at the end of the block.
    const float move = fadeStep_ * static_cast<float>(frames);
    const auto kept = [&record] { return 1 - (1 - record.bypassGain) * (1 - record.muteGain); };
    const auto approach = [move](float& gain, bool up) {
        gain = up ? std::min(1.0f, gain + move) : std::max(0.0f, gain - move);
    };
    const float from = kept(), bypassFrom = record.bypassGain;
    approach(record.bypassGain, record.bypassed || record.resting);
    approach(record.muteGain, record.muted || record.silencedBySolo);
    const float to = kept();
    const std::size_t level = static_cast<std::size_t>(channelCount) * maxBlockSize_, saveAt = fadeDepth_ * level;
    // A group that has just become deeper than the tree this block began with goes without its fade.
    if ((from == 0 && to == 0) || saveAt + level > rendering_->savedInputs.size()) return run();

    const int flagsBefore = flags;
    const int count = std::max(channelWidth(flags), std::min(stream_->outputChannelCount(), channelCount));
    float* const saved = &rendering_->savedInputs[saveAt];
    for (int channel = 0; channel < count; ++channel)
        std::copy_n(channels[channel] + offset, frames, saved + channel * maxBlockSize_);
    // Input that starts or stops at once would tick in an effect's echoes. So it fades as well, in the quarter of the
    // way where the effect is faintest, and what the effect doesn't get goes around it.
    const bool isEffect = record.kind() == EffectModule;
    const float bypassSlope = (record.bypassGain - bypassFrom) / static_cast<float>(frames);
    const auto around = [&](int i) {
        return std::max(0.0f, 4 * (bypassFrom + bypassSlope * static_cast<float>(i + 1)) - 3);
    };
    for (int channel = 0; isEffect && channel < count; ++channel)
        for (int i = 0; i < frames; ++i) channels[channel][offset + i] *= 1 - around(i);
    ++fadeDepth_;
    run();
    --fadeDepth_;
    const float slope = (to - from) / static_cast<float>(frames);
    for (int channel = 0; channel < std::max(count, channelWidth(flags)); ++channel) {
        float* const output = channels[channel] + offset;
        float* const input = saved + channel * maxBlockSize_;
        if (channel >= count) std::fill_n(input, frames, 0.0f);  // the part has added this channel
        for (int i = 0; isEffect && i < frames; ++i) output[i] += input[i] * around(i);
        if (from == 1 && to == 1)
            std::copy_n(input, frames, output);
        else
            for (int i = 0; i < frames; ++i)
                output[i] += (input[i] - output[i]) * (from + slope * static_cast<float>(i + 1));
    }
    if (from == 1 && to == 1) flags = flagsBefore;
    if (record.bypassed && record.bypassGain == 1) stopParts(entry, PartRecord::FadedOut);
}

float* const* N4Patch::selectOutputBuffers(int bus, int channels) {
    return context_.outputs->select(bus, channels);
}

void N4Patch::freeAllVoices() {
    const TreeReader tree(tree_);
    for (const PartEntry& entry : tree->entries)
        if (entry.record->voices) entry.record->voices->freeAllVoices();
}

void N4Patch::sendMidi(const PartEntry& entry, MidiEvent& event) {
    const PartRecord& record = *entry.record;
    const bool running = record.bypassState.load(std::memory_order_acquire) == PartRecord::Running;
    // What ends a note goes through even where solo keeps new ones out, or it would sound for ever afterwards.
    if (record.module && record.takesMidi() && running && !(record.silencedBySolo && startsNote(event)))
        record.module->midiIn(event);
    if (!record.runsChildren()) forEachChild(entry, [&](const PartEntry& child) { sendMidi(child, event); });
}

bool N4Patch::midiIn(MidiEvent& event) {
    const TreeReader tree(tree_);
    const int type = event.status & 0xF0, note = event.data1 & 127, value = event.data2;
    const bool starts = startsNote(event);
    if (starts)
        heldNotes_.add(note);
    else if (endsNote(event))
        heldNotes_.remove(note);
    else if (endsAll(event))
        heldNotes_.clear();

    MidiEvent routed = event;
    if (starts && type == MidiEvent::NoteOn) {
        routed = {};
        routed.status = MidiEvent::NoteStart;
        routed.data1 = event.data1;
        routed.data2 = event.data2;
        routed.gain = 1;
    }
    if (type >= MidiEvent::NoteOff && type <= MidiEvent::PitchBend) routed.channel = event.status & 0x0F;
    if (type == MidiEvent::Controller) applyAssignments(note, static_cast<float>(value & 127) / 127);
    if (type == MidiEvent::PitchBend) {
        const int position = (value & 127) << 7 | note;  // 0..16383, centre 8192
        bend_ = static_cast<float>(position - 8192) / (position < 8192 ? 8192.0f : 8191.0f);
        sendPitchState(*tree, routed.channel);
    } else if (!(starts && getParameter(PatchParameter::Disabled) >= 0.5f)) {
        sendDown(*tree, routed);
    }
    if (isController(event, MidiController::ResetControllers)) {
        bend_ = 0;
        sendPitchState(*tree, routed.channel);
    }
    // Also where the message didn't get through, or means nothing to the instrument.
    if (isController(event, MidiController::AllSoundOff))
        for (const PartEntry& entry : tree->entries)
            if (entry.record->voices &&
                entry.record->bypassState.load(std::memory_order_acquire) == PartRecord::Running)
                entry.record->voices->resetAllVoices();
    sendToEffects(*tree, event);  // those that listen to MIDI know only the plain messages
    return true;
}

void N4Patch::setParameter(int index, float value) {
    if (!std::isfinite(value)) return;
    const float before = getParameter(index);
    if (index == PatchParameter::Disabled && value >= 0.5f && before < 0.5f) disabledNow_ = true;
    kxDSP::setParameter(index, value);
    // Sent only then: it would end what a part above bends by itself.
    if (index >= PatchParameter::Octave && index <= PatchParameter::BendRangeDown && value != before)
        pitchChanged_ = true;
    for (int lfo = 0; lfo < 2; ++lfo) {
        const int field = index - (lfo == 0 ? PatchParameter::Mod1On : PatchParameter::Mod2On);
        if (field >= 0 && field < ModulatorParams::parameterCount) context_.lfo[lfo].setParameter(field, value);
    }
    stateChanged_ = true;
}

void N4Patch::pollObserver() {
    {
        const TreeReader tree(tree_);
        for (const PartEntry& entry : tree->entries) {
            PartRecord& record = *entry.record;
            if (record.bypassState.load(std::memory_order_acquire) == PartRecord::FadedOut) {
                if (record.module) record.module->prepare(nullptr);
                record.bypassState.store(PartRecord::Reset, std::memory_order_release);
            }
            if (!record.module) continue;
            record.module->pollObserver();
            record.module->kxDSP::pollObserver();  // for modules that only do their own work
        }
    }
    kxDSP::pollObserver();
    const std::lock_guard lock(edit_);
    collectGarbage();
}

}  // namespace Zov::N4
