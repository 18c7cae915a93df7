#include "engine/content/readers.h"

#include <algorithm>
#include <locale>

#include "framework/N4File.h"
#include "platform/os/system.h"

namespace Zov::N4::content {
namespace {

bool isOneOf(std::string_view text, std::initializer_list<std::string_view> list) {
    return std::ranges::find(list, text) != list.end();
}

class RawBlock final : public N4ContentItem {
public:
    RawBlock(std::string path, std::string bytes)
        : N4ContentItem(Kind::raw, std::move(path)), bytes_(std::move(bytes)) {
        data_ = bytes_.data();
        size_ = bytes_.size();
    }

private:
    const std::string bytes_;
};

}  // namespace

std::string withSlashes(const char* path) {
    std::string result = path ? path : "";
    std::ranges::replace(result, '\\', '/');
    return result;
}

std::string absolutePath(const std::string& path) {
    const bool isAbsolute = path.starts_with('/') || path.starts_with(":/") || path.substr(1, 2) == ":/";
    return isAbsolute ? path : sharedFolder("Content") + path;
}

std::string sharedFolder(const char* name) {
    return Os::shellFolder(Os::ShellFolder::CommonAppData) + "/Zovantic/Common/" + name + "/";
}

std::string endingOf(std::string_view path) {
    const std::size_t dot = path.find_last_of("./");
    if (dot == path.npos || path[dot] == '/') return {};
    std::string ending(path.substr(dot + 1));
    // The process's locale may be Turkish, which keeps the I of "AIF".
    std::ranges::transform(ending, ending.begin(), [](char c) { return std::tolower(c, std::locale::classic()); });
    return ending;
}

Kind kindOf(std::string_view path) {
    const std::string ending = endingOf(path);
    if (isOneOf(ending, {"wav", "wave", "w64", "rf64", "aif", "aiff", "aifc", "caf", "rex", "rx2", "rcy"}))
        return Kind::sample;
    if (isOneOf(ending, {"sfz", "fxp"})) return Kind::map;
    if (isOneOf(ending, {"scl", "tun"})) return Kind::tuning;
    return Kind::raw;
}

bool isLoopFile(std::string_view path) {
    return isOneOf(endingOf(path), {"rex", "rx2", "rcy"});
}

std::optional<std::string> readAll(N4File& file, std::int64_t limit) {
    if (file.size() < 0 || file.size() > limit || !file.seek(0)) return {};
    std::string bytes(file.size(), '\0');
    if (file.read(bytes.data(), file.size()) != file.size()) return {};
    return bytes;
}

std::unique_ptr<N4ContentItem> readRaw(N4File& file, const std::string& path) {
    auto bytes = readAll(file, 1 << 30);
    return bytes ? std::make_unique<RawBlock>(path, std::move(*bytes)) : nullptr;
}

}  // namespace Zov::N4::content
