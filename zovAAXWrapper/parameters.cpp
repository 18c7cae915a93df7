// The host's parameters, and the roads on which their values travel both ways.
#include "zovAAXWrapper/ZOVAAX_GUI.h"
#include "zovAAXWrapper/ZOVAAX_Parameters.h"

namespace {

constexpr char bypassId[] = "MasterBypassID";
// Touched when something changed that the host knows no parameter for, so that it looks at the state again.
constexpr char privateId[] = "_Zov_Private_Parameter_";

template <typename T>
class ZOVAAX_ParameterDisplayDelegate final : public aax::AAX_IDisplayDelegate<T> {
public:
    ZOVAAX_ParameterDisplayDelegate(const ParameterRecord& record, const ZOVAAX_Parameters* owner, int index,
                                    float scale)
        : record_(record), owner_(owner), index_(index), scale_(scale) {}

    std::string ValueToString(T value, std::size_t maxLength) const override {
        std::string text = record_.type ? record_.type->getValueText(static_cast<float>(value) * scale_) : "";
        if (text.size() > maxLength) {
            while (maxLength > 0 && (text[maxLength] & 0xC0) == 0x80) --maxLength;  // keep UTF-8 characters whole
            text.resize(maxLength);
        }
        return text;
    }
    T StringToValue(const std::string& text) const override {
        const float value = record_.type ? record_.type->valueFromEntry(text, owner_->pluginValue(index_)) : 0;
        if constexpr (std::is_same_v<T, bool>)
            return value > 0.5f;
        else
            return value;
    }

private:
    const ParameterRecord& record_;  // the root's own, whose type may change
    const ZOVAAX_Parameters* owner_;
    int index_;
    float scale_;
};

}  // namespace

void ZOVAAX_Parameters::createParameters() {
    const auto addSwitch = [this](const char* id, const char* name, const char* off, bool automatable) {
        auto parameter = std::make_unique<aax::AAX_CParameter<bool>>(
            id, name, false, std::make_unique<aax::AAX_CBinaryDisplayDelegate>(off, "on"), automatable);
        parameter->steps = 2;
        return AddParameter(std::move(parameter));
    };
    aax::Parameter* bypass = addSwitch(bypassId, "Master Bypass", "bypass", true);
    addSwitch(privateId, privateId, "off", false);

    const int count = root_->getParameterCount(false);
    published_.resize(count);
    edits_ = std::make_unique<RtParked>(count);
    refreshes_ = std::make_unique<RtParked>(count);
    for (int i = 0; i < count; ++i) {
        const ParameterRecord* record = root_->getParameterInfo(i);
        if (record && record->key && *record->key) createParameter(i, *record);
    }
    RegisterPacket(bypass, count, [this, bypass](int) { renderCallback_.setBypassed(bypass->GetValueAsBool()); });
}

void ZOVAAX_Parameters::createParameter(int index, const ParameterRecord& record) {
    const std::string label = record.label ? record.label : record.key;
    int steps = 2;
    Published& entry = published_[index];
    std::unique_ptr<aax::Parameter> parameter;
    if (dynamic_cast<const kxParameterTypeOnOff*>(record.type)) {
        using Display = ZOVAAX_ParameterDisplayDelegate<bool>;
        parameter = std::make_unique<aax::AAX_CParameter<bool>>(
            record.key, label, record.defaultValue > 0.5f, std::make_unique<Display>(record, this, index, 1.0f), true);
    } else {
        const Sibling::Range range = sibling_.rangeOf(index, record.type);
        steps = range.steps;
        entry.scale = range.scale;
        using Display = ZOVAAX_ParameterDisplayDelegate<float>;
        parameter = std::make_unique<aax::AAX_CParameter<float>>(
            record.key, label, record.defaultValue, std::make_unique<Display>(record, this, index, entry.scale), true);
    }
    parameter->steps = steps;
    entry.host = AddParameter(std::move(parameter));
    indexOfId_.emplace(record.key, index);
    RegisterPacket(entry.host, index, [this](int port) { onParameterPacket(port); });
}

void ZOVAAX_Parameters::onParameterPacket(int port) {
    Published& parameter = published_[port];
    const auto value = hostToPluginValue(parameter, parameter.host->GetNormalizedValue());
    if (!value) return;
    // The plug-in has its own edits already, and perhaps a newer value by now.
    const bool own = parameter.ownEditReturns && parameter.ownEdit == *value;
    parameter.ownEditReturns = false;
    if (!own) {
        parameter.ownEdit = -1;
        root_->setParameter(port, *value);
    }
    if (settleCountdown_ == 0) parameter.lastHostValue = *value;
}

std::optional<float> ZOVAAX_Parameters::hostToPluginValue(const Published& parameter, double value) const {
    if (parameter.scale == 1) return static_cast<float>(value);
    if (!(parameter.scale > 0 && parameter.scale < 1)) return {};
    return static_cast<float>(parameter.scale * value);
}

std::optional<double> ZOVAAX_Parameters::pluginToHostValue(const Published& parameter, float value) const {
    if (parameter.scale == 1) return value;
    if (!(parameter.scale > 0 && parameter.scale < 1)) return {};
    return value / parameter.scale;
}

int ZOVAAX_Parameters::parameterIndexOfId(const std::string& id) const {
    const auto found = indexOfId_.find(id);
    return found == indexOfId_.end() ? -1 : found->second;
}

const ZOVAAX_Parameters::Published* ZOVAAX_Parameters::published(int index) const {
    const bool known = index >= 0 && index < static_cast<int>(published_.size()) && published_[index].host;
    return known ? &published_[index] : nullptr;
}

float ZOVAAX_Parameters::pluginValue(int index) const {
    return published(index) ? root_->getParameter(index) : 0;
}

std::optional<float> ZOVAAX_Parameters::hostValue(int index) const {
    const Published* parameter = published(index);
    if (!parameter) return {};
    const auto value = hostToPluginValue(*parameter, parameter->host->GetNormalizedValue());
    return value == parameter->ownEdit ? std::nullopt : value;
}

void ZOVAAX_Parameters::touch(int index) {
    if (const Published* parameter = published(index)) TouchParameter(parameter->host->id);
}

void ZOVAAX_Parameters::release(int index) {
    if (const Published* parameter = published(index)) ReleaseParameter(parameter->host->id);
}

void ZOVAAX_Parameters::setValue(int index, float value) {
    if (root_) root_->setParameter(index, value);
    if (!published(index)) return;
    if (onUserInterfaceThread())
        sendToHost(index, value);
    else
        edits_->set(index, value);
}

void ZOVAAX_Parameters::sendToHost(int index, float value) {
    Published& parameter = published_[index];
    const auto hostValue = pluginToHostValue(parameter, value);
    if (!hostValue) return;
    parameter.ownEdit = value;
    parameter.ownEditReturns = true;
    SetParameterNormalizedValue(parameter.host->id, *hostValue);
}

bool ZOVAAX_Parameters::parameterClicked(int index) {
    constexpr std::uint32_t menuModifiers = 7;  // and above
    const Published* parameter = published(index);
    aax::ViewContainer* container = view_ && viewOpen_ ? view_->GetViewContainer() : nullptr;
    std::uint32_t modifiers = 0;
    if (parameter && container) container->GetModifiers(modifiers);
    if (modifiers >= menuModifiers) {
        container->HandleParameterMouseDown(parameter->host->id, modifiers);
        container->HandleParameterMouseUp(parameter->host->id, modifiers);
    }
    return true;
}

void ZOVAAX_Parameters::setChildParameter(zovPlugin::IDSPInterface* child, int index, float value) {
    if (index < 0 || index >= static_cast<int>(published_.size()))
        stateChanged();
    else if (!child || child->isAutomatable(index))
        setValue(index, value);
}

void ZOVAAX_Parameters::childNotification(zovPlugin::IDSPInterface*, int index) {
    const Published* parameter = published(index);
    if (!parameter) return;
    if (!onUserInterfaceThread())
        refreshes_->set(index, 0);
    else if (const auto value = pluginToHostValue(*parameter, pluginValue(index)))
        parameter->host->UpdateNormalizedValue(*value);
}

void ZOVAAX_Parameters::stateChanged() {
    if (settleCountdown_ > 0) return;
    if (onUserInterfaceThread())
        countStateChange();
    else
        stateChangeWaits_ = true;
}

void ZOVAAX_Parameters::countStateChange() {
    const auto counter = static_cast<std::uint32_t>(modificationCounter_) + 1 + engineRand();
    modificationCounter_ = static_cast<std::int32_t>(counter);
    if (!hostKnowsStateDiffers_) UpdateParameterNormalizedValue(privateId, 0);
}

void ZOVAAX_Parameters::sendWaitingChanges() {
    edits_->collect([this](int index, float) { sendToHost(index, pluginValue(index)); });
    refreshes_->collect([this](int index, float) { childNotification(nullptr, index); });
    if (stateChangeWaits_.exchange(false)) countStateChange();
}
