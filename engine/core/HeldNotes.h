// The keys that are down, in the order in which they were pressed.
#pragma once

#include <cstdint>

#include "framework/realtime.h"

namespace Zov::N4 {

// Changed by one thread; others may read it without a lock and see an earlier or half-changed list, never one that
// leads outside of it.
class HeldNotes {
public:
    static constexpr int capacity = 128;

    virtual ~HeldNotes() = default;
    virtual void add(int note);  // once only
    virtual void remove(int note);
    virtual void clear();

    int changes() const { return changes_; }  // rises with every call of the three
    int count() const { return count_; }
    int note(int position) const { return notes_[position]; }
    bool contains(int note) const;

private:
    Relaxed<std::int32_t> changes_ = 0, count_ = 0;
    Relaxed<std::int8_t> notes_[capacity];
};

// Names the chord that is held, or the last one that was.
class CurrentOrLastTriad : public HeldNotes {
public:
    void add(int note) override;
    void remove(int note) override;
    void clear() override;

    // 3 * root + quality: root in semitones from A, quality major, minor or sus4. -1 before the first chord.
    // Copies its name, "Bb-min", when there is room for one.
    int getChordName(char* name16 = nullptr) const;

private:
    void evaluate();
    Relaxed<int> chord_ = -1;
};

}  // namespace Zov::N4
