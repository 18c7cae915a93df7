#include "framework/interfaces.h"

namespace zov {

CInterfaceComponent* CMappedInterfaceCompound::queryInterface(int id) {
    if (id == id_) return this;
    const auto found = components_.find(id);
    return found == components_.end() ? nullptr : found->second;
}

CInterfaceComponent* CMappedInterfaceCompound::addInterface(CInterfaceComponent* component) {
    return addInterface(component, component->getId());
}

CInterfaceComponent* CMappedInterfaceCompound::addInterface(CInterfaceComponent* component, int id) {
    return components_.emplace(id, component).second ? component : nullptr;
}

bool CMappedInterfaceCompound::removeInterface(int id) {
    return components_.erase(id) > 0;
}

bool CMappedInterfaceCompound::removeInterface(CInterfaceComponent* component) {
    return std::erase_if(components_, [component](const auto& entry) { return entry.second == component; }) > 0;
}

int CMappedInterfaceCompound::clearInterfaces() {
    const int count = static_cast<int>(components_.size());
    components_.clear();
    return count;
}

}  // namespace zov
