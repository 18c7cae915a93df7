// Bars of a spectrum or wave.
#pragma once

#include "kxQtGUI/kxFrame.h"

class SpectrumDisplay : public kxFrame {
    Q_OBJECT

public:
    explicit SpectrumDisplay(QWidget* parent = nullptr) : kxFrame(parent) {}
};
