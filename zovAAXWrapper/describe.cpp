#include "zovAAXWrapper/describe.h"

#include <algorithm>

#include "framework/log.h"
#include "resources/config/PluginConfig.h"
#include "zovAAXWrapper/ZOVAAX_GUI.h"
#include "zovAAXWrapper/ZOVAAX_Parameters.h"

namespace {

using aax::Stem;

constexpr char effectIdPrefix[] = "com.zovantic.";
constexpr int stereo = 1, surround71 = 10;  // stem numbers of the configuration

struct Variant {
    std::uint32_t plugin;
    Stem stem;
};

std::vector<Variant> variantsOf(const zovPlugin::PluginDescription& description) {
    const auto code = [](const char* text) { return static_cast<std::uint32_t>(fourCharCode(text)); };
    std::vector<Variant> variants;
    if (description.outputStemFormat == stereo || description.outputStemFormat == surround71)
        variants = {{static_cast<std::uint32_t>(description.productId), Stem::Stereo}, {code("mono"), Stem::Mono}};
    if (description.outputStemFormat == surround71)
        variants.insert(variants.end(), {{code("sLCR"), Stem::LCR},
                                         {code("s4.0"), Stem::Quad},
                                         {code("s5.0"), Stem::Surround50},
                                         {code("s5.1"), Stem::Surround51},
                                         {code("s7.0"), Stem::Surround70},
                                         {code("s7.1"), Stem::Surround71}});
    return variants;
}

// A backslash and one more character stand before each name.
std::vector<aax::InstrumentSetup::AuxOutput> auxOutputs(const zovPlugin::PluginDescription& description) {
    constexpr std::size_t maxLength = 15;
    const std::string& names = description.auxOutputNames;
    std::vector<aax::InstrumentSetup::AuxOutput> outputs;
    std::size_t start = 2;
    for (int i = auxOutputCount(description); i > 0; --i) {
        const std::size_t end = std::min(names.find('\\', start), names.size());
        outputs.push_back({Stem::Stereo, start < end ? names.substr(start, std::min(end - start, maxLength)) : ""});
        start = end + 2;
    }
    return outputs;
}

aax::InstrumentSetup instrumentSetup(const zovPlugin::PluginDescription& description) {
    aax::InstrumentSetup setup;
    setup.globalMidiName = "GlobalMIDI";
    setup.globalMidiMask = 0xFFFF;
    setup.needsInputMidi = description.productCategory == description.softwareGenerator;
    setup.inputMidiName = firstNameOfList(description.productNames);
    setup.inputMidiChannels = (1u << std::clamp(description.midiChannelCount, 0, 16)) - 1;
    setup.extraInputMidiNodes = extraMidiNodeCount(description);
    setup.needsTransport = true;
    setup.transportName = "Transport";
    setup.auxOutputs = auxOutputs(description);
    setup.canBypass = true;
    setup.manufacturer = static_cast<std::uint32_t>(description.vendorId);
    setup.product = static_cast<std::uint32_t>(description.productId);
    return setup;
}

}  // namespace

std::string firstNameOfList(const std::string& names) {
    const std::size_t end = names.find('\n', 1);
    return end == std::string::npos ? "Unknown" : names.substr(0, end);
}

int auxOutputCount(const zovPlugin::PluginDescription& description) {
    const auto& names = description.auxOutputNames;
    return static_cast<int>(std::min<std::ptrdiff_t>(std::count(names.begin(), names.end(), '\\'), 32));
}

int extraMidiNodeCount(const zovPlugin::PluginDescription& description) {
    return std::clamp((description.midiChannelCount - 1) / 16, 0, 15);
}

aax::Result describeEffects(aax::Collection& collection) {
    registerPluginConfig();
    const auto description = readPluginDescription();
    if (!description) debugPrint(DebugMask::Always, "The embedded configuration can't be read; no plug-in is offered.");
    return describeEffects(collection, description.value_or(zovPlugin::PluginDescription()));
}

aax::Result describeEffects(aax::Collection& collection, const zovPlugin::PluginDescription& description) {
    const std::string& names = description.productNames;
    const std::string name = firstNameOfList(names);
    const std::size_t lineEnd = names.find('\n', 1);
    const std::string shortName = lineEnd == std::string::npos ? "Unkn" : names.substr(lineEnd + 1);

    aax::Descriptor* effect = collection.NewDescriptor();
    if (!effect) return aax::ErrorNullObject;

    aax::Result result = effect->AddName(name);
    result |= effect->AddName(shortName);
    result |= effect->AddCategory(static_cast<std::uint32_t>(description.productCategory));
    result |= effect->AddResourceInfo(aax::Descriptor::PageTable, "Zelk.dpm.xml");

    const auto report = [&](int line) {
        if (result) collection.Assertion(__FILE__, line, "err == AAX_SUCCESS");
    };
    aax::InstrumentSetup setup = instrumentSetup(description);
    for (const Variant& variant : variantsOf(description)) {
        setup.plugin = variant.plugin;
        setup.inputStem = setup.outputStem = variant.stem;
        result |= effect->AddInstrument(setup);
        report(__LINE__);
    }

    aax::PropertyMap* properties = effect->NewPropertyMap();
    if (properties) {
        for (const auto& [id, value] : {std::pair{151, 0}, {304, 0}, {308, 1}})
            result |= properties->AddProperty(id, value);
        result |= effect->SetProperties(properties);
    } else {
        result |= aax::ErrorNullObject;
    }
    result |= effect->AddProcPtr(&createEffectParameters);
    result |= effect->AddProcPtr(&createEffectGUI);
    if (!result) {
        result = collection.AddEffect(effectIdPrefix + name, effect);
        report(__LINE__);
    }

    // A host lists the package even when its effect failed.
    collection.SetManufacturerName(description.vendorNames);
    collection.AddPackageName(name);
    collection.AddPackageName(shortName);
    collection.SetPackageVersion(static_cast<std::uint32_t>(description.productVersion));
    return result;
}
