// The panel of one module slot.
#pragma once

#include "editor/forms/ui_Module.h"
#include "kxQtGUI/kxFrame.h"

class ModuleUI : public kxFrame, public Ui_Module {
    Q_OBJECT
public:
    explicit ModuleUI(int /*slot*/) { setupUi(this); }

signals:
    void showModuleInfo(QString name);
};
