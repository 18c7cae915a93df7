#include "presets/madeContent.h"

std::string madeContent(const std::string& name) {
    return ZELK_CONTENT "/" + name;
}
