#include "platform/aax/effect.h"

namespace aax {

Result AAX_CEffectParameters::GetNumberOfChunks(std::int32_t& count) {
    count = 0;
    return Success;
}

Result AAX_CEffectParameters::GetChunkIDFromIndex(std::int32_t, std::uint32_t&) {
    return ErrorInvalidChunkIndex;
}
Result AAX_CEffectParameters::GetChunkSize(std::uint32_t, std::uint32_t&) {
    return ErrorIncorrectChunkSize;
}
Result AAX_CEffectParameters::GetChunk(std::uint32_t, ChunkRecord*) {
    return ErrorIncorrectChunkSize;
}

Result AAX_CEffectParameters::CompareActiveChunk(const ChunkRecord*, bool& equal) {
    equal = true;
    return Success;
}

Parameter* AAX_CEffectParameters::GetParameter(const std::string& id) const {
    const auto found = byId_.find(id);
    return found == byId_.end() ? nullptr : found->second;
}

Result AAX_CEffectParameters::GetParameterNormalizedValue(const std::string& id, double& value) const {
    const Parameter* parameter = GetParameter(id);
    if (!parameter) return ErrorInvalidParameter;
    value = parameter->GetNormalizedValue();
    return Success;
}

void AAX_CEffectParameters::DispatchPackets() {
    for (const Packet& packet : packets_)
        if (packet.parameter->packetWaits.load(std::memory_order_relaxed) &&
            packet.parameter->packetWaits.exchange(false, std::memory_order_acquire))
            packet.handler(packet.port);
}

Parameter* AAX_CEffectParameters::AddParameter(std::unique_ptr<Parameter> parameter) {
    byId_.emplace(parameter->id, parameter.get());
    parameters_.push_back(std::move(parameter));
    return parameters_.back().get();
}

void AAX_CEffectParameters::RegisterPacket(Parameter* parameter, int port, std::function<void(int)> handler) {
    packets_.push_back({parameter, port, std::move(handler)});
}

Result AAX_CEffectParameters::Record(const std::string& id, Controller::Gesture gesture, double value) {
    if (!GetParameter(id)) return ErrorInvalidParameter;
    if (controller_) controller_->ParameterGesture(id, gesture, value);
    return Success;
}

Result AAX_CEffectParameters::TouchParameter(const std::string& id) {
    return Record(id, Controller::Gesture::Touch, 0);
}

Result AAX_CEffectParameters::SetParameterNormalizedValue(const std::string& id, double value) {
    if (Parameter* parameter = GetParameter(id)) parameter->SetNormalizedValue(value);
    return Record(id, Controller::Gesture::Set, value);
}

Result AAX_CEffectParameters::ReleaseParameter(const std::string& id) {
    return Record(id, Controller::Gesture::Release, 0);
}

Result AAX_CEffectParameters::UpdateParameterNormalizedValue(const std::string& id, double value) {
    if (Parameter* parameter = GetParameter(id)) parameter->UpdateNormalizedValue(value);
    return Record(id, Controller::Gesture::Update, value);
}

}  // namespace aax
