// The editor's menus.
#pragma once

#include "kxQtGUI/kxComboBox.h"

class ZelkComboBox : public kxComboBox {
    Q_OBJECT

public:
    explicit ZelkComboBox(QWidget* parent = nullptr) : kxComboBox(parent) {}
};
