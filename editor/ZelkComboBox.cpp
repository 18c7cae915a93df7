#include "editor/ZelkComboBox.h"

#include <QtWidgets/QItemDelegate>
#include <QtWidgets/QListView>

namespace {

const QColor lightBlue(82, 187, 255), black(15, 15, 15), grey(80, 80, 80);

// Items are texts only, in the look of the list and not of the box.
class ListDelegate final : public QItemDelegate {
public:
    ListDelegate(QPalette palette, QFont font, QObject* parent)
        : QItemDelegate(parent), palette_(std::move(palette)), font_(std::move(font)) {}

    void paint(QPainter* painter, const QStyleOptionViewItem& option, const QModelIndex& index) const override {
        QStyleOptionViewItem own = option;
        own.palette = palette_;
        own.font = font_;
        own.textElideMode = Qt::ElideNone;
        drawDisplay(painter, own, own.rect, index.data().toString());
    }

private:
    const QPalette palette_;
    const QFont font_;
};

QPalette listPalette() {
    QPalette palette;
    for (const auto role : {QPalette::WindowText, QPalette::ButtonText, QPalette::Text, QPalette::Link,
                            QPalette::LinkVisited, QPalette::AlternateBase})
        palette.setColor(QPalette::Active, role, Qt::white);
    for (const auto role : {QPalette::Button, QPalette::Base, QPalette::HighlightedText})
        palette.setColor(QPalette::Active, role, black);
    for (const auto role : {QPalette::Light, QPalette::Midlight, QPalette::Dark, QPalette::Mid, QPalette::BrightText,
                            QPalette::Window, QPalette::Shadow})
        palette.setColor(QPalette::Active, role, grey);
    palette.setColor(QPalette::Active, QPalette::Highlight, lightBlue);
    palette.setColor(QPalette::Inactive, QPalette::Text, Qt::white);
    palette.setColor(QPalette::Inactive, QPalette::HighlightedText, black);
    for (const auto role : {QPalette::ButtonText, QPalette::WindowText, QPalette::Text, QPalette::Light})
        palette.setColor(QPalette::Disabled, role, grey);
    palette.setColor(QPalette::Disabled, QPalette::Button, black);
    palette.setColor(QPalette::Disabled, QPalette::Highlight, lightBlue);
    for (const auto role :
         {QPalette::Dark, QPalette::Midlight, QPalette::Mid, QPalette::Shadow, QPalette::Base, QPalette::AlternateBase})
        palette.setBrush(QPalette::Disabled, role, QPixmap());
    return palette;
}

QPalette itemPalette() {
    QPalette palette{QColor(Qt::black)};
    palette.setColor(QPalette::Active, QPalette::Text, lightBlue);
    palette.setColor(QPalette::Active, QPalette::Highlight, lightBlue);
    palette.setColor(QPalette::Active, QPalette::HighlightedText, Qt::black);
    return palette;
}

}  // namespace

void CFenwrightComboBox::showPopup() {
    if (!std::exchange(isStyled_, true)) styleList();
    kxComboBox::showPopup();
}

void CFenwrightComboBox::styleList() {
    QPalette palette = this->palette();
    if (palette.color(QPalette::Text) == Qt::white && palette.color(QPalette::Base) != Qt::black)
        palette.setColor(QPalette::Active, QPalette::Text, Qt::black);
    view()->viewport()->setPalette(palette);
    view()->setItemDelegate(new ListDelegate(palette, font(), view()));
}

void ZelkComboBox::styleList() {
    QFont font("Arial", 7);
    font.setStyleStrategy(QFont::PreferAntialias);

    QWidget* container = view()->parentWidget();
    container->setPalette(listPalette());
    container->setFont(font);
    container->setWindowOpacity(0.9);

    auto* list = new QListView;
    list->setUniformItemSizes(true);
    list->setItemDelegate(new ListDelegate(itemPalette(), font, list));
    list->viewport()->setPalette(listPalette());
    list->viewport()->setFont(font);
    setView(list);  // which deletes the old one
}
