// Audio files for the modules Wave and Double Wave.
#include <QtCore/QDir>

#include "editor/PluginSettings.h"
#include "editor/ZelkController.h"
#include "editor/prompts.h"
#include "plugin/CFenwrightPlugin.h"
#include "synth/dataKeys.h"

using namespace ZelkRootData;

namespace {

constexpr int pathKeys[] = {FirstWavePath, SecondWavePath, ThirdWavePath};
const QStringList endings{"*.wav", "*.aif", "*.aiff"};

}  // namespace

bool ZelkController::setWave(int slot, const QString& file) {
    {
        const Loading loading(root_);
        if (!send(ZelkRootData::LoadWave + slot, file)) return false;
    }
    plugin_.router()->activateCompareLight();
    return true;
}

void ZelkController::loadWave(int slot) {
    if (waveDialogOpen_) return;
    waveDialogOpen_ = true;
    QString folder = PluginSettings::value("Wave Path").value_or("");
    if (!QFileInfo::exists(folder)) folder = QDir::homePath();
    const QPointer<ZelkController> alive = this;
    const auto preview = [alive](const QString& file) {
        if (alive) alive->waveSelected(file);
    };
    const QString file =
        Prompts::openFile(editor_, tr("Load Wavefile"), folder, endings.join(' '), preview).replace('\\', '/');
    if (!alive) return;
    waveDialogOpen_ = false;
    send(Preview);  // silence
    if (file.isEmpty()) return;
    PluginSettings::setValue("Wave Path", QFileInfo(file).path());
    if (!setWave(slot, file))
        Prompts::warn(editor_, tr("Load Wavefile"), tr("The file could not be read, or is silent:\n%1").arg(file));
}

void ZelkController::stepWave(int slot, int direction) {
    const QFileInfo current(text(pathKeys[slot]));
    if (!current.isFile()) return;
    const QFileInfoList files = current.dir().entryInfoList(endings, QDir::Files, QDir::Name);
    int index = files.indexOf(current);
    if (index < 0 && direction < 0) index = 0;
    for (int tries = files.size(); tries > 0; --tries) {
        index = (index + direction + files.size()) % files.size();
        if (setWave(slot, files[index].absoluteFilePath())) return;
    }
}

void ZelkController::clearWave(int slot) {
    {
        const Loading loading(root_);
        send(ClearFirstWave + slot - 1);
    }
    plugin_.router()->activateCompareLight();
}

void ZelkController::waveSelected(QString filePath) {
    if (PluginSettings::value("Play Wave Preview").value_or("").contains("No")) return;
    const Loading loading(root_);
    send(Preview, filePath);
}

void ZelkController::disablePreviewHasChecked(int state) {
    PluginSettings::setValue("Play Wave Preview", state == Qt::Checked ? "No" : "Yes");
}
