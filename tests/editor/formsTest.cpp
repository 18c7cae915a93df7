// The eight forms on the real widget classes.
#include <gtest/gtest.h>

#include <QRegularExpression>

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

struct forms : testing::Test {
    int count = 0;
    kxApplication application{count, nullptr};
};

template <class Form>
int widgetsOf() {
    kxFrame root;
    Form form;
    form.setupUi(&root);
    // Qt's own parts of a menu or text have no name or one that begins with "qt_".
    return root.findChildren<QWidget*>(QRegularExpression("^(?!qt_).")).size();
}

}  // namespace

TEST_F(forms, Build) {
    EXPECT_EQ(widgetsOf<Ui_Zelk>(), 34);
    EXPECT_EQ(widgetsOf<Ui_MainPage>(), 169);
    EXPECT_EQ(widgetsOf<Ui_EasyPage>(), 113);
    EXPECT_EQ(widgetsOf<Ui_WavePage>(), 77);
    EXPECT_EQ(widgetsOf<Ui_SetupPage>(), 13);
    EXPECT_EQ(widgetsOf<Ui_Module>(), 53);
    EXPECT_EQ(widgetsOf<Ui_MainFrame>(), 2);
    EXPECT_EQ(widgetsOf<Ui_MissingContent>(), 3);
}
