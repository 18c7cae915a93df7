// One layer of a skinned widget's look.
#pragma once

#include <QColor>
#include <QPoint>
#include <QSize>
#include <QVector>

#include "kxQtGUI/StringifyData.h"
#include "kxQtGUI/kxPixmap.h"

class ChildPainter;
class QPainter;

// A picture or a sequence of pictures, stretched, tinted and placed in the widget, and a text. All of it comes from
// one text (StringifyData); what that doesn't name stays as it was.
class RenderData : public StringifyData {
public:
    enum DrawMode { Normal, Hardlight, Subtract, AboveText };
    enum Alignment {  // row * 3 + column
        TopLeft,
        TopCenter,
        TopRight,
        CenterLeft,
        Center,
        CenterRight,
        BottomLeft,
        BottomCenter,
        BottomRight
    };

    explicit RenderData(ChildPainter* owner = nullptr) : owner_(owner) {}  // the widget's painter

    QString className() const override { return "RenderData"; }
    QString toString() const override;
    int parse(const QString& text, bool checkHeader = true) override;

    // The settings, in the order of their text.
    bool fakePixmap = false;             // a plain image of the widget's size in place of pictures
    bool transparentFakePixmap = false;  // that is transparent instead of white
    QString pixmapAnimation;             // the first picture; "00" and more zeros in it count up
    QPoint pixmapOffset;
    int drawIntensity = 256;  // 0 hides the layer, 256 is opaque
    DrawMode drawMode = Normal;
    Alignment pixmapAlignment = TopLeft;
    QPoint shadowOffset;
    int shadowBlur = 0;
    int shadowIntensity = 0;
    QColor shadowColor = Qt::black;
    int bumpLeft = -1, bumpTop = -1, bumpRight = -1, bumpBottom = -1;  // borders that keep their size; negative: none
    QSize bumpShrink{0, 0};                                            // how much smaller than the widget
    int bumpClipMode = 0;                                              // see drawNineSlice()
    QString text;
    QPoint textOffset;
    Alignment textAlignment = TopLeft;
    QColor textColor = Qt::white;
    QColor colorTL = Qt::black, colorBR = Qt::white;  // tint, a gradient when they differ
    int colorIntensity = 0;
    int gradientAngle = 0;
    bool prerender = false;  // shows a picture made from the layer beforehand

    void setPixmapAnimation(const QString& name);
    void setTransparentFakePixmap(bool on);
    void setPicture(const kxPixmap& picture);  // in place of the first
    void setText(const QString& newText);      // as all setters: the widget is redrawn only when the value changes
    void setDrawIntensity(int newIntensity);
    void setColour(const QColor& colour);  // of the tint, without a gradient

    int frameCount() const { return frames_.size(); }
    bool hasContent() const { return fakePixmap || !frames_.isEmpty(); }
    bool isSequence() const { return !fakePixmap && frames_.size() > 1; }
    int frameAt(double position) const { return static_cast<int>((frames_.size() - 1) * position + 0.5); }
    kxPixmap getFrame(int n);  // the last one for a greater n; null when there is none
    const kxPixmap& prerendered() const { return prerendered_; }

    kxPixmap layerImage(const kxPixmap& frame, int width, int height) const;  // stretched and tinted
    // The same for the widget's size; `position` moves by the layer's alignment in the widget.
    kxPixmap placedImage(const kxPixmap& frame, QPoint& position) const;
    void addText(kxPixmap& image, const QString& shownText, QPoint& position) const;
    void compose(QPainter& painter, kxPixmap image, QPoint position) const;      // with shadow, draw mode and intensity
    void draw(QPainter& painter, const kxPixmap& frame, QPoint position) const;  // all of it, without a text

protected:
    bool readItem(const QString& key, const QString& type, QTextStream& value) override;
    bool readInfo(const QString& key, const QString& type, QTextStream& value) override;
    bool runCommand(const QString& command) override;

private:
    QSize ownerSize() const;  // -1 x -1 without an owner
    void requestRedraw() const;
    QString prerenderFileName() const;
    void findPrerendered();
    bool writePrerendered();

    ChildPainter* owner_;
    QString formFolder_;  // where prerendered pictures are written
    QVector<kxPixmap> frames_;
    kxPixmap generated_, prerendered_;
};

QPoint alignedOffset(QSize image, QSize area, RenderData::Alignment alignment);
int textFlags(RenderData::Alignment alignment);  // of QPainter::drawText
