#include "kxQtGUI/valueText.h"

#include <algorithm>
#include <cctype>
#include <charconv>
#include <cmath>
#include <cstring>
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

struct Directive {
    char conversion = 0;  // 0 at the text's end
    std::size_t end = 0;  // behind it
    bool sign = false;
    int decimals = 2;
    std::optional<double> lower, upper, factor;
};

Directive readDirective(const std::string& text, std::size_t position) {
    Directive directive;
    while (position < text.size()) {
        const char character = text[position++];
        if (character == '+') {
            directive.sign = true;
        } else if (character == '.') {
            const std::size_t start = position;
            int digits = 0;
            for (; position < text.size() && std::isdigit(static_cast<unsigned char>(text[position])); ++position)
                digits = std::min(digits * 10 + text[position] - '0', 9);
            if (position > start) directive.decimals = digits;
        } else if (character == '*' || character == '>' || character == '<') {
            const auto number = position < text.size() ? readNumber(text, position) : std::nullopt;
            if (number)
                (character == '*' ? directive.factor : character == '>' ? directive.lower : directive.upper) = number;
        } else {
            directive.conversion = character;
            break;
        }
    }
    directive.end = position;
    return directive;
}

// The number that a directive shows for a value; none when it shows no number. Fills in the range that it used.
std::optional<double> shownNumber(const Directive& directive, double value, ValueDirective& used) {
    const double factor = used.factor = directive.factor.value_or(1);
    double& lower = used.lower = directive.lower.value_or(0);
    double& upper = used.upper = directive.upper.value_or(1);
    switch (used.conversion = directive.conversion) {
        case 'l': return (upper - lower) * factor * value + lower;
        case 'd': {
            lower = directive.lower.value_or(-144);
            upper = directive.upper.value_or(0);
            const double loudest = std::pow(10, upper * 0.05);
            const double level = value <= 0 ? lower : value > loudest ? upper : 20 * std::log10(value);
            return (level - lower) * factor + lower;
        }
        case 'f':
            lower = std::max(directive.lower.value_or(20), 1e-10);
            upper = std::max(directive.upper.value_or(20000), 1e-10);
            return (std::pow(upper / lower, value) * lower - lower) * factor + lower;
        default: return {};
    }
}

}  // namespace

QString formatValueText(const QString& format, double value, ValueStringRequester* requester, ValueDirective* last) {
    const std::string text = format.toLatin1().toStdString();  // one character each; others end a directive
    QString result;
    std::size_t copied = 0;
    for (std::size_t at; (at = text.find('%', copied)) != std::string::npos;) {
        result += format.mid(copied, at - copied);
        const Directive directive = readDirective(text, at + 1);
        copied = directive.end;

        ValueDirective used;
        const auto number = shownNumber(directive, value, used);
        const bool asks = directive.conversion && std::strchr("nNtuv", directive.conversion);
        QString shown{QChar(directive.conversion)};
        if (number)
            shown = QString::number(*number, 'f', directive.decimals);
        else if (asks)
            shown.prepend('%');
        else if (directive.conversion != '%') {  // no directive: stays as it is
            result += format.mid(at, copied - at);
            continue;
        }
        if (directive.sign && !shown.startsWith('-') && !shown.startsWith('+')) shown.prepend('+');
        if (asks && requester) shown = requester->requestValueString(shown, value);
        result += shown;
        if (last && directive.conversion != '%') *last = used;
    }
    return result + format.mid(copied);
}
