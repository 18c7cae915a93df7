// The synthesizer's plug-in object.
#pragma once

#include "plugin/CFenwrightPlugin.h"

void registerPlugin();  // enters the creators of init object and plug-in object for the host binding

class ZelkPlugin final : public CFenwrightPlugin, public zovPlugin::IPostInitInterface {
public:
    using CFenwrightPlugin::CFenwrightPlugin;
    bool postInit() override;

protected:
    kxDSP* createRoot(zovPlugin::IDSPParentInterface* host, kxStreamInfo* stream) override;
    void addDefaultAssignments(zovPlugin::IAssignmentTable& table) override;
};
