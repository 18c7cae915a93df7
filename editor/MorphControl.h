// The morph field with its four corners and the path.
#pragma once

#include "kxQtGUI/kxFrame.h"

class MorphControl : public kxFrame {
    Q_OBJECT

public:
    explicit MorphControl(QWidget* parent = nullptr) : kxFrame(parent) {}
};
