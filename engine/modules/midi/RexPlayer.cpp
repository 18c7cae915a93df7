// Plays a sliced loop on the slice player below it: keys above a split start and transpose it, those below play single
// slices.
#include <algorithm>
#include <utility>

#include "engine/content/BeatAnalysis.h"
#include "engine/content/SampleREX.h"
#include "engine/core/commonTypes.h"
#include "engine/core/expandedTable.h"
#include "engine/core/registry.h"
#include "engine/modules/midi/slices/RexPlayback.h"
#include "engine/modules/midi/slices/shuffleSlices.h"
#include "engine/modules/midi/slices/sliceParts.h"
#include "engine/patterns/phraseLists.h"

namespace Zov::N4::slices {
namespace {

using P = RexPlayback;

const kxParameterTypeString splitType{
    "Loop Only|Loop from C0|Loop from C1|Loop from C2|Loop from C3|Loop from C4|Loop from C5|Slices Only"};
const kxParameterTypeString swingType{"1/32|1/16|1/8|1/4"};
const kxParameterTypeString variationType{"Variation 1|Variation 2|Variation 3|Variation 4"};
const kxParameterTypeString gridType{"1/32|1/32T|1/16|1/16T"};
const kxParameterTypeString hostSyncType{"Off|On"};
const kxParameterTypeString lengthType{"Original|1 Bar|2 Bar|3 Bar|4 Bar"};

// clang-format off
const auto parameters = expandedTable(P::ParameterCount, {
    {P::Latch,              "Latch",          0,    0,     "Latch On/Off",      &onOffType},
    {P::Speed,              "Speed",          0,    0.5f,  "Speed",             &stepSpeedType},
    {P::SplitMode,          "SplitMode",      0,    0.3f,  "Split Mode",        &splitType},
    {P::Keytrack,           "Keytrack",       0,    1,     "Keytracking",       &percentType},
    {P::Retrigger,          "Retrigger",      0,    0,     "Retrigger",         &onOffType},
    {P::SwingDepth,         "SwingDepth",     0,    0,     "Swing",             &percentType},
    {P::SwingMode,          "SwingMode",      0,    0.33f, "Swing Mode",        &swingType},
    {P::Variation,          "CurVariation",   0,    0,     "Current Variation", &variationType},
    {P::QuantizeDepth,      "HQDepth",        0,    0,     "Quantize Depth",    &percentType},
    {P::QuantizeGrid,       "HQGrid",         0,    0,     "Quantize Grid",     &gridType},
    {P::HostSync,           "HostSync",       0,    0,     "Host Sync",         &hostSyncType},
    {P::Length,             "Length",         0,    0.4f,  "Loop Length",       &lengthType},
    {P::FirstVariation,     "VARIATION%",     0,    0,     "Variation %"},
    {P::FirstName,          "VARIATIONNAME%", text, 0,     "Variation Name %"},
    {P::ImportLoop,         "IMPORT_REXFILE", text, 0,     "Import RexFile"},
});
// clang-format on

// Data keys beyond the table.
enum { Randomize = 22, Restore, Copy, Paste, Edit, View, PlayPosition, PlayedEvent };

struct RexCommand {
    enum Code : std::int32_t { SetSlice, Mute, Audition };
    std::int32_t event, code, value, unused;
};

struct RexView {
    std::int32_t count;
    float loopEnd;
    std::array<float, RexPattern::capacity> positions, lengths, slices, heard;
};
static_assert(sizeof(RexView) == 1480);

class RexPlayer final : public RexPlayback {
public:
    RexPlayer(kxDSP* owner, kxStreamInfo* stream) : RexPlayback(owner, stream) {
        setParameterTable(parameters.data(), FirstVariation, ParameterCount);
        for (RexPattern& pattern : stored_)
            for (int i = 0; i < 16; ++i) pattern.events.push_back({0.25f * static_cast<float>(i), i, i});
    }

    bool setData(int key, const void* bytes, int length) override {
        const int current = stepOf(Variation);
        if (key >= FirstVariation && key < FirstName) {
            const auto pattern = RexPattern::read(imageOf(bytes, length));
            if (pattern) load(key - FirstVariation, *pattern);
            return pattern.has_value();
        }
        if (key >= FirstName && key < ImportLoop) return names_.set(key - FirstName, textOf(bytes, length));
        switch (key) {
            case ImportLoop: return importLoop(textOf(bytes, length));
            case Randomize: randomize(current); return true;
            case Restore: replace(current, stored_[current]); return true;
            case Copy: clipboard_ = live_[current]; return true;
            case Paste:
                if (clipboard_.count() > 0) replace(current, clipboard_);
                return true;
            case Edit:
                return withValue<RexCommand>(bytes, length, [&](const RexCommand& command) { edit(current, command); });
            default: return RexPlayback::setData(key, bytes, length);
        }
    }

    const void* getData(int key, int& length) override {
        if (key >= FirstVariation && key < FirstName)
            return answers_.copy(key, live_[key - FirstVariation].image(), length);
        if (key >= FirstName && key < ImportLoop) return names_.get(key - FirstName, length);
        switch (key) {
            case View: return answers_.copy(key, view(), length);
            case PlayPosition: {
                const float position = playPosition();
                return answers_.copy(key, position < 0 ? -1 : position + 8, length);
            }
            case PlayedEvent: return answers_.copy(key, lastStruck(), length);
            case triggerKeyCode: return answers_.copy(key, splitKey(), length);
            default: return noAnswer(length);
        }
    }

private:
    void replace(int variation, const RexPattern& pattern) { publish(variation, live_[variation] = pattern); }

    void load(int variation, const RexPattern& pattern) {
        if (pattern.count() > 0) stored_[variation] = pattern;  // a patch brings its unused variations too
        replace(variation, pattern);
        report(kxObserver::ParameterSet, Length, getParameter(Length));  // by this an editor knows to draw anew
    }

    bool importLoop(const std::string& path) {
        const auto item = content::load(context() ? context()->content : nullptr, path.c_str(), true);
        Sample* const sample = item ? item->sample() : nullptr;
        // A patch makes this part before the player below it, so a wave file may not have been analysed yet.
        const auto pattern = sample ? RexPattern::ofLoop(sample->analysis<BeatAnalysis>().positions) : std::nullopt;
        SampleREX::unloadLibrary();
        for (int variation = 0; pattern && variation < variationCount; ++variation) load(variation, *pattern);
        return pattern.has_value();
    }

    void edit(int variation, const RexCommand& command) {
        if (command.event < 0 || command.event >= live_[variation].count()) return;
        RexEvent& event = live_[variation].events[command.event];
        if (command.code == RexCommand::Audition) return requestAudition(event.slice);
        if (command.code == RexCommand::SetSlice) event.slice = std::clamp(command.value, 0, RexPattern::capacity - 1);
        if (command.code == RexCommand::Mute) event.muted = !event.muted;
        publish(variation, live_[variation]);
    }

    void randomize(int variation) {
        constexpr ShuffleAmounts amounts{1.5f, 0.95f, 0.98f, 0.8f};
        const Recipe recipe = std::exchange(recipe_, recipe_.next());
        RexPattern pattern = live_[variation];
        const RexPattern& original = stored_[variation];
        if (recipe.startsAfresh() || recipe.reorders())
            for (int i = 0; i < std::min(pattern.count(), original.count()); ++i) {
                const bool muted = pattern.events[i].muted;
                pattern.events[i] = original.events[i];
                pattern.events[i].muted = muted;
            }
        shuffleEvents(pattern.events, pattern.loopEnd, recipe, amounts, noise_);
        replace(variation, pattern);
    }

    RexView view() const {
        const RexPattern& pattern = live_[stepOf(Variation)];
        RexView view{pattern.count(), static_cast<float>(loopEnd()), {}, {}, {}, {}};
        float next = view.loopEnd;
        for (int i = pattern.count() - 1; i >= 0; --i) {
            const RexEvent& event = pattern.events[i];
            view.positions[i] = static_cast<float>(shifted(event.position));
            view.lengths[i] = std::max(next - view.positions[i], 0.0f);
            view.slices[i] = static_cast<float>(event.slice);
            view.heard[i] = event.muted ? 0 : 1;
            if (!event.muted) next = std::min(next, view.positions[i]);
        }
        return view;
    }

    std::array<RexPattern, variationCount> live_, stored_;  // the second is what "restore" returns to
    RexPattern clipboard_;
    VariationNames<variationCount> names_;
    Recipe recipe_;
    Noise noise_;
    Answers answers_;
};

const RegisteredModule<RexPlayer> registered("RexPlayer", GroupModule);

}  // namespace
}  // namespace Zov::N4::slices
