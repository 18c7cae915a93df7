#include "plugin/ZelkPlugin.h"

#include "plugin/ZelkInitObject.h"
#include "synth/ZelkDSP.h"

void registerPlugin() {
    zovPlugin::InitObjectFactory::instance().add(zovPlugin::initObjectName,
                                                 []() -> zovPlugin::CInitObject* { return new ZelkInitObject; });
    zovPlugin::PluginFactory::instance().add(
        zovPlugin::pluginInstanceName,
        [](zovPlugin::CExternalInterfaceAdapter* adapter) -> zovPlugin::CPlugin* { return new ZelkPlugin(adapter); });
}

bool ZelkPlugin::postInit() {
    if (controller()) controller()->loadDefaultPreset();
    return true;
}

kxDSP* ZelkPlugin::createRoot(zovPlugin::IDSPParentInterface* host, kxStreamInfo* stream) {
    return new ZelkDSP(nullptr, host, stream);
}

void ZelkPlugin::addDefaultAssignments(zovPlugin::IAssignmentTable& table) {
    static_cast<ZelkDSP*>(router()->root())->setAssignmentTable(table);
}
