#include "editor/PluginSettings.h"

#include <QtCore/QCoreApplication>
#include <QtCore/QSettings>

namespace PluginSettings {

std::optional<QString> value(const QString& key) {
    for (const QSettings::Scope scope : {QSettings::UserScope, QSettings::SystemScope}) {
        QSettings settings(scope, QCoreApplication::organizationName(), QCoreApplication::applicationName());
        settings.setFallbacksEnabled(false);
        if (settings.contains(key)) return settings.value(key).toString();
    }
    return {};
}

bool setValue(const QString& key, const QString& value) {
    QSettings settings;
    if (!settings.isWritable()) return false;
    settings.setValue(key, value);
    return true;
}

}  // namespace PluginSettings
