// AIFF and AIFC files.
#include "tests/engine/content/fuzz/audioFile.h"
