// Small pictures for tests, and pixels as text.
#pragma once

#include <QColor>
#include <QImage>
#include <ostream>

#include "kxQtGUI/kxPixmapCache.h"

inline QImage plainImage(int width, int height, QRgb colour) {
    QImage image(width, height, QImage::Format_ARGB32_Premultiplied);
    image.fill(colour);
    return image;
}

// A picture that skins can name without a resource.
inline void addPicture(const QString& name, const QImage& image) {
    kxPixmapCache::instance()[name] = image;
}

// "aarrggbb", as it stands in the image: premultiplied.
inline std::string pixel(const QImage& image, int x, int y) {
    const QRgb value = reinterpret_cast<const QRgb*>(image.constScanLine(y))[x];
    return QString("%1").arg(value, 8, 16, QChar('0')).toStdString();
}

inline void PrintTo(const QString& text, std::ostream* out) {
    *out << '"' << text.toStdString() << '"';
}
