#include <QtCore/QSettings>

#include "framework/log.h"

std::unique_ptr<zov::OutputStream> CFenwrightLoggerRegistry::createStream(int code) {
    QString key = "log/";
    for (int shift = 24; shift >= 0; shift -= 8)
        if (const char character = static_cast<char>(code >> shift)) key += QLatin1Char(character);
    const std::string prefix = QSettings().value(key).toString().toStdString();
    return prefix.empty() ? nullptr : std::make_unique<zov::ConsoleOutputStream>(prefix);
}
