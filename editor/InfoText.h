// The text of the help panel.
#pragma once

#include <QtGui/QPainter>
#include <QtWidgets/QPlainTextEdit>

class InfoText final : public QPlainTextEdit {
    Q_OBJECT
public:
    explicit InfoText(QWidget* panel) : QPlainTextEdit(panel), panel_(panel) {}

protected:
    void mousePressEvent(QMouseEvent*) override { panel_->hide(); }
    void paintEvent(QPaintEvent* event) override {  // the hint stands beside the heading
        QPlainTextEdit::paintEvent(event);
        QPainter painter(viewport());
        painter.setPen(QColor(0xa0a0a0));
        painter.drawText(viewport()->rect().adjusted(0, 4, -4, 0), Qt::AlignRight, tr("Click to close"));
    }

private:
    QWidget* const panel_;
};
