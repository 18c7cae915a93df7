// A small XML tree: patches, instances and the plug-in's configuration.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace Zov::N4 {

// Texts are UTF-8. Names compare without regard to case, attributes keep their order.
struct XmlElement {
    std::string name = {};
    std::vector<std::pair<std::string, std::string>> attributes = {};
    std::string text = {};  // all character data of the element itself; blanks between child elements are dropped
    std::vector<XmlElement> children = {};

    bool is(std::string_view otherName) const;
    const XmlElement* child(std::string_view childName) const;  // the first one; null when there is none
    std::optional<std::string> attribute(std::string_view key) const;
    void setAttribute(std::string_view key, std::string_view value);
    XmlElement& addChild(std::string_view childName, std::string_view childText = {});
    bool operator==(const XmlElement&) const = default;
};

bool equalIgnoringCase(std::string_view a, std::string_view b);  // as names compare

// Entities declared in the document are replaced, external ones are not. Null, with a message that names the line, when
// the text isn't well-formed, deeper than 64 elements or not UTF-8.
std::optional<XmlElement> parseXml(std::string_view utf8, std::string* message = nullptr);
std::string writeXml(const XmlElement& root);

}  // namespace Zov::N4
