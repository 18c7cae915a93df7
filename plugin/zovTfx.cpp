#include "plugin/zovTfx.h"

#include <QtCore/QDataStream>
#include <QtCore/QFile>

#include "framework/controls.h"
#include "framework/keyedData.h"
#include "plugin/saveFile.h"

namespace {

constexpr int manufacturer = fourCharCode("Kxlm"), formatVersion = 1;
constexpr int nameLength = 32;  // of a text that stays empty
constexpr quint32 headerLength = 6 * 4 + nameLength;

}  // namespace

std::optional<zovTfxData> zovTfxReader::read(const QString& path) const {
    QFile file(path);
    if (!file.open(QIODevice::ReadOnly)) return {};
    return read(file);
}

zovTfxData zovTfxReader::read(QIODevice& file) const {
    zovTfxData result;
    QDataStream stream(&file);
    while (!file.atEnd()) {
        quint32 size = 0;
        qint32 version, maker = 0, product = 0, plugin, id = 0;
        stream >> size >> version >> maker >> product >> plugin >> id;
        stream.skipRawData(nameLength);
        const qint64 rest = file.size() - file.pos(), length = qint64(size) - headerLength;
        result.complete = stream.status() == QDataStream::Ok && length >= 0 && length <= rest;
        if (!result.complete) break;
        const QByteArray data = file.read(length);
        if (maker == manufacturer && product == product_) result.chunks[id].assign(data.begin(), data.end());
    }
    if (const auto controls = result.chunks.find(DataKey::HostControls); controls != result.chunks.end())
        result.controls = decodeControls(controls->second);
    return result;
}

bool zovTfxWriter::write(const zovTfxData& data, const QString& path) const {
    QByteArray bytes;
    QDataStream stream(&bytes, QIODevice::WriteOnly);
    const auto append = [&](int id, const std::vector<char>& chunk) {
        stream << quint32(headerLength + chunk.size()) << formatVersion << manufacturer << product_ << product_ << id;
        const char name[nameLength] = {};
        stream.writeRawData(name, nameLength);
        stream.writeRawData(chunk.data(), static_cast<int>(chunk.size()));
    };
    append(DataKey::HostControls, encodeControls(data.controls));
    for (const auto& [id, chunk] : data.chunks)
        if (id != DataKey::HostControls) append(id, chunk);
    return saveFile(path, bytes);
}
