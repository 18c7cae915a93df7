// What a browser calls the sound that an instrument plays: a name and a path. Nothing is loaded from it.
#pragma once

#include <cstdint>
#include <string>

#include "framework/kxDSP.h"

namespace Zov::N4 {

// Answers the data keys of name and path, and the instrument's state chunk, which holds only the path. Interface
// thread.
class SoundLabel {
public:
    enum Outcome { OtherKey, Taken, Restored };  // Restored: by a chunk; one that is damaged is taken and ignored

    explicit SoundLabel(kxDSP& instrument) : instrument_(instrument) {}

    Outcome setData(int key, const void* bytes, int length);
    const void* getData(int key, int& length);

private:
    struct Chunk {
        static constexpr std::int32_t currentVersion = 1089;
        std::int32_t version = currentVersion;
        char path[256] = {};
    };

    void setName(const std::string& name);
    void setPath(const std::string& path);  // its last part becomes the name

    kxDSP& instrument_;
    std::string name_ = "Default", path_ = "Default";
    Chunk chunk_;
};

}  // namespace Zov::N4
