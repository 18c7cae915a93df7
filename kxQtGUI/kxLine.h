// A frame that draws a line in place of its first layer's picture.
#pragma once

#include "kxQtGUI/kxFrame.h"

// The line passes through layer 1 as a picture would: its tint, text, shadow and intensity apply. The points are in
// pixels of the widget; (x0, y0) is where a fill ends, as a share of the layer's area.
class kxLine : public kxFrame {
    Q_OBJECT
    Q_PROPERTY(double x0 READ x0 WRITE setX0)
    Q_PROPERTY(double y0 READ y0 WRITE setY0)
    Q_PROPERTY(double x1 READ x1 WRITE setX1)
    Q_PROPERTY(double y1 READ y1 WRITE setY1)
    Q_PROPERTY(double x2 READ x2 WRITE setX2)
    Q_PROPERTY(double y2 READ y2 WRITE setY2)
    Q_PROPERTY(double x3 READ x3 WRITE setX3)
    Q_PROPERTY(double y3 READ y3 WRITE setY3)
    Q_PROPERTY(double thickness READ thickness WRITE setThickness)
    Q_PROPERTY(LineEndStyle startStyle READ startStyle WRITE setStartStyle)
    Q_PROPERTY(LineEndStyle endStyle READ endStyle WRITE setEndStyle)
    Q_PROPERTY(LineEndStyle connectStyle READ connectStyle WRITE setConnectStyle)
    Q_PROPERTY(PolyLineFillStyle fillStyle READ fillStyle WRITE setFillStyle)
    Q_PROPERTY(QColor leftColor READ leftColor WRITE setLeftColor)
    Q_PROPERTY(QColor midColor READ midColor WRITE setMidColor)
    Q_PROPERTY(QColor rightColor READ rightColor WRITE setRightColor)
public:
    enum LineEndStyle { Flat, Round, Peak };
    Q_ENUM(LineEndStyle)
    enum PolyLineFillStyle {
        NoFill = 0,
        FillTowardsY0 = 1,
        FillTowardsX0 = 2,
        NoFillCircular = 256,  // the line closes into a ring
        FillTowardsY0Circular = 257,
        FillTowardsX0Circular = 258
    };
    Q_ENUM(PolyLineFillStyle)

    explicit kxLine(QWidget* parent = nullptr);

    double x0() const { return fillEnd_.x(); }
    double y0() const { return fillEnd_.y(); }
    double x1() const { return points_[0].x(); }
    double y1() const { return points_[0].y(); }
    double x2() const { return points_[1].x(); }
    double y2() const { return points_[1].y(); }
    double x3() const { return points_[2].x(); }
    double y3() const { return points_[2].y(); }
    void setX0(double x) { change(fillEnd_.rx(), x); }
    void setY0(double y) { change(fillEnd_.ry(), y); }
    void setX1(double x) { change(points_[0].rx(), x); }
    void setY1(double y) { change(points_[0].ry(), y); }
    void setX2(double x) { change(points_[1].rx(), x); }
    void setY2(double y) { change(points_[1].ry(), y); }
    void setX3(double x) { change(points_[2].rx(), x); }
    void setY3(double y) { change(points_[2].ry(), y); }

    double thickness() const { return line_.thickness; }  // half the stroke's width in pixels
    LineEndStyle startStyle() const { return LineEndStyle(line_.startStyle); }
    LineEndStyle endStyle() const { return LineEndStyle(line_.endStyle); }
    LineEndStyle connectStyle() const { return LineEndStyle(line_.connectStyle); }
    PolyLineFillStyle fillStyle() const { return PolyLineFillStyle(line_.fill); }
    QColor leftColor() const { return line_.left; }
    QColor midColor() const { return line_.middle; }
    QColor rightColor() const { return line_.right; }
    void setThickness(double thickness) { change(line_.thickness, thickness); }
    void setStartStyle(LineEndStyle style) { change<int>(line_.startStyle, style); }
    void setEndStyle(LineEndStyle style) { change<int>(line_.endStyle, style); }
    void setConnectStyle(LineEndStyle style) { change<int>(line_.connectStyle, style); }
    void setFillStyle(PolyLineFillStyle style) { change<int>(line_.fill, style); }
    void setLeftColor(const QColor& colour) { change(line_.left, colour); }
    void setMidColor(const QColor& colour) { change(line_.middle, colour); }
    void setRightColor(const QColor& colour) { change(line_.right, colour); }

protected:
    void renderLayers(QPainter& painter) override;
    virtual void drawLine(QPainter& painter, RenderData& layer, const QPointF* points, int count);

private:
    QPointF fillEnd_;
    QPointF points_[3]{{0, 0}, {10, 10}, {30, 20}};
    LineDescription line_;
};

// A line with handles to drag. Layers are numbers, 0 for none.
class kxLineUser : public kxLine {
    Q_OBJECT
    Q_PROPERTY(int handleLayer READ handleLayer WRITE setHandleLayer)
    Q_PROPERTY(int automationLayer READ handleAutomationLayer WRITE setAutomationLayer)
    Q_PROPERTY(int selectionLayer READ selectionLayer WRITE setSelectionLayer)
    Q_PROPERTY(QColor handleColor READ handleColor WRITE setHandleColor)
    Q_PROPERTY(int handleColorIntensity READ handleColorIntensity WRITE setHandleColorIntensity)
public:
    using kxLine::kxLine;

    int handleLayer() const { return handleLayer_; }
    int handleAutomationLayer() const { return automationLayer_; }
    int selectionLayer() const { return selectionLayer_; }
    QColor handleColor() const { return handleColor_; }
    int handleColorIntensity() const { return handleColorIntensity_; }  // 0..256; 0 leaves the pictures as they are
    void setHandleLayer(int layer);
    void setAutomationLayer(int layer) { change(automationLayer_, layer); }  // shows each handle's own state
    void setSelectionLayer(int layer) { change(selectionLayer_, layer); }
    void setHandleColor(const QColor& colour) { change(handleColor_, colour); }
    void setHandleColorIntensity(int intensity);

protected:
    // Centred on the point; 4 x 4 without an image.
    static QRect handleRect(double x, double y, const QImage& image);
    void drawHandle(QPainter& painter, const QRect& area, const QImage& image);

private:
    int handleLayer_ = 1, automationLayer_ = 0, selectionLayer_ = 0;
    QColor handleColor_ = Qt::black;
    int handleColorIntensity_ = 0;
};
