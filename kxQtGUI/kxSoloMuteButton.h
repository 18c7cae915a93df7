// A button of a channel that also speaks for the others.
#pragma once

#include "kxQtGUI/kxPushButton.h"

class kxSoloMuteButton : public kxPushButton {
    Q_OBJECT
public:
    using kxPushButton::kxPushButton;

signals:
    void unSoloMuteAll();      // Alt-click
    void muteSoloExclusive();  // Ctrl-click

protected:
    void mousePressEvent(QMouseEvent* event) override;
};
