// Data keys of the DSP root beside the four-character codes that all layers share.
#pragma once

namespace ZelkRootData {
enum : int {
    PresetPath = 316,
    ApplyMacros = 317,
    LoadWave = 318,  // + wave slot
    DebugText = 321,
    StateRead = 322,  // report only
    SetShaper = 323,  // + shaper slot
    WaveShaperSlot = 333,
    DoubleWaveShaperSlot = 334,
    Preview = 335,
    FirstWavePath = 336,
    Loading = 337,
    StoreCorner = 338,
    ClearCorner = 339,
    CornerStored = 340,  // + corner
    Limiting = 344,
    MorphChanged = 345,  // report only
    MorphRunning = 346,
    MorphView = 347,
    AppendPoint = 348,
    InsertPoint = 349,
    RemovePoint = 350,
    MovePoint = 351,
    ClearPath = 352,
    MorphSegments = 353,
    MorphSpeeds = 354,
    SetSegmentSpeed = 355,
    ReportItem = 356,
    Randomize = 357,
    AnnounceRandomize = 358,
    ToggleWheelToMorph = 359,
    MorphPosition = 360,
    ShaperName = 361,  // + shaper slot
    SecondWavePath = 372,
    ThirdWavePath = 373,
    ToggleAssigning = 374,
    ReleaseUserTarget = 375,
    MorphBlockData = 376,
    PresetFollows = 377,
    ClearFirstWave = 378,
    ClearSecondWave = 379,
    RenameWavePaths = 380,
    ReleaseEqualValues = 381,
};
}
