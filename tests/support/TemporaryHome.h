#pragma once

#include <filesystem>
#include <map>
#include <optional>
#include <string>

// An empty home for settings and folders: while it lives, HOME, ZELK_ROOT and the XDG folders lie in it.
// Every test program has one already. A test needs its own only to start afresh halfway; note that QSettings
// keeps the folder that it found first.
class TemporaryHome {
public:
    TemporaryHome();
    ~TemporaryHome();
    TemporaryHome(const TemporaryHome&) = delete;
    TemporaryHome& operator=(const TemporaryHome&) = delete;

    const std::filesystem::path path;

private:
    std::map<std::string, std::optional<std::string>> before;
};
