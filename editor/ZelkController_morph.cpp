// The morph field's corners, and files with the path through it.
#include <QtCore/QDir>

#include "editor/ZelkController.h"
#include "editor/prompts.h"
#include "framework/keyedData.h"
#include "platform/os/desktop.h"
#include "plugin/CFenwrightPlugin.h"
#include "plugin/saveFile.h"
#include "synth/Morph.h"
#include "synth/dataKeys.h"

using namespace ZelkRootData;
using namespace Zov::Spectral;

void ZelkController::selectMorphState(int corner) {
    const Qt::KeyboardModifiers held = Os::pressedModifiers();
    if (held & Qt::ShiftModifier)
        send(StoreCorner, corner);
    else if (held & Qt::AltModifier)
        send(ClearCorner, corner);
    if (held & Qt::AltModifier || root_.getParameter(AutoMorphOn) != 0) return;

    recallCorner(*plugin_.router(), corner);
}

void ZelkController::recallCorner(Router& router, int corner) {
    router.setWithoutAutomation(MorphStateX, cornerPlaces[corner].x);
    router.setWithoutAutomation(MorphStateY, cornerPlaces[corner].y);
    // Unlike a position, the block has its effect also when it is set once more.
    if (const auto block = ask<MorphBlock>(router, MorphBlockData)) tell(router, MorphBlockData, *block);
    router.activateCompareLight();
}

void ZelkController::showMorphDiscMenu(QWidget* button) {
    kxContextMenu* menu = newMenu("Morph Disc Menu");
    connect(menu->addAction("Save Points.."), &QAction::triggered, this, &ZelkController::saveMorphPoints);
    menu->addSeparator();
    for (const QFileInfo& file : QDir(morphFolder_).entryInfoList({"*.mrph"}, QDir::Files, QDir::Name))
        connect(menu->addAction(file.baseName()), &QAction::triggered, this,
                [=, this] { loadMorphPoints(file.filePath()); });
    popUp(menu, button);
}

void ZelkController::saveMorphPoints() {
    const QPointer<ZelkController> alive = this;
    const QString file =
        Prompts::saveFile(editor_, tr("Save Morph Points"), morphFolder_, tr("Morph Points (*.mrph)"), ".mrph");
    if (!alive || file.isEmpty()) return;
    const auto block = askBytes(root_, MorphBlockData);
    if (!block.empty() && !saveFile(file, QByteArray(block.data(), static_cast<int>(block.size()))))
        Prompts::warn(editor_, tr("Save Morph Points"), tr("The file could not be written:\n%1").arg(file));
}

// The corners belong to the sound and stay.
void ZelkController::loadMorphPoints(const QString& path) {
    constexpr int size = sizeof(MorphBlock), cornerBytes = offsetof(MorphBlock, x);
    QFile file(path);
    if (!file.open(QIODevice::ReadOnly)) return;
    QByteArray block = file.read(size);
    const auto current = askBytes(root_, MorphBlockData);
    if (current.size() != size || block.size() != size) return;
    block.replace(0, cornerBytes, current.data(), cornerBytes);
    root_.setData(MorphBlockData, block.constData(), size);
}
