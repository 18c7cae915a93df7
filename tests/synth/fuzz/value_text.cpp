// Any text typed into a parameter's field, or given by the host: for the instrument, its shapers and every module.
#include <cstdlib>
#include <memory>
#include <set>

#include "engine/core/registry.h"
#include "synth/parameters.h"
#include "synth/shapers/Shaper.h"

using namespace Zov;

namespace {

struct AllTypes {
    AllTypes() {
        for (const ParameterRecord& record : Spectral::parameterRecords()) types.insert(record.type);
        for (const Spectral::Shaper* shaper : Spectral::allShapers())
            for (const Spectral::ShaperControl& control : shaper->controls) types.insert(control.type);
        for (const N4::ModuleType& type : N4::moduleTypes()) {
            kxDSP& module = *modules.emplace_back(type.create(nullptr, &stream));
            for (int i = 0; i < module.getParameterCount(true); ++i)
                if (const ParameterRecord* record = module.getParameterInfo(i)) types.insert(record->type);
        }
        types.erase(nullptr);
    }

    kxStreamInfo stream;
    std::vector<std::unique_ptr<kxDSP>> modules;  // some own their types
    std::set<const kxParameterType*> types;
};

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    static const AllTypes all;
    const std::string text(data, data + size);
    for (const kxParameterType* type : all.types) {
        const float x = type->valueFromEntry(text, 0.5f);
        if (!(x >= 0 && x <= 1)) std::abort();
        type->getValueText(x);
        type->getUnitText(x);
    }
    return 0;
}
