#include "kxQtGUI/RenderData.h"

#include <QCoreApplication>
#include <QDir>
#include <QLayout>
#include <QPainter>
#include <algorithm>
#include <iterator>
#include <variant>

#include "kxQtGUI/ChildPainter.h"
#include "kxQtGUI/kxPixmapCache.h"
#include "kxQtGUI/nineSlice.h"

namespace {

const char* const alignmentNames[] = {"TopLeft",     "TopCenter",  "TopRight",     "CenterLeft", "Center",
                                      "CenterRight", "BottomLeft", "BottomCenter", "BottomRight"};
const char* const drawModeNames[] = {"Normal", "Hardlight", "Subtract", "AboveText"};

template <std::size_t N>
int indexOf(const char* const (&names)[N], const QString& name) {  // 0 for an unknown one
    const auto found = std::find_if(names, names + N, [&](const char* known) { return name == QLatin1String(known); });
    return found == names + N ? 0 : static_cast<int>(found - names);
}

// How each kind of setting is written, and how it is read.
QString written(bool value) {
    return value ? "1" : "0";
}
QString written(int value) {
    return QString::number(value);
}
QString written(QPoint value) {
    return written(value.x()) + " " + written(value.y());
}
QString written(QSize value) {
    return written(value.width()) + " " + written(value.height());
}
QString written(const QColor& value) {
    return "0x" + QString::number(value.rgb() | 0xff000000, 16);
}
QString written(const QString& value) {
    return escapeValue(value);
}
QString written(RenderData::Alignment value) {
    return alignmentNames[value];
}
QString written(RenderData::DrawMode value) {
    return drawModeNames[value];
}

// Far outside of any widget, and small enough to calculate with.
constexpr qint64 largestNumber = 1 << 16;

void read(QTextStream& stream, int& value) {
    qint64 number = 0;
    stream >> number;
    value = static_cast<int>(std::clamp(number, -largestNumber, largestNumber));
}
void read(QTextStream& stream, bool& value) {
    int number;
    read(stream, number);
    value = number != 0;
}
void read(QTextStream& stream, QPoint& value) {
    read(stream, value.rx());
    read(stream, value.ry());
}
void read(QTextStream& stream, QSize& value) {
    read(stream, value.rwidth());
    read(stream, value.rheight());
}
void read(QTextStream& stream, QColor& value) {
    qint64 number = 0;
    stream >> number;
    value = QColor(static_cast<QRgb>(number));  // opaque, whatever its alpha
}
void read(QTextStream& stream, QString& value) {
    value = stream.readAll();
}
void read(QTextStream& stream, RenderData::Alignment& value) {
    value = static_cast<RenderData::Alignment>(indexOf(alignmentNames, stream.readAll()));
}
void read(QTextStream& stream, RenderData::DrawMode& value) {
    value = static_cast<RenderData::DrawMode>(indexOf(drawModeNames, stream.readAll()));
}

template <typename T>
using Member = T RenderData::*;

struct Setting {
    const char *key, *type;
    std::variant<Member<bool>, Member<int>, Member<QPoint>, Member<QSize>, Member<QColor>, Member<QString>,
                 Member<RenderData::Alignment>, Member<RenderData::DrawMode>>
        member;
};

const Setting settings[] = {
    {"fakePixmap", "bool", &RenderData::fakePixmap},
    {"transparentFakePixmap", "bool", &RenderData::transparentFakePixmap},
    {"pixmapAnimation", "QString", &RenderData::pixmapAnimation},
    {"pixmapOffset", "QPoint", &RenderData::pixmapOffset},
    {"drawIntensity", "int", &RenderData::drawIntensity},
    {"drawMode", "RenderMode", &RenderData::drawMode},
    {"pixmapAlignment", "Alignment", &RenderData::pixmapAlignment},
    {"shadowOffset", "QPoint", &RenderData::shadowOffset},
    {"shadowBlur", "int", &RenderData::shadowBlur},
    {"shadowIntensity", "int", &RenderData::shadowIntensity},
    {"shadowColor", "QColor", &RenderData::shadowColor},
    {"bumpLeft", "int", &RenderData::bumpLeft},
    {"bumpTop", "int", &RenderData::bumpTop},
    {"bumpRight", "int", &RenderData::bumpRight},
    {"bumpBottom", "int", &RenderData::bumpBottom},
    {"bumpShrink", "QSize", &RenderData::bumpShrink},
    {"bumpClipMode", "int", &RenderData::bumpClipMode},
    {"text", "QString", &RenderData::text},
    {"textOffset", "QPoint", &RenderData::textOffset},
    {"textAlignment", "Alignment", &RenderData::textAlignment},
    {"textColor", "QColor", &RenderData::textColor},
    {"colorTL", "QColor", &RenderData::colorTL},
    {"colorBR", "QColor", &RenderData::colorBR},
    {"colorIntensity", "int", &RenderData::colorIntensity},
    {"gradientAngle", "int", &RenderData::gradientAngle},
    {"prerender", "bool", &RenderData::prerender},
};

// The zeros in a picture's name replaced by its number: two to six at a time, as many digits as there were zeros.
QString numbered(const QString& name, int number) {
    QString result;
    for (int i = 0; i < name.size();) {
        int zeros = 0;
        while (zeros < 6 && i + zeros < name.size() && name[i + zeros] == '0') ++zeros;
        result += zeros > 1 ? QString::number(number).rightJustified(zeros, '0') : QString(name[i]);
        i += std::max(zeros, 1);
    }
    return result;
}

const kxPixmap* loadedFrame(const QString& name) {  // null when there is no such picture
    kxPixmapCache& cache = kxPixmapCache::instance();
    const kxPixmap* known = cache.find(name);
    if (known && !known->isNull()) return known;
    const kxPixmap loaded(name);
    return loaded.isNull() ? nullptr : &(cache[name] = loaded);
}

}  // namespace

QPoint alignedOffset(QSize image, QSize area, RenderData::Alignment alignment) {
    const QSize room = area - image;
    return {room.width() * (alignment % 3) / 2, room.height() * (alignment / 3) / 2};
}

int textFlags(RenderData::Alignment alignment) {
    const int across[] = {Qt::AlignLeft, Qt::AlignHCenter, Qt::AlignRight};
    const int down[] = {Qt::AlignTop, Qt::AlignVCenter, Qt::AlignBottom};
    return across[alignment % 3] | down[alignment / 3];
}

QString RenderData::toString() const {
    QString result = StringifyData::toString();
    for (const Setting& setting : settings)
        std::visit(
            [&](auto member) {
                result += QString("%1[%2]=").arg(setting.key, setting.type) + written(this->*member) + ";";
            },
            setting.member);
    return result;
}

int RenderData::parse(const QString& newText, bool checkHeader) {
    const int end = StringifyData::parse(newText, checkHeader);
    requestRedraw();
    return end;
}

bool RenderData::readItem(const QString& key, const QString&, QTextStream& value) {
    const auto setting = std::find_if(std::begin(settings), std::end(settings),
                                      [&](const Setting& known) { return key == QLatin1String(known.key); });
    if (setting == std::end(settings)) return false;
    if (key == "pixmapAnimation") {
        setPixmapAnimation(value.readAll());
    } else if (key == "transparentFakePixmap") {
        bool on;
        read(value, on);
        setTransparentFakePixmap(on);
    } else {
        std::visit([&](auto member) { read(value, this->*member); }, setting->member);
        if (prerender && key == "prerender") setPixmapAnimation(QString(pixmapAnimation));
    }
    return true;
}

bool RenderData::readInfo(const QString& key, const QString&, QTextStream& value) {
    if (key != "FormFolder") return false;
    formFolder_ = value.readLine();
    if (!formFolder_.endsWith('/')) formFolder_ += '/';
    return true;
}

bool RenderData::runCommand(const QString& command) {
    if (command == "PRERENDER") return !prerender || writePrerendered();
    if (command == "CLEARCACHE") kxPixmapCache::instance().clear();
    return false;
}

void RenderData::setPixmapAnimation(const QString& name) {
    if (prerender) {
        findPrerendered();
        pixmapAnimation = name;
        return;
    }
    if (name == pixmapAnimation) return;
    pixmapAnimation = name;
    frames_.clear();
    const int most = name.isEmpty() ? 0 : name.contains("00") ? 1000 : 1;
    for (int i = 0; i < most; ++i) {
        const kxPixmap* frame = loadedFrame(numbered(name, i));
        if (!frame) break;
        frames_ += *frame;
    }
    requestRedraw();
}

void RenderData::setTransparentFakePixmap(bool on) {
    if (on != transparentFakePixmap) generated_ = {};
    transparentFakePixmap = on;
}

void RenderData::setPicture(const kxPixmap& picture) {
    if (frames_.isEmpty())
        frames_ += picture;
    else
        frames_[0] = picture;
    requestRedraw();
}

void RenderData::setText(const QString& newText) {
    if (newText == text) return;
    text = newText;
    requestRedraw();
}

void RenderData::setDrawIntensity(int newIntensity) {
    if (newIntensity == drawIntensity) return;
    drawIntensity = newIntensity;
    requestRedraw();
}

void RenderData::setColour(const QColor& colour) {
    if (colour == colorTL && colour == colorBR) return;
    colorTL = colorBR = colour;
    requestRedraw();
}

kxPixmap RenderData::getFrame(int n) {
    if (!fakePixmap) {
        n = std::min(n, frameCount() - 1);
        return n < 0 ? kxPixmap() : frames_[n];
    }
    if (!owner_) return {};
    if (generated_.isNull() || generated_.size() != ownerSize()) {
        generated_ =
            QImage(ownerSize(), transparentFakePixmap ? QImage::Format_ARGB32 : QImage::Format_ARGB32_Premultiplied);
        generated_.fill(transparentFakePixmap ? 0x00ffffff : 0xffffffff);
    }
    return generated_;
}

kxPixmap RenderData::layerImage(const kxPixmap& frame, int width, int height) const {
    kxPixmap image = frame;
    const bool wide = bumpLeft >= 0 || bumpRight >= 0, high = bumpTop >= 0 || bumpBottom >= 0;
    if (wide || high) {
        const QMargins borders(std::max(bumpLeft, 0), std::max(bumpTop, 0), std::max(bumpRight, 0),
                               std::max(bumpBottom, 0));
        QRect stretch(borders.left(), borders.top(), 0, 0);
        if (wide) stretch.setRight(frame.width() - 1 - borders.right());
        if (high) stretch.setBottom(frame.height() - 1 - borders.bottom());
        const QSize size(stretch.width() > 0 ? width - bumpShrink.width() : frame.width(),
                         stretch.height() > 0 ? height - bumpShrink.height() : frame.height());
        constexpr int longest = 1 << 14;
        if (size.isEmpty() || size.width() > longest || size.height() > longest) return {};
        image = QImage(size, QImage::Format_ARGB32_Premultiplied);
        image.fill(0);
        QPainter painter(&image);
        drawNineSlice(painter, size.width(), size.height(), frame, stretch, borders, bumpClipMode);
    }
    if (colorIntensity <= 0) return image;
    return colorTL == colorBR ? kxPixmap::tinted(image, colorTL, colorIntensity)
                              : kxPixmap::gradientTinted(image, colorTL, colorBR, gradientAngle, colorIntensity);
}

kxPixmap RenderData::placedImage(const kxPixmap& frame, QPoint& position) const {
    const QSize area = ownerSize();
    kxPixmap image = layerImage(frame, area.width(), area.height());
    position += alignedOffset(image.size(), area, pixmapAlignment);
    return image;
}

void RenderData::draw(QPainter& painter, const kxPixmap& frame, QPoint position) const {
    if (drawIntensity <= 0) return;
    const kxPixmap image = placedImage(frame, position);
    compose(painter, image, position);
}

void RenderData::compose(QPainter& painter, kxPixmap image, QPoint position) const {
    if (shadowIntensity != 0)
        painter.drawImage(position + shadowOffset, kxPixmap::shadow(image, shadowBlur, shadowIntensity, shadowColor));
    if (drawMode == Hardlight || drawMode == Subtract)
        image = kxPixmap::luminanceOverlay(image, drawIntensity);
    else if (drawIntensity < 256)
        image = kxPixmap::faded(image, drawIntensity);
    painter.drawImage(position, image);
}

void RenderData::addText(kxPixmap& image, const QString& shownText, QPoint& position) const {
    const QSize area = ownerSize();
    if (shownText.isEmpty() || area.isEmpty()) return;
    QImage letters(area, QImage::Format_ARGB32_Premultiplied);
    letters.fill(Qt::black);
    {
        QPainter painter(&letters);
        painter.setFont(owner_->widget()->font());
        painter.setPen(Qt::white);
        painter.drawText(QRect(textOffset, area), textFlags(textAlignment), shownText);
    }
    for (int y = 0; y < area.height(); ++y) {  // brightness becomes coverage
        auto* row = reinterpret_cast<QRgb*>(letters.scanLine(y));
        for (int x = 0; x < area.width(); ++x) {
            const int v = (16 * qGreen(row[x]) + 5 * qBlue(row[x]) + 11 * qRed(row[x])) >> 5;
            row[x] = qRgba(v * textColor.red() >> 8, v * textColor.green() >> 8, v * textColor.blue() >> 8, v);
        }
    }
    if (image.width() < area.width() || image.height() < area.height()) {
        QImage whole(area, QImage::Format_ARGB32_Premultiplied);
        whole.fill(0);
        QPainter(&whole).drawImage(position, image);
        image = whole;
        position = {};
    }
    QPainter(&image).drawImage(0, 0, letters);
}

QSize RenderData::ownerSize() const {
    return owner_ ? owner_->widget()->size() : QSize(-1, -1);
}

void RenderData::requestRedraw() const {
    if (owner_) owner_->requestRedraw();
}

QString RenderData::prerenderFileName() const {
    const int number = owner_->layerNumber(this);
    return "prerendered" + (number > 1 ? QString::number(number) : QString()) + "_" + owner_->widget()->objectName() +
           ".png";
}

void RenderData::findPrerendered() {
    if (!prerendered_.isNull() || !owner_) return;
    const QString name = prerenderFileName();
    kxPixmapCache& cache = kxPixmapCache::instance();
    const kxPixmap* known = cache.find(name);
    prerendered_ = known ? *known : cache[name] = kxPixmap(name);  // remembered even when there is none
}

bool RenderData::writePrerendered() {
    if (!owner_ || formFolder_.isEmpty()) return false;
    QWidget* widget = owner_->widget();
    QList<QWidget*> chain;
    for (QWidget* w = widget; w; w = w->isWindow() ? nullptr : w->parentWidget()) chain.prepend(w);
    for (QWidget* w : chain)
        if (w->layout()) w->layout()->activate();
    QCoreApplication::sendPostedEvents();

    QImage image(widget->size(), QImage::Format_ARGB32_Premultiplied);
    image.fill(0);
    {
        QPainter painter(&image);
        const kxPixmap frame = getFrame(0);
        if (!frame.isNull() || !text.isEmpty()) draw(painter, frame, pixmapOffset);
    }
    const QString folder = formFolder_ + "prerendered/";
    return QDir().mkpath(folder) &&
           image.convertToFormat(QImage::Format_ARGB32).save(folder + prerenderFileName(), "PNG");
}
