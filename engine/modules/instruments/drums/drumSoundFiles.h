// The two text files of a drum sound. Lines that aren't understood, or that aim outside the sound modules' parameters,
// are left out; values are limited to 0..1.
#pragma once

#include <array>
#include <string>
#include <string_view>
#include <vector>

namespace Zov::N4 {

// ".zdss", in lines of "Param 5: 0.3". The numbers count from the first parameter that isn't shown.
struct DrumSetting {
    int parameter;
    float value;
};
std::vector<DrumSetting> parseDrumSettings(std::string_view text);

// A knob that moves several parameters.
struct MacroSlot {
    static constexpr std::size_t maxTargets = 7;
    struct Target {
        enum Curve : int { Straight, LowerHalf, UpperHalf, Early };
        float valueAt(float knob) const;
        int parameter;
        float min, max;
        int curve;
    };
    std::string name;
    std::vector<Target> targets;
    float defaultKnob = 0;
};

// ".zdsm", with tabs between the fields:
//     ParamOffset  16                                        is added to the parameter numbers that follow
//     Macro  0  Param  5  0.1  0.5  0  Def  0.5  Tune        knob, parameter, min, max, curve, the knob's value, name
//     Pitch  5                                               the parameter that is shown as the sound's pitch
struct DrumMacros {
    static constexpr int count = 8;
    static DrumMacros parse(std::string_view text);

    std::array<MacroSlot, count> slots;
    int pitchParameter = 0;  // 0: none
};

}  // namespace Zov::N4
