// The application object inside a host that owns the message loop, the keyboard and the windows.
#pragma once

#include <QApplication>
#include <QMouseEvent>

class ModifierGetter;
class QKeyEvent;
class QMouseEvent;

// Takes the keyboard from the host when the editor is clicked, turns Ctrl+click into a request for automation, sends
// arrow keys to the list that was clicked last, and repaints what an event changed once it has been handled.
class kxApplication : public QApplication {
    Q_OBJECT
public:
    // The argument count must outlive the application.
    kxApplication(int& count, char** arguments) : QApplication(count, arguments) {}

    bool notify(QObject* receiver, QEvent* event) override;

    void setModifierGetter(ModifierGetter* getter) { modifierGetter_ = getter; }  // the host's modifier keys
    ModifierGetter* modifierGetter() const { return modifierGetter_; }
    int mouseEventDepth() const { return mouseEventDepth_; }  // mouse events being handled
    static void setShowToolTips(bool show) { showToolTips_ = show; }

signals:
    void deviceAttached(QString path);
    void deviceRemoved(QString path);
    void someValueChanged(QObject* changer);
    void requestAutomationAt(QWidget* widget, QPoint pos);

public slots:
    void someValueChanged(double) { emit someValueChanged(sender()); }

private:
    bool takesAutomationClick(QWidget* receiver, QMouseEvent& event);
    void takeKeyboard(QWidget* pressed);
    bool notifyKey(QWidget* receiver, QKeyEvent& event);
    bool deliver(QObject* receiver, QEvent* event);

    ModifierGetter* modifierGetter_ = nullptr;
    bool delivering_ = false;
    int mouseEventDepth_ = 0;
    QWidget* automationPress_ = nullptr;  // only compared
    static inline bool showToolTips_ = true;
};
