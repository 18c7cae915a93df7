// Asks for the folder of the factory content.
#pragma once

#include <memory>

#include "editor/Page.h"

class Ui_MissingContent;

class MissingContentPage final : public FullScreenPage, public SetControllerInterface {
    Q_OBJECT
public:
    explicit MissingContentPage(QWidget* parent);
    ~MissingContentPage() override;

    void setController(CFenwrightController& controller) override;

private:
    void browse();
    void showLocation(const QString& folder);

    const std::unique_ptr<Ui_MissingContent> form_;
    CFenwrightController* controller_ = nullptr;
};
