#include "framework/N4File_QT.h"

#include <QtCore/QFile>
#include <algorithm>
#include <memory>

namespace {

class N4File_QT final : public N4File {
public:
    explicit N4File_QT(const char* path) : file_(QString::fromUtf8(path)) {}
    bool open(bool write) {
        // Unbuffered writing reports a full disk where it happens.
        const bool opened = file_.open(write ? QIODevice::WriteOnly | QIODevice::Unbuffered : QIODevice::ReadOnly);
        size_ = opened ? file_.size() : 0;
        return opened;
    }
    std::int64_t size() const override { return size_; }
    std::int64_t position() const override { return file_.pos(); }
    bool seek(std::int64_t offset) override { return file_.seek(offset); }
    std::int64_t read(void* buffer, std::int64_t length) override {
        const std::int64_t rest = std::min<std::int64_t>(length, size_ - file_.pos());
        return rest > 0 ? std::max<std::int64_t>(file_.read(static_cast<char*>(buffer), rest), 0) : 0;
    }
    bool write(const void* data, std::int64_t length) override {
        return file_.write(static_cast<const char*>(data), length) == length;
    }

private:
    QFile file_;
    std::int64_t size_ = 0;
};

}  // namespace

N4File* openFileWithQt(const char* path, bool write) {
    auto file = std::make_unique<N4File_QT>(path);
    return file->open(write) ? file.release() : nullptr;
}
