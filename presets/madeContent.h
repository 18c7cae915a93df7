// For tests that play from the shared content as the build has made it.
#pragma once

#include <string>

std::string madeContent(const std::string& name);  // the whole path of a file or folder in it
