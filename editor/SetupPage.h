// Preferences, above the blurred page that was open before.
#pragma once

#include <memory>

#include "editor/Page.h"

class Ui_SetupPage;

class SetupPage final : public FullScreenPage {
    Q_OBJECT
public:
    explicit SetupPage(QWidget* parent);
    ~SetupPage() override;

    void enter(ZelkGUI& window) override;

private:
    const std::unique_ptr<Ui_SetupPage> form_;
};
