// Takes turns among the layers of a sampler, or among its own children, so that repeated notes don't sound alike.
#include "engine/core/N4MidiPart.h"
#include "engine/core/commonTypes.h"
#include "engine/core/registry.h"
#include "engine/dsp/Noise.h"
#include "engine/dsp/noteValues.h"
#include "engine/patterns/requests.h"
#include "framework/keyedData.h"

namespace Zov::N4 {
namespace {

enum { MinTime, MaxTime, FirstAlt, NumAlt, Reset, Dest, LoKey, HiKey, SyncMinTime, SyncMaxTime, ParameterCount };
constexpr int currentAlternationKey = 11;

const kxParameterTypeExp minTimeType{0.001f, 1, nullptr, "s"};
const kxParameterTypeExp maxTimeType{0.3f, 30, nullptr, "s"};
const kxParameterTypeString firstType{"1|2|3|4|5|6|7|8|Random"};
const kxParameterTypeOff123 countType{"-", 8};
const kxParameterTypeString resetType{"-|RESET"};
const kxParameterTypeString destinationType{"Zones|Parts"};
const kxParameterTypeNote keyType;

constexpr char minTimeInfo[] = "Minimum time between alternation changes";
constexpr char maxTimeInfo[] = "Timeout for reverting to first alternation";

// clang-format off
const ParameterRecord parameters[] = {
    {MinTime,     "MinTime",     0, 0.5f, "Min Time",        &minTimeType,     minTimeInfo},
    {MaxTime,     "MaxTime",     0, 0.5f, "Max Time",        &maxTimeType,     maxTimeInfo},
    {FirstAlt,    "FirstAlt",    0, 0,    "First Alternate", &firstType},
    {NumAlt,      "NumAlt",      0, 0,    "Reset After",     &countType},
    {Reset,       "Reset",       0, 0,    "Reset",           &resetType,       "Manually reset to first alternation"},
    {Dest,        "Dest",        0, 0,    "Destination",     &destinationType, "Alternate between sample layers or parts"},
    {LoKey,       "LoKey",       0, 0,    "Low Key",         &keyType},
    {HiKey,       "HiKey",       0, 1,    "High Key",        &keyType},
    {SyncMinTime, "SyncMinTime", 0, 0,    "Sync Min Time",   &onOffType,       "Sync minimum time to host tempo"},
    {SyncMaxTime, "SyncMaxTime", 0, 0,    "Sync Max Time",   &onOffType,       "Sync timeout to host tempo"},
};
const ParameterRecord syncedTimes[] = {
    {MinTime, "MinTime", 0, 0.5f, "Min Time", &alternationNoteValues.type, minTimeInfo},
    {MaxTime, "MaxTime", 0, 0.5f, "Max Time", &alternationNoteValues.type, maxTimeInfo},
};
// clang-format on

constexpr int randomFirst = 8, randomChoices = 11;
constexpr std::int64_t longAgo = std::int64_t{1} << 62;  // frames

class AlternationControl final : public N4MidiPart {
public:
    AlternationControl(kxDSP* owner, kxStreamInfo* stream) : N4MidiPart(owner, stream) {
        setParameterTable(parameters, ParameterCount, ParameterCount);
    }

    bool prepare(kxStreamInfo* stream) override {
        noise_.restart();
        applyParameters();
        takeReset();
        return N4MidiPart::prepare(stream);
    }

    void setParameter(int index, float value) override {
        N4MidiPart::setParameter(index, value);
        if (index == FirstAlt || index == NumAlt || (index == Reset && stepOf(Reset) > 0)) resetWanted_.raise(1);
        if (index == SyncMinTime) report(kxObserver::ParameterChanged, MinTime, getParameter(MinTime));
        if (index == SyncMaxTime) report(kxObserver::ParameterChanged, MaxTime, getParameter(MaxTime));
    }

    const ParameterRecord* getParameterInfo(int index) override {
        return (index == MinTime || index == MaxTime) && isSynced(index) ? &syncedTimes[index]
                                                                         : N4MidiPart::getParameterInfo(index);
    }

    const void* getData(int key, int& length) override {
        return key == currentAlternationKey ? answers_.copy<std::int32_t>(key, current_, length) : noAnswer(length);
    }

    void process(float* const* in, float* const* out, int frames, int& flags, int offset) override {
        takeReset();
        sinceChange_ += frames;
        N4MidiPart::process(in, out, frames, flags, offset);
    }

    bool midiIn(MidiEvent& event) override {
        MidiEvent passed = event;
        if (startsNote(event)) {
            takeReset();
            const int pitch = event.data1 + event.transposition;
            if (pitch >= stepOf(LoKey) && pitch <= stepOf(HiKey)) count();
            if (stepOf(Dest) > 0) {
                if (const int children = childCount()) sendToChild(current_ % children, passed);
                return true;
            }
            passed.alternation = current_ + 1;
        }
        N4MidiPart::midiIn(passed);
        return true;
    }

private:
    bool isSynced(int time) const { return stepOf(time == MinTime ? SyncMinTime : SyncMaxTime) > 0; }

    bool hasPassed(int time) {
        const float value = getParameter(time);
        if (!isSynced(time) && time == MinTime && value < 0.01f) return true;
        const double frames = isSynced(time) ? stream_->samplesPerQuarterNote() * alternationNoteValues.at(value)
                                             : realValue(time) * stream_->sampleRate();
        return static_cast<double>(sinceChange_) >= std::floor(frames);
    }

    void count() {
        if (hasPassed(MaxTime)) {
            returnToFirst();
        } else if (hasPassed(MinTime)) {
            current_ = current_ + 1;
            if (stepOf(NumAlt) > 0 && current_ >= first_ + stepOf(NumAlt)) returnToFirst();
        } else {
            return;
        }
        sinceChange_ = 0;
    }

    void returnToFirst() {
        current_ = first_ = stepOf(FirstAlt) == randomFirst ? noise_.next() % randomChoices : stepOf(FirstAlt);
    }

    void takeReset() {
        if (!resetWanted_.take()) return;
        returnToFirst();
        sinceChange_ = longAgo;
    }

    PendingBits resetWanted_;
    int first_ = 0;
    Relaxed<int> current_ = 0;
    std::int64_t sinceChange_ = longAgo;
    Noise noise_;
    Answers answers_;
};

const RegisteredModule<AlternationControl> registered("AlternationControl", GroupModule);

}  // namespace
}  // namespace Zov::N4
