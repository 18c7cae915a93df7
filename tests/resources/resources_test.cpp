#include "resources/Resources.h"

#include <gtest/gtest.h>

#include <QtCore/QDirIterator>
#include <QtCore/QFile>
#include <QtGui/QFontDatabase>
#include <QtGui/QFontInfo>
#include <QtGui/QGuiApplication>
#include <QtGui/QTextDocument>

#include "resources/skin/Skin.h"

namespace {

class ResourcesTest : public testing::Test {
protected:
    static void SetUpTestSuite() {
        static int argc = 1;
        static char name[] = "test";
        static char* argv[] = {name, nullptr};
        qputenv("QT_QPA_PLATFORM", "offscreen");
        qputenv("QT_FONT_DPI", "96");
        static QGuiApplication application(argc, argv);
        registerResources();
        loadFonts();
    }

    static QStringList filesIn(const QString& folder) {
        QStringList files;
        for (QDirIterator i(folder, QDir::Files, QDirIterator::Subdirectories); i.hasNext();) files << i.next();
        return files;
    }
};

bool sameColumns(const QImage& image, int first, int last) {
    return image.copy(first, 0, last - first, image.height()) == image.copy(first + 1, 0, last - first, image.height());
}

bool sameRows(const QImage& image, int first, int last) {
    return image.copy(0, first, image.width(), last - first) == image.copy(0, first + 1, image.width(), last - first);
}

void check(const QString& root, const skin::Picture& picture) {
    for (int frame = 0; frame < picture.frames; ++frame) {
        const QString name = root + picture.fileName(frame);
        SCOPED_TRACE(name.toStdString());
        const QImage image(name);
        ASSERT_EQ(image.size(), QSize(picture.width, picture.height));
        ASSERT_EQ(image.format(), QImage::Format_ARGB32);

        int clear = 0, partly = 0;
        for (int y = 0; y < image.height(); ++y) {
            for (int x = 0; x < image.width(); ++x) {
                const int alpha = qAlpha(image.pixel(x, y));
                clear += alpha == 0;
                partly += alpha > 0 && alpha < 255;
            }
        }
        EXPECT_TRUE(picture.coverage != skin::Opaque || clear + partly == 0);
        EXPECT_TRUE(picture.coverage != skin::Cut || partly == 0);

        const auto [left, top, right, bottom] = picture.borders;
        EXPECT_TRUE(left < 0 || sameColumns(image, left, image.width() - 1 - right));
        EXPECT_TRUE(top < 0 || sameRows(image, top, image.height() - 1 - bottom));
    }
    // One number more would change every value that the sequence shows.
    EXPECT_FALSE(picture.frames > 1 && QFile::exists(root + picture.fileName(picture.frames)));
}

}  // namespace

TEST_F(ResourcesTest, PicturesHaveTheirSizesAndSequencesTheirLengths) {
    for (const skin::Picture& picture : skin::pictures()) check(":/png/", picture);
    for (const skin::Picture& picture : skin::familyPictures()) check(":/png/", picture);
    for (const skin::Picture& picture : skin::pointers()) check(":/ui/png/Mousepointer/", picture);
    EXPECT_EQ(filesIn(":/png").size(), 455 + 7);
}

TEST_F(ResourcesTest, FormsNameOnlyPicturesThatExist) {
    const QStringList without = {"png/visualized.png", "png/Automation/AutoLEDsmall00.png"};
    int names = 0;
    for (const QString& path : filesIn("editor/forms")) {
        QFile form(path);
        if (!path.endsWith(".ui") || !form.open(QIODevice::ReadOnly)) continue;
        const QString text = form.readAll(), key = "pixmapAnimation[QString]=";
        for (int at = text.indexOf(key); at >= 0; at = text.indexOf(key, at + 1), ++names) {
            const QString name = text.mid(at + key.size()).section(';', 0, 0);
            EXPECT_NE(QFile::exists(":/" + name), without.contains(name)) << name.toStdString();
        }
    }
    if (names == 0) GTEST_SKIP() << "no forms yet";
}

TEST_F(ResourcesTest, FadersAreAsLongAsTheirValue) {
    const auto lit = [](const QString& name) {
        const QImage image(name);
        QRect area;
        for (int x = 0; x < image.width(); ++x)
            if (qAlpha(image.pixel(x, 4)) == 255) area |= QRect(x, 0, 1, 1);
        return std::pair(area.left(), area.width());
    };
    const auto oneSided = [&](int frame) {
        return lit(QString(":/png/EditorFaderHor/fader00%1.png").arg(frame, 2, 10, QChar('0')));
    };
    const auto twoSided = [&](int frame) {
        return lit(QString(":/png/EditorFaderHorPan/faderHorPan00%1.png").arg(frame, 2, 10, QChar('0')));
    };
    EXPECT_EQ(oneSided(0).second, 0);
    EXPECT_EQ(oneSided(1), std::pair(0, 1));
    EXPECT_EQ(oneSided(45), std::pair(0, 45));
    EXPECT_EQ(twoSided(0), std::pair(0, 23));
    EXPECT_EQ(twoSided(22), std::pair(22, 1));
    EXPECT_EQ(twoSided(44), std::pair(22, 23));
}

// The help panel can't scroll: a text that is too long loses its end.
TEST_F(ResourcesTest, HelpTextsFitTheirPanel) {
    const QStringList texts = filesIn(":/txt");
    EXPECT_EQ(texts.size(), QDir("resources/txt").entryList(QDir::Files).size());
    for (const QString& name : texts) {
        QFile file(name);
        ASSERT_TRUE(file.open(QIODevice::ReadOnly));
        const QByteArray bytes = file.readAll();
        QTextDocument panel;
        panel.setDefaultFont(QFont("Arial", 8));
        panel.setTextWidth(316);
        panel.setPlainText(QString::fromUtf8(bytes).trimmed());
        EXPECT_GT(bytes.size(), 40) << name.toStdString();
        EXPECT_FALSE(bytes.contains('\0')) << name.toStdString();
        EXPECT_LE(panel.size().height(), 236) << name.toStdString();
    }
}

TEST_F(ResourcesTest, FontsStandInForThoseThatCannotBeShipped) {
    EXPECT_EQ(QFontInfo(QFont("Arial", 8)).family(), "Liberation Sans");
    EXPECT_EQ(QFontInfo(QFont("Helvetica", 8, QFont::Bold)).family(), "Liberation Sans");
    QFont dots("standard 07_57", 6);
    ASSERT_EQ(QFontInfo(dots).family(), "standard 07_57");
    EXPECT_TRUE(QFontMetrics(dots).inFont('A'));
    EXPECT_GT(QFontMetrics(dots).horizontalAdvance("WWW"), QFontMetrics(dots).horizontalAdvance("iii"));
}
