// A piano keyboard to play and to show what is played.
#pragma once

#include <QWidget>
#include <array>

#include "kxQtGUI/ChildPainter.h"

// Keys are MIDI notes. The layers are its ground; the keys are drawn over them.
class kxKeyboardDisplay : public QWidget, public ChildPainter {
    Q_OBJECT
    Q_PROPERTY(int lowKey MEMBER lowKey_ NOTIFY appearanceChanged)
    Q_PROPERTY(int highKey MEMBER highKey_ NOTIFY appearanceChanged)
    Q_PROPERTY(int selectedKey MEMBER selectedKey_ NOTIFY appearanceChanged)
    Q_PROPERTY(int octaveNoLayer MEMBER octaveNoLayer_ NOTIFY appearanceChanged)
    Q_PROPERTY(int curKeyswitch READ curKeyswitch WRITE setCurKeyswitch)
    Q_PROPERTY(bool glissando MEMBER glissando_)
    Q_PROPERTY(int lowestKey MEMBER lowestKey_ NOTIFY appearanceChanged)
    Q_PROPERTY(int highestKey MEMBER highestKey_ NOTIFY appearanceChanged)
    Q_PROPERTY(int activeLowKey MEMBER activeLowKey_ NOTIFY appearanceChanged)
    Q_PROPERTY(int activeHighKey MEMBER activeHighKey_ NOTIFY appearanceChanged)
    Q_PROPERTY(int inactiveDrawIntensity MEMBER inactiveDrawIntensity_ NOTIFY appearanceChanged)
    Q_PROPERTY(bool drawLeftToRight MEMBER drawLeftToRight_ NOTIFY appearanceChanged)
    Q_PROPERTY(int blackOffsetCis MEMBER blackOffsetCis_ NOTIFY appearanceChanged)
    Q_PROPERTY(int blackOffsetDis MEMBER blackOffsetDis_ NOTIFY appearanceChanged)
    Q_PROPERTY(int blackOffsetFis MEMBER blackOffsetFis_ NOTIFY appearanceChanged)
    Q_PROPERTY(int blackOffsetGis MEMBER blackOffsetGis_ NOTIFY appearanceChanged)
    Q_PROPERTY(int blackOffsetAis MEMBER blackOffsetAis_ NOTIFY appearanceChanged)
    Q_PROPERTY(QColor keyswitchWhiteColor MEMBER keyswitchWhite_ NOTIFY appearanceChanged)
    Q_PROPERTY(QColor keyswitchBlackColor MEMBER keyswitchBlack_ NOTIFY appearanceChanged)
    Q_PROPERTY(QColor curKeyswitchWhiteColor MEMBER curKeyswitchWhite_ NOTIFY appearanceChanged)
    Q_PROPERTY(QColor curKeyswitchBlackColor MEMBER curKeyswitchBlack_ NOTIFY appearanceChanged)
    Q_PROPERTY(QColor rexWhiteColor MEMBER rexWhite_ NOTIFY appearanceChanged)
    Q_PROPERTY(QColor rexBlackColor MEMBER rexBlack_ NOTIFY appearanceChanged)
    LAYER_PROPERTY(layer(1), renderData, setRenderDataString)
    LAYER_PROPERTIES_2_TO_8
public:
    static constexpr int keyCount = 128;

    explicit kxKeyboardDisplay(QWidget* parent = nullptr);

    int curKeyswitch() const { return curKeyswitch_; }
    void setCurKeyswitch(int key) { change(curKeyswitch_, key); }
    void setKeyswitch(int key, bool on) { mark(keyswitches_, key, on); }
    void setHeld(int key, bool on) { mark(held_, key, on); }  // drawn pressed

signals:
    void noteOn(int key, int vel);
    void noteOff(int key);
    void hoveringKey(int key);  // -1: none
    void contextMenuRequested(int key, QPoint pos);
    void appearanceChanged();

protected:
    bool event(QEvent* event) override;
    void paintEvent(QPaintEvent* event) override { paint(event); }
    void mousePressEvent(QMouseEvent* event) override;
    void mouseMoveEvent(QMouseEvent* event) override;
    void mouseReleaseEvent(QMouseEvent* event) override;
    void leaveEvent(QEvent* event) override;
    void hideEvent(QHideEvent* event) override;
    void contextMenuEvent(QContextMenuEvent* event) override;
    void renderLayers(QPainter& painter) override;

private:
    using Marks = std::array<bool, keyCount>;

    void mark(Marks& marks, int key, bool on);
    QRect keyArea(int key) const;
    int keyAt(QPoint point) const;  // -1: none that can be played
    void play(int key, int y);
    void renderKey(QPainter& painter, int key);

    int lowKey_ = 36, highKey_ = 96;
    int selectedKey_ = -1;
    int octaveNoLayer_ = 0;
    int curKeyswitch_ = -1;
    bool glissando_ = true;
    int lowestKey_ = 0, highestKey_ = 127;        // that can be played
    int activeLowKey_ = 0, activeHighKey_ = 127;  // others are drawn fainter
    int inactiveDrawIntensity_ = 128;             // 0..256
    bool drawLeftToRight_ = true;
    int blackOffsetCis_ = 0, blackOffsetDis_ = 0, blackOffsetFis_ = 0, blackOffsetGis_ = 0, blackOffsetAis_ = 0;
    QColor keyswitchWhite_{255, 214, 140}, keyswitchBlack_{150, 100, 20};
    QColor curKeyswitchWhite_{255, 170, 40}, curKeyswitchBlack_{220, 130, 10};
    QColor rexWhite_{170, 215, 255}, rexBlack_{30, 80, 130};
    Marks keyswitches_{}, held_{};
    int playing_ = -1, hovered_ = -1;
};
