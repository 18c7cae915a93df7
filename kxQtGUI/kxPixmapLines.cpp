// Anti-aliased lines and the wedge that cuts a ring into a value's arc.
#include <algorithm>
#include <cmath>
#include <vector>

#include "kxQtGUI/kxPixmap.h"

namespace {

class Segment {
public:
    Segment(QPointF from, QPointF to)
        : from(from),
          delta(to - from),
          length(std::hypot(delta.x(), delta.y())),
          direction(delta / std::max(length, 1e-300)) {}

    double along(double x, double y) const {
        const double dx = x - from.x(), dy = y - from.y();
        return length > 0 ? dx * direction.x() + dy * direction.y() : std::hypot(dx, dy);
    }
    // Positive to the right of the direction, as rows count downwards.
    double across(double x, double y) const {
        return length > 0 ? (y - from.y()) * direction.x() - (x - from.x()) * direction.y() : 0;
    }

    QPointF from, delta;
    double length;
    QPointF direction;
};

class Stroke {
public:
    Stroke(QImage& target, const LineDescription& line)
        : target_(target), line_(line), thickness_(std::clamp(line.thickness, 0.0, 1e4)) {}

    void draw(const Segment& segment, const Segment* previous, const Segment* next);

private:
    QRgb& pixel(int x, int y) {
        return reinterpret_cast<QRgb*>(bits_ + static_cast<std::ptrdiff_t>(y) * bytesPerLine_)[x];
    }
    bool inside(int x, int y) const { return x >= 0 && x < target_.width() && y >= 0 && y < target_.height(); }
    // 1 inside, 0 beside the stroke; -1 where this segment leaves off but its column may go on.
    double coverage(const Segment& segment, const Segment* previous, const Segment* next, double x, double y) const;
    bool plot(const Segment& segment, const Segment* previous, const Segment* next, int x, int y);
    void fill(int x, int y);

    QImage& target_;
    const LineDescription& line_;
    const double thickness_;
    unsigned char* const bits_ = target_.bits();
    const std::ptrdiff_t bytesPerLine_ = target_.bytesPerLine();
};

double Stroke::coverage(const Segment& segment, const Segment* previous, const Segment* next, double x,
                        double y) const {
    const double t = thickness_, along = segment.along(x, y);
    double distance = std::abs(segment.across(x, y)), level = 1;
    if (distance > t + 0.5) return 0;

    // How far a flat joint reaches past its corner.
    const auto reach = [&](const Segment& other) {
        return std::abs(other.direction.x() * segment.direction.y() - segment.direction.x() * other.direction.y()) * t;
    };
    if (along < 0) {
        const int style = previous ? line_.connectStyle : line_.startStyle;
        if (style == LineDescription::Round) {
            distance = std::hypot(along, distance);
        } else if (style == LineDescription::Peak) {
            distance -= along;
        } else if (previous) {
            const double past = previous->along(x, y) - previous->length;
            if (past < 0) return -1;
            const double beyond = past - along, limit = reach(*previous);
            if (beyond > limit + 0.5) return -1;
            if (beyond > limit - 0.5) level = limit - beyond + 0.5;
        } else {
            if (along <= -0.5) return -1;
            level = 2 * along + 1;
        }
    }
    if (along > segment.length) {
        const double past = along - segment.length;
        const int style = next ? line_.connectStyle : line_.endStyle;
        if (style == LineDescription::Round) {
            distance = std::hypot(past, distance);
        } else if (style == LineDescription::Peak) {
            distance += past;
        } else if (next) {
            const double before = next->along(x, y);
            if (before > 0) return -1;
            const double beyond = past - before, limit = reach(*next);
            if (beyond > limit + 0.5) return -1;
            if (beyond > limit - 0.5) level = limit - beyond + 0.5;
        } else {
            if (past >= 0.5) return -1;
            level = 1 - 2 * past;
        }
    }
    if (distance > t + 0.5) return -1;
    return distance >= t - 0.5 ? (t + 0.5 - distance) * level : level;
}

// Whether the column goes on.
bool Stroke::plot(const Segment& segment, const Segment* previous, const Segment* next, int x, int y) {
    if (!inside(x, y)) return false;
    const int covered = static_cast<int>(coverage(segment, previous, next, x, y) * 256);
    QRgb& target = pixel(x, y);
    if (covered > qAlpha(target)) {
        const double offset = thickness_ > 0 ? segment.across(x, y) / thickness_ : 0;
        const QColor& side = offset >= 0 ? line_.right : line_.left;
        const double outwards = std::min(std::abs(offset), 1.0);
        const auto mix = [=](int outer, int inner) {
            return static_cast<int>(outer * outwards + inner * (1 - outwards));
        };
        const int alpha = std::min(covered * mix(side.alpha(), line_.middle.alpha()) >> 8, 255);
        target = qRgba(mix(side.red(), line_.middle.red()) * alpha >> 8,
                       mix(side.green(), line_.middle.green()) * alpha >> 8,
                       mix(side.blue(), line_.middle.blue()) * alpha >> 8, alpha);
    }
    return covered != 0;
}

void Stroke::fill(int x, int y) {
    const auto span = [](int from, int to, int size) {
        const auto [first, last] = std::minmax(from, to);
        return std::pair(std::max(first, 0), std::min(last, size - 1));
    };
    const QRgb colour = line_.middle.rgba();
    if (line_.fill & LineDescription::TowardsRow && x >= 0 && x < target_.width()) {
        const auto [first, last] = span(y, line_.fillRow, target_.height());
        for (int row = first; row <= last; ++row) pixel(x, row) = colour;
    }
    if (line_.fill & LineDescription::TowardsColumn && y >= 0 && y < target_.height()) {
        const auto [first, last] = span(x, line_.fillColumn, target_.width());
        for (int column = first; column <= last; ++column) pixel(column, y) = colour;
    }
}

// Walks along the longer axis, column by column, and from the line's centre outwards until nothing is covered.
void Stroke::draw(const Segment& segment, const Segment* previous, const Segment* next) {
    if (segment.length == 0) return;
    const bool flat = std::abs(segment.delta.x()) >= std::abs(segment.delta.y());
    const auto major = [=](QPointF point) { return flat ? point.x() : point.y(); };
    const auto minor = [=](QPointF point) { return flat ? point.y() : point.x(); };
    const double start = major(segment.from), run = std::abs(major(segment.delta));
    const double slope = minor(segment.delta) / major(segment.delta);
    const int step = major(segment.delta) > 0 ? 1 : -1;
    const int size = flat ? target_.width() : target_.height();

    // Only the part that can reach the image.
    const int first = static_cast<int>(std::max(0.0, step > 0 ? -start - 1 : start - size - 1));
    const double last = std::min(run + thickness_, step > 0 ? size - start + 1 : start + 1);
    for (int i = first; i <= last; ++i) {
        const int column = static_cast<int>(i * step + start + 0.5);
        const int centre = static_cast<int>((column - start) * slope + minor(segment.from) + 0.5);
        const auto covers = [&](int row) {
            return flat ? plot(segment, previous, next, column, row) : plot(segment, previous, next, row, column);
        };
        for (int row = centre; covers(row);) ++row;
        for (int row = centre - 1; covers(row);) --row;
        if (i <= static_cast<int>(run + 0.5)) flat ? fill(column, centre) : fill(centre, column);
    }
}

}  // namespace

void kxPixmap::drawPolyline(QImage& target, const LineDescription& line, const QPointF* points, int count) {
    if (!line.keepTarget) target.fill(0);
    constexpr double farthest = 1e6;  // pixels; keeps the arithmetic exact
    std::vector<QPointF> path;
    for (int i = 0; i < count; ++i) {
        if (!std::isfinite(points[i].x()) || !std::isfinite(points[i].y())) return;
        path.emplace_back(std::clamp(points[i].x(), -farthest, farthest),
                          std::clamp(points[i].y(), -farthest, farthest));
    }
    if (target.isNull() || path.size() < 2 || !std::isfinite(line.thickness)) return;
    const bool ring = line.fill & LineDescription::Ring;
    if (ring && (path.front().x() != path.back().x() || path.front().y() != path.back().y()))
        path.push_back(path.front());

    std::vector<Segment> segments;
    for (std::size_t i = 1; i < path.size(); ++i) segments.emplace_back(path[i - 1], path[i]);
    const std::size_t last = segments.size() - 1;
    Stroke stroke(target, line);
    for (std::size_t i = 0; i <= last; ++i) {
        const Segment* previous = i > 0 ? &segments[i - 1] : ring ? &segments[last] : nullptr;
        const Segment* next = i < last ? &segments[i + 1] : ring ? &segments[0] : nullptr;
        stroke.draw(segments[i], previous, next);
    }
}

void kxPixmap::clearOutsideWedge(QImage& target, QPointF centre, QPointF a, QPointF b) {
    const Segment first(centre, a), second(centre, b);
    const double ahead = first.along(b.x(), b.y()), aside = first.across(b.x(), b.y());
    if (ahead >= 0 && std::abs(aside) < 1e-4) {
        target.fill(0);
        return;
    }
    for (int y = 0; y < target.height(); ++y) {
        auto* row = reinterpret_cast<QRgb*>(target.scanLine(y));
        for (int x = 0; x < target.width(); ++x) {
            if (qAlpha(row[x]) == 0) continue;
            const bool nearFirst = first.along(x, y) >= 0, nearSecond = second.along(x, y) >= 0;
            const bool afterFirst = first.across(x, y) >= 0, beforeSecond = second.across(x, y) <= 0;
            bool kept;
            if (ahead >= 0 && aside < 0 && nearFirst && nearSecond)  // more than three quarters of a turn
                kept = afterFirst || beforeSecond;
            else if (nearFirst)
                kept = afterFirst && (!nearSecond || beforeSecond);
            else if (nearSecond)
                kept = beforeSecond;
            else
                kept = aside < 0;
            if (!kept) row[x] = 0;
        }
    }
}
