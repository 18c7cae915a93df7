// WAV and RF64 files.
#include "tests/engine/content/fuzz/audioFile.h"
