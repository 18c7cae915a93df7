#pragma once

#include <QtCore/QString>
#include <optional>

// The user's preferences: read from the user's settings, else from the machine's; written to the user's.
namespace PluginSettings {
std::optional<QString> value(const QString& key);
bool setValue(const QString& key, const QString& value);  // false when the settings can't be written
}  // namespace PluginSettings
