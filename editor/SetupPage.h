// Preferences, above the blurred page that was open before.
#pragma once

#include <QtCore/QTimeLine>
#include <memory>

#include "editor/Page.h"

class Ui_SetupPage;

class SetupPage final : public FullScreenPage {
    Q_OBJECT
public:
    explicit SetupPage(QWidget* parent);
    ~SetupPage() override;

    void enter(ZelkGUI& window) override;
    int windowHeight(int current) const override { return current; }

    void setUnalteredBackground(QImage picture) override;
    void setBackground(QImage picture) override;

private:
    const std::unique_ptr<Ui_SetupPage> form_;
    QTimeLine fading_{1000};  // from the sharp picture to the blurred one
};
