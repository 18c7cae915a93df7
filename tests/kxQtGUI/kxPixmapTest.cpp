#include "kxQtGUI/kxPixmap.h"

#include <gtest/gtest.h>

#include <cmath>
#include <limits>
#include <random>

#include "tests/kxQtGUI/pictures.h"

TEST(kxPixmap, DerivesImages) {
    const QImage white = plainImage(5, 5, 0xffffffff), grey = plainImage(1, 1, 0xff808080);
    const QImage black = plainImage(1, 1, 0xff000000), clear = plainImage(1, 1, 0);
    EXPECT_EQ(pixel(kxPixmap::tinted(white, Qt::red, 256), 0, 0), "fffe0000");
    EXPECT_EQ(pixel(kxPixmap::tinted(white, Qt::red, 0), 0, 0), "ffffffff");
    EXPECT_EQ(pixel(kxPixmap::tinted(clear, Qt::red, 256), 0, 0), "00000000");
    EXPECT_EQ(pixel(kxPixmap::faded(white, 128), 0, 0), "7f7f7f7f");
    EXPECT_EQ(pixel(kxPixmap::luminanceOverlay(grey, 256), 0, 0), "01010101");
    EXPECT_EQ(pixel(kxPixmap::luminanceOverlay(black, 256), 0, 0), "ff000000");
    EXPECT_EQ(white.pixel(0, 0), 0xffffffff) << "the source stays";

    // The colour at the first and at the last pixel of a gradient from black to white.
    const struct {
        double angle;
        QPoint dark, bright;
    } gradients[] = {{0, {0, 2}, {4, 2}}, {90, {2, 0}, {2, 4}}, {180, {4, 2}, {0, 2}}, {270, {2, 4}, {2, 0}}};
    for (const auto& [angle, dark, bright] : gradients) {
        const kxPixmap result = kxPixmap::gradientTinted(white, Qt::black, Qt::white, angle, 256);
        EXPECT_EQ(pixel(result, dark.x(), dark.y()), "ff000000") << angle;
        EXPECT_EQ(pixel(result, bright.x(), bright.y()), "fffefefe") << angle;
    }
    EXPECT_EQ(pixel(kxPixmap::gradientTinted(grey, Qt::black, Qt::white, 90, 256), 0, 0), "ff000000");
}

TEST(kxPixmap, CastsSoftShadows) {
    const QImage square = plainImage(9, 9, 0xffffffff);
    const kxPixmap hard = kxPixmap::shadow(square, 0, 256, Qt::red);
    EXPECT_EQ(pixel(hard, 4, 4), "ffff0000");

    const kxPixmap soft = kxPixmap::shadow(square, 2, 256, Qt::black);
    ASSERT_EQ(soft.size(), QSize(13, 13));
    EXPECT_GE(qAlpha(soft.pixel(6, 6)), 253);
    EXPECT_LT(qAlpha(soft.pixel(0, 6)), 3);
    for (int i = 0; i < 13; ++i) {
        EXPECT_NEAR(qAlpha(soft.pixel(i, 6)), qAlpha(soft.pixel(12 - i, 6)), 2) << "the same on both sides";
        EXPECT_NEAR(qAlpha(soft.pixel(i, 6)), qAlpha(soft.pixel(6, i)), 2) << "and both ways";
    }
    EXPECT_EQ(kxPixmap::shadow({}, 4, 256, Qt::black).size(), QSize(8, 8));
}

TEST(kxPixmap, DrawsLines) {
    LineDescription line;
    line.left = Qt::red;
    line.middle = Qt::white;
    line.right = Qt::blue;
    QImage image = plainImage(14, 12, 0xff00ff00);
    const QPointF level[] = {{0, 5}, {10, 5}};
    kxPixmap::drawPolyline(image, line, level, 2);
    for (int x = 0; x <= 10; ++x) {
        EXPECT_EQ(pixel(image, x, 3), "00000000");
        EXPECT_EQ(pixel(image, x, 4), "7f7e0000") << x;
        EXPECT_EQ(pixel(image, x, 5), "fffefefe") << x;
        EXPECT_EQ(pixel(image, x, 6), "7f00007e") << x;
    }
    EXPECT_EQ(pixel(image, 11, 5), "00000000");

    // Joints leave no gap, whatever their style; a ring closes.
    const QPointF corner[] = {{2, 9}, {2, 2}, {10, 2}};
    for (const int style : {LineDescription::Flat, LineDescription::Round, LineDescription::Peak}) {
        line.connectStyle = style;
        line.fill = 0;
        kxPixmap::drawPolyline(image, line, corner, 3);
        EXPECT_EQ(qAlpha(image.pixel(2, 2)), 255) << style;
        EXPECT_EQ(qAlpha(image.pixel(6, 6)), 0);
        line.fill = LineDescription::Ring;
        kxPixmap::drawPolyline(image, line, corner, 3);
        EXPECT_GT(qAlpha(image.pixel(6, 5)), 100) << "the closing side";
    }
    line.fill = LineDescription::TowardsRow;
    line.fillRow = 11;
    kxPixmap::drawPolyline(image, line, level, 2);
    EXPECT_EQ(pixel(image, 5, 11), "ffffffff");
    EXPECT_EQ(pixel(image, 5, 2), "00000000");
}

TEST(kxPixmap, DrawsAnyLineInShortTime) {
    std::mt19937 random(1);
    const double strange[] = {0, -3, 1e9, -1e9, 1e300, std::numeric_limits<double>::infinity(), std::nan(""), 1e-300};
    const auto number = [&] { return random() % 4 ? random() % 60 - 10.0 : strange[random() % std::size(strange)]; };
    QImage image = plainImage(40, 30, 0);
    for (int round = 0; round < 2000; ++round) {
        LineDescription line;
        line.thickness = number();
        line.startStyle = random() % 3;
        line.connectStyle = random() % 3;
        line.fill = (random() % 2) * 256 + random() % 4;
        line.fillRow = line.fillColumn = random();
        QPointF points[5];
        for (QPointF& point : points) point = {number(), number()};
        kxPixmap::drawPolyline(image, line, points, 5);
        kxPixmap::clearOutsideWedge(image, points[0], points[1], points[2]);
    }
}

TEST(kxPixmap, KeepsTheWedgeBetweenTwoRays) {
    // Angles clockwise from straight down, as knobs count them.
    const auto ray = [](double degrees) {
        const double a = degrees * M_PI / 180;
        return QPointF(20 - 30 * std::sin(a), 20 + 30 * std::cos(a));
    };
    for (const auto& [from, to] : {std::pair{35, 100}, {35, 180}, {35, 250}, {35, 325}, {180, 200}, {10, 350}}) {
        QImage image = plainImage(41, 41, 0xffffffff);
        kxPixmap::clearOutsideWedge(image, {20, 20}, ray(from), ray(to));
        for (int angle = 0; angle < 360; angle += 3) {
            if (std::abs(angle - from) < 4 || std::abs(angle - to) < 4) continue;
            const QPointF p = QPointF(20, 20) + (ray(angle) - QPointF(20, 20)) * 0.5;
            EXPECT_EQ(image.pixel(p.toPoint()) != 0, angle > from && angle < to)
                << from << ".." << to << " at " << angle;
        }
    }
    QImage image = plainImage(41, 41, 0xffffffff);
    kxPixmap::clearOutsideWedge(image, {20, 20}, ray(90), ray(90));
    EXPECT_EQ(image, plainImage(41, 41, 0));
}
