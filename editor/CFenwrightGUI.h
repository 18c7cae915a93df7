// The root of an editor: binds its widgets to the instance and keeps its state.
#pragma once

#include <QtCore/QPointer>
#include <memory>

#include "editor/QtGui.h"
#include "kxQtGUI/Dispatcher.h"
#include "kxQtGUI/kxContextMenu.h"
#include "plugin/CFenwrightPlugin.h"

class CFenwrightController;
class Ui_MainFrame;

class CFenwrightGUI : public zov::QtGui {
    Q_OBJECT
public:
    explicit CFenwrightGUI(CFenwrightPlugin& plugin);
    ~CFenwrightGUI() override;

    CFenwrightPlugin& plugin() const { return plugin_; }
    Router& router() const { return *plugin_.router(); }
    InstanceAssignments& assignments() const { return *plugin_.assignments(); }
    Dispatcher& dispatcher() const { return *dispatcher_; }
    CFenwrightController& controller() const { return *controller_; }

    // A gesture on a control that isn't bound by its target: stores the value, tells the host and the header.
    void touchRootParameter(int index);
    void setRootParameter(int index, double value);  // nothing that isn't a number; held to 0..1
    void releaseRootParameter(int index);

    void reparent(void* hostWindow, int dx, int dy) override;
    void detach() override;
    void idle() override;
    void parameterChanged(int index, float value) override;
    void highlightControl(int index, int colour) override;
    int getControlIndexFromPoint(int x, int y) override;
    bool restoreState(const char* bytes, long length, bool isPreset) override;  // from any thread
    const char* saveState(int& length) override;
    void setSettingsCompatible(bool compatible) override;
    void saveLastAssignments() override;

public slots:
    void automationRequestedAt(QWidget* receiver, QPoint pos);
    void contextMenuRequested(zovPlugin::IDSPInterface* dsp, long parameterIndex, QPoint pos);

protected:
    MenuColours menuColours_;

private:
    CFenwrightPlugin& plugin_;
    const std::unique_ptr<Ui_MainFrame> frame_;
    std::unique_ptr<Dispatcher> dispatcher_;
    std::unique_ptr<CFenwrightController> controller_;
    QByteArray savedState_;
    bool isFirstIdle_ = true;
};
