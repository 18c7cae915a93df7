#include "editor/BlurThread.h"

#include <QtCore/QRandomGenerator>
#include <QtGui/QPainter>
#include <array>

namespace {

constexpr double saturation = 0.2;
constexpr int reach = 2;                                                                          // pixels
constexpr int weights[reach + 1][reach + 1] = {{255, 205, 138}, {205, 180, 116}, {138, 116, 0}};  // by distance
constexpr int weightSum = 3283;

QRgb grey(QRgb pixel) {
    if (qAlpha(pixel) == 0) return pixel;
    QColor colour = QColor::fromRgba(pixel);
    colour.setHsvF(colour.hsvHueF(), colour.hsvSaturationF() * saturation, colour.valueF(), colour.alphaF());
    return colour.rgba();
}

QImage soften(const QImage& picture) {
    QImage result(picture.size(), QImage::Format_ARGB32);
    const int width = picture.width(), height = picture.height();
    std::vector<std::array<int, 4>> sums(width);  // of the bytes of each pixel in a row
    for (int y = 0; y < height; ++y) {
        std::fill(sums.begin(), sums.end(), std::array<int, 4>{});
        for (int dy = std::max(-reach, -y); dy <= std::min(reach, height - 1 - y); ++dy) {
            const uchar* row = picture.constScanLine(y + dy);
            for (int dx = -reach; dx <= reach; ++dx) {
                const int weight = weights[std::abs(dy)][std::abs(dx)];
                for (int x = std::max(0, -dx); x < std::min(width, width - dx); ++x)
                    for (int byte = 0; byte < 4; ++byte) sums[x][byte] += weight * row[4 * (x + dx) + byte];
            }
        }
        uchar* out = result.scanLine(y);
        for (int x = 0; x < width; ++x)
            for (int byte = 0; byte < 4; ++byte) out[4 * x + byte] = static_cast<uchar>(sums[x][byte] / weightSum);
    }
    return result;
}

}  // namespace

QImage blurred(QImage picture, BlurOverlay overlay) {
    if (picture.isNull() || picture.depth() != 32) return picture;
    for (int y = 0; y < picture.height(); ++y) {
        auto* row = reinterpret_cast<QRgb*>(picture.scanLine(y));
        std::transform(row, row + picture.width(), row, &grey);
    }
    picture = soften(picture);
    if (overlay == BlurOverlay::None) return picture;

    QLinearGradient corners(0, 0, picture.width(), picture.height());
    corners.setStops({{0, Qt::black}, {0.5, Qt::transparent}, {1, Qt::black}});
    QRadialGradient vignette(picture.width() / 2.0, picture.height() / 2.0, picture.height());
    vignette.setStops({{0, Qt::transparent}, {1, Qt::black}});
    QPainter(&picture).fillRect(picture.rect(), overlay == BlurOverlay::Vignette ? QBrush(vignette) : QBrush(corners));
    return picture;
}

BlurThread::BlurThread(QObject* parent, QImage picture) : QThread(parent), picture_(std::move(picture)) {
    connect(this, &QThread::finished, this, &QObject::deleteLater);
}

void BlurThread::run() {
    const BlurOverlay overlays[] = {BlurOverlay::DarkCorners, BlurOverlay::Vignette, BlurOverlay::None,
                                    BlurOverlay::None,        BlurOverlay::None,     BlurOverlay::None};
    emit imageGenerated(blurred(picture_, overlays[QRandomGenerator::global()->bounded(6)]));
}
