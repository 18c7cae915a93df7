// Wave64 files.
#include "tests/engine/content/fuzz/audioFile.h"
