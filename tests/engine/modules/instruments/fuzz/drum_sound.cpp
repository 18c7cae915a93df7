// The drum synthesizer's sound and macro files: whatever is taken from them can be set.
#include <cstdint>
#include <cstdlib>

#include "engine/modules/instruments/drums/drumSoundFiles.h"

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    using namespace Zov::N4;
    const auto check = [](int parameter, float value) {
        if (parameter < 16 || parameter > 280 || !(value >= 0 && value <= 1)) std::abort();
    };
    const std::string_view text(reinterpret_cast<const char*>(data), size);
    for (const DrumSetting& setting : parseDrumSettings(text)) check(setting.parameter, setting.value);
    const DrumMacros macros = DrumMacros::parse(text);
    for (const MacroSlot& slot : macros.slots)
        for (const MacroSlot::Target& target : slot.targets) check(target.parameter, target.valueAt(slot.defaultKnob));
    if (macros.pitchParameter != 0) check(macros.pitchParameter, 0);
    return 0;
}
