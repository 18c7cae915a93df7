// Parameter types that the tables of most modules name.
#pragma once

#include "framework/moduleParameterTypes.h"

namespace Zov::N4 {

inline const kxParameterTypePercent percentType;
inline const kxParameterTypeBiPercent bipolarType;
inline const kxParameterTypeOnOff onOffType;

}  // namespace Zov::N4
