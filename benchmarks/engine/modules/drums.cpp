// How the drum synthesizer and the small instruments are played for their figures.
#include "benchmarks/engine/modules/moduleCost.h"
#include "framework/keyedData.h"

namespace {

// Every module is on and lasts, with its modulators, drive and filters at work.
Playing fullHit(const std::vector<std::string>& modules) {
    std::vector<std::pair<std::string, float>> values = {{"KOn", 0}, {"MK9On", 0}, {"Oneshot", 0}};  // no cache
    for (const std::string& module : modules) {
        const auto add = [&](std::initializer_list<std::pair<const char*, float>> settings) {
            for (const auto& [name, value] : settings) values.emplace_back(module + name, value);
        };
        add({{"On", 1}, {module == "MRm" ? "LinDec" : "Decay", 1}});
        if (module == "K") add({{"Rumble", 0.3f}, {"Dist", 0.3f}, {"Harm", 0.3f}});
        if (module == "MK9") add({{"NoiseDec", 1}});
        if (module.starts_with("MKt")) add({{"FM", 0.2f}, {"FM2", 0.2f}, {"Dist", 0.2f}, {"HarmDamp", 1}});
        if (module.starts_with("MGn")) add({{"FilterEnvDepth", 0.3f}, {"FilterReso", 0.3f}});
        if (module.starts_with("MSm")) add({{"FilterFreq", 0.7f}, {"FilterReso", 0.3f}});
        if (module == "MSm2") add({{"Clip", 0.5f}});
        if (module == "MSm3") add({{"Clip", 1}});
    }
    const auto setUp = [values](kxDSP& drums) {
        drums.pollObserver();  // loads the waves, and the first kick, which the values replace
        for (const auto& [key, value] : values)
            drums.setParameter(dynamic_cast<kxDSP::kxParameter&>(*drums.getAttribute(key)).index, value);
    };
    return {.setUp = setUp, .keys = {48}, .seconds = 0.18};
}

std::function<void(kxDSP&)> withContent(int key, const char* name) {
    return [=](kxDSP& module) { tell(module, key, std::string(name)); };
}

const PlayedAs drums("DrumSynth", fullHit({"K", "MK9", "MKt", "MKt2", "MGn", "MGn2", "MSm1", "MSm2", "MSm3", "MRm"}));
const PlayedAs scratcher("Scratcher", {.setUp = withContent(5, "drums/Noises/CY06.wav"), .keys = {62}, .seconds = 1});
const PlayedAs input("AudioInputSynth", {.values = {{"Polyphony", 1}, {"Mode", 1}, {"Input", 1}}});
const PlayedAs organ("TonewheelOrgan",
                     {.values = {{"Leakage", 0.3f}}, .setUp = withContent(11, "tonewheels/organ.bin")});
const PlayedAs string("PhysicalModel", {.setUp = withContent(3, "drums/Noises/CY06.wav")});

const Benchmark soundModules("modules/instruments/drums", [] {
    for (const char* module : {"K", "MK9", "MKt", "MGn", "MSm1", "MSm2", "MSm3", "MRm"})
        show(std::string("DrumSynth, only ") + module, moduleCost("DrumSynth", fullHit({module})).cycles,
             "cycles a frame");
});

}  // namespace
