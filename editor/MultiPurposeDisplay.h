// The header's display.
#pragma once

#include "kxQtGUI/kxFrame.h"

class MultiPurposeDisplay : public kxFrame {
    Q_OBJECT

public:
    explicit MultiPurposeDisplay(QWidget* parent = nullptr) : kxFrame(parent) {}
};
