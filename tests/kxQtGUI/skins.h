// Looks of the product's controls, as its forms set them.
#pragma once

#include <QWidget>
#include <utility>
#include <vector>

using Skin = std::vector<std::pair<const char*, const char*>>;  // property, layer without its header

inline void applySkin(QWidget& widget, const Skin& skin) {
    for (const auto& [property, layer] : skin) widget.setProperty(property, QString("#OBJECT#RenderData:") + layer);
}

inline const Skin smallDial{
    {"renderData",
     "pixmapAnimation[QString]=png/SmallZelkDial/smalldial0000.png;pixmapOffset[QPoint]=-2 0;"
     "pixmapAlignment[Alignment]=TopCenter;"},
    {"render2Data", "pixmapAnimation[QString]=png/AutoLED/AutoLEDsmall00.png;pixmapAlignment[Alignment]=BottomRight;"},
    {"render7Data",
     "pixmapAnimation[QString]=png/SmallZelkDial/smalldial_corona.png;pixmapOffset[QPoint]=-1 0;"
     "pixmapAlignment[Alignment]=TopCenter;textOffset[QPoint]=1 0;"}};
inline const Skin softDial{
    {"renderData",
     "pixmapAnimation[QString]=png/TFTDialsBlue/softdial0000.png;pixmapOffset[QPoint]=0 -2;"
     "pixmapAlignment[Alignment]=TopCenter;"},
    {"render2Data", "pixmapAnimation[QString]=png/AutoLED/AutoLEDsmall00.png;pixmapAlignment[Alignment]=BottomRight;"},
    {"render7Data", "pixmapAnimation[QString]=png/TFTDialsBlue/softdial_coronaFull.png;pixmapOffset[QPoint]=0 -2;"}};
inline const Skin fader{
    {"renderData", "pixmapAnimation[QString]=png/EditorFaderHor/fader0000.png;pixmapOffset[QPoint]=2 5;"},
    {"render2Data",
     "pixmapAnimation[QString]=png/EditorFaderHor/faderAuto0000.png;pixmapOffset[QPoint]=1 3;"
     "bumpLeft[int]=2;bumpTop[int]=2;bumpRight[int]=2;bumpBottom[int]=2;bumpShrink[QSize]=2 4;"
     "bumpClipMode[int]=1;"},
    {"render3Data",
     "pixmapAnimation[QString]=png/EditorFaderHor/EditorFaderCorona.png;pixmapOffset[QPoint]=0 -7;"
     "pixmapAlignment[Alignment]=TopCenter;"},
    {"render8Data", "pixmapAnimation[QString]=png/EditorFaderHor/SoftFaderBackground.png;pixmapOffset[QPoint]=0 3;"}};
inline const Skin panFader = [] {
    Skin skin = fader;
    skin[0].second = "pixmapAnimation[QString]=png/EditorFaderHorPan/faderHorPan0000.png;pixmapOffset[QPoint]=2 5;";
    return skin;
}();
