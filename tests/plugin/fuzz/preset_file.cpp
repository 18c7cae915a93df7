// Any bytes as a preset file: never more comes out than went in.
#include <QtCore/QBuffer>
#include <cstdlib>

#include "plugin/zovTfx.h"

extern "C" int LLVMFuzzerTestOneInput(const unsigned char* data, std::size_t size) {
    QByteArray bytes(reinterpret_cast<const char*>(data), static_cast<int>(size));
    QBuffer file(&bytes);
    file.open(QIODevice::ReadOnly);
    std::size_t total = 0;
    for (const auto& [id, chunk] : zovTfxReader(fourCharCode("Zelk")).read(file).chunks) total += chunk.size();
    if (total > size) std::abort();
    return 0;
}
