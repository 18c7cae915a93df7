// What the stereo and the surround reverb share: early reflections of a room and a dense tail, blended and cut.
#pragma once

#include "engine/core/N4Effect.h"
#include "engine/dsp/WorkBuffer.h"
#include "engine/modules/space/reverb/EarlyReflections.h"
#include "engine/modules/space/reverb/ReverbTank.h"

namespace Zov::N4 {

namespace RoomParameter {
enum {
    PreDelay,
    ERGain,
    RoomSize,
    RTimeMain,
    RTimeHigh,
    RTFreqHigh,
    HighCut,
    Mix,
    InWidth,
    ERType,
    ERSpread,
    ReverbDelay,
    Density,
    Ambience,
    RTimeLow,
    RTFreqLow,
    OutWidth,
    ParameterCount
};

using Table = std::array<ParameterRecord, ParameterCount>;
Table table(const kxParameterType& roomType, int roomStyle);
}  // namespace RoomParameter

// Blends two channels, from mono to wider than they are.
struct Width {
    explicit Width(float amount = 0.5f);
    float operator()(float own, float other) const { return direct * own + crossed * other; }
    float direct, crossed;
};

// The module takes its input to the work channels and mixes what comes back. The fades of a change run on in silence.
template <int channelCount>
class RoomReverb : public N4Effect {
public:
    RoomReverb(kxDSP* owner, kxStreamInfo* stream, const RoomParameter::Table& parameters, int shown,
               std::span<const Room> rooms)
        : N4Effect(owner, stream, parameters, shown), reflections_(rooms) {}

    void setParameter(int index, float x) override;
    void patchDisabled() override;  // caps each decay until it is set again

protected:
    using Channels = std::array<float*, channelCount>;

    virtual void feed(const Block& block, const Channels& work) = 0;
    virtual void mix(const Block& block, const Channels& work) = 0;

    void update() override;
    void render(const Block& block) override;
    void clear();

    Glide dry_{glides_}, wet_{glides_};
    Width outWidth_;

private:
    struct LowPass {
        float input = 0, output = 0;
    };

    void reset() override;
    void rest(int frames) override;
    bool isBusy() const override { return reflections_.isPending() || tank_.isPending(); }
    void blendAndCut(const Channels& work, const Channels& room, bool hasReflections, int frames);

    EarlyReflections reflections_;
    ReverbTank<channelCount> tank_;
    std::array<WorkBuffer, channelCount> work_, room_;
    Glide reflectionGain_{glides_}, tailGain_{glides_};
    BilinearOnePole highCut_{};
    std::array<LowPass, channelCount> highCuts_;
    std::array<Relaxed<bool>, RoomParameter::ParameterCount> isCapped_;
    bool holdsSound_ = false;
};

}  // namespace Zov::N4
