#include "engine/dsp/noteValues.h"

#include <algorithm>

namespace {

constexpr float lfo[] = {1.f / 8, 1.f / 6, 1.f / 5, 1.f / 4, 1.f / 3, 3.f / 8, 1.f / 2, 2.f / 3,
                         3.f / 4, 1,       4.f / 3, 3.f / 2, 2,       8.f / 3, 3,       4};
constexpr float delay[] = {1.f / 4, 1.f / 3, 3.f / 8, 1.f / 2, 2.f / 3, 3.f / 4, 1, 4.f / 3, 3.f / 2, 2,
                           8.f / 3, 3,       4,       5,       6,       7,       8, 10,      12,      16};
constexpr float longDelay[] = {1.f / 4, 1.f / 3, 3.f / 8, 1.f / 2, 2.f / 3, 3.f / 4, 1, 4.f / 3, 3.f / 2,
                               2,       8.f / 3, 3,       4,       5,       6,       7, 8};
constexpr float arpeggio[] = {1, 3.f / 4, 2.f / 3, 1.f / 2, 3.f / 8, 1.f / 3, 1.f / 4, 3.f / 16, 1.f / 6, 1.f / 8};
constexpr float alternation[] = {1.f / 16, 1.f / 12, 3.f / 32, 1.f / 8, 1.f / 6, 3.f / 16, 1.f / 4,
                                 1.f / 3,  3.f / 8,  1.f / 2,  2.f / 3, 3.f / 4, 1,        4.f / 3,
                                 3.f / 2,  2,        8.f / 3,  3,       4};

}  // namespace

const NoteValues lfoNoteValues{kxParameterTypeString("8/4|6/4|5/4|4/4|3/4|1T|2|4D|2T|4|8D|4T|8|16D|8T|16"), lfo};
const NoteValues delayNoteValues{
    kxParameterTypeString("32|16T|32D|16|8T|16D|8|4T|8D|1|2T|4D|2/4|5/8|3/4|7/8|4/4|5/4|6/4|8/4"), delay};
const NoteValues longDelayNoteValues{kxParameterTypeString("16|8T|16D|8|4T|8D|4|2T|4D|2|1T|3/4|4/4|5/4|6/4|7/4|8/4"),
                                     longDelay};
const NoteValues arpeggioNoteValues{kxParameterTypeString("1/4 note|1/8 dotted|1/4 triplet|1/8 note|1/16 dotted|1/8 "
                                                          "triplet|1/16 note|1/32 dotted|1/16 triplet|1/32 note"),
                                    arpeggio};
const NoteValues alternationNoteValues{
    kxParameterTypeString("64|32T|64D|32|16T|32D|16|8T|16D|8|4T|8D|4|2T|4D|2|1T|3/4|4/4"), alternation};

float syncedLength(const kxStreamInfo& stream, float quarterNotes, int longest) {
    return fittedLength(static_cast<float>(std::min(stream.samplesPerQuarterNote(), 1e12)) * quarterNotes, longest);
}

float fittedLength(double frames, int longest) {
    auto length = static_cast<float>(std::clamp(frames, 2.0, 1e9));
    while (static_cast<int>(length) > longest) length *= 0.5f;
    return length;
}
