// A font of square dots for the debug line.
#pragma once

#include <QByteArray>

namespace skin {

// A TrueType file with the printable ASCII characters, whose dots are whole pixels at 8 pixels' size. They are taken
// from Liberation Sans, which must be loaded.
QByteArray pixelFont(const char* family);

}  // namespace skin
