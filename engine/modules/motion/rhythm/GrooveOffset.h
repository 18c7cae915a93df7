// Lets an effect follow the groove of a sequencer above it.
#pragma once

#include "engine/patterns/groove.h"
#include "framework/kxDSP.h"

namespace Zov::N4 {

class GrooveOffset {
public:
    // From the module's pollObserver(). Asks every tenth time; without an answer the groove stays.
    void poll(kxDSP& module);

    // How much later than on the grid something at this time of the song is due. Both in quarter notes.
    double at(double time, const kxStreamInfo& stream) const;

private:
    SharedGrooveTable offsets_;
    int untilAsking_ = 1;
};

}  // namespace Zov::N4
