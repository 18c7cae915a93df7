// The text of the help panel.
#pragma once

#include <QtWidgets/QPlainTextEdit>

class InfoText final : public QPlainTextEdit {
    Q_OBJECT
public:
    explicit InfoText(QWidget* panel) : QPlainTextEdit(panel), panel_(panel) {}

protected:
    void mousePressEvent(QMouseEvent*) override { panel_->hide(); }

private:
    QWidget* const panel_;
};
