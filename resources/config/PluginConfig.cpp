#include "resources/config/PluginConfig.h"

#include <QtCore/QFile>
#include <QtXml/QDomDocument>

namespace {

QDomDocument readDocument(const QString& path) {  // empty when it can't be read
    QFile file(path);
    QDomDocument document;
    if (!file.open(QIODevice::ReadOnly) || !document.setContent(&file)) return {};
    return document;
}

}  // namespace

void registerPluginConfig() {
    Q_INIT_RESOURCE(config);
}

std::optional<zovPlugin::PluginDescription> readPluginDescription(const QString& path) {
    const QDomDocument document = readDocument(path);
    const QDomElement info = document.documentElement().firstChildElement("Info");
    const QDomElement host = info.firstChildElement("RTAS");
    if (host.isNull()) return {};

    const auto text = [](const QDomElement& element) { return element.firstChild().toText().data(); };
    const auto code = [&](const char* name) {
        return fourCharCode(text(host.firstChildElement(name)).toLatin1().toStdString());
    };
    const auto number = [&](const char* name) { return text(host.firstChildElement(name)).toInt(); };
    const auto bits = [&](const char* name) {
        int all = 0;
        for (auto e = host.firstChildElement(name); !e.isNull(); e = e.nextSiblingElement(name)) all |= text(e).toInt();
        return all;
    };
    const auto names = [&](const char* name) { return text(host.firstChildElement(name)).toStdString(); };

    zovPlugin::PluginDescription result;
    result.productId = code("productID");
    result.vendorId = code("vendorID");
    result.productVersion = number("productVersion");
    result.productCategory = bits("productCategory");
    result.inputStemFormat = number("inputStemFormat");
    result.outputStemFormat = number("outputStemFormat");
    result.sidechainStemFormat = number("sidechainStemFormat");
    result.midiChannelCount = number("numMidiChannels");
    result.features = bits("feature");
    result.productNames = names("productNames");
    result.vendorNames = names("vendorNames");
    result.auxOutputNames = names("auxOutputNames");
    result.settingsProduct = text(info.firstChildElement("SettingsProductName")).toStdString();
    if (result.settingsProduct.empty()) result.settingsProduct = text(info.firstChildElement("Name")).toStdString();
    return result;
}

QString readProductVersion() {
    const QDomDocument document = readDocument(":/PluginConfig.xml");
    const QDomElement version = document.documentElement().firstChildElement("Info").firstChildElement("Version");
    return version.attribute("major") + '.' + version.attribute("minor") + '.' + version.attribute("sub");
}
