#include "kxQtGUI/kxComboBox.h"

#include <QContextMenuEvent>
#include <QLineEdit>
#include <QPainter>
#include <QPointer>
#include <QWheelEvent>
#include <algorithm>
#include <cstdlib>

#include "framework/kxDSP.h"
#include "kxQtGUI/Dispatcher.h"
#include "kxQtGUI/kxApplication.h"
#include "kxQtGUI/widgetTree.h"

kxComboBox::kxComboBox(QWidget* parent) : QComboBox(parent), ChildPainter(this) {
    applyStyle();
    layer(1).parse(
        "#OBJECT#RenderData:pixmapAlignment[Alignment]=CenterRight;textAlignment[Alignment]=CenterLeft;"
        "text[QString]=%s;");
    setSizeAdjustPolicy(AdjustToContents);
    setFocusPolicy(static_cast<Qt::FocusPolicy>(4));  // by the wheel alone
    connect(this, QOverload<int>::of(&QComboBox::activated), this, &kxComboBox::newItemActivated);
    setProperty("target", "");
}

const kxParameterType* kxComboBox::type() const {
    const ParameterRecord* record = proxy_.getParameterInfo(parameterIndex_);
    return record ? record->type : nullptr;
}

void kxComboBox::setValue(double value) {
    const kxParameterType* steps = type();
    if (!steps || steps->getStepCount() == 0) return;
    if (steps != itemType_ || steps->listStamp() != itemStamp_) {
        itemType_ = steps;
        itemStamp_ = steps->listStamp();
        clear();
        for (int step = steps->firstStep(); step <= steps->firstStep() + steps->getStepCount(); ++step) {
            const std::string text = steps->getValueText(steps->valueOfStep(step));
            if (!text.empty()) addItem(QString::fromStdString(text), step);
        }
    }
    setCurrentIndex(findData(steps->stepOf(static_cast<float>(value))));
}

void kxComboBox::newItemActivated(int item) {
    if (const kxParameterType* steps = type()) emit valueChanged(steps->valueOfStep(itemData(item).toInt()));
}

bool kxComboBox::event(QEvent* event) {
    followGeometry(*event);
    bindToTarget(this, *event, &proxy_, &parameterIndex_);
    return QComboBox::event(event);
}

void kxComboBox::renderLayers(QPainter& painter) {
    paintLayers(painter, 0, 2, isLayer(focusLayer_) ? 1 << (focusLayer_ - 1) : 0);
    paintFrame(painter, mainLayer(), 0);
}

void kxComboBox::paint(QPaintEvent* event) {
    ChildPainter::paint(event);
    QPainter painter(this);
    const RenderData &shown = mainLayer(), &bottom = layer(layerCount);
    paintText(painter, shown, shown.text.isEmpty() ? currentText() : QString(shown.text).replace("%s", currentText()),
              0);
    if (bottom.prerender && !bottom.prerendered().isNull())
        painter.drawImage(0, 0, bottom.prerendered());
    else
        paintText(painter, bottom, bottom.text);
}

void kxComboBox::showPopup() {
    if (count() == 0) return;
    QAbstractItemView* list = view();
    list->setTextElideMode(Qt::ElideNone);
    QPalette palette = list->palette();
    if (palette.color(QPalette::Text) == Qt::white && palette.color(QPalette::Base) != Qt::black)
        palette.setBrush(QPalette::Active, QPalette::Text, QColor(Qt::black));  // readable
    list->setPalette(palette);
    list->doItemsLayout();
    if (listBoxFont_) list->setFont(*listBoxFont_);
    listBoxFont_.reset();

    int textWidth = 0;  // Qt's own list draws in the box's font, another one in its own
    for (const QFontMetrics& metrics : {fontMetrics(), list->fontMetrics()})
        for (int i = 0; i < count(); ++i) textWidth = std::max(textWidth, metrics.horizontalAdvance(itemText(i)));
    textWidth += count() > maxVisibleItems() ? 34 : 10;  // margins, the scroll bar
    list->setMinimumWidth(std::max(textWidth, width()));
    if (list->window()->windowOpacity() >= 1) list->window()->setWindowOpacity(0.9);

    const QPointer<kxComboBox> alive = this;
    emit clicked();
    if (!alive) return;
    QComboBox::showPopup();
    view()->scrollTo(view()->currentIndex());
}

// A click that closed the list leaves the keyboard to the editor.
void kxComboBox::hidePopup() {
    const bool wasOpen = view()->isVisible();
    QComboBox::hidePopup();
    const auto* application = qobject_cast<kxApplication*>(qApp);
    if (wasOpen && application && application->mouseEventDepth() > 0)
        outermostAncestor(this)->setFocus(Qt::OtherFocusReason);
}

void kxComboBox::mousePressEvent(QMouseEvent* event) {
    if (event->button() == Qt::RightButton)
        event->accept();
    else
        QComboBox::mousePressEvent(event);
}

// Touchpads send a notch in many parts, fast wheels several at once, and Qt's box would step once for each event.
void kxComboBox::wheelEvent(QWheelEvent* event) {
    constexpr int notch = 120;
    const int turn = event->angleDelta().y();
    if (turn * wheelSum_ < 0) wheelSum_ = 0;
    wheelSum_ += turn;
    event->accept();
    const int steps = std::abs(wheelSum_) / notch;
    wheelSum_ %= notch;
    const QPointer<kxComboBox> alive = this;
    for (int i = 0; i < steps && alive; ++i) QComboBox::wheelEvent(event);
}

void kxComboBox::contextMenuEvent(QContextMenuEvent* event) {
    emit contextMenuRequested(mapToGlobal(event->pos()));
}

void kxComboBox::focusInEvent(QFocusEvent* event) {
    QComboBox::focusInEvent(event);
    if (focusLayer_ > 0) redraw();
}

void kxComboBox::focusOutEvent(QFocusEvent* event) {
    QComboBox::focusOutEvent(event);
    if (focusLayer_ > 0) redraw();
}

// The box would build its whole list just to pass on a palette or a font.
void kxComboBox::changeEvent(QEvent* event) {
    const bool hasList = findChild<QWidget*>("QComboBoxPrivateContainer", Qt::FindDirectChildrenOnly);
    const bool forList = event->type() == QEvent::PaletteChange || (event->type() == QEvent::FontChange && !lineEdit());
    if (forList && !hasList)
        QWidget::changeEvent(event);
    else
        QComboBox::changeEvent(event);
}

void kxComboBox::setEditable(bool editable) {
    QComboBox::setEditable(editable);
    if (!lineEdit()) return;
    connect(lineEdit(), &QLineEdit::returnPressed, this, &kxComboBox::returnPressed, Qt::UniqueConnection);
    QPalette palette = lineEdit()->palette();
    palette.setBrush(lineEdit()->backgroundRole(), Qt::transparent);
    palette.setBrush(QPalette::Base, Qt::transparent);
    lineEdit()->setPalette(palette);
}
