// Presets: a file holds the state of the instance and, for the host, the values of most parameters.
#include <QtCore/QDir>
#include <QtCore/QRandomGenerator>
#include <cmath>

#include "editor/PluginSettings.h"
#include "editor/ZelkController.h"
#include "editor/prompts.h"
#include "framework/keyedData.h"
#include "platform/os/desktop.h"
#include "plugin/CFenwrightPlugin.h"
#include "synth/dataKeys.h"
#include "synth/parameters.h"

using namespace ZelkRootData;
using namespace Zov::Spectral;

namespace {

constexpr int product = fourCharCode("Zelk"), stateChunk = fourCharCode("Kxlm"),
              turnedStateChunk = fourCharCode("mlxK");
const QString ending = ".tfx";

// Nearest of a list of `steps` + 1, in a list that has become longer.
float moveStep(float value, int steps, double stepInNewList) {
    return static_cast<float>(static_cast<int>(value * static_cast<float>(steps) + 0.5f) * stepInNewList);
}

// Presets of the two older generations had shorter lists, and macros in the place of the morph's values.
void migrate(std::vector<float>& values, int generation, kxDSP& root) {
    if (generation < 1 || generation > 2 || values.size() <= AutoMorphMode) return;
    for (int slot = 0; slot < slotCount; ++slot) {
        float& source = values[slotParameter(slot, ModSrc1 + 2)];
        source = moveStep(source, 4, 0.2);
    }
    values[AutoMorphMode] = moveStep(values[AutoMorphMode], 3, 0.25);
    if (values[AutoMorphOn] > 0.5f)
        std::fill_n(values.begin() + EasySpectralStyle, EasyWave2Morph - EasySpectralStyle, 0.5f);
    for (int macro = 0; macro < macroCount; ++macro) {
        float& value = values[EasySpectralStyle + macro];
        const bool isNewer = EasySpectralStyle + macro >= EasyWave2Morph;
        root.setParameter(MorphSpectralStyle + macro, isNewer && generation == 2 ? 0.5f : value);
        value = 0.5f;
    }
    if (generation == 1) values[RealNoiseLevel] = 0.6f;
}

}  // namespace

void ZelkController::savePatch() {
    browser_.rescan();
    const QString current = browser_.currentItemPath(), folder = browser_.presetFolder();
    const QPointer<ZelkController> alive = this;  // the instance may go while a dialog is open
    QString file;
    if (Os::pressedModifiers() & Qt::ShiftModifier && browser_.isCurrentItemCertain() && QFileInfo::exists(current)) {
        if (Prompts::mayOverwrite(editor_)) file = current;
    } else {
        file = Prompts::saveFile(editor_, tr("Save Setting"), folder + QFileInfo(current).fileName(),
                                 tr("Settings (*.tfx)"), ending);
    }
    if (!alive || file.isEmpty()) return;

    const QString before = text(PresetPath);
    const QString name = browser_.nameToKeep(file, true);
    send(PresetPath, name);  // it is part of the state
    if (PluginSettings::value("PresetName2WaveName").value_or("").contains('1'))
        send(RenameWavePaths, name.section('/', -1) + ".wav");
    if (!writePreset(file)) {
        send(PresetPath, before);
        Prompts::warn(editor_, tr("Save Setting"), tr("The file could not be written:\n%1").arg(file));
        return;
    }
    browser_.rescan();
    send(DataKey::PresetLoaded);
}

bool ZelkController::writePreset(const QString& file) {
    zovTfxData preset;
    preset.chunks[stateChunk] = plugin_.getChunk(DataKey::State);
    for (int i = 0; i < presetParameterCount; ++i) preset.controls.push_back(root_.getParameter(i));
    return zovTfxWriter(product).write(preset, file);
}

void ZelkController::loadItem(int, QString path, int) {
    const bool isUnreadable = !loadPreset(path) && !plugin_.isIncompatibleSettings();  // which has its own alert
    unreadablePreset_ = isUnreadable ? path : QString();
}

void ZelkController::stepPreset(int direction) {
    int tries = 0;
    do {
        if (direction > 0)
            browser_.nextPatch(0, 1);
        else
            browser_.previousPatch(0, 1);
    } while (!unreadablePreset_.isEmpty() && ++tries < browser_.itemCount());
}

bool ZelkController::loadPreset(const QString& path) {
    const QString file = browser_.findItemPath(path);
    auto preset = zovTfxReader(product).read(file);
    if (!preset || !preset->complete ||
        (preset->controls.empty() && !preset->chunks.contains(stateChunk) &&
         !preset->chunks.contains(turnedStateChunk)))
        return false;
    {
        const Loading loading(root_);
        int generation = 0;
        if (!applyState(*preset, generation)) return false;
        migrate(preset->controls, generation, root_);
        for (std::size_t i = 0; i < preset->controls.size(); ++i)
            root_.setParameter(static_cast<int>(i), preset->controls[i]);
        plugin_.router()->resendAllParameters();
        if (!randomizing_) send(PresetPath, browser_.nameToKeep(file, false));
    }
    send(DataKey::PresetLoaded);
    plugin_.router()->activateCompareLight();
    return true;
}

bool ZelkController::applyState(const zovTfxData& preset, int& generation) {
    for (const int id : {stateChunk, turnedStateChunk}) {
        const auto state = preset.chunks.find(id);
        if (state == preset.chunks.end()) continue;
        send(PresetFollows);
        const auto& bytes = state->second;
        if (!plugin_.setChunk(DataKey::State, bytes.data(), static_cast<int>(bytes.size())) ||
            plugin_.isIncompatibleSettings())
            return false;
        generation = number(DataKey::PresetGeneration, 0);
    }
    return true;
}

void ZelkController::fixItem(QString path) {
    const QString file = browser_.findItemPath(path);
    const QString fixed = QString(file).replace("/Zelk", "/ZelkFixed");
    if (fixed == file || !loadPreset(path)) return;
    send(PresetPath, path);
    if (!QDir().mkpath(QFileInfo(fixed).path()) || !writePreset(fixed))
        Prompts::warn(editor_, tr("Save Setting"), tr("The file could not be written:\n%1").arg(fixed));
}

void ZelkController::randomize() {
    randomizing_ = true;
    send(AnnounceRandomize);
    if (!(Os::pressedModifiers() & Qt::ShiftModifier) && browser_.itemCount() > 0) {
        const QString name = text(PresetPath);  // the loaded state brings its own
        browser_.loadPatchByIndex(QRandomGenerator::global()->bounded(browser_.itemCount()));
        send(PresetPath, name);
        browser_.setCurrentItem(0, name);
    }
    send(Randomize);
    randomizing_ = false;
}
