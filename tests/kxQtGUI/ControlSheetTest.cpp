// The controls in the product's own skin, measured. With PICTURES set to a folder the sheet is saved there.
#include <gtest/gtest.h>

#include <cmath>

#include "kxQtGUI/kxComboBox.h"
#include "kxQtGUI/kxFader.h"
#include "kxQtGUI/kxPoti.h"
#include "kxQtGUI/kxPushButton.h"
#include "resources/Resources.h"
#include "tests/kxQtGUI/pictures.h"
#include "tests/kxQtGUI/skins.h"

namespace {

class ControlSheet : public testing::Test {
protected:
    void SetUp() override {
        registerResources();
        loadFonts();
        addPicture("t/sheet.png", plainImage(420, 300, 0xff282b30));
        sheet.resize(420, 300);
        sheet.setProperty("renderData", "#OBJECT#RenderData:pixmapAnimation[QString]=t/sheet.png;");
        sheet.show();
    }
    void TearDown() override {
        const char* folder = std::getenv("PICTURES");
        if (!folder) return;
        const auto* test = testing::UnitTest::GetInstance()->current_test_info();
        sheet.grab().toImage().scaled(1260, 900).save(QString("%1/sheet%2.png").arg(folder, test->name()));
    }

    template <typename Control>
    Control& add(const Skin& skin, int x, int y, int width, int height) {
        auto* control = new Control(&sheet);
        control->setGeometry(x, y, width, height);
        control->show();
        applySkin(*control, skin);
        return *control;
    }
    static QImage shot(QWidget& control) { return control.grab().toImage().convertToFormat(QImage::Format_RGB32); }

    kxFrame sheet;
};

// How much two pictures of a control differ in each column or row.
std::vector<int> differences(const QImage& a, const QImage& b, bool columns) {
    std::vector<int> sums(columns ? a.width() : a.height());
    for (int y = 0; y < a.height(); ++y)
        for (int x = 0; x < a.width(); ++x) {
            const QColor p = a.pixelColor(x, y), q = b.pixelColor(x, y);
            sums[columns ? x : y] +=
                std::abs(p.red() - q.red()) + std::abs(p.green() - q.green()) + std::abs(p.blue() - q.blue());
        }
    return sums;
}

}  // namespace

TEST_F(ControlSheet, Faders) {
    // One more picture for each pixel of the bar.
    const struct {
        const Skin& skin;
        std::vector<std::pair<double, int>> lengths;
    } cases[] = {{fader, {{0, 0}, {0.5, 23}, {1, 45}}}, {panFader, {{0, 23}, {0.5, 1}, {1, 23}}}};
    int row = 10;
    for (const auto& [skin, lengths] : cases) {
        int column = 10;
        for (const auto& [value, length] : lengths) {
            kxFader& control = add<kxFader>(skin, column, row, 49, 15);
            control.setFaderMode(kxMeter::AnimatedFader);
            control.setHorizontal(true);
            control.setAutomationLayer(2);
            control.setValue(value);
            const QImage image = shot(control);
            int lit = 0;
            for (int x = 0; x < image.width(); ++x) lit += image.pixelColor(x, 8).blue() > 120;
            EXPECT_NEAR(lit, length, 1) << value;
            column += 60;
        }
        row += 25;
    }

    // The marker of the modulated value, and the automation's frame.
    kxFader& modulated = add<kxFader>(fader, 10, row, 49, 15);
    modulated.setFaderMode(kxMeter::AnimatedFader);
    modulated.setHorizontal(true);
    modulated.setBeginHandleOffset(4);
    modulated.setEndHandleOffset(3);
    modulated.setCoronaLayer(3);
    modulated.setAutomationLayer(2);
    const QImage plain = shot(modulated);
    modulated.setValueOffset(0.5);
    EXPECT_EQ(shot(modulated), plain);
    modulated.setEnableOffsetCorona(true);
    const auto marker = differences(shot(modulated), plain, true);
    EXPECT_NEAR(std::max_element(marker.begin(), marker.end()) - marker.begin(), 25, 2);
    for (int state = 0; state < 4; ++state) {
        kxFader& control = add<kxFader>(fader, 70 + 60 * state, row, 49, 15);
        control.setAutomationLayer(2);
        control.setAutomation(state);
        const auto columns = differences(shot(control), plain, true);
        EXPECT_GT(columns[1] + columns[47], 100) << "around the whole fader";
    }
}

TEST_F(ControlSheet, Knobs) {
    int row = 10;
    for (const auto& [skin, width, height] : {std::tuple{&smallDial, 34, 32}, {&softDial, 43, 41}}) {
        const auto make = [&, width = width, height = height, skin = skin](int column, double value) -> kxPoti& {
            kxPoti& knob = add<kxPoti>(*skin, column, row, width, height);
            knob.setMinAngle(35);
            knob.setMaxAngle(325);
            knob.setAutomationLayer(2);
            knob.setMorphDisableLayer(2);
            knob.setCoronaLayer(7);
            knob.setValue(value);
            return knob;
        };
        const QImage low = shot(make(10, 0)), middle = shot(make(60, 0.5)), high = shot(make(110, 1));
        EXPECT_NE(low, middle);
        EXPECT_NE(middle, high);
        // Straight up: the picture is the same on both sides of the knob's middle, the lowest and highest are mirrored.
        const auto centre = [](const QImage& a, const QImage& b, bool columns) {
            const auto changes = differences(a, b, columns);
            double sum = 0, weighed = 0;
            for (std::size_t i = 0; i < changes.size(); ++i) {
                sum += changes[i];
                weighed += changes[i] * double(i);
            }
            return weighed / sum;
        };
        const double axis = centre(low, high, true);

        kxPoti& modulated = make(160, 0.5);
        modulated.setEnableOffsetCorona(true);
        EXPECT_EQ(shot(modulated), middle) << "no offset, no arc";
        modulated.setValueOffset(0.5);
        const QImage up = shot(modulated);
        modulated.setValueOffset(-0.5);
        const QImage down = shot(modulated);
        modulated.setValueOffset(0.3);
        EXPECT_GT(centre(up, middle, true), axis + 3) << "to the right";
        EXPECT_LT(centre(down, middle, true), axis - 3);
        EXPECT_NEAR(centre(up, down, true), axis, 1) << "ring and knob have one centre";
        for (int state = 0; state < 4; ++state) make(210 + 50 * state, 0.25 * state).setAutomation(state);
        row += 60;
    }
}

TEST_F(ControlSheet, Boxes) {
    const Skin box{
        {"renderData",
         "text[QString]=%s;textOffset[QPoint]=-2 0;textAlignment[Alignment]=Center;textColor[QColor]=0xff52bbff;"},
        {"render3Data", "pixmapAnimation[QString]=png/comboBox.png;bumpLeft[int]=5;bumpRight[int]=12;"}};
    QImage arrows[2];
    for (const int width : {40, 82}) {
        kxComboBox& control = add<kxComboBox>(box, 10, width, width, 18);
        arrows[width > 40] = shot(control).copy(width - 11, 0, 10, 18);
        control.addItem("Off");
        const QImage named = shot(control);
        int text = 0;
        for (int x = 0; x < width - 12; ++x)
            for (int y = 0; y < 18; ++y) text += named.pixelColor(x, y).blue() > 180;
        EXPECT_GT(text, 10);
    }
    EXPECT_EQ(arrows[0], arrows[1]) << "not stretched";
}

TEST_F(ControlSheet, Buttons) {
    const Skin morph{{"renderOffData",
                      "pixmapAnimation[QString]=png/Buttons/MorphOff.png;pixmapAlignment[Alignment]=Center;"
                      "text[QString]=MORPH;textOffset[QPoint]=1 0;textAlignment[Alignment]=Center;"
                      "textColor[QColor]=0xff4b4b4b;"},
                     {"renderOnData",
                      "pixmapAnimation[QString]=png/Buttons/MorphOn.png;pixmapAlignment[Alignment]=Center;"
                      "text[QString]=MORPH;textOffset[QPoint]=1 0;textAlignment[Alignment]=Center;"
                      "textColor[QColor]=0xff52b8ff;"}};
    kxPushButton& button = add<kxPushButton>(morph, 10, 10, 60, 24);
    kxPushButton& neighbour = add<kxPushButton>(morph, 40, 10, 60, 24);  // lies over the first one
    button.setCheckable(true);
    const QImage off = shot(button), besides = shot(neighbour);
    button.setValue(1);
    const QImage on = shot(button);
    EXPECT_NE(off, on);
    EXPECT_NE(shot(neighbour), besides) << "shows the state of what lies below it";
    button.setEnabled(false);
    EXPECT_NE(shot(button), on);
    kxPushButton &pressed = add<kxPushButton>(morph, 10, 50, 60, 24),
                 &checked = add<kxPushButton>(morph, 10, 90, 60, 24);
    pressed.setDown(true);
    checked.setCheckable(true);
    checked.setValue(1);
    EXPECT_EQ(shot(pressed), shot(checked));
}
