// What the product asks of the operating system, apart from its windows: debug output and folders.
#pragma once

#include <string>

namespace Os {

// Where debug texts go: nowhere, until a program or a test sets a function of its own before it starts
// threads. Any thread may call it.
// Windows: OutputDebugStringA.
extern void (*debugOut)(const char* text);

enum class ShellFolder {
    ProgramFiles,     // ~/.local/share, where the product may also write
    ProgramFilesX86,  // the same
    CommonAppData,    // ~/.local/share too: there is no installer that could write to /usr/share
    AppData,          // ~/.config
    LocalAppData,     // ~/.local/share
    Personal,         // the user's documents
    CommonDocuments,  // none
};

// The folder's path without a slash at its end; empty when there is none. The environment variable ZELK_ROOT
// stands in for every folder when it is set.
// Windows: SHGetFolderPath with the CSIDL of the same name.
std::string shellFolder(ShellFolder folder);

// A shared library by its full path; null when it can't be loaded.
// Windows: LoadLibraryEx, GetProcAddress, FreeLibrary; ".dll".
void* openLibrary(const std::string& path);
void* librarySymbol(void* library, const char* name);  // null when there is none
void closeLibrary(void* library);
inline constexpr char libraryEnding[] = ".so";

}  // namespace Os
