#include "engine/modules/modules.h"

namespace Zov::N4 {

void registerBuiltinModules() {
    addModuleCreator("Chorus", createChorus, EffectModule);
    addModuleCreator("Distortion", createDistortion, EffectModule);
    addModuleCreator("OstralDelay", createOstralDelay, EffectModule);
    addModuleCreator("StereoReverb", createStereoReverb, EffectModule);
    addModuleCreator("VintagePhaser", createVintagePhaser, EffectModule);
}

}  // namespace Zov::N4
