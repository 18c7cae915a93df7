#include "framework/kxDSP.h"

#include <algorithm>

#include "framework/keyedData.h"

kxDSP::kxDSP(zov::Node* owner, kxStreamInfo* stream) : Node(owner), stream_(stream) {}

kxDSP::~kxDSP() {
    delete observers_.load();
}

void kxDSP::setParameterTable(const ParameterRecord* table, int shown, int total) {
    table_ = table;
    shown_ = shown;
    total_ = total;
    values_.resize(total);
    attributesByKey_.clear();
    attributes_.clear();
    for (int i = 0; i < total; ++i) {
        const ParameterRecord* record = getParameterInfo(i);
        if (!record) continue;
        values_[i] = record->defaultValue;
        if (!record->key) continue;
        attributes_.push_back(std::make_unique<kxParameter>(this, i));
        attributesByKey_[record->key] = attributes_.back().get();
    }
}

bool kxDSP::setData(int, const void*, int) {
    return false;
}

const void* kxDSP::getData(int, int& length) {
    length = 0;
    return nullptr;
}

std::span<const char> kxDSP::savedData(int index) {
    return askBytes(*this, index);
}

void kxDSP::setChildParameter(zovPlugin::IDSPInterface* child, int index, float value) {
    if (index >= 0) child->setParameter(index, value);
}

void kxDSP::release() {
    report(kxObserver::NodeGoing, -1);
    delete this;
}

bool kxDSP::setStreamInfo(zovPlugin::IStreamInfoInterface* info) {
    return prepare(static_cast<kxStreamInfo*>(info));
}

bool kxDSP::prepare(kxStreamInfo* stream) {
    if (stream) stream_ = stream;
    changed();
    return true;
}

void kxDSP::process(float* const*, float* const* out, int frames, int& flags, int offset) {
    if (!(flags & zovPlugin::ProcessFlags::ClearOutputs)) return;
    flags &= ~zovPlugin::ProcessFlags::ClearOutputs;
    const int channels = std::min(stream_ ? stream_->outputChannelCount() : 2, 6);
    for (int channel = 0; channel < channels; ++channel) std::fill_n(out[channel] + offset, frames, 0.0f);
}

void kxDSP::setParameter(int index, float value) {
    if (index < 0 || index >= total_) return;
    values_[index] = value;
    changed();
    report(kxObserver::ParameterSet, index, value);
}

void kxDSP::applyParameters() {
    for (int i = 0; i < total_; ++i) setParameter(i, getParameter(i));
}

float kxDSP::getParameter(int index) {
    return index >= 0 && index < total_ ? static_cast<float>(values_[index]) : 0;
}

const ParameterRecord* kxDSP::getParameterInfo(int index) {
    return table_ && index >= 0 && index < total_ ? &table_[index] : nullptr;
}

float kxDSP::valueOffset(int, bool& valid) {
    valid = false;
    return 0;
}

void kxDSP::pollObserver() {
    if (N4ObserverChain* chain = observers_.load(std::memory_order_acquire)) chain->poll();
}

zov::INode::IAttribute* kxDSP::getAttribute(std::string_view name) {
    const auto found = attributesByKey_.find(name);
    return found == attributesByKey_.end() ? nullptr : found->second;
}

Zov::N4::N4Patch* kxDSP::patch() {
    auto* parent = dynamic_cast<kxDSP*>(parentNode());
    return parent ? parent->patch() : nullptr;
}

Zov::N4::N4Instance* kxDSP::instance() {
    auto* parent = dynamic_cast<kxDSP*>(parentNode());
    return parent ? parent->instance() : nullptr;
}

zov::Node* kxDSP::instanceOwner() {
    if (!instance()) return nullptr;
    auto* parent = dynamic_cast<kxDSP*>(parentNode());
    return parent && parent->instance() ? parent->instanceOwner() : parentNode();
}

N4ObserverChain& kxDSP::observers() {
    if (!observers_.load(std::memory_order_relaxed))
        observers_.store(new N4ObserverChain(this), std::memory_order_release);
    return *observers_.load(std::memory_order_relaxed);
}

void kxDSP::report(int kind, int index, float value, const void* data, int extra) {
    if (N4ObserverChain* chain = observers_.load(std::memory_order_acquire))
        chain->notify(this, kind, index, value, data, extra);
}

const ParameterRecord* kxDSP::muteOrSoloRecord(int index) {
    static const kxParameterTypeOnOff onOff;
    static const ParameterRecord mute{muteIndex, "mute", 0, 0, "Mute", &onOff};
    static const ParameterRecord solo{soloIndex, "solo", 0, 0, "Solo", &onOff};
    return index == muteIndex ? &mute : index == soloIndex ? &solo : nullptr;
}
