#include "engine/modules/instruments/drums/drumSoundFiles.h"

#include <algorithm>
#include <cmath>

#include "engine/modules/instruments/drums/drumParameters.h"
#include "framework/text.h"

namespace Zov::N4 {
namespace {

// The words of a line. Those that aren't there are empty, and no numbers.
class Line {
public:
    explicit Line(std::string_view text) {
        constexpr std::string_view blanks = " \t\r";
        for (std::string_view& word : words_) {
            text.remove_prefix(std::min(text.find_first_not_of(blanks), text.size()));
            word = text.substr(0, text.find_first_of(blanks));
            text.remove_prefix(word.size());
        }
    }
    std::string_view word(int place) const { return words_[place]; }
    std::optional<int> whole(int place) const {
        const auto number = parseNumber(words_[place]);
        return number && std::abs(*number) < 1e9 ? std::optional(static_cast<int>(*number)) : std::nullopt;
    }
    std::optional<float> value(int place) const {  // -1 and below stand for none
        const auto number = parseNumber(words_[place]);
        if (!number || !std::isfinite(*number) || *number <= -1) return {};
        return static_cast<float>(std::clamp(*number, 0.0, 1.0));
    }

private:
    std::array<std::string_view, 10> words_;
};

template <typename Visit>
void forEachLine(std::string_view text, Visit visit) {
    while (!text.empty()) {
        const std::size_t length = std::min(text.find('\n'), text.size() - 1) + 1;
        visit(Line(text.substr(0, text.find('\n'))));
        text.remove_prefix(length);
    }
}

bool isOfModule(int parameter) {
    return parameter >= DrumParameter::ShownCount && parameter < DrumParameter::Count;
}

void addTarget(DrumMacros& macros, const Line& line, int offset) {
    const int knob = line.whole(1).value_or(-1), curve = line.whole(6).value_or(-1);
    const auto parameter = line.whole(3);
    const auto min = line.value(4), max = line.value(5), defaultKnob = line.value(8);
    if (line.word(2) != "Param" || line.word(7) != "Def" || !parameter || !min || !max || !defaultKnob) return;
    if (knob < 0 || knob >= DrumMacros::count || curve < 0 || !isOfModule(*parameter + offset)) return;
    MacroSlot& slot = macros.slots[knob];
    if (slot.targets.size() == MacroSlot::maxTargets) return;
    if (slot.targets.empty()) slot.name = line.word(9).substr(0, 31);
    slot.targets.push_back({*parameter + offset, *min, *max, curve});
    slot.defaultKnob = *defaultKnob;
}

}  // namespace

std::vector<DrumSetting> parseDrumSettings(std::string_view text) {
    std::vector<DrumSetting> settings;
    forEachLine(text, [&](const Line& line) {
        const int parameter = line.whole(1).value_or(-1) + DrumParameter::ShownCount;
        const auto value = line.value(2);
        if (line.word(0) == "Param" && line.word(1).ends_with(':') && isOfModule(parameter) && value)
            settings.push_back({parameter, *value});
    });
    return settings;
}

float MacroSlot::Target::valueAt(float knob) const {
    switch (curve) {
        case Straight: return std::lerp(min, max, knob);
        case LowerHalf: return std::lerp(min, max, std::min(2 * knob, 1.0f));
        case UpperHalf: return std::lerp(min, max, std::max(2 * knob - 1, 0.0f));
        case Early: return std::lerp(min, max, 1 - (1 - knob) * (1 - knob));
        default: return 0;
    }
}

DrumMacros DrumMacros::parse(std::string_view text) {
    DrumMacros macros;
    int offset = 0;
    forEachLine(text, [&](const Line& line) {
        const auto number = line.whole(1);
        if (line.word(0) == "ParamOffset")
            offset = number.value_or(offset);
        else if (line.word(0) == "Macro")
            addTarget(macros, line, offset);
        else if (line.word(0) == "Pitch" && number > 0 && isOfModule(*number + offset))
            macros.pitchParameter = *number + offset;
    });
    return macros;
}

}  // namespace Zov::N4
