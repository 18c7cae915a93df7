// The settings of the two files of Double Wave, with their pictures.
#pragma once

#include <memory>

#include "editor/Page.h"

class Ui_WavePage;

class WavePage final : public PageWithRootDSP {
    Q_OBJECT
public:
    explicit WavePage(QWidget* parent);
    ~WavePage() override;

    int windowHeight(int) const override { return 403; }

private:
    const std::unique_ptr<Ui_WavePage> form_;
};
