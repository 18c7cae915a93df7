#include "resources/skin/PixelFont.h"

#include <QDataStream>
#include <QImage>
#include <QPainter>
#include <QVector>

namespace skin {
namespace {

constexpr int size = 8, dot = 128, unitsPerEm = size * dot;  // pixels; font units
constexpr int ascent = 7, descent = 2;                       // dots
constexpr char16_t firstCharacter = ' ', lastCharacter = '~';
constexpr int glyphCount = lastCharacter - firstCharacter + 2;  // the first one stands for what is missing

struct Glyph {
    int advance;          // dots
    QVector<QRect> runs;  // dots that touch sideways, y upwards from the base line
};

Glyph glyph(QChar character) {
    QFont font("Liberation Sans");
    font.setPixelSize(size);
    font.setStyleStrategy(QFont::NoAntialias);
    QImage image(2 * size, ascent + descent, QImage::Format_RGB32);
    image.fill(Qt::black);
    QPainter painter(&image);
    painter.setFont(font);
    painter.setPen(Qt::white);
    painter.drawText(0, ascent, character);
    Glyph result{painter.fontMetrics().horizontalAdvance(character), {}};
    for (int y = 0; y < image.height(); ++y) {
        for (int x = 0, from = -1; x < image.width(); ++x) {
            const bool set = qGreen(image.pixel(x, y)) > 127;
            if (set && from < 0) from = x;
            if (!set && from >= 0) {
                result.runs.append(QRect(from, ascent - 1 - y, x - from, 1));
                from = -1;
            }
        }
    }
    return result;
}

// Big-endian values one after the other.
template <typename... Values>
QByteArray pack(Values... values) {
    QByteArray bytes;
    QDataStream stream(&bytes, QIODevice::WriteOnly);
    (stream << ... << values);
    return bytes;
}

using Short = qint16;
using Long = quint32;

QByteArray outline(const Glyph& glyph) {
    if (glyph.runs.isEmpty()) return {};
    QRect box;
    QByteArray ends, flags, xs, ys;
    QPoint pen;
    Short points = 0;
    for (const QRect& run : glyph.runs) {
        box |= run;
        const int left = run.x() * dot, right = left + run.width() * dot, foot = run.y() * dot, head = foot + dot;
        for (const QPoint& corner : {QPoint(left, foot), {left, head}, {right, head}, {right, foot}}) {
            flags += '\1';  // on the curve
            xs += pack(Short(corner.x() - pen.x()));
            ys += pack(Short(corner.y() - pen.y()));
            pen = corner;
        }
        points += 4;
        ends += pack(Short(points - 1));
    }
    QByteArray bytes = pack(Short(glyph.runs.size()), Short(box.left() * dot), Short(box.top() * dot),
                            Short((box.right() + 1) * dot), Short((box.bottom() + 1) * dot)) +
                       ends + pack(Short(0)) + flags + xs + ys;
    return bytes.leftJustified((bytes.size() + 3) / 4 * 4, '\0');
}

QByteArray names(const QString& family) {
    const std::pair<Short, QString> entries[] = {
        {1, family}, {2, "Regular"}, {4, family}, {6, QString(family).remove(' ')}};
    QByteArray records = pack(Short(0), Short(std::size(entries)), Short(6 + 12 * std::size(entries))), texts;
    for (const auto& [id, text] : entries) {
        QByteArray utf16;
        for (const QChar character : text) utf16 += pack(character.unicode());
        records += pack(Short(3), Short(1), Short(0x409), id, Short(utf16.size()), Short(texts.size()));
        texts += utf16;
    }
    return records + texts;
}

Long checksum(const QByteArray& bytes) {
    Long sum = 0;
    for (int i = 0; i < bytes.size(); ++i) sum += Long(quint8(bytes[i])) << (24 - i % 4 * 8);
    return sum;
}

}  // namespace

QByteArray pixelFont(const char* family) {
    QByteArray outlines, places, widths;
    int widest = size;
    const auto add = [&](const Glyph& glyph) {
        places += pack(Long(outlines.size()));
        outlines += outline(glyph);
        widths += pack(Short(glyph.advance * dot), Short(glyph.runs.isEmpty() ? 0 : glyph.runs[0].x() * dot));
        widest = std::max(widest, glyph.advance);
    };
    add({5, {QRect(0, 0, 4, 1)}});
    for (char16_t c = firstCharacter; c <= lastCharacter; ++c) add(glyph(c));
    places += pack(Long(outlines.size()));

    const Short up = ascent * dot, down = descent * dot, width = widest * dot;
    const Short none = 0;
    const std::pair<const char*, QByteArray> tables[] = {
        {"OS/2", pack(Short(1), Short(width / 2), Short(400), Short(5)) + QByteArray(24 + 10, '\0') +
                     pack(Long(1), Long(0), Long(0), Long(0)) + "ZELK" +
                     pack(Short(0x40), Short(firstCharacter), Short(lastCharacter), up, Short(-down), none, up, down,
                          Long(1), Long(0))},
        {"cmap",
         pack(none, Short(1), Short(3), Short(1), Long(12)) +
             pack(Short(4), Short(32), none, Short(4), Short(4), Short(1), none, Short(lastCharacter), Short(-1), none,
                  Short(firstCharacter), Short(-1), Short(1 - firstCharacter), Short(1), none, none)},
        {"glyf", outlines},
        {"head",
         pack(Long(0x10000), Long(0x10000), Long(0), Long(0x5f0f3cf5), none, Short(unitsPerEm), Long(0), Long(0),
              Long(0), Long(0), none, Short(-down), width, up, none, Short(size), Short(2), Short(1), none)},
        {"hhea", pack(Long(0x10000), up, Short(-down), none, width, none, none, width, Short(1), none, none) +
                     QByteArray(10, '\0') + pack(Short(glyphCount))},
        {"hmtx", widths},
        {"loca", places},
        {"maxp",
         pack(Long(0x10000), Short(glyphCount), Short(4 * 64), Short(64), none, none, Short(1)) + QByteArray(16, '\0')},
        {"name", names(family)},
        {"post", pack(Long(0x30000)) + QByteArray(28, '\0')},
    };

    constexpr Short count = std::size(tables);
    QByteArray directory = pack(Long(0x10000), count, Short(128), Short(3), Short(count * 16 - 128)), contents;
    for (const auto& [tag, table] : tables) {
        directory += tag + pack(checksum(table), Long(12 + 16 * count + contents.size()), Long(table.size()));
        contents += table.leftJustified((table.size() + 3) / 4 * 4, '\0');
    }
    return directory + contents;
}

}  // namespace skin
