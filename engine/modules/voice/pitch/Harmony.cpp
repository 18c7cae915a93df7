#include "engine/modules/voice/pitch/Harmony.h"

#include <cmath>

namespace Zov::N4 {

const kxParameterTypeString Harmony::modeType("Scale|Chroma|Fixed|Triad|Root|Root+Scale");
const kxParameterTypeString Harmony::scaleNotes(
    "Oct+|7th+|6th+|5th+|4th+|3rd+|2nd+|Unison|7th-|6th-|5th-|4th-|3rd-|2nd-|Oct-");
const kxParameterTypeString Harmony::chromaNotes(
    "+24|+23|+22|+21|+20|+19|+18|+17|+16|+15|+14|+13|+12|+11|+10|+9|+8|+7|+6|+5|+4|+3|+2|+1|0|-1|-2|-3|-4|-5|-6|"
    "-7|-8|-9|-10|-11|-12|-13|-14|-15|-16|-17|-18|-19|-20|-21|-22|-23|-24");
const kxParameterTypeString Harmony::fixedNotes(
    "G#6|G6|F#6|F6|E6|D#6|D6|C#6|C6|B5|A#5|A5|G#5|G5|F#5|F5|E5|D#5|D5|C#5|C5|B4|A#4|A4|G#4|G4|F#4|F4|E4|D#4|D4|"
    "C#4|C4|B3|A#3|A3|G#3|G3|F#3|F3|E3|D#3|D3|C#3|C3|B2|A#2|A2|G#2|G2|F#2|F2|E2|D#2|D2|C#2|C2|B1|A#1|A1|G#1|G1");
const kxParameterTypeString Harmony::triadNotes("Highest|Higher|High|Unison|Low|Lower|Lowest");
const kxParameterTypeString Harmony::rootNotes(
    "+24|+23|+22|+21|+20|+19|+18|+17|+16|+15|+14|+13|+12|+11|+10|+9|+8|+7|+6|+5|+4|+3|+2|+1|0|-1|-2|-3|-4|-5|-6|"
    "-7-|-8|-9|-10|-11|-12|-13|-14|-15|-16|-17|-18|-19|-20|-21|-22|-23|-24");

namespace {

// The semitones from a note to the tone of a triad that lies so many of its tones above, or below.
int walkTriad(int note, int tones, int chord) {
    constexpr int thirds[] = {4, 3, 5};  // major, minor, sus4
    const int direction = tones > 0 ? 1 : -1;
    int distance = 0;
    while (tones != 0) {
        distance += direction;
        const int aboveRoot = pitchClassOf(note + distance - chord / 3);
        if (aboveRoot == 0 || aboveRoot == thirds[chord % 3] || aboveRoot == 7) tones -= direction;
    }
    return distance;
}

}  // namespace

const kxParameterType& Harmony::notesOf(Mode mode) {
    const kxParameterType* const lists[] = {&scaleNotes, &chromaNotes, &fixedNotes,
                                            &triadNotes, &rootNotes,   &rootNotes};
    return *lists[mode];
}

Harmony::Harmony(Mode mode, float note) : mode(mode) {
    constexpr int lowerForms[] = {12, 10, 8, 7, 5, 3, 1, 0, -2, -4, -5, -7, -9, -11, -12};
    const int place = notesOf(mode).stepOf(note);
    switch (mode) {
        case Scale: interval = lowerForms[place]; break;
        case Chroma: interval = 24 - place; break;
        case Fixed: interval = 59 - place; break;
        case Triad: interval = place - 3; break;
        case Root:
        case RootAndScale: interval = 36 - place; break;
    }
}

float Harmony::shiftFor(float pitch, const Context& context) const {
    const int lead = static_cast<int>(std::lround(pitch));
    const auto raisedIntoScale = [&](int note) {  // by a semitone; where that isn't enough, to the scale's nearest note
        const int step = context.scale.stepToScale(note);
        return step != 0 && context.scale.stepToScale(note + 1) == 0 ? note + 1 : note + step;
    };
    if (mode == Scale) {
        int note = raisedIntoScale(lead + interval);
        // In a scale of few notes that may be the lead's own, or lie on its other side: then the next one sings.
        while (interval != 0 && ((note - lead) * interval <= 0 || context.scale.stepToScale(note) != 0))
            note += interval > 0 ? 1 : -1;
        return static_cast<float>(note - lead);
    }
    if (mode == Chroma) return static_cast<float>(interval);
    if (mode == Fixed) return static_cast<float>(24 + interval) - pitch;
    if (context.chord < 0) return 0;
    if (mode == Triad) return static_cast<float>(walkTriad(lead, interval, context.chord));
    const int root = context.chord / 3, note = 24 + root + (root < context.rootSplit ? 12 : 0) + interval;
    return static_cast<float>((mode == RootAndScale ? raisedIntoScale(note) : note) - lead);
}

}  // namespace Zov::N4
