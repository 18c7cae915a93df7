#pragma once

#include "host/Module.h"

// What strict hosts do to a plug-in, all at once: two instances render on threads of their own in blocks of any length,
// with notes and automation in each block, while a third thread moves parameters and this one saves, changes and
// restores sessions and opens the editor, where there is a display, and closes it again.
void stress(const Module& module, double seconds);
