#include "resources/skin/Skin.h"

#include "resources/skin/Drawings.h"

namespace skin {
namespace {

constexpr Borders none{};
constexpr Borders all(int width) {
    return {width, width, width, width};
}

constexpr Picture skinPictures[] = {
    // Knobs: centres and radii fit their widgets, so that a knob, its ring and its light meet on one pixel.
    {"SmallZelkDial/smalldial0000", 65, 32, 32, Shaped, smallKnob},
    {"SmallZelkDial/smalldial_corona", 1, 31, 32, Shaped, smallCorona},
    {"TFTDialsBlue/softdial0000", 65, 43, 43, Shaped, largeKnob},
    {"TFTDialsBlue/softdial_coronaFull", 1, 43, 43, Shaped, largeCorona},
    {"BigPipolarDial/softdialbipolar0000", 65, 43, 43, Shaped, twoSidedKnob},
    {"Setup/setup_dial/SetUpDialCorona0000", 65, 71, 73, Shaped, setupKnob},
    {"Setup/setup_dial/BehindSetupDial", 1, 55, 51, Shaped, setupKnobPlate},
    {"AutoLED/AutoLEDsmall00", 4, 5, 5, Shaped, automationLed},

    // Faders
    {"EditorFaderHor/fader0000", 46, 45, 8, Shaped, fader},
    {"EditorFaderHorPan/faderHorPan0000", 45, 45, 8, Shaped, twoSidedFader},
    {"EditorFaderHor/faderAuto0000", 4, 8, 8, Shaped, automationFrame, Off, all(2)},
    {"EditorFaderHor/EditorFaderCorona", 1, 5, 5, Shaped, faderMark},
    {"EditorFaderHor/SoftFaderBackground", 1, 49, 12, Opaque, faderTrough},
    {"EditorFaderHor/FaderBack", 1, 49, 13, Opaque, modulePanelTrough},

    // Menus and text fields
    {"comboBox", 1, 24, 18, Shaped, menuDisplay, Off, {5, -1, 12, -1}},
    {"comboBoxTitle", 1, 24, 16, Shaped, empty, Off, {8, -1, 8, -1}},  // the panel's strip and arrow show through
    {"comboPreset", 1, 64, 23, Shaped, menuDisplay, Off, {20, -1, 30, -1}},
    {"ValueDisplay", 1, 24, 15, Shaped, valueDisplay, Off, all(5)},
    {"rect", 1, 16, 16, Opaque, emptyPage, Off, all(5)},
    {"ToolTipDisplay", 1, 12, 12, Opaque, helpPanel, Off, all(3)},

    // Buttons
    {"Buttons/MorphOff", 1, 49, 23, Shaped, key, Off},
    {"Buttons/MorphOn", 1, 49, 23, Shaped, key, On},
    {"Buttons/EditOff", 1, 49, 23, Shaped, key, Off},
    {"Buttons/EditOn", 1, 49, 23, Shaped, key, On},
    {"Buttons/WaveOff", 1, 48, 23, Shaped, key, Off},
    {"Buttons/WaveOn", 1, 48, 23, Shaped, key, On},
    {"Buttons/WrenchOff", 1, 48, 23, Shaped, wrenchKey, Off},
    {"Buttons/WrenchOn", 1, 48, 23, Shaped, wrenchKey, On},
    {"Buttons/SaveOff", 1, 44, 23, Shaped, key, Off},
    {"Buttons/SaveOn", 1, 44, 23, Shaped, key, On},
    {"Buttons/PresetLeftOff", 1, 21, 23, Shaped, previousKey, Off},
    {"Buttons/PresetLeftOn", 1, 21, 23, Shaped, previousKey, On},
    {"Buttons/PresetRightOff", 1, 21, 23, Shaped, nextKey, Off},
    {"Buttons/PresetRightOn", 1, 21, 23, Shaped, nextKey, On},
    {"Buttons/RandonOff", 1, 74, 23, Shaped, randomKey, Off},
    {"Buttons/RandomOn", 1, 74, 23, Shaped, randomKey, On},
    {"Buttons/I_off", 1, 20, 18, Shaped, info, Off},
    {"Buttons/I_on", 1, 20, 18, Shaped, info, On},
    {"Buttons/I_small_off", 1, 14, 14, Shaped, info, Off},
    {"Buttons/I_small_on", 1, 14, 14, Shaped, info, On},
    {"Buttons/InfoSmall_off", 1, 11, 11, Shaped, info, Off},
    {"Buttons/InfoSmall_on", 1, 11, 11, Shaped, info, On},
    {"Buttons/ButtonOff", 1, 17, 17, Shaped, lamp, Off},
    {"Buttons/ButtonOn", 1, 17, 17, Shaped, lamp, On},
    {"Buttons/ApplyOff", 1, 23, 11, Shaped, lamp, Off},
    {"Buttons/ApplyOn", 1, 23, 11, Shaped, lamp, On},
    {"Buttons/A_off", 1, 21, 21, Shaped, cornerKey, Off},
    {"Buttons/A_on", 1, 21, 21, Shaped, cornerKey, On},
    {"Buttons/A_act", 1, 21, 21, Shaped, cornerKey, Stored},
    {"Buttons/B_off", 1, 21, 21, Shaped, cornerKey, Off},
    {"Buttons/B_on", 1, 21, 21, Shaped, cornerKey, On},
    {"Buttons/B_act", 1, 21, 21, Shaped, cornerKey, Stored},
    {"Buttons/clearOff", 1, 54, 20, Shaped, key, Off},
    {"Buttons/clearOn", 1, 54, 20, Shaped, key, On},
    {"Buttons/Apply_off", 1, 59, 16, Shaped, key, Off},
    {"Buttons/Apply_on", 1, 59, 16, Shaped, key, On},
    {"Buttons/RedFrame", 1, 12, 12, Shaped, assignFrame, Off, all(3)},
    {"LEDpeak/peakLED_off", 1, 11, 11, Shaped, limiterLed, Off},
    {"LEDpeak/peakLED_on", 1, 11, 11, Shaped, limiterLed, On},

    // Wave files
    {"WaveEdit/WaveName", 1, 24, 15, Opaque, waveName, Off, {5, -1, 12, -1}},
    {"WaveEdit/FolderOff", 1, 16, 15, Opaque, folderFileKey, Off},
    {"WaveEdit/FolderOn", 1, 16, 15, Opaque, folderFileKey, On},
    {"WaveEdit/ClearOff", 1, 16, 15, Opaque, crossFileKey, Off},
    {"WaveEdit/ClearOn", 1, 16, 15, Opaque, crossFileKey, On},
    {"WaveEdit/LeftOff", 1, 16, 15, Opaque, previousFileKey, Off},
    {"WaveEdit/LeftOn", 1, 16, 15, Opaque, previousFileKey, On},
    {"WaveEdit/LeftInactive", 1, 16, 15, Opaque, previousFileKey, Unusable},
    {"WaveEdit/RightOff", 1, 16, 15, Opaque, nextFileKey, Off},
    {"WaveEdit/RightOn", 1, 16, 15, Opaque, nextFileKey, On},
    {"WaveEdit/RightInactive", 1, 16, 15, Opaque, nextFileKey, Unusable},

    // Setup page
    {"PageSwitch/SetupXOff", 1, 20, 20, Shaped, closeKey, Off},
    {"PageSwitch/SetupXOn", 1, 20, 20, Shaped, closeKey, On},
    {"PageSwitch/SetupX", 1, 20, 20, Shaped, closeKey, Off},
    {"Setup/SetupDropDownMenu", 1, 65, 21, Shaped, menuDisplay, Off, {15, -1, 15, -1}},
    {"Setup/SetupPageButtonOff", 1, 32, 24, Shaped, dialogKey, Off, {10, -1, 10, -1}},
    {"Setup/SetupPageButtonOn", 1, 32, 24, Shaped, dialogKey, On, {10, -1, 10, -1}},
    {"Setup/ZelkSetupBackground", 1, 606, 221, Shaped, setupPanel},

    // Displays, envelopes and the morph field
    {"DisplayElements", 1, 1000, 47, Cut, moduleSheet},
    {"DisplayElementsWave2", 1, 1000, 78, Cut, waveSheet},
    {"DisplayMainElements", 1, 64, 372, Cut, mainSheet},
    {"EnvRect", 1, 7, 7, Shaped, envelopeHandle},
    {"FakeRect", 1, 7, 7, Shaped, empty},
    {"EnvRect00", 5, 11, 11, Shaped, envelopeRing},
    {"DotAni/Dot0000", 8, 24, 24, Shaped, morphMarker},

    // Pages
    {"ZelkBack", 1, 1175, 51, Opaque, header},
    {"EasyPage", 1, 1175, 534, Opaque, morphPage},
    {"MainPage", 1, 1175, 534, Opaque, editPage},
    {"WavePage", 1, 1175, 352, Opaque, wavePage},
    {"moduleActive", 1, 165, 211, Opaque, modulePanel, On},
    {"moduleInActive", 1, 165, 211, Opaque, modulePanel, Off},
    {"moduleActiveBottom", 1, 165, 211, Opaque, modulePanel, On},
    {"moduleInActiveBottom", 1, 165, 211, Opaque, modulePanel, Off},
    {"WavePageHint", 1, 108, 54, Shaped, wavePageHint},
};

constexpr Picture dialogPictures[] = {
    {"DialogBackground", 1, 64, 64, Shaped, dialogPanel, Off, all(27)},
    {"SmallDialogBackground", 1, 64, 64, Shaped, dialogPanel, Off, all(27)},
    {"SetupPageButtonOff", 1, 100, 25, Shaped, dialogKey, Off},
    {"SetupPageButtonOn", 1, 100, 25, Shaped, dialogKey, On},
    // Only in the second of the family's two blocks
    {"FooterBg", 1, 64, 24, Opaque, emptyPage, Off, all(5)},
    {"Logo", 1, 96, 24, Shaped, logo},
    {"LogoSmall", 1, 48, 12, Shaped, logo},
};

constexpr Picture mousePointers[] = {
    {"mpArrow", 1, 24, 24, Shaped, arrowPointer},
    {"mpMoveVer", 1, 17, 17, Shaped, upDownPointer},
};

constexpr int fineness = 4;  // pictures are painted this much larger and then reduced

// The average of each square of fineness x fineness pixels.
QImage reduce(const QImage& large) {
    constexpr unsigned unit = fineness * fineness * 257;  // a 16-bit channel is 257 times an 8-bit one
    QImage small(large.size() / fineness, QImage::Format_ARGB32_Premultiplied);
    for (int y = 0; y < small.height(); ++y) {
        auto* pixel = reinterpret_cast<QRgb*>(small.scanLine(y));
        for (int x = 0; x < small.width(); ++x) {
            unsigned sum[4] = {unit / 2, unit / 2, unit / 2, unit / 2};
            for (int row = 0; row < fineness; ++row) {
                auto* source = reinterpret_cast<const quint16*>(large.constScanLine(y * fineness + row));
                for (int i = 0; i < 4 * fineness; ++i) sum[i % 4] += source[4 * fineness * x + i];
            }
            pixel[x] = qRgba(sum[0] / unit, sum[1] / unit, sum[2] / unit, sum[3] / unit);
        }
    }
    return small;
}

}  // namespace

QString Picture::fileName(int frame) const {
    QString text = name;
    if (frames > 1) {
        const int digits = text.size() - text.lastIndexOf(QRegExp("[^0]")) - 1;
        text = text.chopped(digits) + QString::number(frame).rightJustified(digits, '0');
    }
    return text + ".png";
}

QImage Picture::render(int frame) const {
    // 16 bits a channel: faint light would show steps of false colour with 8.
    QImage large(width * fineness, height * fineness, QImage::Format_RGBA64_Premultiplied);
    large.fill(0);
    {
        Canvas canvas(&large, QRectF(0, 0, width, height), state, frame, frames - 1);
        canvas.scale(fineness, fineness);
        canvas.setRenderHint(QPainter::Antialiasing);
        draw(canvas);
    }
    return reduce(large).convertToFormat(QImage::Format_ARGB32);
}

std::span<const Picture> pictures() {
    return skinPictures;
}
std::span<const Picture> familyPictures() {
    return dialogPictures;
}
std::span<const Picture> pointers() {
    return mousePointers;
}

}  // namespace skin
