#include "framework/text.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstdarg>
#include <cstdio>

namespace {

constexpr std::string_view blanks = " \t\r\n";

}  // namespace

// Understands what number formats are made of here: text, "%%", and one %[+][.digits]f or %[+]d.
std::string formatNumber(const char* format, double value) {
    std::string text;
    for (; *format; ++format) {
        if (*format != '%' || *++format == '%') {
            text += *format;
            continue;
        }
        if (*format == '+') {
            if (!std::signbit(value)) text += '+';
            ++format;
        }
        int digits = 6;
        if (*format == '.') {
            digits = 0;
            while (*++format >= '0' && *format <= '9') digits = digits * 10 + (*format - '0');
        }
        if (*format == 'd') digits = 0;
        char number[400];  // the largest double has 309 digits before the point
        const auto end = std::to_chars(number, std::end(number), value, std::chars_format::fixed, std::min(digits, 60));
        text.append(number, end.ptr);
    }
    return text;
}

std::optional<double> parseNumber(std::string_view text) {
    text.remove_prefix(std::min(text.find_first_not_of(blanks), text.size()));
    if (text.starts_with('+')) text.remove_prefix(1);
    double number = 0;
    const auto result = std::from_chars(text.data(), text.data() + text.size(), number);
    if (result.ec != std::errc() || std::isnan(number)) return std::nullopt;
    return number;
}

std::string_view trimmed(std::string_view text) {
    const std::size_t start = std::min(text.find_first_not_of(blanks), text.size());
    return text.substr(start, text.find_last_not_of(blanks) + 1 - start);
}

int formatString(char* buffer, std::size_t size, const char* format, ...) {
    if (size == 0) return 0;
    va_list arguments;
    va_start(arguments, format);
    const int length = std::vsnprintf(buffer, size, format, arguments);
    va_end(arguments);
    return std::clamp(length, 0, static_cast<int>(size) - 1);
}
