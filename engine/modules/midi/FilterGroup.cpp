// A group with an output of its own. Up to three conditions decide which notes reach its children and how loud; it can
// also play them when keys go up, or when a condition becomes true.
#include <algorithm>
#include <span>
#include <utility>
#include <vector>

#include "engine/core/N4SendAndOutput.h"
#include "engine/core/commonTypes.h"
#include "engine/core/registry.h"
#include "engine/modules/midi/filterGroup/NoteFilter.h"
#include "framework/keyedData.h"

namespace Zov::N4::filterGroup {
namespace {

using namespace zovPlugin;
using F = NoteFilter;

constexpr int A = F::firstOf(0), B = F::firstOf(1), C = F::firstOf(2);

const kxParameterTypeString sourceType{
    "Key|Velocity|ModWheel|Sustain Pedal|Soft Pedal|Playing Speed|Legato Interval|Held Notes|Random Value"
    "|Smart Knob 1|Smart Knob 2|Smart Knob 3|Smart Knob 4|Smart Knob 5|Smart Knob 6|Keyswitch"};
const kxParameterTypeInt controllerType{0, 127};
const kxParameterTypeString triggerType{"Note On|Note Off|Key Up|Condition A True"};
const kxParameterTypeString velocitySourceType{"Note-on|Note-off"};
const kxParameterTypeExp decayType{0.01f, 100, "%.2f", "s"};
const kxParameterTypeInt octaveType{-4, 8, "%+d", "oct"};
const kxParameterTypeInt semitoneType{-12, 24, "%+d", "semi"};
const kxParameterTypeFloat centsType{-100, 100, "%+.1f", "cents"};
const kxParameterTypeString bendType{"-|0|1|2|3|4|5|6|7|8|9|10|11|12|13|14|15|16|17|18|19|20|21|22|23|24"};
const kxParameterTypedB levelType{-100, 12, "%+.1f"};
const kxParameterTypePan panType;
const kxParameterTypeLin_dB sendType{-100, 0};

// clang-format off
const ParameterRecord parameters[] = {
    {F::Filtering,            "Filtering",          0, 0,      "Filtering Active",  &onOffType},
    {A + F::Kind,             "Condition1",         0, 0,      "Condition A",       &sourceType},
    {A + F::RangeLow,         "RangeLow1",          0, 0,      "Range A Low",       &percentType},
    {A + F::RangeHigh,        "RangeHigh1",         0, 1,      "Range A High",      &percentType},
    {A + F::FadeLow,          "FadeLow1",           0, 0,      "Range A Fade Low",  &percentType},
    {A + F::FadeHigh,         "FadeHigh1",          0, 0,      "Range A Fade High", &percentType},
    {A + F::Active,           "Active1",            0, 1,      "Range A Active",    &onOffType},
    {A + F::CustomController, "CustomCC1",          0, 0.127f, "Range A MIDI CC",   &controllerType},
    {B + F::Kind,             "Condition2",         0, 0.07f,  "Condition B",       &sourceType},
    {B + F::RangeLow,         "RangeLow2",          0, 0,      "Range B Low",       &percentType},
    {B + F::RangeHigh,        "RangeHigh2",         0, 1,      "Range B High",      &percentType},
    {B + F::FadeLow,          "FadeLow2",           0, 0,      "Range B Fade Low",  &percentType},
    {B + F::FadeHigh,         "FadeHigh2",          0, 0,      "Range B Fade High", &percentType},
    {B + F::Active,           "Active2",            0, 1,      "Range B Active",    &onOffType},
    {B + F::CustomController, "CustomCC2",          0, 0.15f,  "Range B MIDI CC",   &controllerType},
    {C + F::Kind,             "Condition3",         0, 0,      "Condition C",       &sourceType},
    {C + F::RangeLow,         "RangeLow3",          0, 0,      "Range C Low",       &percentType},
    {C + F::RangeHigh,        "RangeHigh3",         0, 1,      "Range C High",      &percentType},
    {C + F::FadeLow,          "FadeLow3",           0, 0,      "Range C Fade Low",  &percentType},
    {C + F::FadeHigh,         "FadeHigh3",          0, 0,      "Range C Fade High", &percentType},
    {C + F::Active,           "Active3",            0, 0,      "Range C Active",    &onOffType},
    {C + F::CustomController, "CustomCC3",          0, 0.537f, "Range C MIDI CC",   &controllerType},
    {F::SendNoteOn,           "SendNoteOn",         0, 0,      "Trigger On",        &triggerType},
    {F::NoteOnVelocity,       "NoteOnVelocity",     0, 0,      "Velocity Source",   &velocitySourceType},
    {F::HoldTimeToLevel,      "HoldTimeToLevel",    0, 1,      "Level Decay",       &decayType},
    {F::HoldTimeToVelocity,   "HoldTimeToVelocity", 0, 1,      "Velocity Decay",    &decayType},
    {F::HoldTimeKeytrack,     "HoldTimeKeytrack",   0, 0,      "Decay Keytrack",    &percentType},
    {F::Octave,               "Octave",             0, 0.5f,   "Octave",            &octaveType},
    {F::Transpose,            "Transpose",          0, 0.5f,   "Semi",              &semitoneType},
    {F::FineTune,             "FineTune",           0, 0.5f,   "Fine Tune",         &centsType},
    {F::BendRangeUp,          "BendRangeUp",        0, 0,      "Pitch Bend Up",     &bendType},
    {F::BendRangeDown,        "BendRangeDown",      0, 0,      "Pitch Bend Down",   &bendType},
    {F::Level,                "Level",              0, 0.5f,   "Level",             &levelType},
    {F::Pan,                  "Pan",                0, 0.5f,   "Pan",               &panType},
    {F::OutputBus,            "OutputBus",          0, 0,      "Output",            &N4SendAndOutput::busType},
    {F::FirstSend,            "Send1On",            0, 0,      "Send 1",            &onOffType},
    {F::FirstSend + 1,        "Send1Pre",           0, 0,      "Send 1 Pre",        &onOffType},
    {F::FirstSend + 2,        "Send1Level",         0, 0,      "Send 1 Level",      &sendType},
    {F::FirstSend + 3,        "Send2On",            0, 0,      "Send 2",            &onOffType},
    {F::FirstSend + 4,        "Send2Pre",           0, 0,      "Send 2 Pre",        &onOffType},
    {F::FirstSend + 5,        "Send2Level",         0, 0,      "Send 2 Level",      &sendType},
    {F::FirstSend + 6,        "Send3On",            0, 0,      "Send 3",            &onOffType},
    {F::FirstSend + 7,        "Send3Pre",           0, 0,      "Send 3 Pre",        &onOffType},
    {F::FirstSend + 8,        "Send3Level",         0, 0,      "Send 3 Level",      &sendType},
    {F::FirstSend + 9,        "Send4On",            0, 0,      "Send 4",            &onOffType},
    {F::FirstSend + 10,       "Send4Pre",           0, 0,      "Send 4 Pre",        &onOffType},
    {F::FirstSend + 11,       "Send4Level",         0, 0,      "Send 4 Level",      &sendType},
};
// clang-format on

// The records of each condition's low and high end, as they are shown for each source.
const auto rangeRecords = [] {
    std::array<std::array<std::array<ParameterRecord, sourceCount>, 2>, F::conditionCount> records;
    for (int condition = 0; condition < F::conditionCount; ++condition)
        for (int end = 0; end < 2; ++end)
            for (int source = 0; source < sourceCount; ++source) {
                ParameterRecord& record = records[condition][end][source];
                record = parameters[F::firstOf(condition) + F::RangeLow + end];
                record.type = rangeTypeOf(static_cast<Source>(source));
            }
    return records;
}();

enum : int {
    MeasuredValues = 48,  // get: a float for each condition, -1 before its first
    TakeOver,             // set: in place of bytes, another part of the patch
    TakeOverAgain = fourCharCode("reci"),
};

using Settings = std::vector<std::pair<int, float>>;

// Output, pitch and zones of a part that keeps them at these indices, as the group's parameters.
Settings settingsOf(kxDSP& part) {
    constexpr int firstOutput = 3, firstPitch = 22, keyZone = 28, velocityZone = 32;
    Settings settings{{F::Filtering, 0}};
    for (int index = F::Octave; index < F::Level; ++index)
        settings.emplace_back(index, part.getParameter(firstPitch + index - F::Octave));
    for (int index = F::Level; index < F::ParameterCount; ++index)
        settings.emplace_back(index, index == F::OutputBus ? 0 : part.getParameter(firstOutput + index - F::Level));

    const auto takeZone = [&](int zone, int first, float source) {
        const float low = part.getParameter(zone), fadeLow = part.getParameter(zone + 1),
                    high = part.getParameter(zone + 2), fadeHigh = part.getParameter(zone + 3);
        const bool limits = low != 0 || fadeLow != 0 || high != 1 || fadeHigh != 0;
        settings.emplace_back(first + F::Active, limits);
        if (!limits) return;
        settings.insert(settings.end(), {{F::Filtering, 1},
                                         {first + F::Kind, source},
                                         {first + F::RangeLow, low},
                                         {first + F::RangeHigh, high},
                                         {first + F::FadeLow, fadeLow},
                                         {first + F::FadeHigh, fadeHigh}});
    };
    takeZone(keyZone, A, 0);
    takeZone(velocityZone, B, 0.069f);
    return settings;
}

class FilterGroup final : public NoteFilter {
public:
    FilterGroup(kxDSP* owner, kxStreamInfo* stream) : NoteFilter(owner, stream), output_(context()) {
        setParameterTable(parameters, ParameterCount, ParameterCount);
    }

    bool prepare(kxStreamInfo* stream) override {
        NoteFilter::prepare(stream);
        const int size = stream_->maxBlockSize();
        samples_.assign(channels_.size() * size, 0.0f);
        for (std::size_t channel = 0; channel < channels_.size(); ++channel)
            channels_[channel] = samples_.data() + channel * size;
        output_.prepare(stream_);
        return true;
    }

    void setParameter(int index, float value) override {
        NoteFilter::setParameter(index, value);
        if (index == A + Kind || index == B + Kind || index == C + Kind)
            for (const int end : {index + RangeLow, index + RangeHigh})
                report(kxObserver::ParameterChanged, end, getParameter(end));
    }

    const ParameterRecord* getParameterInfo(int index) override {
        for (int condition = 0; condition < conditionCount; ++condition)
            if (const int first = firstOf(condition); index == first + RangeLow || index == first + RangeHigh)
                return &rangeRecords[condition][index - first - RangeLow][stepOf(first + Kind)];
        return NoteFilter::getParameterInfo(index);
    }

    void patchStateChanged(const PatchState&) override { changed(); }

    void process(float* const*, float* const* out, int frames, int& flags, int offset) override {
        const double position = stream_->position();
        int childFlags = ProcessFlags::InputSilent | ProcessFlags::OutputSilent;
        for (int done = 0; done < frames;) {
            const int span = beginSpan(frames - done);
            N4MidiPart::process(channels_.data(), channels_.data(), span, childFlags, offset + done);
            endSpan(span);
            if ((done += span) < frames) stream_->advance(span);
        }
        stream_->setPosition(position);

        const PartRecord* const own = entry() ? entry()->record : nullptr;
        const float heard = own ? (1 - own->muteGain) * (1 - own->bypassGain) : 1;
        const int width = childFlags & ProcessFlags::OutputSilent ? 0 : channelWidth(childFlags);
        if (output_.mix(channels_.data(), out, frames, offset, width, heard))
            flags = (flags & ~ProcessFlags::OutputSilent) | (childFlags & widthBits);
        if (width > 0)  // all of them: a child may have dropped channels that another had added
            for (float* const channel : channels_) std::fill_n(channel + offset, frames, 0.0f);
    }

    bool setData(int key, const void* bytes, int length) override {
        if (key == PatchKey::PartEntry && bytes) placeGroupsBelow(*static_cast<const PartEntry*>(bytes));
        if (key != TakeOver && key != TakeOverAgain) return NoteFilter::setData(key, bytes, length);
        kxDSP* const other = patch() ? patch()->part(patch()->partIndex(static_cast<const kxDSP*>(bytes))) : nullptr;
        if (other) takenOver_ = settingsOf(*other);
        return other != nullptr;
    }

    const void* getData(int key, int& length) override {
        if (key != MeasuredValues) return noAnswer(length);
        std::ranges::copy(shownValues_, measured_.begin());
        return answer(measured_, length);
    }

    void pollObserver() override {
        for (const auto& [index, value] : std::exchange(takenOver_, {})) patch()->setChildParameter(this, index, value);
        NoteFilter::pollObserver();
    }

private:
    static void placeGroupsBelow(const PartEntry& own) {
        for (const PartEntry& part : std::span(&own + 1, own.below))
            if (auto* const group = dynamic_cast<FilterGroup*>(part.record->module)) group->output_.placeInGroup();
    }

    void takeSettings() override {
        NoteFilter::takeSettings();
        const float level = 2 * getParameter(Level);
        output_.setParameter(N4SendAndOutput::Level, level * level);
        for (int index = Pan; index < ParameterCount; ++index) output_.setParameter(index - Level, getParameter(index));
    }

    N4SendAndOutput output_;
    std::vector<float> samples_;  // silent between two blocks
    std::array<float*, N4Patch::channelCount> channels_{};
    Settings takenOver_;  // until the next poll, when the patch knows this part
    std::array<float, conditionCount> measured_{};
};

const RegisteredModule<FilterGroup> registered("FilterGroup", GroupModule);

}  // namespace
}  // namespace Zov::N4::filterGroup
