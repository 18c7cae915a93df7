#include "engine/core/parameterXml.h"

#include <algorithm>
#include <cctype>
#include <cmath>

#include "framework/keyedData.h"
#include "framework/text.h"

namespace Zov::N4 {
namespace {

std::string toHex(std::span<const char> bytes) {
    std::string hex;
    for (const std::uint8_t byte : bytes) {
        hex += "0123456789ABCDEF"[byte >> 4];
        hex += "0123456789ABCDEF"[byte & 15];
    }
    return hex;
}

std::optional<std::string> fromHex(std::string hex) {
    std::erase_if(hex, [](unsigned char c) { return std::isspace(c); });
    const auto digit = [](char c) {
        return c >= '0' && c <= '9'   ? c - '0'
               : c >= 'A' && c <= 'F' ? c - 'A' + 10
               : c >= 'a' && c <= 'f' ? c - 'a' + 10
                                      : -1;
    };
    std::string bytes;
    if (hex.size() % 2) return std::nullopt;
    for (std::size_t i = 0; i < hex.size(); i += 2) {
        const int high = digit(hex[i]), low = digit(hex[i + 1]);
        if (high < 0 || low < 0) return std::nullopt;
        bytes += static_cast<char>(high << 4 | low);
    }
    return bytes;
}

int findParameter(kxDSP& node, const XmlElement& element) {
    if (const auto* parameter = dynamic_cast<kxDSP::kxParameter*>(node.getAttribute(element.name)))
        return parameter->index;
    for (int i = node.getParameterCount(true) - 1; i >= 0; --i) {
        const ParameterRecord* record = node.getParameterInfo(i);
        if (record && record->key && element.is(record->key)) return i;
    }
    return -1;
}

}  // namespace

void addMessage(std::string* message, const std::string& line) {
    if (message) *message += (message->empty() ? "" : "\n") + line;
}

void tellOfOtherAttributes(const XmlElement& element, std::initializer_list<std::string_view> known,
                           std::string* message) {
    for (const auto& attribute : element.attributes)
        if (std::ranges::none_of(known, [&](auto key) { return equalIgnoringCase(key, attribute.first); }))
            addMessage(message, element.name + " has no attribute \"" + attribute.first + "\"");
}

bool readParameter(kxDSP& node, const XmlElement& element, std::string* message) {
    const int index = findParameter(node, element);
    const auto refuse = [&](const std::string& reason) {
        const std::string& part = node.nodeName();
        addMessage(message, (part.empty() ? "" : part + ": ") + element.name + " " + reason);
        return false;
    };
    if (index < 0) return refuse("isn't a parameter");
    tellOfOtherAttributes(element, {}, message);
    const ParameterRecord& record = *node.getParameterInfo(index);
    if (record.flags == ParameterRecord::text) {
        const std::string bare(trimmed(element.text));  // a file's path may stand on a line of its own
        return tell(node, index, element.text) || (bare != element.text && tell(node, index, bare)) ||
               refuse("doesn't take \"" + bare + "\"");
    }
    if (record.isDataSlot()) {
        const auto bytes = fromHex(element.text);
        if (!bytes) return refuse("holds something other than hexadecimal bytes");
        return node.setData(index, bytes->data(), static_cast<int>(bytes->size())) || refuse("isn't taken");
    }
    const auto value = parseNumber(element.text);
    const bool isNumber = element.text.find_first_not_of("0123456789.eE+- \t\r\n") == std::string::npos;  // not "0,5"
    if (!value || !std::isfinite(*value) || !isNumber) return refuse("isn't a number");
    node.setParameter(index, static_cast<float>(std::clamp(*value, 0.0, 1.0)));
    return (*value >= 0 && *value <= 1) || refuse("isn't between 0 and 1");
}

void writeParameters(kxDSP& node, XmlElement& out, const std::function<float(int index)>& valueOf) {
    for (int i = 0; i < node.getParameterCount(true); ++i) {
        const ParameterRecord* record = node.getParameterInfo(i);
        if (!record || !record->key || findParameter(node, {.name = record->key}) != i) continue;
        if (!record->isDataSlot()) {
            out.addChild(record->key, formatNumber("%.8f", valueOf(i)));
            continue;
        }
        const auto bytes = node.savedData(i);
        const std::string text = record->flags == ParameterRecord::text
                                     ? textOf(bytes.data(), static_cast<int>(bytes.size()))
                                     : toHex(bytes);
        if (!text.empty()) out.addChild(record->key, text);
    }
}

}  // namespace Zov::N4
