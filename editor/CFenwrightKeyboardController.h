// Lets the keyboards and wheels of the editor play, and shows on every keyboard which notes the engine holds.
#pragma once

#include <QtCore/QObject>
#include <QtCore/QPointer>
#include <bitset>
#include <vector>

#include "engine/core/HeldNotes.h"
#include "framework/interfaces.h"
#include "kxQtGUI/kxKeyboardDisplay.h"

class CFenwrightKeyboardController : public QObject {
    Q_OBJECT
public:
    // The notes are those of the engine's patch.
    CFenwrightKeyboardController(zovPlugin::IDSPAsyncMidiInterface& target, const Zov::N4::HeldNotes& held)
        : target_(target), held_(held) {}
    ~CFenwrightKeyboardController() override { detach(); }

    void setPitchWheelName(const QString& name) { pitchWheelName_ = name; }  // object names of widgets
    void setModWheelName(const QString& name) { modWheelName_ = name; }

    void attach(QWidget& root);  // to what is below it
    void detach();               // lets go of the keys that the mouse holds
    void idle();

public slots:
    void noteOn(int key, int vel);
    void noteOff(int key);
    void movePitchWheel(double val);
    void moveModWheel(double val);

protected:
    bool eventFilter(QObject* wheel, QEvent* event) override;

private:
    void send(int status, int data1, int data2);

    zovPlugin::IDSPAsyncMidiInterface& target_;
    const Zov::N4::HeldNotes& held_;
    QString pitchWheelName_, modWheelName_;
    std::vector<QPointer<kxKeyboardDisplay>> keyboards_;
    QPointer<QWidget> pitchWheel_, modWheel_;
    std::bitset<kxKeyboardDisplay::keyCount> pressed_;  // by the mouse
    int shownChanges_ = -1;                             // the state of the notes that the keyboards show
};
