// The embedded configuration ":/PluginConfig.xml": how the plug-in presents itself to hosts, and the engine's patch.
#pragma once

#include <QtCore/QString>
#include <optional>

#include "framework/plugin.h"

void registerPluginConfig();  // makes the file readable; may be called again

// Nothing when the file can't be read as XML or lacks the description. Numbers that aren't any read as 0.
std::optional<zovPlugin::PluginDescription> readPluginDescription(const QString& path = ":/PluginConfig.xml");

QString readProductVersion();  // its three numbers, with dots between them
