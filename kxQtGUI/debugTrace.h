#pragma once

// Writes a line of at most 511 characters to the debugger output.
void debugTrace(const char* format, ...) __attribute__((format(printf, 1, 2)));
