// What the code of a step does with a chord: strums it, picks notes, or moves a pointer for later steps to play.
#pragma once

#include <boost/container/static_vector.hpp>

#include "engine/dsp/Noise.h"
#include "engine/modules/midi/chords/ChordPattern.h"
#include "engine/modules/midi/chords/voicing.h"

namespace Zov::N4::chords {

// How steps are played, apart from what they say themselves.
struct Touch {
    int keyVelocity = 0;
    float humanize = 0;      // share of a velocity that is left to chance
    double strumFrames = 0;  // from one string to the next

    int velocityOf(const Step& step, Noise& noise) const;  // 1..127
};

class StepPicker {
public:
    struct Pick {
        int note, delay;  // frames
    };
    using Picks = boost::container::static_vector<Pick, voiceCount>;

    static bool strums(int code) { return classOfCode(code) >= 3; }

    // `root` is the chord's. A chord without notes, and a code without a meaning, give none.
    Picks play(const Step& step, const Voicing& voicing, int root, const Touch& touch, Noise& noise);

private:
    using Places = boost::container::static_vector<int, voiceCount>;  // among the chord's notes, from the lowest

    void movePointer(int code, int count, Noise& noise);
    void alternate(int sequence, int count);
    Places placesOf(const Step& step, int count) const;

    int pointer_ = 0;
    bool falls_ = false;
    std::array<int, 3> turns_{};  // in the sequences of the low, middle and high notes
};

}  // namespace Zov::N4::chords
