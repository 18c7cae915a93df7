#pragma once

#include "kxQtGUI/Action.h"

// Shows a message in a window of its own and waits for nobody.
class ShowAlertAction final : public Action {
    Q_OBJECT
public:
    ShowAlertAction(const QString& title, const QString& text) : title_(title), text_(text) {}
    bool trigger() override;

    static void closeAll();  // before the library goes

private:
    const QString title_, text_;
};
