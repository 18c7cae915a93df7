// The linear control.
#pragma once

#include "kxQtGUI/kxValueFrame.h"

// A handle on a travel that runs from left to right or from top to bottom, a corona over a range of values, a marker at
// the modulated value, and layers that show the value as one of a sequence of pictures.
class kxMeter : public kxValueFrame {
    Q_OBJECT
    Q_PROPERTY(FaderMode faderMode READ faderMode WRITE setFaderMode)
    Q_PROPERTY(bool horizontal READ horizontal WRITE setHorizontal)
    Q_PROPERTY(int handleLayer READ handleLayer WRITE setHandleLayer)
    Q_PROPERTY(int beginHandleOffset READ beginHandleOffset WRITE setBeginHandleOffset)
    Q_PROPERTY(int endHandleOffset READ endHandleOffset WRITE setEndHandleOffset)
    Q_PROPERTY(bool invMouseWheel READ invMouseWheel WRITE setInvMouseWheel)
public:
    enum FaderMode {
        MoveFader,          // the handle's picture moves
        ResizeFader,        // it is stretched from the travel's start
        ClipFader,          // it covers the travel and is cut at the value
        ClipFaderRelative,  // the same from the middle
        AnimatedFader,      // one of its pictures
    };
    Q_ENUM(FaderMode)

    explicit kxMeter(QWidget* parent = nullptr);

    FaderMode faderMode() const { return faderMode_; }
    bool horizontal() const { return horizontal_; }
    int handleLayer() const { return handleLayer_; }
    int beginHandleOffset() const { return beginHandleOffset_; }
    int endHandleOffset() const { return endHandleOffset_; }
    bool invMouseWheel() const { return invMouseWheel_; }

public slots:
    void setValue(double value) override;
    void setFaderMode(FaderMode mode) { change(faderMode_, mode); }
    void setHorizontal(bool horz) { change(horizontal_, horz); }
    void setHandleLayer(int layer) { change(handleLayer_, layer); }
    void setBeginHandleOffset(int offset) { change(beginHandleOffset_, offset); }  // pixels from the widget's edges
    void setEndHandleOffset(int offset) { change(endHandleOffset_, offset); }
    void setInvMouseWheel(bool on) { invMouseWheel_ = on; }

protected:
    void mousePressEvent(QMouseEvent* event) override;
    void mouseReleaseEvent(QMouseEvent* event) override;
    void mouseMoveEvent(QMouseEvent* event) override;
    void wheelEvent(QWheelEvent* event) override;
    void renderLayers(QPainter& painter) override;

private:
    int along(QSize size) const { return horizontal_ ? size.width() : size.height(); }
    int along(QPoint point) const { return horizontal_ ? point.x() : point.y(); }
    QRect area(int start, int length, int acrossStart, int acrossLength) const;
    int travel() const { return along(size()) - beginHandleOffset_ - endHandleOffset_; }
    int positionOf(double value) const { return static_cast<int>(travel() * value + beginHandleOffset_); }
    double valueAtPoint(QPoint point) const;

    void renderHandle(QPainter& painter);
    void renderCorona(QPainter& painter, RenderData& layer);
    void renderOffsetMarker(QPainter& painter);

    FaderMode faderMode_ = MoveFader;
    bool horizontal_ = false;
    int handleLayer_ = 1;
    int beginHandleOffset_ = 0, endHandleOffset_ = 0;
    bool invMouseWheel_ = false;
    double dragValue_ = 0;  // under the mouse at the press, or at the last move without Ctrl
};

class kxFader : public kxMeter {
    Q_OBJECT
public:
    using kxMeter::kxMeter;
};
