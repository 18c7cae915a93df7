// Lets an effect follow the groove of a sequencer above it.
#pragma once

#include <array>

#include "framework/kxDSP.h"

namespace Zov::N4 {

class GrooveOffset {
public:
    // From the module's pollObserver(). Asks every tenth time; without an answer the groove stays.
    void poll(kxDSP& module);

    // How much later than on the grid something at this time of the song is due. Both in quarter notes.
    double at(double time, const kxStreamInfo& stream) const;

private:
    std::array<Relaxed<float>, 16> offsets_;  // of the sixteenths of a bar
    int untilAsking_ = 1;
};

}  // namespace Zov::N4
