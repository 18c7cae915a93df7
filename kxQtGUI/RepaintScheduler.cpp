#include "kxQtGUI/RepaintScheduler.h"

#include <set>

namespace {

std::set<QWidget*>& pending() {
    static std::set<QWidget*> widgets;
    return widgets;
}

}  // namespace

int RepaintScheduler::suspended_ = 0;

RepaintScheduler::~RepaintScheduler() {
    pending().erase(widget_);
}

void RepaintScheduler::schedule() {
    pending().insert(widget_);
}

void RepaintScheduler::flushPending() {
    if (suspended_ > 0) return;
    while (!pending().empty()) {
        QWidget* widget = pending().extract(pending().begin()).value();
        if (!widget->testAttribute(Qt::WA_WState_InPaintEvent)) widget->update(widget->rect());
    }
}
