// The playing side of the loop player: keys, the place in the loop, one slice at a time.
#pragma once

#include "engine/modules/midi/slices/RexPattern.h"
#include "engine/patterns/HeldKeys.h"
#include "engine/patterns/N4MidiPartArp.h"
#include "engine/patterns/PhraseClock.h"
#include "engine/patterns/PublishedPatterns.h"

namespace Zov::N4::slices {

class RexPlayback : public N4MidiPartArp {
public:
    static constexpr int variationCount = 4;
    // clang-format off
    enum {
        Latch, Speed, SplitMode, Keytrack, Retrigger, SwingDepth, SwingMode, Variation, QuantizeDepth, QuantizeGrid,
        HostSync, Length,
        FirstVariation,
        FirstName = FirstVariation + variationCount,
        ImportLoop = FirstName + variationCount,
        ParameterCount,
    };
    // clang-format on

    using N4MidiPartArp::N4MidiPartArp;

    bool prepare(kxStreamInfo* stream) override;
    void process(float* const* in, float* const* out, int frames, int& flags, int offset) override;
    bool midiIn(MidiEvent& event) override;
    void tempoChanged(int flags, double jump) override;
    void patchDisabled() override;

protected:
    void publish(int variation, const RexPattern& pattern);  // editing side

    // Any thread.
    void requestAudition(int slice) { audition_.set(slice); }
    int splitKey() const;
    double loopEnd() const;  // of all variations
    double shifted(double time) const;
    float playPosition() const;  // -1 while stopped
    int lastStruck() const { return lastStruck_; }

private:
    // A change of any of these moves the slice that is planned.
    struct Timing {
        double unitsPerSample = 0, loopEnd = 4;
        float quantizeDepth = 0, quantizeGrid = 0;
        bool operator==(const Timing&) const = default;
    };

    void handleQueuedEvent(QueuedEvent& entry, int offset) override;
    void renderSpan(float* const* in, float* const* out, int frames, int& flags, int offset) override;

    void takeRequests();
    void keyDown(const MidiEvent& event);
    void keyUp(const MidiEvent& event);
    bool followsSong() const { return stream_->playing() && stepOf(HostSync) == 1; }
    void startPass();
    void locate(double grace = 0);  // units by which a slice may have begun
    void moveBy(double units);
    void schedule(int index);
    void play(int slice, int velocity, float pitch = 0, bool releasesOthers = false);
    void stop();

    PublishedPatterns<RexPattern, variationCount> played_;
    Relaxed<float> firstLoopEnd_ = 4.0f;
    PendingValue audition_;

    PhraseClock clock_;
    Timing timing_;
    Relaxed<bool> running_ = false;
    Relaxed<double> position_ = 0.0;  // a pass less while the planned slice lies in the next one
    double struck_ = 0;               // straight time of the last slice, in the same pass
    int now_ = 0;                     // frames of this block
    int eventsInLoop_ = 0;
    Relaxed<int> lastStruck_ = -1;
    std::optional<int> soundingSlice_;

    HeldKeys loopKeys_, sliceKeys_;
    bool latch_ = false;
    bool stopsAtRelease_ = false;  // the patch was disabled under held keys
    int velocity_ = 100, transposition_ = 0;
    std::optional<MidiEvent> pitchState_;
};

}  // namespace Zov::N4::slices
