// The rotary knob.
#pragma once

#include "kxQtGUI/kxValueFrame.h"

// Each layer shows the value in its own way: as one of a sequence of pictures, as a corona (a ring cut to the arc
// between two values), or as a picture that travels on a circle. Angles are degrees clockwise from straight down.
class kxPoti : public kxValueFrame {
    Q_OBJECT
    Q_PROPERTY(KnobMode knobMode READ knobMode WRITE setKnobMode)
    Q_PROPERTY(ReleaseMode releaseMode READ releaseMode WRITE setReleaseMode)
    Q_PROPERTY(int minAngle READ minAngle WRITE setMinAngle)
    Q_PROPERTY(int maxAngle READ maxAngle WRITE setMaxAngle)
    Q_PROPERTY(QPoint knobOffset READ knobOffset WRITE setKnobOffset)
    Q_PROPERTY(int knobRadius READ knobRadius WRITE setKnobRadius)
    Q_PROPERTY(bool continuousDial READ continuousDial WRITE setcontinuousDial)
    Q_PROPERTY(int continuousDialSteps READ continuousDialSteps WRITE setcontinuousDialSteps)
    Q_PROPERTY(int coronaBackgroundLayer READ coronaBackgroundLayer WRITE setCoronaBackgroundLayer)
    Q_PROPERTY(double resolution READ resolution WRITE setResolution)
    Q_PROPERTY(int cautionLayer READ cautionLayer WRITE setCautionLayer)
    Q_PROPERTY(int caution READ caution WRITE setCaution)
public:
    enum KnobMode { Circular, RelativeCircular, UpDown, Default };  // the last two are a linear drag
    Q_ENUM(KnobMode)
    enum ReleaseMode { doNothing, snapToDefault };
    Q_ENUM(ReleaseMode)

    explicit kxPoti(QWidget* parent = nullptr);

    KnobMode knobMode() const { return knobMode_; }
    ReleaseMode releaseMode() const { return releaseMode_; }
    int minAngle() const { return minAngle_; }
    int maxAngle() const { return maxAngle_; }
    QPoint knobOffset() const { return knobOffset_; }
    int knobRadius() const { return knobRadius_; }
    bool continuousDial() const { return continuousDial_; }
    int continuousDialSteps() const { return continuousDialSteps_; }
    int coronaBackgroundLayer() const { return coronaBackgroundLayer_; }
    double resolution() const { return resolution_; }
    int cautionLayer() const { return cautionLayer_; }
    int caution() const { return caution_; }
    void setCautionLayer(int layer) { change(cautionLayer_, layer); }
    void setCaution(int state) { change(caution_, state); }  // the frame that the caution layer shows

signals:
    void valueChangedBy(double, double by);  // the first one is always 0

public slots:
    void setKnobMode(KnobMode mode) { knobMode_ = mode; }
    void setReleaseMode(ReleaseMode mode) { releaseMode_ = mode; }
    void setMinAngle(int angle);
    void setMaxAngle(int angle);
    void setKnobOffset(QPoint offset) { change(knobOffset_, offset); }
    void setKnobRadius(int r) { change(knobRadius_, r); }
    void setcontinuousDial(bool on) { continuousDial_ = on; }  // the linear drag wraps around
    void setcontinuousDialSteps(int steps) { continuousDialSteps_ = steps; }
    void setValue(double value) override;
    void setPosition(int pos) override;
    void setCoronaBackgroundLayer(int layer) { change(coronaBackgroundLayer_, layer); }
    void setResolution(double perPixel) { resolution_ = perPixel; }

protected:
    void mousePressEvent(QMouseEvent* event) override;
    void mouseReleaseEvent(QMouseEvent* event) override;
    void mouseMoveEvent(QMouseEvent* event) override;
    void wheelEvent(QWheelEvent* event) override;
    void renderLayers(QPainter& painter) override;
    void paint(QPaintEvent* event) override;

    virtual void reportValueStep(double step) { emit valueChangedBy(0, step); }

private:
    double angleAtPoint(QPoint point) const;   // radians
    double angleForValue(double value) const;  // radians
    QPointF directionOf(double value) const;   // on screen, of length 1
    double valueAtAngle(double angle) const;   // in the gap the nearer end
    void startDrag(QPoint point);
    void dragTurning(const QMouseEvent& event);
    void dragLinear(const QMouseEvent& event);
    void renderLayer(QPainter& painter, int number);
    void paintCorona(QPainter& painter, RenderData& layer, QPoint centreOffset, double from, double to);
    std::pair<double, double> offsetRange() const;

    KnobMode knobMode_ = Default;
    ReleaseMode releaseMode_ = doNothing;
    int minAngle_ = 30, maxAngle_ = 330;
    QPoint knobOffset_;   // of the circle's centre
    int knobRadius_ = 0;  // of the circle that pictures travel on; below 1 none does
    bool continuousDial_ = false;
    int continuousDialSteps_ = -1;
    int coronaBackgroundLayer_ = -1;
    double resolution_ = 0.005f;  // value per pixel
    int cautionLayer_ = -1, caution_ = 0;
    QPoint dragPoint_{-1, -1};
    double dragValue_ = 0;
};
