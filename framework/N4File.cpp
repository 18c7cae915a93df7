#include "framework/N4File.h"

#include <algorithm>
#include <cstdio>
#include <filesystem>
#include <memory>

namespace {

class StdioFile final : public N4File {
public:
    StdioFile(std::FILE* file, bool write) : file_(file) {
        if (write || std::fseek(file, 0, SEEK_END) != 0) return;
        size_ = std::max(std::ftell(file), 0L);
        std::rewind(file);
    }
    std::int64_t size() const override { return size_; }
    std::int64_t position() const override { return std::ftell(file_.get()); }
    bool seek(std::int64_t offset) override {
        return offset >= 0 && std::fseek(file_.get(), static_cast<long>(offset), SEEK_SET) == 0;
    }
    std::int64_t read(void* buffer, std::int64_t length) override {
        const std::int64_t rest = std::clamp<std::int64_t>(size_ - position(), 0, std::max<std::int64_t>(length, 0));
        return static_cast<std::int64_t>(std::fread(buffer, 1, static_cast<std::size_t>(rest), file_.get()));
    }
    bool write(const void* data, std::int64_t length) override {
        const auto count = static_cast<std::size_t>(std::max<std::int64_t>(length, 0));
        return std::fwrite(data, 1, count, file_.get()) == count && std::fflush(file_.get()) == 0;
    }

private:
    struct Close {
        void operator()(std::FILE* file) const { std::fclose(file); }
    };
    std::unique_ptr<std::FILE, Close> file_;
    std::int64_t size_ = 0;
};

N4File* openWithStdio(const char* path, bool write) {
    std::error_code ignored;
    if (std::filesystem::is_directory(path, ignored)) return nullptr;
    std::FILE* file = std::fopen(path, write ? "wb" : "rb");
    return file ? new StdioFile(file, write) : nullptr;
}

}  // namespace

FileOpener N4FileOpenHook = openWithStdio;
