#include "engine/patterns/HeldKeys.h"

namespace Zov::N4 {

void HeldKeys::press(std::uint8_t key, int note) {
    if (note < 0 || note >= capacity) return;
    if (!contains(note)) keysOf_[note].reset();
    keysOf_[note].set(key);
    HeldNotes::add(note);
}

}  // namespace Zov::N4
