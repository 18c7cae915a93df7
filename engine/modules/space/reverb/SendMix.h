// The Mix of a reverb that may be told that it stands in a send: fully wet then, and so is its default.
#pragma once

#include "framework/kxDSP.h"

namespace Zov::N4 {

class SendMix {
public:
    explicit SendMix(const ParameterRecord& mix) : record_(mix) { record_.defaultValue = 1; }

    bool makeFullyWet(kxDSP& module) {
        isSend_ = true;
        module.setParameter(record_.index, 1);
        return true;
    }
    const ParameterRecord* inPlaceOf(const ParameterRecord* record) const {
        return isSend_ && record && record->index == record_.index ? &record_ : record;
    }

private:
    ParameterRecord record_;
    Relaxed<bool> isSend_ = false;
};

}  // namespace Zov::N4
