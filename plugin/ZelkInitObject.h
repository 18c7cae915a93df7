// What all instances of the process share.
#pragma once

#include <QtWidgets/QApplication>
#include <memory>

#include "framework/plugin.h"

// Prepares the engine's module types, voices and files, the settings store, the log and, unless the host has one, the
// Qt application object, which goes with it.
class ZelkInitObject final : public zovPlugin::CInitObject, public zovPlugin::IRTASPluginInfoInterface {
public:
    ZelkInitObject();
    ~ZelkInitObject() override;

    const zovPlugin::PluginDescription& description() const override { return description_; }

private:
    void createApplication();

    zovPlugin::PluginDescription description_;
    std::unique_ptr<QApplication> application_;
};
