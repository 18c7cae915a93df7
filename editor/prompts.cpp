#include "editor/prompts.h"

#include <QtCore/QFileInfo>
#include <QtCore/QPointer>
#include <QtGui/QWindow>
#include <QtWidgets/QFileDialog>
#include <QtWidgets/QMessageBox>

namespace {

// Gives a dialog our look and keeps it above the host's window: the editor inside that is no window that could do so.
void adopt(QDialog& dialog) {
    Prompts::darken(dialog);
    const QWidget* parent = dialog.parentWidget();
    const QWindow* editor = parent ? parent->window()->windowHandle() : nullptr;
    if (!editor || !editor->parent()) return;
    dialog.winId();  // makes the native window
    dialog.windowHandle()->setTransientParent(editor->parent());
}

// On the heap, because the parent may delete it while it is open.
QString run(QFileDialog* newDialog) {
    const QPointer<QFileDialog> dialog = newDialog;
    adopt(*dialog);
    const bool accepted = dialog->exec() == QDialog::Accepted;
    if (!dialog) return {};
    const QString chosen = accepted ? dialog->selectedFiles().value(0) : QString();
    delete dialog;
    return chosen;
}

QString askForFile(QWidget* parent, const QString& caption, const QString& folder, const QString& endings,
                   const Prompts::FileMarked& marked) {
    auto* dialog = new QFileDialog(parent, caption, folder, endings);
    dialog->setFileMode(QFileDialog::ExistingFile);
    QObject::connect(dialog, &QFileDialog::currentChanged, [marked](const QString& path) {
        if (marked && QFileInfo(path).isFile()) marked(path);
    });
    return run(dialog);
}

QString askForName(QWidget* parent, const QString& caption, const QString& start, const QString& filter) {
    const bool isFolder = QFileInfo(start).isDir();
    auto* dialog = new QFileDialog(parent, caption, isFolder ? start : QFileInfo(start).path(), filter);
    dialog->setAcceptMode(QFileDialog::AcceptSave);
    dialog->setOption(QFileDialog::DontConfirmOverwrite);
    if (!isFolder) dialog->selectFile(QFileInfo(start).fileName());
    return run(dialog);
}

QString askForFolder(QWidget* parent, const QString& caption, const QString& folder) {
    auto* dialog = new QFileDialog(parent, caption, folder);
    dialog->setFileMode(QFileDialog::Directory);
    dialog->setOption(QFileDialog::ShowDirsOnly);
    return run(dialog);
}

bool askToOverwrite(QWidget* parent) {
    const QPointer<QMessageBox> box =
        new QMessageBox(QMessageBox::Question, "Confirm overwrite",
                        "A file with such name already exists. Do you want to overwrite it?",
                        QMessageBox::Yes | QMessageBox::No, parent);
    box->setDefaultButton(QMessageBox::Yes);
    adopt(*box);
    const bool yes = box->exec() == QMessageBox::Yes && box;
    delete box;
    return yes;
}

void showWarning(QWidget* parent, const QString& title, const QString& text) {
    auto* box = new QMessageBox(QMessageBox::Warning, title, text, QMessageBox::Ok, parent);
    box->setAttribute(Qt::WA_DeleteOnClose);
    adopt(*box);
    box->open();
}

}  // namespace

namespace Prompts {

QString (*openFile)(QWidget*, const QString&, const QString&, const QString&, const FileMarked&) = &askForFile;
QString (*chooseName)(QWidget*, const QString&, const QString&, const QString&) = &askForName;
QString (*chooseFolder)(QWidget*, const QString&, const QString&) = &askForFolder;
bool (*mayOverwrite)(QWidget*) = &askToOverwrite;
void (*warn)(QWidget*, const QString&, const QString&) = &showWarning;

QString saveFile(QWidget* parent, const QString& caption, const QString& start, const QString& filter,
                 const QString& ending) {
    const QPointer<QWidget> window = parent;
    QString path = chooseName(parent, caption, start, filter).replace('\\', '/');
    if (path.isEmpty()) return {};
    if (!path.endsWith(ending)) path += ending;
    return !QFileInfo::exists(path) || mayOverwrite(window) ? path : QString();
}

void darken(QWidget& dialog) {
    QPalette dark(QColor(0x3c4248), QColor(0x272a2e));  // keys, ground
    for (const auto role : {QPalette::WindowText, QPalette::ButtonText, QPalette::Text}) {
        dark.setColor(role, QColor(0xdde1e5));
        dark.setColor(QPalette::Disabled, role, QColor(0x858585));
    }
    dark.setColor(QPalette::Base, QColor(0x0d1217));
    dark.setColor(QPalette::AlternateBase, QColor(0x151c23));
    dark.setColor(QPalette::Highlight, QColor(0x52b8ff));
    dark.setColor(QPalette::HighlightedText, Qt::black);
    dialog.setPalette(dark);
}

}  // namespace Prompts
