// Files through Qt: also the embedded resources, whose paths begin with ":/".
#pragma once

#include "framework/N4File.h"

N4File* openFileWithQt(const char* path, bool write);
