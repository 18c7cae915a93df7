// The value lists that the phrase sequencers have in common, and what their entries mean.
#pragma once

#include <optional>

#include "engine/patterns/sequencerKeys.h"
#include "framework/kxParameterType.h"

namespace Zov::N4 {

inline const kxParameterTypeString phraseSpeedType{"1/1 Note|1/2 Note|1/4 Note|1/8 Note|1/16 Note"};
inline constexpr double phraseSpeeds[] = {4, 2, 1, 0.5, 0.25};  // units to a quarter note

inline const kxParameterTypeString stepSpeedType{"Half|Normal|Double"};
inline constexpr double stepSpeeds[] = {0.5, 1, 2};

// In the order of Sync and GrooveMode.
inline const kxParameterTypeString syncType{"Bar|Beat|1/16|Off"};
inline const kxParameterTypeString grooveModeType{"Master|1/32 Sw|1/16 Sw|1/8 Sw|1/4 Sw|Laid Back|Ahead|Random"};

// What the keys above the trigger keys do.
enum class NoteRange { Trigger, Transpose, PlayNotes };
inline const kxParameterTypeString noteRangeType{"Trigger Phrase|Transpose Phrase|Play Notes"};

enum class FillMode { Off, AutoFill, WhileHeld };
inline const kxParameterTypeString fillModeType{"Off|Auto Fill|While Held"};

// Of the parts that play MIDI files; periods in quarter notes.
inline const kxParameterTypeString swingModeType{"1/32|1/16/|1/8|1/4"};
inline constexpr double swingPeriods[] = {0.125, 0.25, 0.5, 1};

inline const kxParameterTypeString scaleType{
    "Off|C|cm|C#|c#m|D|dm|D#|d#m|E|em|F|fm|F#|f#m|G|gm|G#|g#m|A|am|A#|a#m|B|bm"};
std::optional<ScaleMessage> scaleOfStep(int step);          // nothing for "Off"
std::optional<int> stepOfScale(const ScaleMessage& scale);  // nothing when the list doesn't have it

inline int pitchClass(int pitch) {  // 0..11, also below 0
    return (pitch % 12 + 12) % 12;
}

// A pitch (any C is a multiple of 12), transposed, and moved by a semitone where it then lies outside that entry of the
// list of scales.
int pitchInScale(int pitch, int transposition, int scaleStep);

// The shift, -6..6, to the nearest tone of the triad on `root` whose third is 3 or 4; of two that are as near the root
// wins, then the third.
int shiftToTriad(int pitch, int root, int third);

}  // namespace Zov::N4
