#include "engine/core/XmlElement.h"

#include <QXmlStreamReader>
#include <algorithm>

#include "framework/text.h"

namespace Zov::N4 {
namespace {

constexpr int maxDepth = 64;

bool readElement(QXmlStreamReader& reader, XmlElement& element, int depth) {
    if (depth > maxDepth) reader.raiseError("elements are nested too deeply");
    element.name = reader.qualifiedName().toUtf8().toStdString();
    for (const QXmlStreamAttribute& attribute : reader.attributes())
        element.attributes.emplace_back(attribute.qualifiedName().toUtf8().toStdString(),
                                        attribute.value().toUtf8().toStdString());
    while (!reader.atEnd()) {
        switch (reader.readNext()) {
            case QXmlStreamReader::StartElement:
                if (!readElement(reader, element.children.emplace_back(), depth + 1)) return false;
                break;
            case QXmlStreamReader::Characters: element.text += reader.text().toUtf8().toStdString(); break;
            case QXmlStreamReader::EndElement:
                if (!element.children.empty()) element.text = trimmed(element.text);
                return true;
            default: break;
        }
    }
    return false;
}

// Escapes what a parser would change, and leaves out what XML can't hold: control characters, damaged UTF-8.
void writeText(std::string& out, std::string_view text) {
    QString characters = QString::fromUtf8(text.data(), static_cast<int>(text.size()));
    characters.remove(QChar(0xFFFE)).remove(QChar(0xFFFF));
    for (const char c : characters.toUtf8()) {
        switch (c) {
            case '&': out += "&amp;"; break;
            case '<': out += "&lt;"; break;
            case '>': out += "&gt;"; break;
            case '"': out += "&quot;"; break;
            case '\t': out += "&#9;"; break;
            case '\n': out += "&#10;"; break;
            case '\r': out += "&#13;"; break;
            default:
                if (static_cast<unsigned char>(c) >= 0x20) out += c;
        }
    }
}

void writeElement(std::string& out, const XmlElement& element, int depth) {
    const std::string indent(2 * depth, ' ');
    out += indent + "<" + element.name;
    for (const auto& [key, value] : element.attributes) {
        out += " " + key + "=\"";
        writeText(out, value);
        out += "\"";
    }
    if (element.text.empty() && element.children.empty()) {
        out += "/>\n";
        return;
    }
    out += ">";
    writeText(out, element.children.empty() ? element.text : trimmed(element.text));  // as it is read
    if (!element.children.empty()) {
        out += "\n";
        for (const XmlElement& child : element.children) writeElement(out, child, depth + 1);
        out += indent;
    }
    out += "</" + element.name + ">\n";
}

}  // namespace

bool equalIgnoringCase(std::string_view a, std::string_view b) {
    const auto lower = [](char c) { return c >= 'A' && c <= 'Z' ? static_cast<char>(c + 32) : c; };
    return std::equal(a.begin(), a.end(), b.begin(), b.end(), [&](char x, char y) { return lower(x) == lower(y); });
}

bool XmlElement::is(std::string_view otherName) const {
    return equalIgnoringCase(name, otherName);
}

const XmlElement* XmlElement::child(std::string_view childName) const {
    for (const XmlElement& element : children)
        if (element.is(childName)) return &element;
    return nullptr;
}

std::optional<std::string> XmlElement::attribute(std::string_view key) const {
    for (const auto& [name, value] : attributes)
        if (equalIgnoringCase(name, key)) return value;
    return std::nullopt;
}

void XmlElement::setAttribute(std::string_view key, std::string_view value) {
    for (auto& [name, old] : attributes)
        if (equalIgnoringCase(name, key)) {
            old = value;
            return;
        }
    attributes.emplace_back(key, value);
}

XmlElement& XmlElement::addChild(std::string_view childName, std::string_view childText) {
    XmlElement& child = children.emplace_back();
    child.name = childName;
    child.text = childText;
    return child;
}

std::optional<XmlElement> parseXml(std::string_view utf8, std::string* message) {
    QXmlStreamReader reader(QByteArray(utf8.data(), static_cast<int>(utf8.size())));
    reader.setNamespaceProcessing(false);
    XmlElement root;
    bool complete = false;
    while (!reader.atEnd())
        if (reader.readNext() == QXmlStreamReader::StartElement) complete = readElement(reader, root, 1);
    if (complete && !reader.hasError()) return root;
    if (message)
        *message = "line " + std::to_string(reader.lineNumber()) + ": " + reader.errorString().toUtf8().toStdString();
    return std::nullopt;
}

std::string writeXml(const XmlElement& root) {
    std::string out = "<?xml version=\"1.0\" encoding=\"UTF-8\"?>\n";
    writeElement(out, root, 0);
    return out;
}

}  // namespace Zov::N4
