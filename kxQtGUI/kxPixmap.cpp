#include "kxQtGUI/kxPixmap.h"

#include <algorithm>
#include <cmath>
#include <complex>
#include <numbers>
#include <vector>

namespace {

constexpr auto format = QImage::Format_ARGB32_Premultiplied;

// A copy of the source with every pixel replaced by change(pixel, x, y).
template <typename Change>
kxPixmap changed(const QImage& source, Change change) {
    QImage result = source.convertToFormat(format);
    for (int y = 0; y < result.height(); ++y) {
        auto* row = reinterpret_cast<QRgb*>(result.scanLine(y));
        for (int x = 0; x < result.width(); ++x) row[x] = change(row[x], x, y);
    }
    return result;
}

// Blends a pixel with a colour; the colour's channels come multiplied by the intensity.
QRgb blend(QRgb pixel, int red, int green, int blue, int intensity) {
    const int alpha = qAlpha(pixel);
    if (alpha == 0) return 0;
    const int keep = (256 - intensity) * 256;
    return qRgba((qRed(pixel) * keep + red * alpha) >> 16, (qGreen(pixel) * keep + green * alpha) >> 16,
                 (qBlue(pixel) * keep + blue * alpha) >> 16, alpha);
}

// Weighs the last `window` inputs with one period of a raised cosine, at a cost that doesn't depend on the window.
class CosineWindow {
public:
    explicit CosineWindow(int window) : turn_(std::polar(1.0, 2 * std::numbers::pi / window)) {}
    double next(double entering, double leaving) {
        const double change = entering - leaving;
        sum_ += change;
        phasor_ += change;
        const double weighed = sum_ - phasor_.real();
        phasor_ *= turn_;
        return weighed;
    }

private:
    const std::complex<double> turn_;
    double sum_ = 0;
    std::complex<double> phasor_ = 0;
};

}  // namespace

kxPixmap::kxPixmap(const QString& name) : QImage(":/" + name) {
    if (!isNull() && QImage::format() != ::format) QImage::operator=(convertToFormat(::format));
}

kxPixmap kxPixmap::tinted(const QImage& source, const QColor& colour, int intensity) {
    intensity = std::clamp(intensity, 0, 256);
    const int red = colour.red() * intensity, green = colour.green() * intensity, blue = colour.blue() * intensity;
    return changed(source, [=](QRgb pixel, int, int) { return blend(pixel, red, green, blue, intensity); });
}

kxPixmap kxPixmap::gradientTinted(const QImage& source, const QColor& from, const QColor& to, double angle,
                                  int intensity) {
    if (source.isNull()) return source;
    intensity = std::clamp(intensity, 0, 256);
    const auto component = [](double value) { return std::abs(value) < 1e-5 ? 0 : value; };
    const double radians = angle * std::numbers::pi / 180;
    const double across = component(std::cos(radians)), down = component(std::sin(radians));
    const int lastColumn = source.width() - 1, lastRow = source.height() - 1;
    const double run = std::abs(across) * lastColumn + std::abs(down) * lastRow;
    const double dx = run > 0 ? across / run : 0, dy = run > 0 ? down / run : 0;
    const double start = -std::min(dx, 0.0) * lastColumn - std::min(dy, 0.0) * lastRow;

    return changed(source, [=](QRgb pixel, int x, int y) {
        const double t = x * dx + y * dy + start;
        const auto channel = [=](int first, int last) {
            return static_cast<int>((last - first) * intensity * t + first * intensity);
        };
        return blend(pixel, channel(from.red(), to.red()), channel(from.green(), to.green()),
                     channel(from.blue(), to.blue()), intensity);
    });
}

kxPixmap kxPixmap::faded(const QImage& source, int intensity) {
    intensity = std::clamp(intensity, 0, 256);
    return changed(source, [=](QRgb pixel, int, int) {
        return qRgba(qRed(pixel) * intensity >> 8, qGreen(pixel) * intensity >> 8, qBlue(pixel) * intensity >> 8,
                     qAlpha(pixel) * intensity >> 8);
    });
}

kxPixmap kxPixmap::luminanceOverlay(const QImage& source, int intensity) {
    return changed(source, [=](QRgb pixel, int, int) -> QRgb {
        if (qAlpha(pixel) == 0) return pixel;
        const int grey = 16 * qAlpha(pixel);
        const int luminance = 11 * qRed(pixel) + 16 * qGreen(pixel) + 5 * qBlue(pixel);
        const int alpha = std::clamp(intensity * std::abs(luminance - grey) / 4096, 0, 255);
        const int level = grey < luminance ? alpha : 0;
        return qRgba(level, level, level, alpha);
    });
}

kxPixmap kxPixmap::shadow(const QImage& source, int radius, int intensity, const QColor& colour) {
    const int r = static_cast<int>(std::clamp(radius, 0, 64) * source.devicePixelRatio());
    const int red = colour.red() * 65536 / 255, green = colour.green() * 65536 / 255,
              blue = colour.blue() * 65536 / 255;
    const auto covered = [=](double coverage) {
        const int v = static_cast<int>(std::clamp(coverage, 0.0, 255.0));
        return qRgba(v * red >> 16, v * green >> 16, v * blue >> 16, v);
    };
    if (r == 0) return changed(source, [=](QRgb pixel, int, int) { return covered(qAlpha(pixel) * intensity >> 8); });

    const int window = 2 * r, width = source.width() + window, height = source.height() + window;
    kxPixmap result(QImage(width, height, ::format));
    const auto pixels = [&](int y) { return reinterpret_cast<QRgb*>(result.scanLine(y)); };

    if (source.isNull()) {  // a soft square
        const auto ramp = [=](int i) {
            const double s = std::sin(std::numbers::pi * std::min(i, window - 1 - i) / window);
            return static_cast<int>(255 * s * s);
        };
        for (int y = 0; y < height; ++y)
            for (int x = 0; x < width; ++x) pixels(y)[x] = covered(ramp(x) * ramp(y) * (intensity / 65536.0));
        return result;
    }

    const QImage image = source.convertToFormat(::format);
    std::vector<unsigned char> blurred(static_cast<std::size_t>(width) * height);  // sideways only
    for (int y = 0; y < image.height(); ++y) {
        const auto* row = reinterpret_cast<const QRgb*>(image.constScanLine(y));
        unsigned char* out = blurred.data() + static_cast<std::size_t>(y + r) * width;
        CosineWindow cosine(window);
        for (int x = 0; x < width; ++x)
            out[x] = static_cast<unsigned char>(std::clamp(
                cosine.next(x < image.width() ? qAlpha(row[x]) : 0, x >= window ? qAlpha(row[x - window]) : 0) / window,
                0.0, 255.0));
    }
    for (int x = 0; x < width; ++x) {
        const auto at = [&](int y) { return blurred[static_cast<std::size_t>(y) * width + x]; };
        CosineWindow cosine(window);
        for (int y = 0; y < height; ++y)
            pixels(y)[x] = covered(cosine.next(y + r < height ? at(y + r) : 0, y >= r ? at(y - r) : 0) * intensity /
                                   (window * 256.0));
    }
    result.setDevicePixelRatio(source.devicePixelRatio());
    return result;
}
