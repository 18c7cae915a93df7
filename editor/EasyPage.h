// The editor's first page: the macros, the morph field and the spectrum.
#pragma once

#include <QtCore/QPointer>
#include <memory>

#include "editor/Page.h"
#include "synth/Morph.h"

class Ui_EasyPage;
class kxContextMenu;

class EasyPage final : public PageWithRootDSP {
    Q_OBJECT
public:
    explicit EasyPage(QWidget* parent);
    ~EasyPage() override;

    void enter(ZelkGUI& window) override { window_ = &window; }

private:
    void connectMorphField();
    void movePosition(Zov::Spectral::MorphPoint place);
    void showStateMenu(int corner, const QWidget* button);
    void showLearnMenu(QPoint place);
    template <typename... Values>
    void send(int key, Values... values);

    const std::unique_ptr<Ui_EasyPage> form_;
    ZelkGUI* window_ = nullptr;
    QPointer<kxContextMenu> menu_;
};
