// The header's display: names the parameter that the user moves or points at, with its value, and fades it out again.
#pragma once

#include <QtCore/QPointer>
#include <QtCore/QTimeLine>
#include <QtCore/QTimer>

#include "kxQtGUI/kxFrame.h"
#include "plugin/Router.h"

class MultiPurposeDisplay final : public kxFrame {
    Q_OBJECT
    Q_PROPERTY(QString textFormat MEMBER textFormat)
public:
    explicit MultiPurposeDisplay(QWidget* parent = nullptr);

    QString textFormat;              // see formatParameterText()
    bool active = false;             // shows nothing before
    bool hidesWhenFinished = false;  // and tells so; a click ends it too
    void setHoldTime(int milliseconds) { hold_.setInterval(milliseconds); }

    void showText(const QString& text);

signals:
    void showingInfoText(bool on);

public slots:
    void someValueChanged(zovPlugin::IDSPInterface* dsp, long parameterIndex);

protected:
    void mousePressEvent(QMouseEvent* event) override;

private:
    void fade(double progress);
    void finish();

    QPointer<Router> router_;
    QTimer hold_;
    QTimeLine fading_{1000};
};
