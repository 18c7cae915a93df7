#include "tests/engine/modules/rig/RunningModule.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <bitset>
#include <cmath>
#include <numbers>
#include <random>
#include <stdexcept>

#include "engine/core/N4MidiPart.h"
#include "engine/core/registry.h"
#include "tests/support/RealTimeGuard.h"

using namespace Zov::N4;
using namespace zovPlugin;

StereoSignal noise(int frames, float level) {
    std::minstd_rand random(1);
    StereoSignal signal = silence(frames);
    for (auto& channel : signal)
        for (float& sample : channel) sample = level * (static_cast<float>(random() % 65536) / 32768 - 1);
    return signal;
}

StereoSignal impulse(int frames) {
    StereoSignal signal = silence(frames);
    signal[0][0] = signal[1][0] = 1;
    return signal;
}

StereoSignal silence(int frames) {
    return constant(frames, 0);
}

StereoSignal constant(int frames, float level) {
    return {std::vector(frames, level), std::vector(frames, level)};
}

StereoSignal sine(int frames, double hz, float level, double sampleRate) {
    StereoSignal signal = silence(frames);
    for (int i = 0; i < frames; ++i)
        signal[0][i] = signal[1][i] = level * static_cast<float>(std::sin(2 * std::numbers::pi * hz / sampleRate * i));
    return signal;
}

float peakOf(std::span<const float> signal) {
    float peak = 0;
    for (const float sample : signal) {
        if (std::isnan(sample)) return INFINITY;
        peak = std::max(peak, std::abs(sample));
    }
    return peak;
}

// The group that all other parts stand in: it plays the test's signal to them and takes what they made of it.
class RunningModule::Source final : public N4MidiPart {
public:
    using N4MidiPart::N4MidiPart;

    void process(float* const* in, float* const* out, int frames, int& flags, int) override {
        for (int channel = 0; channel < channelWidth(flags); ++channel)
            std::copy_n(rig->signal_[channel], frames, out[channel]);
        if (!rig->isInputSilent_) flags &= ~(ProcessFlags::InputSilent | ProcessFlags::OutputSilent);

        const double position = stream_->position();
        const int piece = rig->piece > 0 ? rig->piece : frames, flagsBefore = flags;
        bool sounded = false;
        for (int done = 0; done < frames; done += piece) {
            const int count = std::min(piece, frames - done);
            flags = flagsBefore;
            N4MidiPart::process(in, out, count, flags, done);
            sounded |= !(flags & ProcessFlags::OutputSilent);
            if (stream_->playing()) stream_->advance(count);
        }
        stream_->setPosition(position);

        rig->flags = sounded ? flags & ~(ProcessFlags::InputSilent | ProcessFlags::OutputSilent) : flags;
        for (int channel = 0; channel < N4Patch::channelCount; ++channel) {
            std::copy_n(out[channel], frames, rig->signal_[channel]);
            if (!sounded)
                rig->loudestInSilence = std::max(rig->loudestInSilence, peakOf({out[channel], out[channel] + frames}));
        }
    }

    RunningModule* rig = nullptr;
};

class RunningModule::Listener final : public kxDSP {
public:
    using kxDSP::kxDSP;

    bool prepare(kxStreamInfo* stream) override {
        held.reset();
        phase_ = 0;
        return kxDSP::prepare(stream);
    }

    bool midiIn(MidiEvent& event) override {
        if (!rig) return true;  // the patch's greeting
        if (startsNote(event)) held.set(newest_ = event.data1);
        if (endsNote(event)) held.reset(event.data1);
        if (endsAll(event)) held.reset();
        if (rig->heard.size() < rig->heard.capacity())
            rig->heard.push_back({rig->now + rendered, index, event});
        else
            rig->flooded_ = true;
        return true;
    }

    void process(float* const*, float* const* out, int frames, int& flags, int offset) override {
        rendered += frames;
        if (held.none()) return;
        const float step = std::min(440 * std::exp2((newest_ - 69) / 12.0f) / stream_->sampleRate(), 0.5f);
        for (int i = offset; i < offset + frames; ++i) {
            phase_ += phase_ + step < 1 ? step : step - 1;
            out[0][i] += 0.2f * phase_ - 0.1f;
            out[1][i] += 0.2f * phase_ - 0.1f;
        }
        flags &= ~ProcessFlags::OutputSilent;
    }

    RunningModule* rig = nullptr;
    int index = 0;
    int rendered = 0;  // frames of this block
    std::bitset<256> held;

private:
    std::uint8_t newest_ = 0;
    float phase_ = 0;
};

std::string RunningModule::withListeners(std::string_view type, int count) {
    std::string parts =
        "<N4Part id='module' Type='" + std::string(type) + "' Children='" + std::to_string(count) + "'/>";
    for (int i = 0; i < count; ++i) parts += "<N4Part Type='Listener'/>";
    return parts;
}

RunningModule::RunningModule(std::string_view typeOrParts, float sampleRate, int maxBlockSize, int channels) {
    // Entered only now, when the suite has long made its list of modules.
    static const RegisteredModule<Source> source("Source", GroupModule);
    static const RegisteredModule<Listener> listener("Listener", InstrumentModule);

    stream.setSampleRate(sampleRate);
    stream.setMaxBlockSize(maxBlockSize);
    stream.setOutputChannelCount(channels);
    stream.setTotalChannelCount(channels);
    stream.setPlaying(true);
    for (auto& channel : hostOutput_) channel.resize(maxBlockSize);
    instance = std::make_unique<N4Instance>(nullptr, nullptr, &stream);

    std::string parts(typeOrParts), complaints;
    if (const ModuleType* type = findModuleType(typeOrParts))
        parts = withListeners(typeOrParts, type->kind <= MidiModule ? 1 : 0);
    const auto xml = parseXml("<N4Patch><N4Part Type='Source' Children='999'/>" + parts + "</N4Patch>", &complaints);
    if (xml) patch = instance->createPatch(*xml, &complaints);
    if (!complaints.empty() || patch->partCount() < 2)
        throw std::invalid_argument("no patch of " + parts + ": " + complaints);
    findParts();
}

void RunningModule::findParts() {
    static_cast<Source*>(patch->part(0))->rig = this;
    module = patch->part(1);
    listeners_.clear();
    for (int i = 1; i < patch->partCount(); ++i)
        if (auto* listener = dynamic_cast<Listener*>(patch->part(i))) {
            listener->rig = this;
            listener->index = static_cast<int>(listeners_.size());
            listeners_.push_back(listener);
        }
    makeRoomForEvents();
}

std::string RunningModule::save() const {
    return writeXml(patch->write());
}

std::string RunningModule::load(const std::string& patchText) {
    std::string complaints;
    if (const auto xml = parseXml(patchText, &complaints)) patch->read(*xml, &complaints);
    findParts();
    return complaints;
}

int RunningModule::indexOf(std::string_view key) {
    const auto* parameter = dynamic_cast<kxDSP::kxParameter*>(module->getAttribute(key));
    if (!parameter) throw std::invalid_argument("no parameter " + std::string(key));
    return parameter->index;
}

void RunningModule::choose(std::string_view key, const std::string& text) {
    const float value = module->getParameterInfo(indexOf(key))->type->valueFromText(text, -1);
    if (value < 0) throw std::invalid_argument(std::string(key) + " can't be " + text);
    set(key, value);
}

std::string RunningModule::shown(std::string_view key) {
    const kxParameterType& type = *module->getParameterInfo(indexOf(key))->type;
    const float value = module->getParameter(indexOf(key));
    return type.getValueText(value) + type.getUnitText(value);
}

bool RunningModule::setText(std::string_view key, const std::string& text) {
    return module->setData(indexOf(key), text.c_str(), static_cast<int>(text.size()) + 1);
}

void RunningModule::makeRoomForEvents() {
    constexpr std::size_t room = 4096;
    if (std::exchange(flooded_, false)) ADD_FAILURE() << "A flood of events before frame " << now;
    if (!listeners_.empty() && heard.capacity() < heard.size() + room) heard.reserve(2 * heard.size() + room);
}

void RunningModule::midi(MidiEvent event) {
    makeRoomForEvents();
    const RealTimeGuard guard;
    instance->midiIn(event);
}

void RunningModule::notify(int change, double jump) {
    makeRoomForEvents();
    const RealTimeGuard guard;
    const RenderScope rendering;
    instance->tempoChanged(change | (stream.playing() ? Transport::Playing : 0), jump);
}

void RunningModule::setTempo(double tempo) {
    stream.setTempo(tempo);
    notify(Transport::Tempo);
}

void RunningModule::setBarLength(double quarterNotes) {
    stream.setQuarterNotesPerBar(quarterNotes);
    notify(Transport::Meter);
}

void RunningModule::setPlaying(bool playing) {
    stream.setPlaying(playing);
    notify(playing ? Transport::Started : Transport::Stopped);
}

void RunningModule::jumpTo(double position) {
    const double jump = position - stream.position();
    stream.setPosition(position);
    notify(Transport::Jumped, jump);
}

void RunningModule::setSampleRate(float rate) {
    stream.setSampleRate(rate);
    instance->prepare(&stream);
}

void RunningModule::run(SurroundSignal& signal, std::span<const int> blocks, bool silent) {
    const int frames = static_cast<int>(std::ranges::max(signal, {}, &std::vector<float>::size).size());
    for (auto& channel : signal) channel.resize(frames);
    isInputSilent_ = silent;
    const auto& hostOrder = stemLayouts[stream.outputChannelCount()];
    for (int done = 0, i = 0; done < frames; ++i) {
        const int wanted = blocks.empty() ? frames : blocks[i % blocks.size()];
        const int count = std::min({wanted, frames - done, stream.maxBlockSize()});
        std::array<float*, N4Patch::channelCount> in{}, out{};
        for (int channel = 0; channel < N4Patch::channelCount; ++channel) {
            signal_[channel] = signal[channel].data() + done;
            out[channel] = hostOutput_[channel].data();
        }
        for (int channel = 0; hostOrder[channel] != -1; ++channel)
            if (hostOrder[channel] >= 0) in[hostOrder[channel]] = signal_[channel];
        {
            const RealTimeGuard guard;
            int hostFlags = ProcessFlags::ClearOutputs;
            instance->process(in.data(), out.data(), count, hostFlags, 0);
        }
        if (stream.playing()) stream.advance(count);
        for (Listener* listener : listeners_) listener->rendered = 0;
        done += count;
        now += count;
        makeRoomForEvents();
    }
}

StereoSignal RunningModule::process(StereoSignal signal, std::span<const int> blocks) {
    SurroundSignal all = processAll({std::move(signal[0]), std::move(signal[1])}, blocks);
    return {std::move(all[0]), std::move(all[1])};
}

SurroundSignal RunningModule::processAll(SurroundSignal signal, std::span<const int> blocks) {
    run(signal, blocks, false);
    return signal;
}

StereoSignal RunningModule::render(int frames, int block) {
    SurroundSignal all{std::vector<float>(frames)};
    run(all, {&block, 1}, true);
    return {std::move(all[0]), std::move(all[1])};
}

StereoSignal RunningModule::ringOut(int frames) {
    StereoSignal all;
    while (static_cast<int>(all[0].size()) < frames) {
        const StereoSignal block = render(std::min(512, stream.maxBlockSize()));
        if (isSilent()) break;
        for (int channel = 0; channel < 2; ++channel)
            all[channel].insert(all[channel].end(), block[channel].begin(), block[channel].end());
    }
    return all;
}

std::vector<HeardEvent> RunningModule::noteStarts() const {
    std::vector<HeardEvent> starts = heard;
    std::erase_if(starts, [](const HeardEvent& heard) { return !startsNote(heard.event); });
    return starts;
}

std::vector<HeardEvent> RunningModule::noteEnds() const {
    std::vector<HeardEvent> ends = heard;
    std::erase_if(ends, [](const HeardEvent& heard) { return !endsNote(heard.event); });
    return ends;
}

int RunningModule::heldNotes() const {
    std::size_t count = 0;
    for (const Listener* listener : listeners_) count += listener->held.count();
    return static_cast<int>(count);
}
