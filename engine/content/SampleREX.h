// Loop files (.rex, .rx2, .rcy), decoded by a library of their maker's that is looked up at run time.
#pragma once

#include "engine/content/Sample.h"

namespace Zov::N4 {

class SampleREX {
public:
    // Null without the library or when it refuses the file. The sample carries its tempo and beat analysis.
    static std::unique_ptr<Sample> read(N4File& file, const std::string& path);
    // Importers give the use of their load back with this.
    static void unloadLibrary();
};

}  // namespace Zov::N4
