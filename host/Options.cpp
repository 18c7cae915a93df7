#include "host/Options.h"

#include <cstdlib>
#include <stdexcept>

Options::Options(int count, char** arguments, std::string_view help) {
    for (int i = 1; i < count; ++i) {
        const std::string argument = arguments[i], listed = "  " + argument + " ";
        if (!argument.starts_with("--")) {
            files.push_back(argument);
            continue;
        }
        if (help.find(listed) == help.npos)
            throw std::runtime_error("There is no option " + argument + ".\n\n" + std::string(help));
        const bool hasValue = help.find(listed + " ") == help.npos;
        if (hasValue && i + 1 == count) throw std::runtime_error(argument + " needs a value.");
        values_[argument.substr(2)] = hasValue ? arguments[++i] : "";
    }
}

double Options::number(const std::string& name, double usual, double least, double most) const {
    if (!has(name)) return usual;
    const std::string& text = values_.at(name);
    char* end = nullptr;
    const double value = std::strtod(text.c_str(), &end);
    if (text.empty() || *end || !(value >= least && value <= most))
        throw std::runtime_error("--" + name + " can't be \"" + text + "\".");
    return value;
}
