// What a plug-in instance asks of its controller and its editor. `editor/` derives its classes from these and sets the
// creators while the library is loaded; without them an instance plays, saves and loads all the same.
// User-interface thread only.
#pragma once

#include <QtCore/QString>
#include <memory>

#include "framework/plugin.h"

class Action;
class CFenwrightPlugin;
class kxDSP;

// Made together with the DSP root, answered under InterfaceId::Controller and ProgramController.
class PluginController : public zov::CInterfaceComponent {
public:
    virtual void programChange(int program) = 0;  // from the host's MIDI, at most one in a tick
    virtual void loadDefaultPreset() = 0;
};

// Made when it is first asked for, answered under InterfaceId::Editor.
class PluginEditor : public zov::CInterfaceComponent, public zovPlugin::IRTASGUIInterface {
public:
    virtual void setSettingsCompatible(bool compatible) = 0;  // of each state that the instance was given
    virtual void aboutToClose() = 0;                          // the DSP root goes next, then the editor
};

struct EditorCreators {
    std::unique_ptr<PluginController> (*controller)(CFenwrightPlugin& plugin, kxDSP& root) = nullptr;
    // The controller, null without a creator for it, outlives the editor; the creator links the two.
    std::unique_ptr<PluginEditor> (*editor)(CFenwrightPlugin& plugin, PluginController* controller) = nullptr;
    // Its trigger() shows the message without waiting for an answer.
    std::unique_ptr<Action> (*alert)(const QString& title, const QString& text) = nullptr;
};
inline EditorCreators editorCreators;
