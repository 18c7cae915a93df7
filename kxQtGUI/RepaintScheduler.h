// Collects the widgets that changed, so that a burst of changes repaints each of them once.
#pragma once

#include <QWidget>

// Widgets never repaint themselves: they are scheduled, and flushPending() turns all of them into update requests at a
// few moments: after each event of the application, at the editor's idle tick. User-interface thread only.
class RepaintScheduler {
public:
    // While one lives, flushing does nothing: a half-switched page is never painted.
    class Suspension {
    public:
        Suspension() { ++suspended_; }
        ~Suspension() { --suspended_; }
        Suspension(const Suspension&) = delete;
        Suspension& operator=(const Suspension&) = delete;
    };

    explicit RepaintScheduler(QWidget* widget) : widget_(widget) {}
    virtual ~RepaintScheduler();
    RepaintScheduler(const RepaintScheduler&) = delete;
    RepaintScheduler& operator=(const RepaintScheduler&) = delete;

    QWidget* widget() const { return widget_; }
    void schedule();
    static void flushPending();
    virtual void repaintNow() { widget_->repaint(0, 0, widget_->width(), widget_->height()); }

private:
    QWidget* const widget_;
    static int suspended_;
};
