// The parameters of a patch.
#pragma once

#include "framework/kxDSP.h"

namespace Zov::N4 {

namespace PatchParameter {
enum : int {
    Disabled = 0,  // new notes are dropped; what sounds goes on to its end
    Level,
    Pan,
    Octave,
    Semitones,
    Cents,
    BendRangeUp,
    BendRangeDown,
    Mono,
    GlideMode,
    GlideTime,
    SendsOn,
    OutputOn,
    Knob1,  // six of them
    Keyswitch = Knob1 + 6,
    ModSource1,  // two rows of source, modifier, amount, destination, depth
    Mod1On = ModSource1 + 10,
    Mod2On = Mod1On + 10,
    FirstText = Mod2On + 10,
    Mod1Data = FirstText + 1,
    Mod2Data = Mod1Data + 2,
    Knob1Name,
    Count = 129,  // the rest is reserved
};
}

extern const ParameterRecord patchParameters[PatchParameter::Count];

}  // namespace Zov::N4
