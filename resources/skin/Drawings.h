// What the pictures show, by the kind of control that they belong to.
#pragma once

#include "resources/skin/Skin.h"

namespace skin {

void smallKnob(Canvas&);
void largeKnob(Canvas&);
void twoSidedKnob(Canvas&);
void setupKnob(Canvas&);
void setupKnobPlate(Canvas&);
void smallCorona(Canvas&);
void largeCorona(Canvas&);
void fader(Canvas&);
void twoSidedFader(Canvas&);
void faderMark(Canvas&);
void faderTrough(Canvas&);
void modulePanelTrough(Canvas&);
void automationLed(Canvas&);
void automationFrame(Canvas&);

void key(Canvas&);
void wrenchKey(Canvas&);
void previousKey(Canvas&);
void nextKey(Canvas&);
void randomKey(Canvas&);
void cornerKey(Canvas&);
void dialogKey(Canvas&);
void closeKey(Canvas&);
void folderFileKey(Canvas&);
void crossFileKey(Canvas&);
void previousFileKey(Canvas&);
void nextFileKey(Canvas&);
void info(Canvas&);
void lamp(Canvas&);
void limiterLed(Canvas&);
void assignFrame(Canvas&);

void valueDisplay(Canvas&);
void menuDisplay(Canvas&);
void waveName(Canvas&);
void moduleSheet(Canvas&);
void waveSheet(Canvas&);
void mainSheet(Canvas&);
void envelopeHandle(Canvas&);
void envelopeRing(Canvas&);
void morphMarker(Canvas&);
void empty(Canvas&);
void arrowPointer(Canvas&);
void upDownPointer(Canvas&);

void header(Canvas&);
void morphPage(Canvas&);
void editPage(Canvas&);
void wavePage(Canvas&);
void emptyPage(Canvas&);
void modulePanel(Canvas&);
void wavePageHint(Canvas&);
void helpPanel(Canvas&);
void setupPanel(Canvas&);
void dialogPanel(Canvas&);
void logo(Canvas&);

// An "i" in a disc, in the middle of `area`.
void infoSign(QPainter&, const QRectF& area, bool on);

}  // namespace skin
