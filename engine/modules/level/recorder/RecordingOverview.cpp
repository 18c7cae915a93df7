#include "engine/modules/level/recorder/RecordingOverview.h"

#include <algorithm>
#include <cmath>

namespace Zov::N4 {
namespace {

// Lifts what is quiet, so that it can be seen.
std::int16_t heightOf(float magnitude) {
    return static_cast<std::int16_t>(32767 * (1 - std::pow(1 - std::min(magnitude, 1.0f), 8.0f)));
}

}  // namespace

bool RecordingOverview::setColumnCount(int count) {
    if (count < 1 || count > mostColumns) return false;
    columnCount_ = count;
    restart();
    return true;
}

void RecordingOverview::restart() {
    clear();
    for (Zoom& zoom : zooms_) zoom.next = 0;
}

void RecordingOverview::clear() {
    for (Zoom& zoom : zooms_) zoom.ring.fill(Column{});
}

std::vector<RecordingOverview::Column> RecordingOverview::window(int zoom, int shift) const {
    const int count = columnCount_, first = zooms_[zoom].next + count + shift;
    std::vector<Column> columns(count);
    for (int i = 0; i < count; ++i) columns[i] = zooms_[zoom].ring[(first + i) % (2 * count)];
    return columns;
}

bool RecordingOverview::completeColumn(int shownZoom) {
    Column column{static_cast<std::int16_t>(-heightOf(-lowest_)), heightOf(highest_)};
    lowest_ = highest_ = 0;
    progress_ -= 1;

    const int count = columnCount_;
    bool counted = false;
    for (int level = 0; level < zoomCount; ++level) {  // every second column completes one of the next zoom
        Zoom& zoom = zooms_[level];
        const int place = zoom.next;
        const Column before = zoom.ring[place & ~1];
        zoom.ring[place] = column;
        zoom.ring[(place + count) % (2 * count)] = Column{};
        zoom.next = (place + 1) % (2 * count);
        if (level == shownZoom || level == zoomCount - 1) {
            countChange();
            counted = true;
        }
        if (place % 2 == 0) break;
        column = {std::min(column.lowest, before.lowest), std::max(column.highest, before.highest)};
    }
    return counted;
}

}  // namespace Zov::N4
