#pragma once

#include "framework/interfaces.h"

class InstanceAssignments;
class QMenu;

// Entries that let a MIDI controller drive a parameter, below its name. False, and the menu as it was, for a parameter
// that none may drive.
bool fillLearnMenu(QMenu& menu, InstanceAssignments& assignments, zovPlugin::IDSPInterface* dsp, int parameterIndex);
