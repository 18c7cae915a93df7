// Display-only state of the engine on its way to a widget.
#pragma once

#include <memory>
#include <string>

#include "framework/interfaces.h"
#include "kxQtGUI/Action.h"

// Its trigger() reads one data item of the source and shows it on the widget. The Dispatcher runs it whenever the item
// changes, or at every idle tick.
class Notification : public Action {
public:
    Notification(QObject* target, zovPlugin::IDSPInterface* source, int id, int option = 0)
        : source_(source), id_(id), target_(target), option_(option) {}

protected:
    zovPlugin::IDSPInterface* const source_;
    const int id_;
    QObject* const target_;
    const int option_;  // each class's own
};

class UserNotificationFactory {
public:
    virtual ~UserNotificationFactory() = default;
    // Null for an unknown id.
    virtual std::unique_ptr<Notification> createNotification(QObject* target, const std::string& targetText,
                                                             zovPlugin::IDSPInterface* source, int id) = 0;
};
