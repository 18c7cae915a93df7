// What every instrument of the house has at its root: an engine with one patch, laid out by the embedded
// configuration, and a way in for notes that the editor plays.
#pragma once

#include "engine/core/N4Instance.h"

class CFenwrightDSP : public Zov::N4::N4Instance,
                      public zov::CInterfaceComponent,
                      public zovPlugin::IDSPAsyncMidiInterface {
public:
    CFenwrightDSP(zov::Node* parent, zovPlugin::IDSPParentInterface* host, zovPlugin::IStreamInfoInterface* stream);

    Zov::N4::N4Patch* enginePatch() const { return patch_; }  // null when the configuration holds none

    bool send(const std::uint8_t* threeBytes) override;
    void process(float* const* in, float* const* out, int frames, int& flags, int offset) override;

private:
    Zov::N4::N4Patch* patch_ = nullptr;
    SpscRing<std::array<std::uint8_t, 4>, 32> sent_;
    std::atomic<bool> lost_{false};  // a message found the ring full
};
