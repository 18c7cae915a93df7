// A plug-in library as the host sees it: what it describes, and how to make its objects.
#pragma once

#include <filesystem>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "platform/aax/effect.h"

class Module {
public:
    // Throws a std::runtime_error that says what is wrong. A library stays loaded until the program ends.
    explicit Module(const std::filesystem::path& library);
    explicit Module(const aax::Module& entry);

    aax::Result result = aax::Success;    // of the description
    std::vector<std::string> assertions;  // that failed while describing
    std::string manufacturer;
    std::vector<std::string> packageNames;
    std::uint32_t version = 0;

    std::string effectId;  // empty when no effect was added
    std::vector<std::string> names;
    std::uint32_t category = 0;
    std::vector<aax::InstrumentSetup> variants;
    std::vector<std::pair<std::int32_t, std::int32_t>> properties;
    aax::AAX_CEffectParameters* (*createParameters)() = nullptr;
    aax::AAX_CEffectGUI* (*createView)() = nullptr;

    // Null when there is no such variant. "Zelk", "mono": the code as text; empty: the first.
    const aax::InstrumentSetup* variant(const std::string& code) const;

    void handleEvents(int milliseconds) const {
        entry_.pumpEvents(milliseconds);
    }  // of the plug-in's windows, for that long
    void fireTimers(int times) const { entry_.fireTimers(times); }

private:
    void describe();
    aax::Module entry_{};
};
