// How the plug-in presents itself to a host before any instance exists.
#pragma once

#include "framework/plugin.h"
#include "platform/aax/host.h"

aax::Result describeEffects(aax::Collection& collection);  // as the embedded configuration has it
aax::Result describeEffects(aax::Collection& collection, const zovPlugin::PluginDescription& description);

// The first of the names, one a line; "Unknown" when there is only one line.
std::string firstNameOfList(const std::string& names);
// How many auxiliary stereo outputs, of 32 at most, and MIDI inputs beside the main one the description asks for.
int auxOutputCount(const zovPlugin::PluginDescription& description);
int extraMidiNodeCount(const zovPlugin::PluginDescription& description);
