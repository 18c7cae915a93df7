// An action that is a function.
#pragma once

#include <QtCore/QPointer>
#include <QtWidgets/QWidget>
#include <functional>

#include "kxQtGUI/Action.h"

class CallAction final : public Action {
public:
    explicit CallAction(std::function<void()> work)
        : work_([work = std::move(work)](QWidget*) { work(); }), needsWidget_(false) {}
    // For the widget that was clicked; does nothing when run from elsewhere.
    explicit CallAction(std::function<void(QWidget*)> work) : work_(std::move(work)), needsWidget_(true) {}

    bool trigger() override {
        auto* widget = qobject_cast<QWidget*>(sender());
        if (needsWidget_ && !widget) return false;
        const QPointer<CallAction> alive = this;  // not always after a dialog
        const auto work = work_;
        emit triggerStart();
        work(widget);
        if (alive) emit triggerEnd();
        return true;
    }

private:
    const std::function<void(QWidget*)> work_;
    const bool needsWidget_;
};
