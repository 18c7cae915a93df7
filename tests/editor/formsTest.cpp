// The eight forms on the real widget classes.
#include <gtest/gtest.h>

#include <QtCore/QFile>
#include <QtCore/QTextStream>

#include "editor/forms/ui_EasyPage.h"
#include "editor/forms/ui_MainFrame.h"
#include "editor/forms/ui_MainPage.h"
#include "editor/forms/ui_MissingContent.h"
#include "editor/forms/ui_Module.h"
#include "editor/forms/ui_SetupPage.h"
#include "editor/forms/ui_WavePage.h"
#include "editor/forms/ui_Zelk.h"
#include "kxQtGUI/kxApplication.h"

namespace {

struct FormsTest : testing::Test {
    int count = 0;
    kxApplication application{count, nullptr};
};

// A line for each widget that the form names, in stacking order; Qt's own parts of menus and texts have no such name.
void describe(const QWidget& widget, int depth, QTextStream& list) {
    const auto text = [&](const char* property) { return widget.property(property).toString().replace('\n', "\\n"); };
    const QRect place = widget.geometry();
    list << QString(2 * depth, ' ') << widget.metaObject()->className() << ' ' << widget.objectName() << ' '
         << place.x() << ',' << place.y() << ' ' << place.width() << 'x' << place.height();
    for (const char* property : {"target", "text", "toolTip"})
        if (!text(property).isEmpty()) list << ' ' << property << "=\"" << text(property) << '"';
    list << '\n';
    for (const QByteArray& name : widget.dynamicPropertyNames())
        EXPECT_TRUE(name == "target" || name.startsWith("_q_"))
            << widget.objectName().toStdString() << " has no property " << name.toStdString();
    for (const QObject* child : widget.children())
        if (child->isWidgetType() && !child->objectName().isEmpty() && !child->objectName().startsWith("qt_"))
            describe(static_cast<const QWidget&>(*child), depth + 1, list);
}

template <class Form>
QString describe() {
    kxFrame root;
    Form form;
    form.setupUi(&root);
    QString first, second;
    QTextStream list(&first), again(&second);
    describe(root, 0, list);
    form.retranslateUi(&root);
    describe(root, 0, again);
    EXPECT_EQ(first, second) << "texts and bindings that can't be set twice";
    return first;
}

}  // namespace

// Qt Designer rewrites whole files: the list shows what has really changed. UPDATE=1 writes it anew.
TEST_F(FormsTest, BuildWhatIsListed) {
    const QString built = describe<Ui_MainFrame>() + describe<Ui_Zelk>() + describe<Ui_EasyPage>() +
                          describe<Ui_MainPage>() + describe<Ui_Module>() + describe<Ui_WavePage>() +
                          describe<Ui_SetupPage>() + describe<Ui_MissingContent>();
    QFile file("tests/editor/forms.txt");
    if (std::getenv("UPDATE")) {
        ASSERT_TRUE(file.open(QIODevice::WriteOnly));
        file.write(built.toUtf8());
        return;
    }
    ASSERT_TRUE(file.open(QIODevice::ReadOnly));
    const QStringList listed = QString::fromUtf8(file.readAll()).split('\n'), found = built.split('\n');
    EXPECT_EQ(listed.size(), found.size());
    for (int i = 0; i < std::min(listed.size(), found.size()); ++i)
        ASSERT_EQ(found[i].toStdString(), listed[i].toStdString()) << "line " << i + 1;
}
