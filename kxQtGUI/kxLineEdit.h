// The value field.
#pragma once

#include <QLineEdit>
#include <QTimer>

#include "kxQtGUI/valueText.h"

// Shows a value 0..1 as text by its format (see formatValueText) and turns typed text back into a value when editing
// ends. It emits new values; the shown one comes back through setValue().
class kxLineEdit : public QLineEdit, public ValueStringRequester {
    Q_OBJECT
    Q_PROPERTY(double value READ value WRITE setValue)
    Q_PROPERTY(QString format READ format WRITE setFormat)
    Q_PROPERTY(int steps READ steps WRITE setSteps)
    Q_PROPERTY(bool upperCase READ upperCase WRITE setUpperCase)
    Q_PROPERTY(bool doubleClickToEdit READ doubleClickToEdit WRITE setDoubleClickToEdit)
    Q_PROPERTY(bool showElided MEMBER showElided_)
public:
    explicit kxLineEdit(QWidget* parent = nullptr);

    double value() const { return value_; }
    QString format() const { return format_; }
    void setFormat(const QString& format);
    int steps() const { return steps_; }
    bool upperCase() const { return upperCase_; }
    bool doubleClickToEdit() const { return doubleClickToEdit_; }
    void setDoubleClickToEdit(bool on);

    void refreshText(bool silently = false);
    QString requestValueString(const QString& format, double value) override;
    QSize minimumSizeHint() const override { return {1, 1}; }

signals:
    void valueChanged(double val);
    void clicked();
    void done(bool accept);
    void textEditFinished(QString txt);
    void getValueText(QString& txt, double value);
    void getValueFromText(QString txt, double& value);
    void contextMenuRequested(QPoint pos);  // on the screen
    void requestSwallowTab(bool backtab, bool& swallow);

public slots:
    virtual void setValue(double val);
    void setSteps(int steps) { steps_ = steps; }  // of the arrow keys; below 0: hundredths
    virtual void focusLostReturn();
    virtual void setUpperCase(bool upperCase) { upperCase_ = upperCase; }  // from the next text on
    void setVisible(bool visible) override;

protected:
    virtual double valueFromText(const QString& text);

    bool event(QEvent* event) override;
    void connectNotify(const QMetaMethod& signal) override;
    void mousePressEvent(QMouseEvent* event) override;
    void mouseReleaseEvent(QMouseEvent* event) override;
    void mouseDoubleClickEvent(QMouseEvent* event) override;
    void mouseMoveEvent(QMouseEvent* event) override;
    void wheelEvent(QWheelEvent* event) override;
    void keyPressEvent(QKeyEvent* event) override;
    void keyReleaseEvent(QKeyEvent* event) override;
    void focusInEvent(QFocusEvent* event) override;
    void focusOutEvent(QFocusEvent* event) override;
    void contextMenuEvent(QContextMenuEvent* event) override;
    bool focusNextPrevChild(bool next) override;

private:
    bool takesText() const { return editing_ || !doubleClickToEdit_; }
    void applyText();

    QTimer wheelTimer_;
    QString format_ = "%v";
    double value_ = -1;
    int steps_ = -1;
    bool upperCase_ = false;
    bool refreshPending_ = false;  // somebody who knows the text has just connected
    bool doubleClickToEdit_ = false;
    bool editing_ = false;
    bool cancelled_ = false;  // the typed text is to go
    bool showElided_ = false;
};
