// What knobs and faders share: a value with its modulation and its morph range, and gestures that ask for another one.
#pragma once

#include <utility>

#include "kxQtGUI/kxFrame.h"

// A gesture never moves the control itself: it emits what it wants, and the binding writes the value back. The morph
// range reaches from the value over morphLength. Values are 0..1; layers are numbers, and one that doesn't exist
// switches its role off.
class kxValueFrame : public kxFrame {
    Q_OBJECT
    Q_PROPERTY(double value READ value WRITE setValue)
    Q_PROPERTY(double zeroValue READ zeroValue WRITE setZeroValue)
    Q_PROPERTY(double defaultValue READ defaultValue WRITE setDefaultValue)
    Q_PROPERTY(double valueOffset READ valueOffset WRITE setValueOffset)
    Q_PROPERTY(double minWidth READ minWidth WRITE setMinWidth)
    Q_PROPERTY(bool inverted READ inverted WRITE setInverted)
    Q_PROPERTY(int coronaLayer READ coronaLayer WRITE setCoronaLayer)
    Q_PROPERTY(bool enableOffsetCorona READ enableOffsetCorona WRITE setEnableOffsetCorona)
    Q_PROPERTY(OffsetCoronaType offsetCoronaType READ offsetCoronaType WRITE setOffsetCoronaType)
    Q_PROPERTY(bool showMorph READ showMorph WRITE setShowMorph)
    Q_PROPERTY(double morphLength READ morphLength WRITE setMorphLength)
    Q_PROPERTY(int morphEnableLayer READ morphEnableLayer WRITE setMorphEnableLayer)
    Q_PROPERTY(int morphDisableLayer READ morphDisableLayer WRITE setMorphDisableLayer)
    Q_PROPERTY(QPoint morphOffset READ morphOffset WRITE setMorphOffset)
public:
    enum OffsetCoronaType { Relative, Absolute };  // from the value, or from the zero value
    Q_ENUM(OffsetCoronaType)

    using kxFrame::kxFrame;

    double value() const { return value_; }
    double zeroValue() const { return zeroValue_; }
    double defaultValue() const { return defaultValue_; }
    double valueOffset() const { return valueOffset_; }
    double minWidth() const { return minWidth_; }
    bool inverted() const { return inverted_; }
    int coronaLayer() const { return coronaLayer_; }
    bool enableOffsetCorona() const { return enableOffsetCorona_; }
    OffsetCoronaType offsetCoronaType() const { return offsetCoronaType_; }
    bool showMorph() const { return showMorph_; }
    double morphLength() const { return morphLength_; }
    int morphEnableLayer() const { return morphEnableLayer_; }
    int morphDisableLayer() const { return morphDisableLayer_; }
    QPoint morphOffset() const { return morphOffset_; }

signals:
    void changeMorphLength(double value);
    void unassignMorph();
    void displayValueRequested();

public slots:
    void setZeroValue(double val);     // where the value's corona starts
    void setDefaultValue(double val);  // of an Alt-click
    void setValueOffset(double off);   // what modulation adds, -1..1
    void setMinWidth(double width);    // of a corona, as a span of values
    void setInverted(bool on) { change(inverted_, on); }
    void setCoronaLayer(int layer) { change(coronaLayer_, layer); }  // shows the offset
    void setEnableOffsetCorona(bool enable) { change(enableOffsetCorona_, enable); }
    void setOffsetCoronaType(OffsetCoronaType type) { change(offsetCoronaType_, type); }
    void setShowMorph(bool on) { change(showMorph_, on); }
    void setMorphLength(double length);
    void setMorphEnableLayer(int layer) { change(morphEnableLayer_, layer); }  // shows the morph range
    void setMorphDisableLayer(int layer) {
        change(morphDisableLayer_, layer);
    }  // shows the value without a morph range
    void setMorphOffset(QPoint offset) { change(morphOffset_, offset); }

protected:
    void contextMenuEvent(QContextMenuEvent* event) override;
    void hideEvent(QHideEvent* event) override;

    // Whoever calls one of these may be gone afterwards: receivers delete whole pages.
    virtual void requestValueChange(double x);
    void beginGesture();
    void endGesture();
    void requestDefault();
    // Successive steps that change nothing grow; with `doubles` ever faster. The step that it was.
    double turnWheel(double step, bool doubles);

    void chooseEdit(Qt::KeyboardModifiers modifiers, bool shiftEditsMorph);
    bool editsMorphEnd() const { return edit_ == MorphEnd; }
    double editedValue() const { return edit_ == MorphEnd ? value_ + morphLength_ : value_; }
    double shownValue() const { return inverted_ ? 1 - value_ : value_; }
    std::pair<double, double> coronaRange() const;  // of the morph range, or from zero to the value

    double value_ = 0;
    double minWidth_ = 0;
    bool gesture_ = false;  // between its begin and its end

private:
    enum Edit { Value, ValueAlone, MorphEnd };  // ValueAlone keeps the morph range's end

    double zeroValue_ = 0, defaultValue_ = 0.5, valueOffset_ = 0;
    bool inverted_ = false;
    int coronaLayer_ = -1;
    bool enableOffsetCorona_ = false;
    OffsetCoronaType offsetCoronaType_ = Relative;
    bool showMorph_ = false;
    double morphLength_ = 0;
    int morphEnableLayer_ = 0, morphDisableLayer_ = 0;
    QPoint morphOffset_;
    Edit edit_ = Value;
    int wheelStreak_ = 0;  // steps that left the value as it was, with their sign
};
