// The editor as a window inside the host's.
#pragma once

#include <QtGui/QWindow>
#include <QtWidgets/QWidget>
#include <memory>

#include "plugin/editorParts.h"

namespace zov {

class QtGui : public QWidget, public PluginEditor {
    Q_OBJECT
public:
    QtGui();
    ~QtGui() override;

    void getSize(int& width, int& height) override;
    void reparent(void* hostWindow, int dx, int dy) override;  // null: a window of its own
    void detach() override;
    void idle() override;
    void repaintArea(int x, int y, int width, int height) override;
    void setModifierGetter(std::unique_ptr<ModifierGetter> getter) override;

protected:
    void placeAt(int x, int y);  // in the host's window
    void enterEvent(QEvent* event) override;

private:
    void closePopups();  // and the editor itself

    std::unique_ptr<QWindow> host_;  // while the editor is inside it
    std::unique_ptr<ModifierGetter> modifierGetter_;
};

}  // namespace zov
