#include <gtest/gtest.h>

#include <QtWidgets/QApplication>

#include "editor/BlurThread.h"

namespace {

TEST(Blur, SoftensAndFadesToTheBorders) {
    QImage picture(40, 30, QImage::Format_ARGB32_Premultiplied);
    picture.fill(qRgb(100, 100, 100));
    const QImage result = blurred(picture, BlurOverlay::None);
    EXPECT_EQ(result.pixel(20, 15), qRgba(99, 99, 99, 254));
    EXPECT_EQ(result.pixel(0, 0), qRgba(41, 41, 41, 105));

    picture.fill(Qt::transparent);
    EXPECT_EQ(blurred(picture, BlurOverlay::None).pixel(20, 15), 0u);
    EXPECT_GT(qAlpha(blurred(picture, BlurOverlay::DarkCorners).pixel(0, 0)), 240);
    EXPECT_LT(qAlpha(blurred(picture, BlurOverlay::Vignette).pixel(20, 15)), 10);
    EXPECT_TRUE(blurred(QImage(), BlurOverlay::Vignette).isNull());
}

TEST(Blur, ArrivesFromAnotherThread) {
    int count = 0;
    QApplication application(count, nullptr);
    auto owner = std::make_unique<QObject>();
    int arrived = 0;
    for (int i = 0; i < 2; ++i) {
        auto* thread = new BlurThread(owner.get(), QImage(100, 100, QImage::Format_ARGB32));
        QObject::connect(thread, &BlurThread::imageGenerated, owner.get(), [&] { ++arrived; });
        thread->start();
    }
    while (!owner->children().isEmpty()) QApplication::processEvents();
    EXPECT_EQ(arrived, 2);

    (new BlurThread(owner.get(), QImage(1000, 600, QImage::Format_ARGB32)))->start();
    owner.reset();  // waits
}

}  // namespace
