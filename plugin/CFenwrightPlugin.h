// One instance: builds its components when the host binding first asks for them, owns them, and keeps their state.
#pragma once

#include <deque>

#include "framework/kxStreamInfo.h"
#include "plugin/InstanceAssignments.h"
#include "plugin/Router.h"
#include "plugin/editorParts.h"

class CFenwrightPlugin : public zovPlugin::CPlugin {
public:
    explicit CFenwrightPlugin(zovPlugin::CExternalInterfaceAdapter* adapter);  // null without a host
    ~CFenwrightPlugin() override;

    // The first request for DspRoot builds everything but the editor, the first for Editor the editor. Null when that
    // fails.
    zov::CInterfaceComponent* queryInterface(int id) override;
    void idle() override;
    std::vector<char> getChunk(int id) override;
    // A state from a newer version answers true, because a host would drop the session otherwise, but loads nothing:
    // ask isIncompatibleSettings().
    bool setChunk(int id, const void* bytes, int length) override;

    bool isIncompatibleSettings() const { return incompatibleSettings_; }
    Router* router() const { return router_.get(); }  // null before the first request for DspRoot, as the next two
    InstanceAssignments* assignments() const { return assignments_.get(); }
    PluginController* controller() const { return controller_.get(); }
    void defer(std::unique_ptr<Action> action);  // triggered at an idle tick of its own

protected:
    // Also appends the assignments that a new instance starts with, once the table is there.
    virtual kxDSP* createRoot(zovPlugin::IDSPParentInterface* host, kxStreamInfo* stream) = 0;
    virtual void addDefaultAssignments(zovPlugin::IAssignmentTable&) {}

private:
    void build();
    void buildEditor();
    bool readState(int id, const QByteArray& bytes);

    zovPlugin::CExternalInterfaceAdapter* const adapter_;
    kxStreamInfo stream_;
    std::unique_ptr<Router> router_;
    std::unique_ptr<InstanceAssignments> assignments_;
    std::unique_ptr<PluginController> controller_;
    std::unique_ptr<PluginEditor> editor_;
    std::deque<std::unique_ptr<Action>> deferred_;
    bool incompatibleSettings_ = false;
};
