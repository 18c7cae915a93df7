// The drum synthesizer's sound and macro files, from the table in drums.txt.
#include <algorithm>
#include <cmath>
#include <fstream>
#include <map>
#include <span>
#include <sstream>

#include "engine/modules/instruments/drums/drumParameters.h"
#include "engine/modules/instruments/drums/drumSoundFiles.h"
#include "framework/text.h"
#include "presets/content/content.h"

namespace {

using namespace Zov::N4;
using Values = std::map<int, float>;  // of all parameters of the modules that are on

std::vector<std::string> split(const std::string& text, char separator) {
    std::vector<std::string> pieces;
    std::istringstream stream(text);
    for (std::string piece; std::getline(stream >> std::ws, piece, separator);) pieces.push_back(piece);
    return pieces;
}

std::pair<std::string, std::string> cut(const std::string& text, char separator) {
    const std::size_t place = std::min(text.find(separator), text.size());
    return {text.substr(0, place), text.substr(std::min(place + 1, text.size()))};
}

const ParameterRecord& recordOf(std::string_view key) {
    const std::span records(drumParameters(), DrumParameter::Count);
    const auto found = std::ranges::find_if(records, [&](const ParameterRecord& record) { return key == record.key; });
    if (found == records.end()) throw std::runtime_error("drums.txt: there is no parameter " + std::string(key));
    return *found;
}

Values valuesOf(const std::string& modules) {
    Values values;
    for (const std::string& module : split(modules, ';')) {
        const auto [prefix, settings] = cut(module, ' ');
        const ParameterRecord& on = recordOf(prefix + "On");
        for (int index = on.index; index < DrumParameter::Count && drumParameters()[index].flags == on.flags; ++index)
            values[index] = index == on.index ? 1 : drumParameters()[index].defaultValue;
        for (const std::string& setting : split(settings, ',')) {
            const auto [name, text] = cut(setting, '=');
            const ParameterRecord& record = recordOf(prefix + name);
            const float value = values[record.index] = record.type->valueFromText(text, -1);
            if (value < 0) throw std::runtime_error("drums.txt: " + prefix + setting + " can't be read");
        }
    }
    return values;
}

std::string number(float value) {
    return formatNumber("%.6f", value);
}

std::string soundFile(const Values& values) {
    std::string text;
    for (const auto& [index, value] : values)
        text += "Param " + std::to_string(index - DrumParameter::ShownCount) + ": " + number(value) + "\n";
    return text;
}

// With its knob in the middle a macro leaves each value as it is. One that lies near an end only moves away from it.
MacroSlot::Target targetAround(int parameter, float value, float reach) {
    const float room = std::min({std::abs(reach), value, 1 - value}), even = std::copysign(room, reach);
    if (room >= std::abs(reach) / 3) return {parameter, value - even, value + even, MacroSlot::Target::Straight};
    if ((value < 0.5f) == (reach > 0)) return {parameter, value, value + reach, MacroSlot::Target::UpperHalf};
    return {parameter, value - reach, value, MacroSlot::Target::LowerHalf};
}

std::string macroFile(const Values& values, const std::vector<std::string>& macros) {
    std::string text;
    for (int knob = 0; knob < std::ssize(macros); ++knob) {
        const auto [name, targets] = cut(macros[knob], ':');
        for (const std::string& target : split(targets, ',')) {
            const auto [key, reach] = cut(target, ' ');
            const int index = recordOf(key).index;
            if (!values.contains(index)) continue;
            const auto [parameter, min, max, curve] =
                targetAround(index, values.at(index), static_cast<float>(parseNumber(reach).value()) / 100);
            text += "Macro\t" + std::to_string(knob) + "\tParam\t" + std::to_string(parameter) + "\t" + number(min) +
                    "\t" + number(max) + "\t" + std::to_string(curve) + "\tDef\t0.5\t" + name + "\n";
        }
    }
    for (const char* key : {"KFreq", "MK9Freq", "MKtFreq", "MRmFreq1"})
        if (const int index = recordOf(key).index; values.contains(index))
            return text + "Pitch\t" + std::to_string(index) + "\n";
    return text;
}

void write(const std::filesystem::path& file, const std::string& text) {
    std::filesystem::create_directories(file.parent_path());
    if (!(std::ofstream(file, std::ios::binary) << text << std::flush))
        throw std::runtime_error(file.string() + " can't be written");
}

}  // namespace

void makeDrumSounds(const std::filesystem::path& folder, const std::filesystem::path& table) {
    std::ifstream lines(table);
    if (!lines) throw std::runtime_error(table.string() + " can't be read");
    std::vector<std::string> macros;
    for (std::string line; std::getline(lines, line);) {
        if (line.empty() || line.starts_with('#')) continue;
        if (line.starts_with("Macro ")) {
            macros.push_back(cut(line, ' ').second);
            continue;
        }
        const auto [name, modules] = cut(line, ':');
        const Values values = valuesOf(modules);
        write(folder / "drums/Content" / (name + ".zdss"), soundFile(values));
        write(folder / "drums/Content" / (name + ".zdsm"), macroFile(values, macros));
    }
}
