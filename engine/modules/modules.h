// The engine's modules. A new one gets a line here and one in modules.cpp.
#pragma once

#include "engine/core/registry.h"

namespace Zov::N4 {

void registerBuiltinModules();

kxDSP* createChorus(kxDSP* owner, kxStreamInfo* stream);
kxDSP* createDistortion(kxDSP* owner, kxStreamInfo* stream);
kxDSP* createOstralDelay(kxDSP* owner, kxStreamInfo* stream);
kxDSP* createPreview(kxDSP* owner, kxStreamInfo* stream);
kxDSP* createSlicePlayer(kxDSP* owner, kxStreamInfo* stream);
kxDSP* createStereoReverb(kxDSP* owner, kxStreamInfo* stream);
kxDSP* createStretcher(kxDSP* owner, kxStreamInfo* stream);
kxDSP* createVintagePhaser(kxDSP* owner, kxStreamInfo* stream);

}  // namespace Zov::N4
