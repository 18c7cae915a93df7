// Gives each note of a legato line to the child that was recorded for its interval, and lets the note before ring on
// for a while. The children: "Normal", one for wider steps down, one for each step, one for wider steps up.
#include <array>
#include <utility>

#include "engine/core/NoteStack.h"
#include "engine/core/commonTypes.h"
#include "engine/core/registry.h"
#include "engine/patterns/HeldKeys.h"
#include "engine/patterns/N4MidiPartArp.h"
#include "framework/keyedData.h"

namespace Zov::N4 {
namespace {

enum { NoteChokeTime, HasExtraLowPart, HasExtraHighPart, DownIntervals, UpIntervals, ParameterCount };
enum { ChildName = 6, LayoutFits };  // data keys

const kxParameterTypeInt waitType{0, 1000, "%d", "ms"};
const kxParameterTypeInt downType{-12, 12, "%+d"};
const kxParameterTypeInt upType{0, 12};

// clang-format off
const ParameterRecord parameters[] = {
    {NoteChokeTime,    "NoteChokeTime",    0, 0,     "Note-Off Wait Time",  &waitType,  "Time to wait until previous note gets turned off"},
    {HasExtraLowPart,  "HasExtraLowPart",  0, 1,     "Has Extra Down Part", &onOffType, "Has a part for bigger downwards intervals"},
    {HasExtraHighPart, "HasExtraHighPart", 0, 1,     "Has Extra High Part", &onOffType, "Has a part for bigger upwards intervals"},
    {DownIntervals,    "DownIntervals",    0, 0.58f, "Down Intervals",      &downType,  "Biggest downward interval step available"},
    {UpIntervals,      "UpIntervals",      0, 0.42f, "Up Intervals",        &upType,    "Biggest upward interval step available"},
};
// clang-format on

constexpr int none = -1, normalChild = 0;

struct Layout {
    int extraLow, extraHigh;  // 0 or 1
    int down, up;             // the widest steps with children of their own; the first isn't above 0

    int count() const { return 1 + extraLow - down + up + extraHigh; }

    int childFor(int interval) const {
        if (interval == 0) return normalChild;
        if (interval < down) return extraLow ? 1 : normalChild;
        if (interval > up) return extraHigh ? count() - 1 : normalChild;
        return extraLow + interval - down + (interval < 0);
    }

    std::string nameOf(int child) const {
        if (child == none) return {};
        if (child == normalChild || child >= count()) return "Normal";
        if (child == childFor(down - 1)) return "Extra Down Interv.";
        if (child == childFor(up + 1)) return "Extra Up Interv.";
        const int interval = child - extraLow + down;
        return interval > 0 ? "Interval +" + std::to_string(interval) : "Interval " + std::to_string(interval - 1);
    }
};

class LegatoIntervalControl final : public N4MidiPartArp {
public:
    LegatoIntervalControl(kxDSP* owner, kxStreamInfo* stream) : N4MidiPartArp(owner, stream) {
        setParameterTable(parameters, ParameterCount, ParameterCount);
        forgetLine();
    }

    bool prepare(kxStreamInfo* stream) override {
        applyParameters();
        forgetLine();
        return N4MidiPartArp::prepare(stream);
    }

    void process(float* const* in, float* const* out, int frames, int& flags, int offset) override {
        renderBlock(in, out, frames, flags, offset);
    }

    bool midiIn(MidiEvent& event) override {
        if (startsNote(event)) {
            keys_.push(event);
            moveTo(event);
            return true;
        }
        if (endsNote(event)) releaseKey(event.data1);
        if (endsAll(event)) forgetLine();
        return N4MidiPart::midiIn(event);
    }

    const void* getData(int key, int& length) override {
        if (key == LayoutFits) return answers_.copy(key, layout().count() == childCount(), length);
        if (key != ChildName) return noAnswer(length);
        std::array<char, 100> name{};
        layout().nameOf(child_).copy(name.data(), name.size() - 1);
        return answers_.copy(key, name, length);
    }

private:
    Layout layout() const {
        return {stepOf(HasExtraLowPart), stepOf(HasExtraHighPart), stepOf(DownIntervals), stepOf(UpIntervals)};
    }

    void moveTo(MidiEvent note) {
        const Layout children = layout();
        const int pitch = HeldKeys::noteOf(note);
        const bool isLegato = child_ != none;
        if (isLegato && key_ != note.data1) endLater(key_, child_);
        child_ = isLegato && children.count() == childCount() ? children.childFor(pitch - pitch_) : normalChild;
        key_ = note.data1;
        pitch_ = pitch;
        if (ringsOnIn_[key_] == child_)
            cancelEnd(key_);
        else
            sendToChild(child_, note);
    }

    void releaseKey(int key) {
        if (const MidiEvent* const held = keys_.remove(key); !held)
            child_ = none;
        else if (held->data1 != key_)
            moveTo(*held);
        cancelEnd(key);  // the release itself goes to all children
    }

    void endLater(int key, int child) {
        endNow(key);
        ringsOnIn_[key] = child;
        const double frames = stepOf(NoteChokeTime) * static_cast<double>(stream_->sampleRate()) / 1000;
        post({.kind = QueuedEvent::Own, .time = static_cast<int>(frames), .id = key});
    }

    void handleQueuedEvent(QueuedEvent& entry, int) override { endNow(entry.id); }

    void endNow(int key) {
        MidiEvent noteOff = midiMessage(MidiEvent::NoteOff, key, 0);
        if (ringsOnIn_[key] != none) sendToChild(ringsOnIn_[key], noteOff);
        cancelEnd(key);
    }

    void cancelEnd(int key) {
        if (std::exchange(ringsOnIn_[key], none) != none) queue_.execute(MidiOutQueue::CancelId, key);
    }

    void forgetLine() {
        keys_.clear();
        queue_.execute(MidiOutQueue::Clear);
        ringsOnIn_.fill(none);
        child_ = none;
    }

    NoteStack keys_;
    Relaxed<int> child_ = none;  // that plays the line's note
    int key_ = 0, pitch_ = 0;
    std::array<int, 256> ringsOnIn_;  // by key: the child whose note-off waits in the queue
    Answers answers_;
};

const RegisteredModule<LegatoIntervalControl> registered("LegatoIntervalControl", GroupModule);

}  // namespace
}  // namespace Zov::N4
