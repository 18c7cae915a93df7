// The playing side of the slice sequencer: keys, the next slice, recording.
#pragma once

#include <boost/container/static_vector.hpp>

#include "engine/modules/midi/slices/SlicePattern.h"
#include "engine/patterns/PhrasePart.h"
#include "engine/patterns/PublishedPatterns.h"

namespace Zov::N4::slices {

class SlicePlayback : public PhrasePart {
public:
    // clang-format off
    enum {
        Keytrack = SyncMode + 1, GrooveDepth, Groove, QuantizeDepth, QuantizeGrid, Dummy1, Dummy2,
        ViewVariation, ViewShift, ViewZoom, ViewKey, ViewParam, AutoGrid, KeyFollow, PosFollow, EditTool,
        RandDepth, RandReorder, RandLevel, RandPitch, RandFilter, RandDecay, RandPan, RandReverse, Range,
        FirstVariation,
        Tags = FirstVariation + patternSlots,
        FirstName,
        ImportLoop = FirstName + patternSlots,
        ResetView,
        ParameterCount,
    };
    // clang-format on

    SlicePlayback(kxDSP* owner, kxStreamInfo* stream) : PhrasePart(owner, stream, {GrooveDepth, Groove, Range}) {}

    void process(float* const* in, float* const* out, int frames, int& flags, int offset) override;

protected:
    static constexpr unsigned ViewStale = FirstOwnNotice;

    struct Recorded {
        int slot;
        float position;
        int slice;
        bool isErased;
    };

    virtual void variationSwitched() = 0;  // by its key; audio thread

    void publish(int slot, const SlicePattern& pattern);
    double editGrid() const;
    void show(int slot) { setParameter(ViewVariation, static_cast<float>(slot) / (patternSlots - 1)); }
    int editedPattern() const override { return stepOf(ViewVariation); }
    int lastStruck() const { return lastStruck_; }  // -1 before the first
    void forgetEraseKey() { erasing_ = false; }     // any thread

    SpscRing<Recorded, 256> recorded_;

private:
    struct Played {
        Loop loop;
        boost::container::static_vector<SliceEvent, mostSlices> events;
    };
    // Its key has played it in this pass, perhaps ahead of the line that it was moved to.
    struct JustRecorded {
        float position = 0;
        int slice = -1;
        std::int64_t until = 0;  // frame
    };

    std::optional<Loop> followPattern(int slot) override;
    void keyDown(MidiEvent& event) override;
    void keyUp(MidiEvent& event) override;
    void locate() override;
    void settingsChanged() override;
    void stopped() override;
    void audition(int slice) override;
    double quantized(double time) const override { return time + quantizeDepth_ * quantizeOffset(time, quantizeGrid_); }
    void handleQueuedEvent(QueuedEvent& entry, int offset) override;

    auto startInLoop() const;
    void schedule(int index);
    int accent();
    void play(int index, int fullVelocity, double room);
    void record(int slice);
    bool wasJustRecorded(const SliceEvent& event) const;

    PublishedPatterns<Played> played_;
    double quantizeDepth_ = 0, quantizeGrid_ = 0;
    bool isFresh_ = true;     // not located since it stood still
    double plannedTime_ = 0;  // of the next slice, shifted; in the pass of position()
    Relaxed<int> lastStruck_ = -1;
    Relaxed<bool> erasing_ = false;
    std::int64_t blockStart_ = 0;  // frames
    std::array<JustRecorded, 16> justRecorded_;
};

}  // namespace Zov::N4::slices
