// The morph field: the position between four stored sounds, and the path that it may travel along.
#pragma once

#include <QtCore/QTimer>
#include <QtGui/QCursor>

#include "kxQtGUI/kxLine.h"
#include "synth/Morph.h"

// Moves nothing by itself: gestures ask for a change, and the synth's answer comes back through setView(). Coordinates
// are 0..1, y upwards. A click on nothing, or on a point, moves the position as soon as it can't become a double click
// any more; a double click adds a point, or removes the one below it. Ctrl shows and drags the speed of a segment.
class MorphControl : public kxLineUser {
    Q_OBJECT
public:
    explicit MorphControl(QWidget* parent = nullptr);

    struct View {
        Zov::Spectral::MorphPoint position;
        Zov::Spectral::MorphBlock block;  // its path
        bool automatic = false;           // the position travels by itself, and no gesture moves it
        bool timed = false;               // the path is an envelope: its segments have no speeds of their own
        int gridDivisions = 0;            // across; 0 for no grid
    };
    void setView(const View& view);

signals:
    void stateChangeRequest(float x, float y);  // between beginValueChange() and endValueChange()
    void createPointRequested(float x, float y);
    void createPointOnLineRequested(int index, float x, float y);  // the new point's index
    void deletePointRequested(int index);
    void movePointRequested(int index, float x, float y);
    void subSpeedChangeRequested(int index, float value);  // of a segment; -1..1

public slots:
    void idle();  // every 40 ms

protected:
    void mousePressEvent(QMouseEvent* event) override;
    void mouseReleaseEvent(QMouseEvent* event) override;
    void mouseDoubleClickEvent(QMouseEvent* event) override;
    void mouseMoveEvent(QMouseEvent* event) override;
    void contextMenuEvent(QContextMenuEvent* event) override;
    void leaveEvent(QEvent* event) override;
    void hideEvent(QHideEvent* event) override;
    void resizeEvent(QResizeEvent* event) override;
    void renderLayers(QPainter& painter) override;

private:
    using Point = Zov::Spectral::MorphPoint;
    enum Drag { NoDrag, DragAnywhere, DragMarker, DragPoint, DragSpeed };

    // Positions run from the marker's middle at one edge to its middle at the other.
    int margin() { return layer(6).getFrame(0).width() / 2; }
    QSize room() { return (size() - QSize(2, 2) * margin()).expandedTo({1, 1}); }
    Point fieldAt(QPoint pixel);
    QPoint pixelAt(Point place);
    Point grabbedAt(QPoint pixel);  // where the pointer has brought what it grabbed
    float snapped(float x) const;
    void placeMarker();

    Point pathPoint(int index) const { return {view_.block.x[index], view_.block.y[index]}; }
    int pointAt(Point place) const;  // -1 for none, as below
    int segmentAt(Point place) const;

    void hover(QPoint pixel);
    void leaveSegment();
    void showTip(QPoint pixel, const QString& text);
    void showPointer(bool upDown);
    void requestPosition(Point place);
    void endDrag();

    void drawPath(QPainter& painter);
    void drawPathLine(QPainter& painter, QPointF from, QPointF to, double thickness, const QColor& colour);

    View view_;
    QImage path_;  // and the grid, as drawn last; null when they have changed

    Drag drag_ = NoDrag;
    QPoint press_;
    Point grabbed_;           // the marker's or the point's place when it was pressed
    float grabbedSpeed_ = 0;  // -1..1
    int draggedPoint_ = -1;
    bool pointMoved_ = false;
    bool positionMoves_ = false;  // between the two signals
    bool mayDoubleClick_ = false;
    int jumpTicks_ = 0;  // until the click moves the position
    int hoveredSegment_ = -1;

    QTimer timer_;
    int animationStep_ = 0;
    const QCursor arrow_, upDown_;
    bool showsUpDown_ = false, showsTip_ = false;
};
