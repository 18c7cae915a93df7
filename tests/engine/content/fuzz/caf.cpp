// CAF files.
#include "tests/engine/content/fuzz/audioFile.h"
