// What the editor's widgets show apart from parameters: names, spectra, envelopes, the morph field, the modules.
#pragma once

#include "kxQtGUI/Notification.h"

// Makes one for each data item that a widget may be bound to; each expects a certain class of widget and does nothing
// on others.
class NotificationFactory final : public UserNotificationFactory {
public:
    std::unique_ptr<Notification> createNotification(QObject* target, const std::string& targetText,
                                                     zovPlugin::IDSPInterface* source, int id) override;
};
