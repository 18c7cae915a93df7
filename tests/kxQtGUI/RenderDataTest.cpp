#include "kxQtGUI/RenderData.h"

#include <gtest/gtest.h>

#include <QPainter>
#include <random>

#include "kxQtGUI/nineSlice.h"
#include "tests/kxQtGUI/pictures.h"

namespace {

const QString header = "#OBJECT#RenderData:";

// The text after one item, without what stayed at its default.
QString settingsAfter(const QString& text) {
    RenderData layer;
    layer.parse(text);
    const QStringList defaults = RenderData().toString().mid(header.size()).split(';');
    QString changed;
    for (const QString& item : layer.toString().mid(header.size()).split(';'))
        if (!defaults.contains(item)) changed += item + ";";
    return changed;
}

}  // namespace

TEST(RenderData, WritesAllSettingsInOrder) {
    EXPECT_EQ(RenderData().toString(),
              "#OBJECT#RenderData:fakePixmap[bool]=0;transparentFakePixmap[bool]=0;pixmapAnimation[QString]=;"
              "pixmapOffset[QPoint]=0 0;drawIntensity[int]=256;drawMode[RenderMode]=Normal;"
              "pixmapAlignment[Alignment]=TopLeft;shadowOffset[QPoint]=0 0;shadowBlur[int]=0;shadowIntensity[int]=0;"
              "shadowColor[QColor]=0xff000000;bumpLeft[int]=-1;bumpTop[int]=-1;bumpRight[int]=-1;bumpBottom[int]=-1;"
              "bumpShrink[QSize]=0 0;bumpClipMode[int]=0;text[QString]=;textOffset[QPoint]=0 0;"
              "textAlignment[Alignment]=TopLeft;textColor[QColor]=0xffffffff;colorTL[QColor]=0xff000000;"
              "colorBR[QColor]=0xffffffff;colorIntensity[int]=0;gradientAngle[int]=0;prerender[bool]=0;");
}

TEST(RenderData, ReadsWhatTheTextNames) {
    const struct {
        QString items, changed;
    } cases[] = {
        {"text[QString]=a|cb||c;", "text[QString]=a|cb||c;"},
        {"textColor[QColor]=0x80ff0000;", "textColor[QColor]=0xffff0000;"},  // always opaque
        {" bumpLeft [int] = 5;", "bumpLeft[int]=5;"},
        {"drawMode[RenderMode]=Hardlight;", "drawMode[RenderMode]=Hardlight;"},
        {"drawMode[RenderMode]= Hardlight;drawMode[RenderMode]=hardlight;", ""},
        {"pixmapOffset[QPoint]=7;", "pixmapOffset[QPoint]=7 0;"},
        {"pixmapAlignment[Alignment]=Center;pixmapAlignment[Alignment]=Middle;", ""},
        {"textAlignment[Alignment]=Center", ""},  // not closed
        {"fakePixmap[bool]=true;", ""},
        {"fakePixmap[bool]=2;", "fakePixmap[bool]=1;"},
        {"text[int]=abc;", "text[QString]=abc;"},
        {"bumpTop[int]=0x10;bumpLeft[int]=010;bumpRight[int]=3px;",
         "bumpLeft[int]=8;bumpTop[int]=16;bumpRight[int]=3;"},
        {"unknown[int]=4;no item;bumpTop=3;bumpTop[int=3;", ""},
        {"bumpTop[int]=99999999999999;", "bumpTop[int]=65536;"},
    };
    for (const auto& [items, changed] : cases) EXPECT_EQ(settingsAfter(header + items), changed) << items.toStdString();

    RenderData layer;
    EXPECT_EQ(layer.parse("#OBJECT#RenderDat:text[QString]=a;"), -1);
    EXPECT_EQ(layer.parse("#OBJECT#RenderData text[QString]=a;"), -1);
    EXPECT_EQ(layer.text, "");
    EXPECT_EQ(layer.parse("text[QString]=a;rest", false), 16);
    layer.parse(header + "textColor[QColor]=0xff000000;");
    EXPECT_EQ(layer.text, "a") << "what isn't named stays";
}

TEST(RenderData, LoadsPicturesUpToTheFirstGap) {
    const QImage picture = plainImage(4, 4, 0xff00ff00);
    for (const char* name : {"t/a0000.png", "t/a0001.png", "t/a0002.png", "t/a0004.png", "t/single0.png",
                             "t/%s%n00.png", "t/100/a00.png", "t/101/a01.png"})
        addPicture(name, picture);
    addPicture("t/missing00.png", {});
    const struct {
        const char* name;
        int frames;
    } cases[] = {{"t/a0000.png", 3},  {"t/single0.png", 1}, {"t/single.png", 0},
                 {"t/%s%n00.png", 1}, {"t/100/a00.png", 2}, {"t/missing00.png", 0}};
    for (const auto& [name, frames] : cases) {
        RenderData layer;
        layer.setPixmapAnimation(name);
        EXPECT_EQ(layer.frameCount(), frames) << name;
        EXPECT_EQ(layer.getFrame(5).isNull(), frames == 0) << name;
        EXPECT_TRUE(layer.getFrame(-1).isNull());
    }
    const QString clear = "#COMMAND: CLEARCACHE;", reallyClear = "#COMMAND:CLEARCACHE;";
    RenderData layer;
    layer.parse(clear);
    EXPECT_TRUE(kxPixmapCache::instance().find("t/a0000.png"));
    layer.parse(reallyClear);
    EXPECT_FALSE(kxPixmapCache::instance().find("t/a0000.png"));
}

TEST(RenderData, StretchesBetweenItsBorders) {
    // Columns numbered in red, rows in green.
    QImage image(24, 18, QImage::Format_ARGB32_Premultiplied);
    for (int y = 0; y < 18; ++y)
        for (int x = 0; x < 24; ++x) image.setPixel(x, y, qRgb(x, y, 0));
    const auto columns = [](const QImage& result) {
        QString text;
        for (int x = 0; x < result.width(); ++x) text += QString::number(qRed(result.pixel(x, 0))) + " ";
        return text.trimmed();
    };
    const struct {
        const char* settings;
        int width, height;
        const char* columns;  // which of the image's columns stand side by side
        int resultHeight;
    } cases[] = {
        {"bumpLeft[int]=10;bumpRight[int]=10;", 30, 40,
         "0 1 2 3 4 5 6 7 8 9 10 11 12 13 10 11 12 13 10 13 14 15 16 17 18 19 20 21 22 23", 18},
        {"bumpLeft[int]=10;bumpRight[int]=10;", 6, 18, "0 1 2 3 4 5", 18},
        {"bumpLeft[int]=10;bumpRight[int]=10;bumpClipMode[int]=1;", 6, 18, "0 1 2 21 22 23", 18},
        {"bumpLeft[int]=10;bumpRight[int]=10;bumpClipMode[int]=2;", 6, 18, "18 19 20 21 22 23", 18},
        {"bumpLeft[int]=2;bumpTop[int]=2;bumpRight[int]=21;bumpBottom[int]=2;bumpShrink[QSize]=30 4;", 35, 10,
         "0 1 2 3 4", 6},
        {"bumpLeft[int]=5;bumpRight[int]=5;bumpClipMode[int]=3;", 10, 18, "0 1 2 3 4 19 20 21 22 23", 18},
        {"", 50, 50, "0 1 2 3 4 5 6 7 8 9 10 11 12 13 14 15 16 17 18 19 20 21 22 23", 18},
    };
    for (const auto& c : cases) {
        RenderData layer;
        layer.parse(header + c.settings);
        const kxPixmap result = layer.layerImage(image, c.width, c.height);
        EXPECT_EQ(columns(result), c.columns) << c.settings << c.width;
        EXPECT_EQ(result.height(), c.resultHeight) << c.settings;
    }
    RenderData layer;
    layer.parse(header + "bumpLeft[int]=3;bumpRight[int]=3;bumpShrink[QSize]=6 6;");
    EXPECT_TRUE(layer.layerImage(image, 5, 5).isNull());
}

TEST(RenderData, PlacesAndFades) {
    EXPECT_EQ(alignedOffset({20, 20}, {25, 25}, RenderData::Center), QPoint(2, 2));
    EXPECT_EQ(alignedOffset({20, 20}, {15, 15}, RenderData::Center), QPoint(-2, -2));
    EXPECT_EQ(alignedOffset({20, 20}, {25, 30}, RenderData::BottomRight), QPoint(5, 10));

    const struct {
        const char* settings;
        const char* drawn;
    } cases[] = {{"drawIntensity[int]=0;shadowIntensity[int]=256;", "00000000"},
                 {"drawIntensity[int]=128;", "7f7f0000"},
                 {"drawIntensity[int]=300;", "ffff0000"},
                 {"drawMode[RenderMode]=Subtract;", "4f000000"}};
    for (const auto& [settings, drawn] : cases) {
        RenderData layer;
        layer.parse(header + settings);
        QImage target = plainImage(4, 4, 0);
        QPainter painter(&target);
        layer.draw(painter, plainImage(4, 4, 0xffff0000), {});
        painter.end();
        EXPECT_EQ(pixel(target, 1, 1), drawn) << settings;
    }
}

TEST(RenderData, SurvivesAnySettings) {
    std::mt19937 random(1);
    const QStringList keys = [] {
        QStringList all;
        for (const QString& item : RenderData().toString().mid(header.size()).split(';', Qt::SkipEmptyParts))
            all += item.section('=', 0, 0);
        return all;
    }();
    const char* values[] = {"0",      "1",          "-1", "3", "17", "256", "-300 9", "99999999999 -99999999999",
                            "Center", "BottomRight"};
    for (int round = 0; round < 300; ++round) {
        RenderData layer;
        for (int i = 0; i < 8; ++i)
            layer.parse(header + keys[random() % keys.size()] + "=" + values[random() % std::size(values)] + ";");
        QImage target = plainImage(40, 30, 0);
        QPainter painter(&target);
        QPoint offset;
        const kxPixmap frame = plainImage(random() % 20, random() % 20, 0x80402010);
        layer.draw(painter, frame, layer.pixmapOffset);
        layer.compose(painter, layer.layerImage(frame, random() % 60, random() % 60), offset);
    }
}
