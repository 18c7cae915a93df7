#include "editor/MultiPurposeDisplay.h"

#include "kxQtGUI/Dispatcher.h"
#include "kxQtGUI/ParameterConnection.h"

MultiPurposeDisplay::MultiPurposeDisplay(QWidget* parent) : kxFrame(parent) {
    hold_.setSingleShot(true);
    hold_.setInterval(3000);
    connect(&hold_, &QTimer::timeout, &fading_, &QTimeLine::start);
    connect(&fading_, &QTimeLine::valueChanged, this, &MultiPurposeDisplay::fade);

    for (QWidget* widget = parent; widget && !router_; widget = widget->parentWidget())
        router_ = static_cast<Router*>(widget->property("router").value<void*>());
    if (Dispatcher* dispatcher = findDispatcher(parent)) {
        connect(dispatcher, &Dispatcher::valueChanged, this, &MultiPurposeDisplay::someValueChanged);
        connect(dispatcher, &Dispatcher::displayValueRequested, this, &MultiPurposeDisplay::someValueChanged);
    }
}

void MultiPurposeDisplay::someValueChanged(zovPlugin::IDSPInterface* dsp, long parameterIndex) {
    if (!dsp || parameterIndex < 0) return;
    const int index = static_cast<int>(parameterIndex);
    const int hostIndex = router_ ? router_->indexOf(dsp, index) : -1;
    const ParameterRecord* record =
        hostIndex >= 0 ? router_->getParameterInfo(hostIndex) : dsp->getParameterInfo(index);
    if (record) showText(formatParameterText(record, textFormat, dsp->getParameter(index)));
}

void MultiPurposeDisplay::showText(const QString& text) {
    if (!active) return;
    if (hidesWhenFinished) {
        emit showingInfoText(true);
        show();
    }
    fading_.stop();
    hold_.start();
    layer(1).setDrawIntensity(255);
    layer(1).setText(text);
}

void MultiPurposeDisplay::fade(double progress) {
    layer(1).setDrawIntensity(static_cast<int>((1 - progress) * 255));
    if (progress > 0.99) finish();
}

void MultiPurposeDisplay::mousePressEvent(QMouseEvent*) {
    finish();
}

void MultiPurposeDisplay::finish() {
    if (!hidesWhenFinished || isHidden()) return;
    hold_.stop();
    fading_.stop();
    hide();
    emit showingInfoText(false);
}
