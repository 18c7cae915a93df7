// The panel of one module slot.
#pragma once

#include <array>
#include <memory>

#include "kxQtGUI/kxFrame.h"

class Ui_Module;

// Its controls stand for the slot's parameters, whatever module is in it; the module says which of them it has and what
// they are called. Binds itself when it comes into an editor for the first time, and stays bound when it is lent from
// page to page.
class ModuleUI final : public kxFrame {
    Q_OBJECT
public:
    explicit ModuleUI(int slot);  // 0..9
    ~ModuleUI() override;

    int slot() const { return slot_; }

    enum Control { NoControl, Choice, Fader, CentredFader };

    // What the slot holds, in this order; "None" for nothing.
    void setModuleName(const QString& name);
    void setControlNames(const std::array<QString, 5>& names);  // of the main control and the four beside it
    // Which controls there are, and which of the modulation's depths: of envelope, LFO and controller.
    void configureControls(bool hasMain, const std::array<Control, 4>& controls, const std::array<bool, 3>& depths);

signals:
    void showModuleInfo(QString name);

protected:
    bool event(QEvent* event) override;

private:
    void bindToSlot();

    const std::unique_ptr<Ui_Module> form_;
    const int slot_;
    QString moduleName_;
    bool isBound_ = false;
};
