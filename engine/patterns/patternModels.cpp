#include "engine/patterns/patternModels.h"

#include <algorithm>

namespace Zov::N4 {

int PatternListenerList::addListener(Callback callback, void* user) {
    listeners_.emplace_back(callback, user);
    return static_cast<int>(listeners_.size());
}

void PatternListenerList::removeListener(Callback callback, void* user) {
    const auto found = std::ranges::find(listeners_, Listener(callback, user));
    if (found != listeners_.end()) listeners_.erase(found);
}

void PatternListenerList::callListeners(int code) const {
    for (const Listener& listener : std::vector(listeners_))
        if (std::ranges::count(listeners_, listener) > 0) listener.first(listener.second, code);
}

}  // namespace Zov::N4
