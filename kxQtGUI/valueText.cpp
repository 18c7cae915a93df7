#include "kxQtGUI/valueText.h"

#include <algorithm>
#include <cctype>
#include <charconv>
#include <cmath>
#include <optional>
#include <string>

namespace {

// Reads a number at the position and moves past it, whatever the locale. A whole number ends before its point: in
// "*100.0l" the ".0" asks for no decimals.
std::optional<double> readNumber(const std::string& text, std::size_t& position) {
    const std::size_t start = position + (text[position] == '+');
    double number = 0;
    const auto [end, error] = std::from_chars(text.data() + start, text.data() + text.size(), number);
    if (error != std::errc() || !std::isfinite(number)) return {};
    const std::size_t point = text.find('.', start), after = end - text.data();
    position = number == std::trunc(number) ? std::min(point, after) : after;
    return number;
}

}  // namespace

QString formatValueText(const QString& format, double value, ValueStringRequester* requester, ValueDirective* last) {
    const std::string text = format.toLatin1().toStdString();  // one character each; others end a directive
    QString result;
    std::size_t copied = 0;
    for (std::size_t at; (at = text.find('%', copied)) != std::string::npos;) {
        result += format.mid(copied, at - copied);
        std::optional<double> lower, upper, factor;
        int decimals = 2;
        bool sign = false;
        std::size_t i = at + 1;
        for (; i < text.size(); ++i) {
            const char modifier = text[i];
            if (modifier == '+') {
                sign = true;
                continue;
            }
            if (modifier != '.' && modifier != '*' && modifier != '>' && modifier != '<') break;
            std::size_t end = i + 1;
            if (modifier == '.') {
                int digits = 0;
                for (; end < text.size() && std::isdigit(static_cast<unsigned char>(text[end])); ++end)
                    digits = std::min(digits * 10 + text[end] - '0', 9);
                if (end > i + 1) decimals = digits;
            } else if (const auto number = end < text.size() ? readNumber(text, end) : std::nullopt) {
                (modifier == '*' ? factor : modifier == '>' ? lower : upper) = number;
            }
            i = end - 1;
        }

        ValueDirective directive{i < text.size() ? text[i] : '\0', lower.value_or(0), upper.value_or(1),
                                 factor.value_or(1)};
        double number = 0;
        QString shown;
        bool asks = false;
        switch (directive.conversion) {
            case '%': shown = "%"; break;
            case 'd': {
                directive.lower = lower.value_or(-144);
                directive.upper = upper.value_or(0);
                const double level = value <= 0                                     ? directive.lower
                                     : value > std::pow(10, directive.upper * 0.05) ? directive.upper
                                                                                    : 20 * std::log10(value);
                number = (level - directive.lower) * directive.factor + directive.lower;
                break;
            }
            case 'f':
                directive.lower = std::max(lower.value_or(20), 1e-10);
                directive.upper = std::max(upper.value_or(20000), 1e-10);
                number = (std::pow(directive.upper / directive.lower, value) * directive.lower - directive.lower) *
                             directive.factor +
                         directive.lower;
                break;
            case 'l': number = (directive.upper - directive.lower) * directive.factor * value + directive.lower; break;
            case 'n':
            case 'N':
            case 't':
            case 'u':
            case 'v':
                shown = QString("%") + directive.conversion;
                asks = true;
                break;
            default:  // no directive: stays as it is
                result += format.mid(at, i + 1 - at);
                copied = std::min(i + 1, text.size());
                continue;
        }
        if (shown.isEmpty()) shown = QString::number(number, 'f', decimals);
        if (sign && !shown.startsWith('-') && !shown.startsWith('+')) shown.prepend('+');
        if (asks && requester) shown = requester->requestValueString(shown, value);
        result += shown;
        copied = i + 1;
        if (last && directive.conversion != '%') *last = directive;
    }
    return result + format.mid(copied);
}
