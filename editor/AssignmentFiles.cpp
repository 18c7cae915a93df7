#include "editor/AssignmentFiles.h"

#include <QtCore/QCoreApplication>
#include <QtCore/QDir>
#include <QtCore/QPointer>
#include <QtWidgets/QWidget>
#include <cstdio>

#include "editor/prompts.h"
#include "kxQtGUI/makerFolders.h"
#include "plugin/InstanceAssignments.h"
#include "plugin/saveFile.h"

namespace {

const QString ending = ".zovMIDI";

QString tr(const char* text) {
    return QCoreApplication::translate("CFenwrightController", text);
}

}  // namespace

AssignmentFiles::AssignmentFiles(InstanceAssignments& assignments)
    : assignments_(assignments),
      first_(assignments.saveAssignments()),
      folder_(QDir::fromNativeSeparators(makerFolderPath(MakerFolder::Programs, "Zelk", "MIDIAssignments"))) {
    if (folder_.isEmpty() || !QDir().mkpath(folder_)) folder_.clear();
    if (!folder_.isEmpty()) loadFile(folder_ + "/Last" + ending);
}

bool AssignmentFiles::loadFile(const QString& path) {
    QFile file(path);
    return file.open(QIODevice::ReadOnly) && assignments_.loadAssignments(file.readAll());
}

void AssignmentFiles::load(QWidget* window) {
    const QPointer<InstanceAssignments> alive = &assignments_;  // the instance may go while the dialog is open
    const QString file =
        Prompts::openFile(window, tr("Load MIDI Assignments"), folder_, tr("MIDI Assignments (*.zovMIDI)"), {});
    if (alive && !file.isEmpty() && loadFile(file)) assignments_.setChanged();
}

void AssignmentFiles::save(QWidget* window) {
    const QPointer<InstanceAssignments> alive = &assignments_;
    const QPointer<QWidget> openWindow = window;
    const QString file =
        Prompts::saveFile(window, tr("Save MIDI Assignments"), folder_, tr("MIDI Assignments (*.zovMIDI)"), ending);
    if (alive && !file.isEmpty() && !saveFile(file, assignments_.saveAssignments()))
        Prompts::warn(openWindow, tr("Save MIDI Assignments"), tr("The file could not be written:\n%1").arg(file));
}

void AssignmentFiles::reset() {
    const QString file = folder_ + "/Default" + ending;
    if (!loadFile(file)) {
        std::printf("%s not found, reverting to the startup state.\n", file.toUtf8().constData());
        assignments_.loadAssignments(first_);
    }
    assignments_.setChanged();
}

void AssignmentFiles::saveLast() {
    if (!folder_.isEmpty() && assignments_.changed())
        saveFile(folder_ + "/Last" + ending, assignments_.saveAssignments());
}
