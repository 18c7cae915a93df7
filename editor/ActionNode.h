// A node whose attributes are actions: widgets find them by a path.
#pragma once

#include <map>
#include <memory>

#include "framework/object.h"
#include "kxQtGUI/Action.h"

class ActionNode : public zov::Node {
public:
    using zov::Node::Node;

    void addAction(const QString& name, std::unique_ptr<Action> action) {
        action->setName(name);
        actions_[name] = std::move(action);
    }
    IAttribute* getAttribute(std::string_view name) override {
        return findAction(QString::fromUtf8(name.data(), static_cast<int>(name.size())));
    }

protected:
    Action* findAction(const QString& name) const {  // null for none
        const auto found = actions_.find(name);
        return found == actions_.end() ? nullptr : found->second.get();
    }

private:
    std::map<QString, std::unique_ptr<Action>> actions_;
};
