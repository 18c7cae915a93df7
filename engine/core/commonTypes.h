// What the parameter tables of most modules name.
#pragma once

#include "framework/kxDSP.h"
#include "framework/moduleParameterTypes.h"

namespace Zov::N4 {

inline const kxParameterTypePercent percentType;
inline const kxParameterTypeBiPercent bipolarType;
inline const kxParameterTypeOnOff onOffType;
constexpr int text = ParameterRecord::text;  // flags of a data slot

}  // namespace Zov::N4
