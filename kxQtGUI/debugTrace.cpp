#include "kxQtGUI/debugTrace.h"

#include <cstdarg>
#include <cstdio>

#include "platform/os/system.h"

void debugTrace(const char* format, ...) {
    char text[512];
    va_list arguments;
    va_start(arguments, format);
    std::vsnprintf(text, sizeof text, format, arguments);
    va_end(arguments);
    Os::debugOut(text);
}
