// Draws the skin: writes every picture, and a resource list for each block of them, into a folder.
// Usage: draw_skin FOLDER FONTS
#include <QBuffer>
#include <QDir>
#include <QFontDatabase>
#include <QGuiApplication>
#include <cstdio>

#include "resources/skin/PixelFont.h"
#include "resources/skin/Skin.h"

namespace {

bool write(const QString& path, const QByteArray& bytes) {
    QFile file(path);
    return file.open(QIODevice::WriteOnly) && file.write(bytes) == bytes.size();
}

// A resource file under construction: puts files into FOLDER/block and lists them in FOLDER/block.qrc.
class Block {
public:
    Block(const QDir& folder, const char* name) : folder(folder), name(name) {}

    void add(const QString& alias, const QByteArray& bytes) {
        const QString path = folder.filePath(name + "/" + alias);
        good = good && QFileInfo(path).dir().mkpath(".") && write(path, bytes);
        list += QString("<file alias=\"%1\">%2/%1</file>\n").arg(alias, name);
    }

    void add(const QString& root, std::span<const skin::Picture> pictures) {
        for (const skin::Picture& picture : pictures) {
            for (int frame = 0; frame < picture.frames; ++frame) {
                QBuffer png;
                picture.render(frame).save(&png, "PNG");
                add(root + picture.fileName(frame), png.data());
            }
        }
    }

    bool finish() {
        return good && write(folder.filePath(name + ".qrc"),
                             ("<RCC>\n<qresource prefix=\"/\">\n" + list + "</qresource>\n</RCC>\n").toUtf8());
    }

private:
    const QDir folder;
    const QString name;
    QString list;
    bool good = true;
};

}  // namespace

int main(int argc, char** argv) {
    QGuiApplication application(argc, argv);
    if (argc != 3) return std::fputs("usage: draw_skin FOLDER FONTS\n", stderr), 2;
    QDir folder(argv[1]);
    const QDir fonts(argv[2]);
    QFontDatabase::addApplicationFont(fonts.filePath("LiberationSans-Regular.ttf"));

    // A picture left over from an earlier table would lengthen its sequence.
    bool good = folder.removeRecursively() && folder.mkpath(".");
    Block skin(folder, "skin"), family(folder, "family"), family2(folder, "family2"), others(folder, "drawn");
    skin.add("png/", skin::pictures());
    family.add("png/", skin::familyPictures().first(4));
    family2.add("png/", skin::familyPictures());
    others.add("ui/png/Mousepointer/", skin::pointers());
    others.add("fonts/stan0757.ttf", skin::pixelFont("standard 07_57"));
    for (Block* block : {&skin, &family, &family2, &others}) good = good && block->finish();
    if (!good) std::fprintf(stderr, "draw_skin: cannot write into %s\n", argv[1]);
    return good ? 0 : 1;
}
