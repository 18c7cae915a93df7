#pragma once

#include <QtCore/QDataStream>

// Everything that sessions and files hold is written in this version of Qt's format.
class QDataStreamQt43 : public QDataStream {
public:
    QDataStreamQt43(QByteArray* bytes, QIODevice::OpenMode mode) : QDataStream(bytes, mode) { setVersion(Qt_4_3); }
    explicit QDataStreamQt43(const QByteArray& bytes) : QDataStream(bytes) { setVersion(Qt_4_3); }
};
