// Shows one of several pages.
#pragma once

#include <QAction>
#include <QStackedWidget>

#include "kxQtGUI/ChildPainter.h"

class kxFrame;

// With the properties that Qt Designer's forms know.
class QDesignerWidgetStack : public QStackedWidget {
    Q_OBJECT
    Q_PROPERTY(int currentPage READ currentIndex WRITE setCurrentPage)
    Q_PROPERTY(QString pageName READ pageName WRITE setPageName)
    Q_PROPERTY(bool _arrowsVisible MEMBER arrowsVisible_)
public:
    using QStackedWidget::QStackedWidget;

    void setCurrentPage(int index);  // past the last is the first, below 0 the last
    QString pageName() const { return currentWidget() ? currentWidget()->objectName() : QString(); }
    void setPageName(const QString& name);

public slots:
    virtual QWidget* createPage(const char* name);  // inside the stack, but not yet one of its pages
    void setArrowsVisible(bool visible) { arrowsVisible_ = visible; }

private slots:
    void prevPage() { setCurrentPage(currentIndex() - 1); }
    void nextPage() { setCurrentPage(currentIndex() + 1); }

private:
    bool arrowsVisible_ = true;  // only kept for the forms: there are no arrows
};

class kxWidgetStack : public QDesignerWidgetStack, public ChildPainter {
    Q_OBJECT
    Q_PROPERTY(int position READ position WRITE setPosition)
    LAYER_PROPERTY(layer(1), render1Data, setRender1DataString)
    LAYER_PROPERTIES_2_TO_8
public:
    explicit kxWidgetStack(QWidget* parent = nullptr);

    int position() const { return position_; }
    virtual void redraw() { requestRedraw(); }

signals:
    void positionChanged(int pos);

public slots:
    virtual void setPosition(int pos) { change(position_, pos); }  // the frame that the layers show, not the page
    void raiseWidget(int id);                                      // the page; nothing when there is none
    void raiseWidget(QAction* action) { raiseWidget(action->data().toInt()); }

protected:
    bool event(QEvent* event) override;
    void paintEvent(QPaintEvent* event) override { paint(event); }
    void renderLayers(QPainter& painter) override { paintLayers(painter, position_); }

private:
    int position_ = 0;
};
