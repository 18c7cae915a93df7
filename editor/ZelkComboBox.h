// The combo boxes of the product family: kxComboBox with a list in colours of its own.
#pragma once

#include "kxQtGUI/kxComboBox.h"

// Keeps the box's colours but never shows white on white.
class CFenwrightComboBox : public kxComboBox {
    Q_OBJECT
public:
    using kxComboBox::kxComboBox;
    void showPopup() override;

protected:
    virtual void styleList();  // before it opens for the first time

private:
    bool isStyled_ = false;
};

// Light blue on black.
class ZelkComboBox final : public CFenwrightComboBox {
    Q_OBJECT
public:
    using CFenwrightComboBox::CFenwrightComboBox;

protected:
    void styleList() override;
};
