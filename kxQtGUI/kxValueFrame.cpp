#include "kxQtGUI/kxValueFrame.h"

#include <QPointer>
#include <algorithm>
#include <cstdlib>

void kxValueFrame::setZeroValue(double val) {
    change(zeroValue_, std::clamp(val, 0.0, 1.0));
}

void kxValueFrame::setDefaultValue(double val) {
    defaultValue_ = std::clamp(val, 0.0, 1.0);
}

void kxValueFrame::setValueOffset(double off) {
    change(valueOffset_, std::clamp(off, -1.0, 1.0));
}

void kxValueFrame::setMinWidth(double width) {
    change(minWidth_, std::clamp(width, 0.0, 1.0));
}

void kxValueFrame::setMorphLength(double length) {
    if (showMorph_)
        change(morphLength_, length);
    else
        morphLength_ = length;
}

// The menu may open at the press and take the release.
void kxValueFrame::contextMenuEvent(QContextMenuEvent* event) {
    const QPointer<kxValueFrame> alive = this;
    endGesture();
    if (alive) kxFrame::contextMenuEvent(event);
}

void kxValueFrame::hideEvent(QHideEvent*) {
    endGesture();
}

void kxValueFrame::beginGesture() {
    if (gesture_) return;
    gesture_ = true;
    emit beginValueChange();
}

void kxValueFrame::endGesture() {
    if (!gesture_) return;
    gesture_ = false;
    emit endValueChange();
}

void kxValueFrame::chooseEdit(Qt::KeyboardModifiers modifiers, bool shiftEditsMorph) {
    const auto keys = modifiers & (Qt::ShiftModifier | Qt::AltModifier);
    edit_ = keys == Qt::ShiftModifier && shiftEditsMorph ? MorphEnd : showMorph_ && !keys ? ValueAlone : Value;
}

void kxValueFrame::requestValueChange(double x) {
    if (edit_ == MorphEnd) {
        emit changeMorphLength(x - value_);
        return;
    }
    const double end = value_ + morphLength_;
    const bool keepsEnd = edit_ == ValueAlone;
    const QPointer<kxValueFrame> alive = this;
    emit valueChanged(x);
    if (alive && keepsEnd) emit changeMorphLength(end - value_);
}

void kxValueFrame::requestDefault() {
    if (showMorph_)
        emit unassignMorph();
    else
        requestValueChange(defaultValue_);
}

double kxValueFrame::turnWheel(double step, bool doubles) {
    if (wheelStreak_ * step > 0)
        step *= std::abs(wheelStreak_);
    else
        wheelStreak_ = 0;
    const double before = editedValue();
    const QPointer<kxValueFrame> alive = this;
    requestValueChange(std::clamp(before + step, 0.0, 1.0));
    if (!alive) return step;
    if (editedValue() != before)
        wheelStreak_ = 0;
    else if (doubles && std::abs(wheelStreak_) > 2)
        wheelStreak_ = std::clamp(wheelStreak_ * 2, -1024, 1024);
    else
        wheelStreak_ += step > 0 ? 1 : -1;
    return step;
}

std::pair<double, double> kxValueFrame::coronaRange() const {
    const double shown = std::clamp(value_ + valueOffset_, 0.0, 1.0);
    auto [low, high] = std::minmax({shown, showMorph_ ? shown + morphLength_ : zeroValue_});
    if (showMorph_) {
        const double missing = std::max(minWidth_ - (high - low), 0.0);
        low -= missing / 2;
        high += missing / 2;
    } else {
        low = std::min(low, zeroValue_ - minWidth_ / 2);
        high = std::max(high, zeroValue_ + minWidth_ / 2);
    }
    return {std::clamp(low, 0.0, 1.0), std::clamp(high, 0.0, 1.0)};
}
