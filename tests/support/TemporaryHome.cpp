#include "tests/support/TemporaryHome.h"

#include <cstdlib>
#include <stdexcept>

namespace {

std::filesystem::path makeFolder() {
    std::string name = std::filesystem::temp_directory_path() / "zelk-test-XXXXXX";
    if (!mkdtemp(name.data())) throw std::runtime_error("cannot make the folder " + name);
    return name;
}

}  // namespace

TemporaryHome::TemporaryHome() : path(makeFolder()) {
    const std::pair<const char*, std::filesystem::path> folders[] = {
        {"HOME", path},
        {"ZELK_ROOT", path / "zelk"},
        {"XDG_RUNTIME_DIR", path},
        {"XDG_CONFIG_HOME", path / ".config"},
        {"XDG_DATA_HOME", path / ".local/share"},
    };
    for (const auto& [name, folder] : folders) {
        const char* value = std::getenv(name);
        before[name] = value ? std::optional<std::string>(value) : std::nullopt;
        std::filesystem::create_directories(folder);
        setenv(name, folder.c_str(), 1);
    }
}

TemporaryHome::~TemporaryHome() {
    for (const auto& [name, value] : before) {
        if (value)
            setenv(name.c_str(), value->c_str(), 1);
        else
            unsetenv(name.c_str());
    }
    std::error_code ignored;
    std::filesystem::remove_all(path, ignored);
}
