// Numbers and texts that read the same whatever the process's locale.
#pragma once

#include <cstddef>
#include <optional>
#include <string>
#include <string_view>

// As snprintf for one number with a decimal point; the format is one of ours, never a user's.
std::string formatNumber(const char* format, double value);
// The number at the start of the text, blanks before it skipped.
std::optional<double> parseNumber(std::string_view text);
// Without the blanks and line ends around it.
std::string_view trimmed(std::string_view text);
// As snprintf, but returns the characters written.
int formatString(char* buffer, std::size_t size, const char* format, ...) __attribute__((format(printf, 3, 4)));
