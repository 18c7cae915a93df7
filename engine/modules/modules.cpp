#include "engine/modules/modules.h"

namespace Zov::N4 {

void registerBuiltinModules() {
    addModuleCreator("Chorus", createChorus, EffectModule);
    addModuleCreator("Distortion", createDistortion, EffectModule);
    addModuleCreator("OstralDelay", createOstralDelay, EffectModule);
    addModuleCreator("Preview", createPreview, InstrumentModule);
    addModuleCreator("SlicePlayer", createSlicePlayer, InstrumentModule);
    addModuleCreator("StereoReverb", createStereoReverb, EffectModule);
    addModuleCreator("Stretcher", createStretcher, InstrumentModule);
    addModuleCreator("VintagePhaser", createVintagePhaser, EffectModule);
}

}  // namespace Zov::N4
