// What both surround panners are made of: five speakers on a circle, a rotation, and gains that follow it.
#pragma once

#include <array>

#include "engine/core/N4Effect.h"
#include "engine/core/SurroundChannel.h"
#include "engine/dsp/Lanes.h"
#include "framework/kxParameterType.h"

namespace Zov::N4 {

// Mixes the five full-range inputs into six outputs; the LFE input passes. A panner only fills in the gains: about
// every 1.45 ms, and they ramp in between.
class PanCircle : public N4Effect {
public:
    // The last parameters of a panner's table.
    enum Shared { RearOrder, LfeLevel, Rotate, Auto, Sync, Rate, SharedCount };
    static const kxParameterTypeString rearOrderType, autoType;
    static const kxParameterTypedB lfeLevelType;
    static const kxParameterTypeLfoRate rateType;

    PanCircle(kxDSP* owner, kxStreamInfo* stream, std::span<const ParameterRecord> parameters);

protected:
    enum Place { Left, Centre, Right, RearRight, RearLeft, PlaceCount };  // clockwise
    using Ring = std::array<float, PlaceCount>;                           // a gain for each place
    using Gains = std::array<Ring, PlaceCount>;                           // for each input, by its own place

    virtual Gains gainsAt(float turns) const = 0;
    void update() override;  // a panner's own calls it

    // Falls from 1 to 0 while the distance grows from 0 to 1, much like a quarter of a cosine.
    static float bell(float distance);
    // A sound that stands so many turns clockwise of the left speaker, shared by the two next to it.
    static Ring ringPan(float turns, float gain = 1);
    // Gives so much of the centre's feed, 0..1, to the centre speaker, and the rest to left and right.
    static void applyCentreLevel(Ring& ring, float level);
    // Blends, as the divergence falls from 1 to 0, toward the same gain for all speakers.
    static void applyDivergence(Ring& ring, float divergence, float sameGain);
    // Exchanges the rear speakers when that is set.
    void applyRearOrder(Ring& ring) const;

private:
    // What an input gives to the outputs, in the order of the channels.
    struct Feed {
        Lanes corners, centreAndLfe;
    };
    using Feeds = std::array<Feed, PlaceCount>;  // by the input's channel

    void reset() override;
    void rest(int frames) override;
    void render(const Block& block) override;
    void startRamp(int frame);
    Feeds feedsNow() const;
    void turnBy(int frames);

    const int firstShared_;
    ParameterRecord syncedRate_;

    int interval_ = 1, countdown_ = 0;  // frames
    bool stale_ = true;                 // nothing was heard: the gains may jump
    bool synced_ = false, rearsExchanged_ = false;
    float direction_ = 0, rotation_ = 0, lfeGain_ = 0;
    double cyclesPerFrame_ = 0, cyclesPerQuarterNote_ = 0;
    double phase_ = 0;  // 0..1, where the running ramp ends
    Feeds feeds_{}, steps_{};
};

}  // namespace Zov::N4
