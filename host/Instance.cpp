#include "host/Instance.h"

#include <algorithm>
#include <cstring>
#include <stdexcept>

Instance::Instance(const Module& module, const aax::InstrumentSetup& variant, float sampleRate)
    : transport(sampleRate), module_(module), variant_(variant), sampleRate_(sampleRate) {
    if (module.createParameters) {
        std::unique_ptr<aax::AAX_CEffectParameters> created(module.createParameters());
        parameters_.reset(dynamic_cast<aax::AAX_CInstrumentParameters*>(created.get()));
        if (parameters_) created.release();
    }
    if (!parameters_ || parameters_->Initialize(this)) throw std::runtime_error("The plug-in can't be started.");
}

Instance::~Instance() = default;

void Instance::play(const Song& song) {
    midi.setEvents(song.events);
    tempos_ = song.tempos;
    nextTempo_ = 0;
    rendered_ = 0;
    transport.locate(0, 0);
    transport.playing = true;
}

void Instance::render(float* const* outputs, int frames) {
    for (; nextTempo_ < tempos_.size() && tempos_[nextTempo_].sample <= rendered_; ++nextTempo_) {
        transport.tempo = tempos_[nextTempo_].tempo;
        transport.numerator = tempos_[nextTempo_].numerator;
        transport.denominator = tempos_[nextTempo_].denominator;
    }
    midi.addFrames(rendered_, frames);

    float* inputs[8] = {};  // an instrument has none
    std::int32_t count = frames;
    aax::RenderContext context{inputs, const_cast<float**>(outputs), &count, &midi, &transport, nullptr};
    parameters_->DispatchPackets();
    parameters_->RenderAudio(&context);
    midi.clear();
    transport.advance(frames);
    rendered_ += frames;
}

void Instance::idle() {
    if (!audioThreadRuns) parameters_->DispatchPackets();
    if (!std::exchange(compareWaits_, false)) return;
    for (const Chunk& chunk : saved_) {
        bool equal = true;
        parameters_->CompareActiveChunk(reinterpret_cast<const aax::ChunkRecord*>(chunk.data()), equal);
        modified_ |= !equal;
    }
}

std::vector<Chunk> Instance::save() {
    std::vector<Chunk> chunks;
    std::int32_t count = 0;
    parameters_->GetNumberOfChunks(count);
    for (std::int32_t i = 0; i < count; ++i) {
        std::uint32_t id = 0, size = 0;
        if (parameters_->GetChunkIDFromIndex(i, id) || parameters_->GetChunkSize(id, size)) continue;
        Chunk chunk(sizeof(aax::ChunkRecord) + size);
        auto* record = reinterpret_cast<aax::ChunkRecord*>(chunk.data());
        record->manufacturer = variant_.manufacturer;
        record->product = variant_.product;
        record->plugin = variant_.plugin;
        record->chunk = id;
        if (!parameters_->GetChunk(id, record)) chunks.push_back(std::move(chunk));
    }
    saved_ = chunks;
    modified_ = false;
    return chunks;
}

void Instance::restore(const std::vector<Chunk>& chunks) {
    for (const Chunk& chunk : chunks) {
        const auto* record = reinterpret_cast<const aax::ChunkRecord*>(chunk.data());
        parameters_->SetChunk(record->chunk, record);
    }
    saved_ = chunks;
    modified_ = false;
}

aax::Result Instance::GetSampleRate(float& rate) {
    rate = sampleRate_;
    return aax::Success;
}

aax::Result Instance::GetOutputStemFormat(aax::Stem& stem) {
    stem = variant_.outputStem;
    return aax::Success;
}

aax::Result Instance::SetSignalLatency(std::int32_t samples) {
    latency_ = samples;
    return aax::Success;
}

void Instance::ParameterGesture(const std::string& id, Gesture gesture, double value) {
    compareWaits_ |= gesture == Gesture::Set || gesture == Gesture::Update;
    if (onGesture) onGesture(id, gesture, value);
}
