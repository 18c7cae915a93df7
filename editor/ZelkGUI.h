// The synthesizer's editor: header, page buttons, one page, and the help panel above it.
#pragma once

#include <array>
#include <memory>

#include "editor/CFenwrightGUI.h"

class ModuleUI;
class MultiPurposeDisplay;
class Ui_Zelk;
class ZelkController;

class ZelkGUI final : public CFenwrightGUI {
    Q_OBJECT
public:
    ZelkGUI(CFenwrightPlugin& plugin, ZelkController& synthController);
    ~ZelkGUI() override;

    // One for each slot. The main page borrows them in enter() and gives them back, hidden and without a parent, in its
    // destructor.
    static constexpr int moduleCount = 10;
    ModuleUI& modulePanel(int slot) const { return *modulePanels_[slot]; }
    MultiPurposeDisplay& headerDisplay() const;

    bool showsToolTips() const { return showsToolTips_; }
    void setShowToolTips(bool show);  // kept in the user's settings

    void highlightControl(int index, int colour) override;
    int getControlIndexFromPoint(int x, int y) override;

public slots:
    void showInfo(QString name);  // the help text of that name

private:
    void enterPage();
    void setHeight(int height);

    const std::unique_ptr<Ui_Zelk> form_;
    std::array<std::unique_ptr<ModuleUI>, moduleCount> modulePanels_;
    bool showsToolTips_ = true;
};
