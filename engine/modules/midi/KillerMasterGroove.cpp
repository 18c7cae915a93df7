// One timing template for all sequencers whose groove is "Master": an offset for each sixteenth, times a depth that
// goes from turned round over nothing to full.
#include <algorithm>
#include <cmath>

#include "engine/core/N4Instance.h"
#include "engine/core/N4MidiPart.h"
#include "engine/core/commonTypes.h"
#include "engine/core/registry.h"
#include "engine/modules/midi/masterGroove/GrooveHelper.h"
#include "engine/patterns/requests.h"
#include "framework/keyedData.h"

namespace Zov::N4 {
namespace {

enum { AccentDepth, GrooveDepth, Dummy1, Dummy2, AccentPattern, GroovePattern, AccentName, GrooveName, ParameterCount };
enum { Template = 9, ScaledTemplate, TemplateRecord, BuiltInTemplate, EditStep = 14 };  // further data keys

constexpr int updated = fourCharCode("updt");

// clang-format off
const ParameterRecord parameters[] = {
    {AccentDepth,   "AccentDepth", 0,    1,    "Accent Depth", &percentType},
    {GrooveDepth,   "GrooveDepth", 0,    0.5f, "Groove Depth", &percentType},
    {Dummy1,        "DUMMY1",      0,    0,    " "},
    {Dummy2,        "DUMMY2",      0,    0,    " "},
    {AccentPattern, "ACCENTPATT",  0,    0,    "Accent Pattern"},
    {GroovePattern, "GROOVEPATT",  0,    0,    "Groove Pattern"},
    {AccentName,    "ACCENTNAME",  text, 0,    "Accent Pattern Name"},
    {GrooveName,    "GROOVENAME",  text, 0,    "Groove Pattern Name"},
};
// clang-format on

struct BuiltIn {
    const char* name;
    float scale;
    int period;  // sixteenths
    GrooveTable shape;
};
constexpr BuiltIn builtIns[] = {
    {"1/16 Swing", 0.25f, 2, {0, 0.333f}},
    {"1/8 Swing", 0.55f, 4, {0, 0.167f, 0.333f, 0.167f}},
    {"1/4 Swing", 1, 8, {0, 0.082f, 0.167f, 0.247f, 0.333f, 0.247f, 0.167f, 0.082f}},
    {"Laid Back", 0.25f, 16, wholeBarGroove},
    {"Ahead", -0.25f, 16, halfBarGroove},
};

struct StepEdit {
    enum Mode { Absolute, Relative };
    enum Flag { AllSteps = 1, Fine = 2, Reset = 4 };

    std::int32_t mode, step, flags;
    float value;
    std::int32_t unused;
};

bool isWithinAQuarter(const GrooveTable& table) {
    return std::ranges::all_of(table, [](float offset) { return std::abs(offset) <= 1; });
}

// A step that has moved past its neighbours pushes them along, all but the `kept` one.
void keepInOrder(GrooveTable& table, int kept = -1) {
    for (int step = 0; step < 16; ++step) {
        const float offset = table[step];
        for (int distance = 1; distance <= 4 && offset != 0; ++distance) {
            const int way = offset > 0 ? distance : -distance, other = (step + way + 16) % 16;
            const float level = offset - 0.25f * static_cast<float>(way);
            if (other != kept)
                table[other] = offset > 0 ? std::max(table[other], level) : std::min(table[other], level);
        }
    }
}

class KillerMasterGroove final : public N4Part {
public:
    KillerMasterGroove(kxDSP* owner, kxStreamInfo* stream) : N4Part(owner, stream) {
        setParameterTable(parameters, Dummy1, ParameterCount);
        for (int step = 1; step < 16; step += 2) reference_[step] = 0.083333f;
        setTemplate(reference_);
    }

    void setParameter(int index, float value) override {
        N4Part::setParameter(index, value);
        if (index != GrooveDepth) return;
        publish();
        notices_.raise(TableChanged);
    }

    bool setData(int key, const void* bytes, int length) override {
        switch (key) {
            case AccentPattern: return true;
            case GroovePattern: return length != sizeof(GrooveTable) || load(valueOf<GrooveTable>(bytes, length));
            case AccentName: accentName_ = length < 2 ? "" : textOf(bytes, length); return true;
            case GrooveName: rename(length < 2 ? "" : textOf(bytes, length)); return true;
            case TemplateRecord: return !bytes || derive(imageOf(bytes, length));
            case BuiltInTemplate:
                if (const auto index = exactValueOf<std::uint32_t>(bytes, length);
                    index && *index < std::size(builtIns))
                    choose(builtIns[*index]);
                return true;
            case EditStep:
                if (const auto step = exactValueOf<StepEdit>(bytes, length)) edit(*step);
                return true;
            default: return false;
        }
    }

    const void* getData(int key, int& length) override {
        switch (key) {
            case PatchKey::MasterGroove: length = sizeof published_; return published_.data();
            case GroovePattern:
            case Template: return answers_.copy(key, plain(template_), length);
            case ScaledTemplate: return answers_.copy(key, plain(published_), length);
            case AccentName: return answer(accentName_, length);
            case GrooveName: return answer(grooveName_, length);
            default: return noAnswer(length);
        }
    }

    void pollObserver() override {
        if (notices_.take(TableChanged)) {
            publish();  // an edit and automation may have written it at the same time
            report(kxObserver::DataChanged, updated);
            if (instance()) tell(*instance(), PatchKey::GrooveChanged);
        }
        N4Part::pollObserver();
    }

private:
    static constexpr unsigned TableChanged = 1;

    static GrooveTable plain(const SharedGrooveTable& shared) {
        GrooveTable table;
        std::ranges::copy(shared, table.begin());
        return table;
    }

    void publish() {
        const float scale = 2 * getParameter(GrooveDepth) - 1;
        for (int step = 0; step < 16; ++step) published_[step] = scale * template_[step];
    }

    void setTemplate(const GrooveTable& table) {
        std::ranges::copy(table, template_.begin());
        publish();
        notices_.raise(TableChanged);
    }

    void rename(std::string name) {
        grooveName_ = std::move(name);
        report(kxObserver::DataChanged, updated);
    }

    // Values that make no sense may have been written in the other byte order.
    bool load(std::optional<GrooveTable> table) {
        if (!table) return false;
        if (!isWithinAQuarter(*table))
            for (float& offset : *table) std::ranges::reverse(std::as_writable_bytes(std::span(&offset, 1)));
        if (!isWithinAQuarter(*table)) return false;
        setTemplate(reference_ = *table);
        report(kxObserver::DataChanged, updated);
        return true;
    }

    bool derive(ImageView record) {
        GrooveHelper groove;
        if (!groove.update(record)) return false;
        if (auto table = groove.offsets()) {
            keepInOrder(*table);
            setTemplate(reference_ = *table);
        }
        return true;
    }

    void choose(const BuiltIn& builtIn) {
        for (int step = 0; step < 16; ++step) reference_[step] = builtIn.scale * builtIn.shape[step % builtIn.period];
        setTemplate(reference_);
        rename(builtIn.name);
    }

    void edit(const StepEdit& edit) {
        if (edit.step < 0 || edit.step > 15 || !std::isfinite(edit.value)) return;
        const bool reset = edit.flags & StepEdit::Reset;
        GrooveTable table = plain(template_);
        if (edit.mode == StepEdit::Absolute) {
            table[edit.step] = reset ? 0 : std::clamp(edit.value, -1.0f, 1.0f);
            keepInOrder(table, edit.step);
            reference_ = table;
        } else if (edit.mode == StepEdit::Relative) {
            const float way = edit.flags & StepEdit::Fine ? 0.2f * edit.value : edit.value;
            for (int step = 0; step < 16; ++step)
                if (step == edit.step || (edit.flags & StepEdit::AllSteps))
                    table[step] = reset ? 0 : std::clamp(reference_[step] + way, -1.0f / 3, 1.0f / 3);
            keepInOrder(table, edit.step);
        }
        setTemplate(table);
        rename(grooveName_.ends_with('*') ? grooveName_ : grooveName_ + '*');
    }

    SharedGrooveTable template_, published_;  // quarter notes
    GrooveTable reference_{};                 // what relative edits add to
    std::string accentName_, grooveName_ = builtIns[0].name;
    PendingBits notices_;
    Answers answers_;
};

const RegisteredModule<KillerMasterGroove> registered("KillerMasterGroove", MidiModule);

}  // namespace
}  // namespace Zov::N4
