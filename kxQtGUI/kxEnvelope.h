// The envelope editor.
#pragma once

#include <QTimer>
#include <array>
#include <optional>
#include <vector>

#include "kxQtGUI/kxLine.h"

// A start level followed by segments, each with the level at its end, a time and a curve; the sustain segment has a
// fixed width. Handle 0 is the start level, handle h the end of segment h - 1. The morph envelope holds offsets to all
// of that; Shift edits it. Nothing moves by itself: edits are emitted and come back through the slots. Values are 0..1.
class kxEnvelope : public kxLineUser {
    Q_OBJECT
    Q_PROPERTY(double sustainSize READ sustainSize WRITE setSustainSize)
    Q_PROPERTY(int segments READ segments WRITE setSegments)
    Q_PROPERTY(int sustainSeg READ sustainSeg WRITE setSustainSeg)
    Q_PROPERTY(int selectedHandle READ selectedHandle WRITE setSelectedHandle)
    Q_PROPERTY(int minSegmentDist READ minSegmentDist WRITE setMinSegmentDist)
    Q_PROPERTY(bool handleShape READ handleShape WRITE setHandleShape)
    Q_PROPERTY(int shapeHandleLayer READ shapeHandleLayer WRITE setShapeHandleLayer)
    Q_PROPERTY(bool showMorph READ showMorph WRITE setShowMorph)
    Q_PROPERTY(int morphEnableLayer READ morphEnableLayer WRITE setMorphEnableLayer)
    Q_PROPERTY(int morphDisableLayer READ morphDisableLayer WRITE setMorphDisableLayer)
    Q_PROPERTY(QPoint handleOffset READ handleOffset WRITE setHandleOffset)
public:
    static constexpr int tableSize = 32;  // of the tables below; handles beyond have neither locks nor states

    explicit kxEnvelope(QWidget* parent = nullptr);

    double sustainSize() const { return sustainSize_; }
    int segments() const { return static_cast<int>(base_.segments.size()); }
    int sustainSeg() const { return sustainSeg_; }
    int selectedHandle() const { return selectedHandle_; }
    int minSegmentDist() const { return minSegmentDist_; }
    bool handleShape() const { return handleShape_; }
    int shapeHandleLayer() const { return shapeHandleLayer_; }
    bool showMorph() const { return showMorph_; }
    int morphEnableLayer() const { return morphEnableLayer_; }
    int morphDisableLayer() const { return morphDisableLayer_; }
    QPoint handleOffset() const { return handleOffset_; }
    void setHandleOffset(QPoint offset) { handleOffset_ = offset; }  // of the place to hit, from the picture's centre

    // With the morph offsets when asked for. Segment -1 stands for the start.
    double segmentLevel(int seg, bool morph) const;
    double segmentTime(int seg, bool morph) const;
    double segmentShape(int seg, bool morph) const;

    void selectHandleAt(QPoint point);  // none when there is none

    // The owner may set these directly. A bit for each handle; the shape of segment s has bit s + 1.
    std::uint32_t timeLockMask = 0, levelLockMask = 0, shapeLockMask = 0;
    // What an Alt-click restores, by segment; the start level takes the first.
    std::array<double, tableSize> levelDefaults, timeDefaults, shapeDefaults;

signals:
    void changeStartLevel(double level);
    void changeSegmentLevel(int seg, double level);
    void changeSegmentTime(int seg, double time);
    void changeSegmentShape(int seg, double shape);
    void beginSegmentChange(int seg);  // -1 for the start level; every begin is followed by one end
    void endSegmentChange(int seg);
    void changeMorphStartLevel(double level);
    void changeMorphSegmentLevel(int seg, double level);
    void changeMorphSegmentTime(int seg, double time);
    void changeMorphSegmentShape(int seg, double shape);
    void handleRightClicked(int idx, int x, int y);

public slots:
    void setSustainSize(double sz) { change(sustainSize_, sz); }  // of the drawing's width
    void setSustainSeg(int cnt);                                  // 0 stays for good
    void setSegments(int cnt);
    void setSelectedHandle(int handle) { change(selectedHandle_, handle); }
    void setMinSegmentDist(int w) { change(minSegmentDist_, w); }  // pixels
    void setStartLevel(double level) { change(base_.start, level); }
    void setSegmentLevel(int seg, double level) { set(base_, seg, &Segment::level, level); }
    void setSegmentTime(int seg, double time) { set(base_, seg, &Segment::time, time); }
    void setSegmentShape(int seg, double shape) { set(base_, seg, &Segment::shape, shape); }
    void setAutomationState(int seg, int state);  // the frame of the automation layer on the segment's handle; -1: none
    void setMorphStartLevel(double level);
    void setMorphSegmentLevel(int seg, double level) { set(morph_, seg, &Segment::level, level); }
    void setMorphSegmentTime(int seg, double time) { set(morph_, seg, &Segment::time, time); }
    void setMorphSegmentShape(int seg, double shape) { set(morph_, seg, &Segment::shape, shape); }
    void setHandleShape(bool on) { change(handleShape_, on); }
    void setShapeHandleLayer(int layer) { change(shapeHandleLayer_, layer); }
    void setShowMorph(bool on) { change(showMorph_, on); }
    void setMorphEnableLayer(int layer) { change(morphEnableLayer_, layer); }    // draws the morph envelope
    void setMorphDisableLayer(int layer) { change(morphDisableLayer_, layer); }  // hidden while it is shown

protected:
    bool event(QEvent* event) override;
    void mousePressEvent(QMouseEvent* event) override;
    void mouseReleaseEvent(QMouseEvent* event) override;
    void mouseMoveEvent(QMouseEvent* event) override;
    void contextMenuEvent(QContextMenuEvent* event) override;
    void hideEvent(QHideEvent* event) override;
    void renderLayers(QPainter& painter) override;

private:
    struct Segment {
        double level, time, shape;
    };
    struct Envelope {
        double start = 0;
        std::vector<Segment> segments;
    };
    enum MorphDisplay { BaseOnly, MorphEdited, MorphBehind };
    enum Drag { NoDrag, DragHandle, DragShape };

    bool has(int seg) const { return seg >= 0 && seg < segments(); }
    void set(Envelope& envelope, int seg, double Segment::*member, double value);
    static bool isLocked(std::uint32_t mask, int handle) { return handle < tableSize && mask >> handle & 1; }

    // Geometry in the area that layer 1 leaves for the drawing.
    double levelHeight() const;  // pixels from level 0 to level 1
    double levelToY(double level) const;
    double timeToX(int seg, double time, bool morph) const;
    double timeWidth(int seg, bool morph) const { return timeToX(seg, 1, morph) - timeToX(seg, 0, morph); }
    std::vector<QPointF> handlePoints(bool morph) const;
    int handleAt(const std::vector<QPointF>& points, QPoint point);

    MorphDisplay morphDisplay() const;
    void drawEnvelope(QPainter& painter, bool morph);
    void drawHandles(QPainter& painter, bool morph);

    void beginEdit(int seg);
    void endEdit();
    void reset(int seg, bool morph);
    void dragShape(int seg, double delta, bool morph);
    void dragLevel(int seg, double delta, bool morph);
    void dragTime(int seg, double delta, bool morph);
    void requestLevel(int seg, double level, bool morph);
    void requestTime(int seg, double time, bool morph);
    void requestShape(int seg, double shape, bool morph);

    Envelope base_, morph_;
    int sustainSeg_ = 1;
    double sustainSize_ = 0.1;
    int minSegmentDist_ = 4;
    bool handleShape_ = false;
    int shapeHandleLayer_ = 2;
    bool showMorph_ = false;
    int morphEnableLayer_ = 0, morphDisableLayer_ = 0;
    QPoint handleOffset_;
    std::array<int, tableSize> automationStates_;

    int selectedHandle_ = -1;  // of a shape its segment
    Drag drag_ = NoDrag;
    std::optional<int> edited_;  // the segment that beginSegmentChange() named
    QPoint lastPoint_;
    double levelBeyond_ = 0, timeBeyond_ = 0;  // how far the hand has gone past an end
    MorphDisplay drawnMorph_ = BaseOnly;
    QTimer shiftTimer_;  // while the mouse is here: Shift changes what is shown
};
