// Live spectra and pictures of wave files, one column for each pixel.
#pragma once

#include <QtCore/QTimer>
#include <array>
#include <span>
#include <vector>

#include "kxQtGUI/kxDragDropFrame.h"
#include "synth/Displays.h"

// Layer 1 is never shown: its picture holds the colours of all columns, dots and markers, which are copied out of it.
// What goes leaves an afterglow, which fades for three seconds after the last data.
class SpectrumDisplay final : public kxLowLevelDraw {
    Q_OBJECT
public:
    enum Mode {
        Bars,      // heights in pixels
        SlotWave,  // a file in the display of a module
        TallBars,  // heights of 80, drawn as high as the display
        Wave,
    };

    explicit SpectrumDisplay(QWidget* parent = nullptr);

    // Positions are shares of the width, outside 0..1 for none; only the modes of a wave show them. A
    // cursor above 1000 means that nothing has changed.
    void setData(Mode mode, std::span<const Zov::Spectral::DisplayColumn> columns, float cursor, float rangeStart,
                 float rangeEnd);

protected:
    void renderLayers(QPainter& painter) override;
    void hideEvent(QHideEvent* event) override;

private:
    void fade();
    void drawBars();
    void drawStrips();
    void copyColumn(int column, int source, int firstRow, int rows, int rise = 0);
    void drawDot(int column, int row);

    Mode displayMode_ = Bars;
    std::vector<Zov::Spectral::DisplayColumn> columns_;
    std::array<float, 3> markers_{-1, -1, -1};
    QImage colours_, image_;
    std::vector<int> peaks_;  // heights
    QTimer timer_;
    int ticksLeft_ = 0;
};
