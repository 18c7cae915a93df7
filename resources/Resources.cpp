#include "resources/Resources.h"

#include <QtGui/QFont>
#include <QtGui/QFontDatabase>

void registerResources() {
    Q_INIT_RESOURCE(product);
    Q_INIT_RESOURCE(skin);
    Q_INIT_RESOURCE(family);
    Q_INIT_RESOURCE(family2);
    Q_INIT_RESOURCE(fonts);
}

void loadFonts() {
    for (const char* file : {"stan0757", "LiberationSans-Regular", "LiberationSans-Bold"})
        QFontDatabase::addApplicationFont(QString(":/fonts/%1.ttf").arg(file));
    for (const char* family :
         {"Arial", "Helvetica", "uni 05_53", "varnet0853cyr", "Myriad Condensed Web", "Courier New"})
        QFont::insertSubstitution(family, "Liberation Sans");
}
