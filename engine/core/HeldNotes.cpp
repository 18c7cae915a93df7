#include "engine/core/HeldNotes.h"

#include <algorithm>
#include <bit>
#include <cstring>

namespace Zov::N4 {

void HeldNotes::add(int note) {
    changes_ = changes_ + 1;
    if (note < 0 || note >= capacity || contains(note)) return;
    notes_[count_] = static_cast<std::int8_t>(note);
    count_ = count_ + 1;
}

void HeldNotes::remove(int note) {
    changes_ = changes_ + 1;
    const auto end = std::remove(notes_, notes_ + count_, static_cast<std::int8_t>(note));
    count_ = static_cast<int>(end - notes_);
}

void HeldNotes::clear() {
    changes_ = changes_ + 1;
    count_ = 0;
}

bool HeldNotes::contains(int note) const {
    return std::any_of(notes_, notes_ + count_, [note](std::int8_t held) { return held == note; });
}

void CurrentOrLastTriad::add(int note) {
    HeldNotes::add(note);
    evaluate();
}

void CurrentOrLastTriad::remove(int note) {
    HeldNotes::remove(note);
    evaluate();
}

void CurrentOrLastTriad::clear() {
    HeldNotes::clear();
    evaluate();
}

void CurrentOrLastTriad::evaluate() {
    unsigned held = 0;  // a bit for each pitch class, counted from A
    for (int i = 0; i < count(); ++i) held |= 1u << (note(i) + 3) % 12;
    if (std::popcount(held) != 3) return;
    const unsigned shapes[] = {1u << 0 | 1u << 4 | 1u << 7, 1u << 0 | 1u << 3 | 1u << 7, 1u << 0 | 1u << 5 | 1u << 7};
    for (int root = 0; root < 12; ++root) {
        const unsigned fromRoot = (held >> root | held << (12 - root)) & 0xFFF;
        for (int quality = 0; quality < 3; ++quality)
            if (fromRoot == shapes[quality]) chord_ = 3 * root + quality;
    }
}

int CurrentOrLastTriad::getChordName(char* name16) const {
    static const char* const roots[] = {"A", "Bb", "B", "C", "Db", "D", "Eb", "E", "F", "Gb", "G", "Ab"};
    static const char* const qualities[] = {"-Maj", "-min", "-sus4"};
    const int chord = chord_;
    if (name16) {
        std::memset(name16, 0, 16);
        if (chord >= 0) std::strcat(std::strcpy(name16, roots[chord / 3]), qualities[chord % 3]);
    }
    return chord;
}

}  // namespace Zov::N4
