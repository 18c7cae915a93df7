#include "engine/core/NoteStack.h"

#include <algorithm>

namespace Zov::N4 {

void NoteStack::drop(int note) {
    const auto end = std::remove_if(notes_.begin(), notes_.begin() + count_,
                                    [note](const MidiEvent& held) { return held.data1 == note; });
    count_ = static_cast<int>(end - notes_.begin());
}

bool NoteStack::push(const MidiEvent& event) {
    drop(event.data1);
    if (count_ == static_cast<int>(notes_.size())) {
        std::move(notes_.begin() + 1, notes_.end(), notes_.begin());
        --count_;
    }
    notes_[count_++] = event;
    return current() == &notes_[count_ - 1];
}

const MidiEvent* NoteStack::remove(int note) {
    drop(note);
    return current();
}

const MidiEvent* NoteStack::current() const {
    if (count_ == 0) return nullptr;
    const auto begin = notes_.begin(), end = begin + count_;
    const auto lower = [](const MidiEvent& a, const MidiEvent& b) { return a.data1 < b.data1; };
    switch (mode) {
        case First: return &*begin;
        case Lowest: return &*std::min_element(begin, end, lower);
        case Highest: return &*std::max_element(begin, end, lower);
        default: return &*(end - 1);
    }
}

}  // namespace Zov::N4
