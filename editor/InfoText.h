// The text of the help panel.
#pragma once

#include <QPlainTextEdit>

class InfoText : public QPlainTextEdit {
    Q_OBJECT

public:
    explicit InfoText(QWidget* parent = nullptr) : QPlainTextEdit(parent) {}
};
