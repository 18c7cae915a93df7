#include "editor/SpectrumDisplay.h"

#include <QtGui/QPainter>
#include <algorithm>

using Zov::Spectral::DisplayColumn;

namespace {

constexpr int tallRange = Zov::Spectral::Displays::mainHeight;
constexpr int fadingTicks = 60;  // of 50 ms
constexpr int stripRise = 8;     // strips and markers stand higher in the display than in the picture of colours

}  // namespace

SpectrumDisplay::SpectrumDisplay(QWidget* parent) : kxLowLevelDraw(parent) {
    timer_.setInterval(50);
    connect(&timer_, &QTimer::timeout, this, [this] {
        requestRedraw();
        if (--ticksLeft_ == 0) timer_.stop();
    });
}

void SpectrumDisplay::setData(Mode mode, std::span<const DisplayColumn> columns, float cursor, float rangeStart,
                              float rangeEnd) {
    if (cursor > 1000) return;
    displayMode_ = mode;
    columns_.assign(columns.begin(), columns.end());
    columns_.resize(static_cast<std::size_t>(width()));
    markers_ = {cursor, rangeStart, rangeEnd};
    requestRedraw();
    ticksLeft_ = fadingTicks;
    timer_.start();
}

void SpectrumDisplay::renderLayers(QPainter& painter) {
    if (columns_.empty()) return;
    if (image_.size() != size()) {
        image_ = QImage(size(), QImage::Format_ARGB32_Premultiplied);
        image_.fill(Qt::transparent);
        columns_.resize(static_cast<std::size_t>(width()));
        peaks_.assign(columns_.size(), 0);
    }
    colours_ = layer(1).getFrame(0);
    fade();
    if (displayMode_ == Bars || displayMode_ == TallBars)
        drawBars();
    else
        drawStrips();
    painter.drawImage(0, 0, image_);
    paintFrame(painter, layer(2), 0);
}

// The panels of the slots outlive their page, and nothing fades while it is away.
void SpectrumDisplay::hideEvent(QHideEvent* event) {
    image_ = {};
    kxLowLevelDraw::hideEvent(event);
}

void SpectrumDisplay::fade() {
    constexpr QRgb everySecond = 0x00ff00ff;  // two of a pixel's four parts at a time
    const auto faded = [](QRgb parts) { return (parts & everySecond) * 7 / 8 & everySecond; };
    for (QRgb& pixel : std::span(reinterpret_cast<QRgb*>(image_.bits()),
                                 static_cast<std::size_t>(image_.sizeInBytes()) / sizeof(QRgb)))
        pixel = faded(pixel) | faded(pixel >> 8) << 8;
}

// Neighbouring columns have colours of their own.
void SpectrumDisplay::drawBars() {
    const bool tall = displayMode_ == TallBars;
    const int lowerColours = tall ? 28 : 174, upperColours = tall ? 56 : 348, peakFall = tall ? 4 : 2;
    const auto pixels = [&](int value) { return tall ? height() * value / tallRange : value; };
    for (int i = 0; i < width(); ++i) {
        const int total = pixels(columns_[i].total), lower = pixels(columns_[i].second);
        peaks_[i] = std::max(total, peaks_[i] - peakFall);
        if (total == 0 && lower == 0) continue;
        copyColumn(i, lowerColours + i % 2, height() - lower, lower);
        copyColumn(i, upperColours + i % 2, height() - total, total - lower);
        drawDot(i, height() - peaks_[i]);
    }
}

// For each length there is a column with the colours of a strip.
void SpectrumDisplay::drawStrips() {
    const bool inSlot = displayMode_ == SlotWave;
    bool isEmpty = true;
    for (int i = 0; i < width(); ++i) {
        const int length = columns_[i].second;
        if (length == 0) continue;
        isEmpty = false;
        const int end = height() - (height() - length) / 2;
        copyColumn(i, (inSlot ? 910 : 925) - length, end - length, length, stripRise);
        if (!inSlot) continue;
        drawDot(i, end - length - stripRise);
        drawDot(i, end - stripRise);
    }
    if (isEmpty) return;
    constexpr int markerColours[] = {986, 989, 993};
    for (int i = 0; i < 3; ++i)
        if (markers_[i] >= 0 && markers_[i] <= 1)
            copyColumn(std::min(static_cast<int>(static_cast<float>(width()) * markers_[i]), width() - 1),
                       markerColours[i], stripRise, height() - 2 * stripRise, stripRise);
}

void SpectrumDisplay::copyColumn(int column, int source, int firstRow, int rows, int rise) {
    if (source < 0 || source >= colours_.width()) return;
    const int first = std::max({firstRow, rise, 0});
    const int end = std::min({firstRow + rows, colours_.height(), height() + rise});
    for (int row = first; row < end; ++row)
        reinterpret_cast<QRgb*>(image_.scanLine(row - rise))[column] =
            reinterpret_cast<const QRgb*>(colours_.constScanLine(row))[source];
}

void SpectrumDisplay::drawDot(int column, int row) {
    if (image_.valid(column, row)) image_.setPixel(column, row, 0xffff0000);
}
