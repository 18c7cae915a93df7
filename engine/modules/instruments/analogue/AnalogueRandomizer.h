// New sounds for AnaloguePoly that stay playable: lists keep to their entries, most detunings to none or an interval.
#pragma once

#include "engine/modules/instruments/randomizers/AbstractRandomizerModel.h"

namespace Zov::N4::Analogue {

class AnalogueRandomizer final : public AbstractRandomizerModel {
public:
    AnalogueRandomizer(kxDSP& module, kxDSP* owner);

private:
    float drawWeight() override;
    float newValue(int index, float old, float drawn) override;
    float drawInterval();
};

}  // namespace Zov::N4::Analogue
