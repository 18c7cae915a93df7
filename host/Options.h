// The command line of a program whose help lists its options.
#pragma once

#include <map>
#include <string>
#include <string_view>
#include <vector>

class Options {
public:
    // An option with a value stands in the help as "  --rate HZ  ", one without as "  --view  ". Throws a
    // std::runtime_error when another is given, or a value is missing.
    Options(int count, char** arguments, std::string_view help);

    std::vector<std::string> files;  // what is no option

    bool has(const std::string& name) const { return values_.contains(name); }
    std::string text(const std::string& name) const { return has(name) ? values_.at(name) : ""; }
    // Throws a std::runtime_error for what is no number from least to most.
    double number(const std::string& name, double usual, double least, double most) const;

private:
    std::map<std::string, std::string> values_;
};
