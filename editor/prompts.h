// The questions that the editor asks. Each waits for the answer while the rest goes on: whoever asks may be gone when
// it comes. Tests put functions of their own in their place.
#pragma once

#include <QtCore/QString>
#include <functional>

class QWidget;

namespace Prompts {

using FileMarked = std::function<void(const QString& file)>;  // in the dialog, but not chosen yet; may be empty

// A file that exists, or nothing. The filter is "Text (*.wav *.aif)", or the endings alone.
extern QString (*openFile)(QWidget* parent, const QString& caption, const QString& folder, const QString& filter,
                           const FileMarked& marked);
// A name for a file; nobody has been asked whether to overwrite one. Start is a folder, or the name to begin with.
extern QString (*chooseName)(QWidget* parent, const QString& caption, const QString& start, const QString& filter);
extern QString (*chooseFolder)(QWidget* parent, const QString& caption, const QString& folder);
extern bool (*mayOverwrite)(QWidget* parent);
extern void (*warn)(QWidget* parent, const QString& title, const QString& text);  // doesn't wait

// The name of a file to write, with its ending and "/" between the folders. Asks before an existing one is replaced.
QString saveFile(QWidget* parent, const QString& caption, const QString& start, const QString& filter,
                 const QString& ending);

void darken(QWidget& dialog);  // as the editor is

}  // namespace Prompts
