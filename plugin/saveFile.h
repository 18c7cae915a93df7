#pragma once

#include <QtCore/QByteArray>
#include <QtCore/QString>

// Replaces the file as a whole: it keeps its old content when anything fails, such as a full disk. Only where the
// folder can't take a second file is it written in place. False on failure.
bool saveFile(const QString& path, const QByteArray& bytes);
