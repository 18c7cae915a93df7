// Other temperaments: moves each note by what one of two scales tells for its degree.
#include <algorithm>
#include <array>
#include <bit>
#include <cmath>

#include "engine/content/content.h"
#include "engine/core/N4MidiPart.h"
#include "engine/core/commonTypes.h"
#include "engine/core/registry.h"
#include "engine/patterns/Image.h"
#include "framework/keyedData.h"

namespace Zov::N4 {
namespace {

enum { Length, Root, Depth, Mode, Select, ScaleA, ScaleB, CommentA, CommentB, ParameterCount };
enum { LoadA = 10, LoadB, LoadedLength, LastDegree, RotateDown, RotateUp };  // data keys beyond the table

constexpr int mostDegrees = 128;
constexpr float defaultLength = 0.086f;  // 12

const kxParameterTypeInt lengthType{1, mostDegrees - 1, "%d", "Notes"};
const kxParameterTypeNote rootType;
const kxParameterTypeFloat depthType{0, 200, "%.1f", "%"};
const kxParameterTypeString modeType{"Transpose|Re-pitch only"};
const kxParameterTypeString selectType{"Scale A|Scale B|Playing Direction"};

// clang-format off
const ParameterRecord parameters[] = {
    {Length,   "Length",   0, defaultLength, "Length",       &lengthType},
    {Root,     "Root",     0, 0,             "Root",         &rootType},
    {Depth,    "Depth",    0, 0.5f,          "Depth",        &depthType},
    {Mode,     "Mode",     0, 0,             "Mode",         &modeType},
    {Select,   "Select",   0, 0,             "Select Scale", &selectType},
    {ScaleA,   "ScaleA",   0, 0},
    {ScaleB,   "ScaleB",   0, 0},
    {CommentA, "CommentA", text, 0},
    {CommentB, "CommentB", text, 0},
};
// clang-format on

constexpr float byteOrderMark = 1;  // stands before the deviations of a list

float reversed(float value) {
    auto bytes = std::bit_cast<std::array<char, sizeof value>>(value);
    std::ranges::reverse(bytes);
    return std::bit_cast<float>(bytes);
}

struct Scale {
    bool set(std::span<const float> first) {  // the other degrees stay
        if (!std::ranges::all_of(first, [](float semitones) { return std::abs(semitones) <= 128; })) return false;
        std::copy(first.begin(), first.end(), deviations.begin());
        return true;
    }

    bool read(ImageView list) {
        float mark = 0;
        if (!takeFrom(list, mark) || (mark != byteOrderMark && reversed(mark) != byteOrderMark)) return false;
        std::vector<float> values;
        for (float value; values.size() < mostDegrees && takeFrom(list, value);)
            values.push_back(mark == byteOrderMark ? value : reversed(value));
        return !values.empty() && set(values);
    }

    std::vector<float> list(int length) const {
        std::vector<float> values(1 + length, byteOrderMark);
        std::copy_n(deviations.begin(), length, values.begin() + 1);
        return values;
    }

    std::array<Relaxed<float>, mostDegrees> deviations;  // semitones off equal temperament
    std::string comment;
};

class TuningScales final : public N4MidiPart {
public:
    TuningScales(kxDSP* owner, kxStreamInfo* stream) : N4MidiPart(owner, stream) {
        setParameterTable(parameters, ScaleA, ParameterCount);
        for (const int blackKey : {1, 3, 6, 8, 10}) scales_[0].deviations[blackKey] = -1;
    }

    bool prepare(kxStreamInfo* stream) override {
        applyParameters();
        usesB_ = false;
        lastDegree_ = lastNote_ = 0;
        return N4MidiPart::prepare(stream);
    }

    bool midiIn(MidiEvent& event) override {
        MidiEvent passed = event;
        if (event.status == MidiEvent::NoteStart) tune(passed);
        N4MidiPart::midiIn(passed);
        return true;
    }

    bool setData(int key, const void* bytes, int length) override {
        switch (key) {
            case ScaleA:
            case ScaleB: return scales_[key - ScaleA].read(imageOf(bytes, length));
            case CommentA:
            case CommentB: scales_[key - CommentA].comment = length < 2 ? "" : textOf(bytes, length); return true;
            case LoadA:
            case LoadB: return load(scales_[key - LoadA], textOf(bytes, length));
            case RotateDown:
            case RotateUp: rotate(key == RotateUp); return true;
            default: return N4MidiPart::setData(key, bytes, length);
        }
    }

    const void* getData(int key, int& length) override {
        switch (key) {
            case ScaleA:
            case ScaleB: return answers_.copy(key, scales_[key - ScaleA].list(stepOf(Length)), length);
            case CommentA:
            case CommentB: return answer(scales_[key - CommentA].comment, length);
            case LoadedLength: return answer(loadedLength_, length);
            case LastDegree: return answers_.copy<std::int32_t>(key, lastDegree_, length);
            default: return noAnswer(length);
        }
    }

private:
    void tune(MidiEvent& note) {
        if (const int selected = stepOf(Select); selected < 2)
            usesB_ = selected == 1;
        else if (note.data1 != lastNote_)
            usesB_ = note.data1 < lastNote_;
        lastNote_ = note.data1;

        const int length = stepOf(Length);
        const int degree = ((note.data1 + note.transposition - stepOf(Root)) % length + length) % length;
        lastDegree_ = usesB_ ? -(degree + 1) : degree + 1;
        const float deviation = scales_[usesB_].deviations[degree] * 2 * getParameter(Depth);
        const float whole = stepOf(Mode) == 0 ? std::floor(deviation + 0.5f) : 0;
        note.transposition += static_cast<int>(whole);
        note.finePitch += deviation - whole;
    }

    bool load(Scale& scale, const std::string& path) {
        const auto item =
            content::loadUsable(context() ? context()->content : nullptr, path.c_str(), content::Kind::tuning);
        if (!item) return false;
        const auto& tuning = *static_cast<const TuningRecord*>(item->data());
        if (tuning.steps < 1 || tuning.steps > mostDegrees) return true;
        if (!scale.set({tuning.deviations(), tuning.deviations() + tuning.steps})) return false;
        scale.comment = tuning.description();
        loadedLength_ = lengthType.valueOfStep(tuning.steps);
        return true;
    }

    void rotate(bool up) {
        const int length = stepOf(Length);
        for (Scale& scale : scales_) {
            const auto first = scale.deviations.begin();
            std::rotate(first, first + (up ? length - 1 : 1), first + length);
        }
    }

    std::array<Scale, 2> scales_;
    float loadedLength_ = defaultLength;  // for the editor to set Length to
    bool usesB_ = false;
    int lastNote_ = 0;
    Relaxed<int> lastDegree_ = 0;  // counted from 1; negative in scale B
    Answers answers_;
};

const RegisteredModule<TuningScales> registered("TuningScales", MidiModule);

}  // namespace
}  // namespace Zov::N4
