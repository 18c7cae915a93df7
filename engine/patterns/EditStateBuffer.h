// Bytes that an editor leaves with a module under keys of its own, to find them again when it is opened anew.
#pragma once

#include <map>

#include "engine/patterns/Image.h"

namespace Zov::N4 {

// Editing side only.
class EditStateBuffer {
public:
    virtual ~EditStateBuffer() = default;

    void store(int key, const void* bytes, int length) {  // a negative length stores nothing
        if (length < 0) return;
        const ImageView state = imageOf(bytes, length);
        states_[key] = Image(state.begin(), state.end());
    }
    const Image* find(int key) const {  // null when nothing was stored
        const auto found = states_.find(key);
        return found == states_.end() ? nullptr : &found->second;
    }

private:
    std::map<int, Image> states_;
};

using EditStateBufferingDataModel = EditStateBuffer;

}  // namespace Zov::N4
