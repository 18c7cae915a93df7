// The picture of what a recorder has taken in: columns for one, two and four bars.
#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <vector>

#include "framework/realtime.h"

namespace Zov::N4 {

// The audio thread adds to it while another reads or restarts it; at worst a column is then out of date.
class RecordingOverview {
public:
    static constexpr int mostColumns = 160;
    static constexpr int zoomCount = 3;  // a window of zoom n shows 2^n bars

    struct alignas(4) Column {
        std::int16_t lowest = 0, highest = 0;
    };

    int columnCount() const { return columnCount_; }  // of a window
    bool setColumnCount(int count);                   // 1..mostColumns; restarts
    void restart();
    void clear();  // keeps its place

    // The newest columns, oldest first; with a shift, so many blank ones follow and as many old ones are left out.
    std::vector<Column> window(int zoom, int shift) const;

    // Grows whenever the window of the zoom that is shown needs drawing again.
    std::int32_t changeCount() const { return changeCount_; }
    void countChange() { ++changeCount_; }

    // Audio thread. True when the sample has completed a column and the change count has grown.
    bool add(float sample, double columnsPerFrame, int shownZoom) {
        lowest_ = std::min(lowest_, sample);
        highest_ = std::max(highest_, sample);
        progress_ += columnsPerFrame;
        return progress_ > 1 - 1e-9 && completeColumn(shownZoom);  // rounding must not make it a frame late
    }
    void dropColumn() { progress_ = lowest_ = highest_ = 0; }  // the one that isn't complete

private:
    struct Zoom {
        std::array<Relaxed<Column>, 2 * mostColumns> ring;  // two windows long: the one ahead is kept blank
        Relaxed<int> next = 0;
    };

    bool completeColumn(int shownZoom);

    std::array<Zoom, zoomCount> zooms_;
    Relaxed<int> columnCount_ = mostColumns;
    std::atomic<std::int32_t> changeCount_ = 0;
    double progress_ = 0;
    float lowest_ = 0, highest_ = 0;
};

}  // namespace Zov::N4
