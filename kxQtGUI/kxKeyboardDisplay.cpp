#include "kxQtGUI/kxKeyboardDisplay.h"

#include <QMouseEvent>
#include <QPainter>
#include <QPointer>
#include <algorithm>
#include <utility>

namespace {

bool isBlack(int key) {
    return 0b010101001010 >> key % 12 & 1;
}

int whiteKeysBelow(int key) {
    constexpr int inOctave[] = {0, 1, 1, 2, 2, 3, 4, 4, 5, 5, 6, 6};
    return key / 12 * 7 + inOctave[key % 12];
}

}  // namespace

kxKeyboardDisplay::kxKeyboardDisplay(QWidget* parent) : QWidget(parent), ChildPainter(this) {
    applyStyle();
    setAttribute(Qt::WA_OpaquePaintEvent);
    setAttribute(Qt::WA_NoSystemBackground);
    setMouseTracking(true);
    connect(this, &kxKeyboardDisplay::appearanceChanged, this, [this] { requestRedraw(); });
}

bool kxKeyboardDisplay::event(QEvent* event) {
    followGeometry(*event);
    return QWidget::event(event);
}

void kxKeyboardDisplay::mark(Marks& marks, int key, bool on) {
    if (key >= 0 && key < keyCount) change(marks[key], on);
}

QRect kxKeyboardDisplay::keyArea(int key) const {
    const int first = whiteKeysBelow(std::clamp(lowKey_, 0, keyCount - 1));
    const int count = whiteKeysBelow(std::clamp(highKey_, 0, keyCount - 1)) + 1 - first;
    const auto edge = [&](int white) { return (white - first) * width() / std::max(count, 1); };
    const int white = whiteKeysBelow(key);
    QRect area(edge(white), 0, edge(white + 1) - edge(white), height());
    if (isBlack(key)) {
        const int offsets[] = {0, blackOffsetCis_, 0, blackOffsetDis_, 0, 0, blackOffsetFis_,
                               0, blackOffsetGis_, 0, blackOffsetAis_, 0};
        const int narrow = width() * 3 / (5 * std::max(count, 1));
        area = QRect(edge(white) - narrow / 2 + offsets[key % 12], 0, narrow, height() * 3 / 5);
    }
    if (!drawLeftToRight_) area.moveLeft(width() - area.left() - area.width());
    return area;
}

int kxKeyboardDisplay::keyAt(QPoint point) const {
    for (const bool black : {true, false})
        for (int key = std::max({lowKey_, lowestKey_, 0}); key <= std::min({highKey_, highestKey_, keyCount - 1});
             ++key)
            if (isBlack(key) == black && keyArea(key).contains(point)) return key;
    return -1;
}

void kxKeyboardDisplay::renderLayers(QPainter& painter) {
    paintLayers(painter, 0);
    for (const bool black : {false, true})
        for (int key = std::max(lowKey_, 0); key <= std::min(highKey_, keyCount - 1); ++key)
            if (isBlack(key) == black) renderKey(painter, key);
}

void kxKeyboardDisplay::renderKey(QPainter& painter, int key) {
    const bool black = isBlack(key);
    QColor colour = black ? QColor(28, 28, 30) : QColor(236, 236, 230);
    if (key == selectedKey_) colour = black ? rexBlack_ : rexWhite_;
    if (keyswitches_[key]) colour = black ? keyswitchBlack_ : keyswitchWhite_;
    if (key == curKeyswitch_) colour = black ? curKeyswitchBlack_ : curKeyswitchWhite_;
    if (held_[key]) colour = black ? colour.lighter(220) : colour.darker(125);
    const bool active = key >= activeLowKey_ && key <= activeHighKey_;
    const QRect area = keyArea(key);
    painter.setOpacity(active ? 1 : std::clamp(inactiveDrawIntensity_ / 256.0, 0.0, 1.0));
    painter.fillRect(area, colour.darker(200));
    painter.fillRect(area.adjusted(0, 0, -1, held_[key] ? 0 : -2), colour);
    if (key % 12 == 0 && isLayer(octaveNoLayer_)) {
        painter.setPen(layer(octaveNoLayer_).textColor);
        painter.setFont(font());
        painter.drawText(area, Qt::AlignHCenter | Qt::AlignBottom, QString::number(key / 12 - 2));
    }
    painter.setOpacity(1);
}

// The lower on the key, the louder.
void kxKeyboardDisplay::play(int key, int y) {
    if (key == playing_) return;
    const int velocity = key < 0 ? 0 : std::clamp(127 * (y + 1) / std::max(keyArea(key).height(), 1), 1, 127);
    const int last = std::exchange(playing_, key);
    const QPointer<kxKeyboardDisplay> alive = this;
    if (last >= 0) emit noteOff(last);
    if (alive && key >= 0) emit noteOn(key, velocity);
}

void kxKeyboardDisplay::mousePressEvent(QMouseEvent* event) {
    if (event->button() == Qt::LeftButton) play(keyAt(event->pos()), event->y());
}

void kxKeyboardDisplay::mouseMoveEvent(QMouseEvent* event) {
    const int key = keyAt(event->pos());
    const QPointer<kxKeyboardDisplay> alive = this;
    if (std::exchange(hovered_, key) != key) emit hoveringKey(key);
    if (!alive) return;
    if (!(event->buttons() & Qt::LeftButton))
        play(-1, 0);  // the release went elsewhere
    else if (glissando_)
        play(key, event->y());
}

void kxKeyboardDisplay::mouseReleaseEvent(QMouseEvent* event) {
    if (event->button() == Qt::LeftButton) play(-1, 0);
}

void kxKeyboardDisplay::leaveEvent(QEvent*) {
    if (std::exchange(hovered_, -1) != -1) emit hoveringKey(-1);
}

void kxKeyboardDisplay::hideEvent(QHideEvent*) {
    play(-1, 0);
}

void kxKeyboardDisplay::contextMenuEvent(QContextMenuEvent* event) {
    emit contextMenuRequested(keyAt(event->pos()), mapToGlobal(event->pos()));
}
