// The user's MIDI controllers in files: the last ones are those that a new instance starts with.
#pragma once

#include <QtCore/QByteArray>
#include <QtCore/QString>

class InstanceAssignments;
class QWidget;

class AssignmentFiles {
public:
    explicit AssignmentFiles(InstanceAssignments& assignments);  // loads the last ones

    void load(QWidget* window);
    void save(QWidget* window);
    void reset();     // to the file "Default", else to those of a first start
    void saveLast();  // when the user has changed something

private:
    bool loadFile(const QString& path);

    InstanceAssignments& assignments_;
    const QByteArray first_;
    QString folder_;  // empty when it can't be made
};
