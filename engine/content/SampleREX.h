// Loop files (.rex, .rx2, .rcy), decoded by a library that is looked up at run time.
#pragma once

#include "engine/content/Sample.h"

namespace Zov::N4 {

class SampleREX {
public:
    // Whether the library is installed. It stays loaded from now on.
    static bool available();
    // Null without the library or when it refuses the file. The sample comes with its tempo and beat analysis.
    static std::unique_ptr<Sample> read(N4File& file, const std::string& path);
    // Lets the library go as soon as no file is being read. Importers call it after each load.
    static void unloadLibrary();
};

}  // namespace Zov::N4
