#include "host/Module.h"

#include <dlfcn.h>

#include <algorithm>
#include <stdexcept>

namespace {

// Writes down what the plug-in says of itself.
class Recorder final : public aax::Collection, public aax::Descriptor, public aax::PropertyMap {
public:
    explicit Recorder(Module& module) : module_(module) {}

    aax::Descriptor* NewDescriptor() override { return this; }
    aax::Result AddEffect(const std::string& id, aax::Descriptor*) override { return keep(module_.effectId, id); }
    aax::Result SetManufacturerName(const std::string& name) override { return keep(module_.manufacturer, name); }
    aax::Result AddPackageName(const std::string& name) override { return add(module_.packageNames, name); }
    aax::Result SetPackageVersion(std::uint32_t version) override { return keep(module_.version, version); }
    void Assertion(const char* file, int line, const char* text) override {
        module_.assertions.push_back(std::string(file) + ":" + std::to_string(line) + ": " + text);
    }

    aax::Result AddName(const std::string& name) override { return add(module_.names, name); }
    aax::Result AddCategory(std::uint32_t category) override { return keep(module_.category, category); }
    aax::Result AddResourceInfo(std::int32_t, const std::string&) override { return aax::Success; }
    aax::Result AddInstrument(const aax::InstrumentSetup& variant) override { return add(module_.variants, variant); }
    aax::PropertyMap* NewPropertyMap() override { return this; }
    aax::Result SetProperties(aax::PropertyMap*) override { return aax::Success; }
    aax::Result AddProcPtr(aax::AAX_CEffectParameters* (*create)()) override {
        return keep(module_.createParameters, create);
    }
    aax::Result AddProcPtr(aax::AAX_CEffectGUI* (*create)()) override { return keep(module_.createView, create); }

    aax::Result AddProperty(std::int32_t id, std::int32_t value) override {
        return add(module_.properties, std::pair{id, value});
    }

private:
    template <typename T>
    static aax::Result keep(T& place, const T& value) {
        place = value;
        return aax::Success;
    }
    template <typename T>
    static aax::Result add(std::vector<T>& list, const T& value) {
        list.push_back(value);
        return aax::Success;
    }
    Module& module_;
};

std::uint32_t codeOf(const std::string& text) {
    std::uint32_t code = 0;
    for (std::size_t i = 0; i < 4; ++i) code = code << 8 | (i < text.size() ? static_cast<std::uint8_t>(text[i]) : 0u);
    return code;
}

}  // namespace

Module::Module(const std::filesystem::path& library) {
    if (!std::filesystem::exists(library)) throw std::runtime_error("There is no plug-in at " + library.string() + ".");
    void* handle = dlopen(std::filesystem::absolute(library).c_str(), RTLD_NOW | RTLD_LOCAL);
    const void* entry = handle ? dlsym(handle, "zelkModule") : nullptr;
    if (!entry) throw std::runtime_error(library.string() + " is no plug-in that can be loaded: " + dlerror());
    entry_ = *static_cast<const aax::Module*>(entry);
    describe();
}

Module::Module(const aax::Module& entry) : entry_(entry) {
    describe();
}

void Module::describe() {
    Recorder recorder(*this);
    result = entry_.describe(recorder);
}

const aax::InstrumentSetup* Module::variant(const std::string& code) const {
    const auto found = std::find_if(variants.begin(), variants.end(), [&](const aax::InstrumentSetup& variant) {
        return code.empty() || variant.plugin == codeOf(code);
    });
    return found == variants.end() ? nullptr : &*found;
}
