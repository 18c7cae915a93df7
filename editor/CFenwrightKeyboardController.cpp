#include "editor/CFenwrightKeyboardController.h"

#include <QtCore/QEvent>
#include <algorithm>

#include "framework/MidiEvent.h"

namespace {

constexpr int releaseVelocity = 64;

}  // namespace

void CFenwrightKeyboardController::attach(QWidget& root) {
    detach();
    for (kxKeyboardDisplay* keyboard : root.findChildren<kxKeyboardDisplay*>()) {
        keyboards_.emplace_back(keyboard);
        connect(keyboard, &kxKeyboardDisplay::noteOn, this, &CFenwrightKeyboardController::noteOn);
        connect(keyboard, &kxKeyboardDisplay::noteOff, this, &CFenwrightKeyboardController::noteOff);
    }
    const auto connectWheel = [&](const QString& name, const char* moved) {
        QPointer<QWidget> wheel = name.isEmpty() ? nullptr : root.findChild<QWidget*>(name);
        if (wheel) connect(wheel, SIGNAL(valueChanged(double)), this, moved);
        return wheel;
    };
    pitchWheel_ = connectWheel(pitchWheelName_, SLOT(movePitchWheel(double)));
    modWheel_ = connectWheel(modWheelName_, SLOT(moveModWheel(double)));
    if (pitchWheel_) pitchWheel_->installEventFilter(this);
    shownChanges_ = -1;
    idle();
}

void CFenwrightKeyboardController::detach() {
    for (int key = 0; key < kxKeyboardDisplay::keyCount; ++key)
        if (pressed_[key]) noteOff(key);
    for (const auto& keyboard : keyboards_)
        if (keyboard) keyboard->disconnect(this);
    keyboards_.clear();
    for (const auto& wheel : {pitchWheel_, modWheel_})
        if (wheel) wheel->disconnect(this);
    if (pitchWheel_) pitchWheel_->removeEventFilter(this);
}

// The pitch wheel springs back.
bool CFenwrightKeyboardController::eventFilter(QObject* wheel, QEvent* event) {
    if (event->type() == QEvent::MouseButtonRelease) movePitchWheel(0.5);
    return QObject::eventFilter(wheel, event);
}

void CFenwrightKeyboardController::idle() {
    const int changes = held_.changes();
    if (keyboards_.empty() || changes == shownChanges_) return;
    shownChanges_ = changes;
    for (const auto& keyboard : keyboards_)
        for (int key = 0; keyboard && key < kxKeyboardDisplay::keyCount; ++key)
            keyboard->setHeld(key, held_.contains(key));
}

void CFenwrightKeyboardController::send(int status, int data1, int data2) {
    const std::uint8_t message[] = {static_cast<std::uint8_t>(status), static_cast<std::uint8_t>(data1),
                                    static_cast<std::uint8_t>(data2)};
    target_.send(message);
}

void CFenwrightKeyboardController::noteOn(int key, int vel) {
    if (key < 0 || key >= kxKeyboardDisplay::keyCount) return;
    pressed_[key] = true;
    send(MidiEvent::NoteOn, key, vel);
}

void CFenwrightKeyboardController::noteOff(int key) {
    if (key < 0 || key >= kxKeyboardDisplay::keyCount) return;
    pressed_[key] = false;
    send(MidiEvent::NoteOff, key, releaseVelocity);
}

void CFenwrightKeyboardController::movePitchWheel(double val) {
    send(MidiEvent::PitchBend, 0, static_cast<int>(std::clamp(val, 0.0, 1.0) * 127));
}

void CFenwrightKeyboardController::moveModWheel(double val) {
    send(MidiEvent::Controller, MidiController::ModWheel, static_cast<int>(std::clamp(val, 0.0, 1.0) * 127));
}
