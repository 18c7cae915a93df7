// The one who sits before the editor: what is held and answered, and what was asked.
#pragma once

#include <QtCore/QDir>
#include <QtCore/QStringList>

#include "editor/prompts.h"
#include "platform/os/desktop.h"

struct User {
    Qt::KeyboardModifiers held;
    QString file, marked;  // in a dialog: chosen, and clicked at before
    bool overwrites = true;
    QStringList asked;

    std::string takeAsked() { return std::exchange(asked, {}).join(", ").toStdString(); }
};
inline User user;

// From here on the user answers instead of dialogs and keys.
inline void seatUser() {
    user = {};
    Os::pressedModifiers = [] { return user.held; };
    Prompts::openFile = [](QWidget*, const QString& caption, const QString& folder, const QString&,
                           const Prompts::FileMarked& marked) {
        if (!user.marked.isEmpty()) marked(user.marked);
        user.asked += caption + " " + QDir(folder).dirName();
        return user.file;
    };
    Prompts::chooseName = [](QWidget*, const QString& caption, const QString& start, const QString&) {
        user.asked += caption + " " + QFileInfo(start).fileName();
        return user.file;
    };
    Prompts::mayOverwrite = [](QWidget*) {
        user.asked += "overwrite";
        return user.overwrites;
    };
    Prompts::warn = [](QWidget*, const QString&, const QString&) { user.asked += "warned"; };
}
