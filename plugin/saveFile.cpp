#include "plugin/saveFile.h"

#include <QtCore/QSaveFile>

bool saveFile(const QString& path, const QByteArray& bytes) {
    QSaveFile file(path);
    // commit() alone wouldn't notice that the last bytes found no room.
    return file.open(QIODevice::WriteOnly) && file.write(bytes) == bytes.size() && file.flush() && file.commit();
}
