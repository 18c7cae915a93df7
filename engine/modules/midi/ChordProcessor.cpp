// Makes an accompaniment of the keys from 48 on: finds their chord, voices it, and strums or picks it by one of twelve
// patterns, which the keys 36 to 47 choose.
#include <algorithm>

#include "engine/core/N4Instance.h"
#include "engine/core/commonTypes.h"
#include "engine/core/expandedTable.h"
#include "engine/core/registry.h"
#include "engine/modules/midi/chords/chordModels.h"

namespace Zov::N4::chords {
namespace {

using P = ChordPlayer;

const kxParameterTypeString definitionType{"Detect|Create|Detect/Correct"};
const kxParameterTypeString scaleKindType{"Major|Minor"};
const kxParameterTypeString rootType{"C|C#|D|D#|E|F|F#|G|G#|A|A#|B"};
const kxParameterTypeString addType{"Never|Few|Some|Many"};
const kxParameterTypeString layoutType{"Wide|Piano|Guitar|Strings|Brass|3-Note|2-Note|Octaves"};
const kxParameterTypeString transposeType{"-1 Oct.|0 Oct.|1 Oct.|2 Oct.|3 Oct."};
const kxParameterTypeString modeType{"Manual|Arpeggio"};  // only stored
const kxParameterTypeExp chordTimeType{0.01f, 1, nullptr, "s"};
const kxParameterTypeString humanizeType{"Velocity|Timing|Velo+Time"};
const kxParameterTypeString correctType{"Kept|Choked|Retuned"};
const kxParameterTypeString bassType{"C1|C#1|D1|D#1|E1|F1|F#1|G1|G#1|A1|A#1|B1|C2"};
const kxParameterTypeString gridType{"1/32|1/16T|1/16|1/8T|1/8"};

// clang-format off
const auto parameters = expandedTable(P::ParameterCount, {
    {P::Active,           "Active",           0, 1,     "Modul Active",          &onOffType},
    {P::Latch,            "Latch",            0, 0,     "Latch",                 &onOffType},
    {P::Speed,            "Speed",            0, 0.5f,  "Speed",                 &phraseSpeedType},
    {P::SyncMode,         "Sync",             0, 0,     "Sync Mode",             &syncType},
    {P::ChordMode,        "ChordMode",        0, 0,     "Chord Definition Mode", &definitionType},
    {P::Scale,            "Scale",            0, 1,     "Scale Type",            &scaleKindType},
    {P::Root,             "Root",             0, 0,     "Root Note",             &rootType},
    {P::Add76,            "Add76",            0, 0,     "Add 7th or 6th",        &addType},
    {P::Add9,             "Add9",             0, 0,     "Add 9th",               &addType},
    {P::Spread,           "ChordLayout",      0, 0,     "Chord Layout",          &layoutType},
    {P::Transpose,        "Transpose",        0, 0.21f, "Transpose",             &transposeType},
    {P::Mode,             "Mode",             0, 1,     "Playing Mode",          &modeType},
    {P::ChordTime,        "ChordTime",        0, 0,     "Chord Time",            &chordTimeType},
    {P::Groove,           "GrooveMode",       0, 0,     "Groove Mode",           &grooveModeType},
    {P::GrooveDepth,      "GrooveDepth",      0, 1,     "Groove",                &percentType},
    {P::HumanizeDepth,    "HumanizeDepth",    0, 0.3f,  "Humanize Depth",        &percentType},
    {P::HumanizeMode,     "HumanizeMode",     0, 0,     "Humanize Mode",         &humanizeType},
    {P::CorrectMode,      "CorrectMode",      0, 0.5f,  "Keep/Choke/Retune wrong held Notes", &correctType},
    {P::BassLimit,        "BassLimit",        0, 0.4f,  "Lowest Bass Key",       &bassType},
    {P::AutoInversion,    "AutoInversion",    0, 1,     "Automatic Inversion",   &onOffType},
    {P::Dummy1,           "DUMMY1",           0, 0,     " "},
    {P::Dummy2,           "DUMMY2",           0, 0,     " "},
    {P::FirstPhrase,      "Phrase%",          0, 0,     "Phrase %"},
    {P::RandDepth,        "RandDepth",        0, 0.5f,  "B.E.T.U.N. Depth",      &percentType},
    {P::RandArpeggio,     "RandParamReorder", 0, 1,     "B.E.T.U.N. Phrase",     &onOffType},
    {P::RandVelocity,     "RandParamVelo",    0, 1,     "B.E.T.U.N. Level",      &onOffType},
    {P::RandStrum,        "RandParamType",    0, 0,     "B.E.T.U.N. Chord-Type", &onOffType},
    {P::Grid,             "Grid",             0, 0.6f,  "Edit Grid",             &gridType},
});
// clang-format on

// Data keys beyond the table.
enum {
    EditorState = 40,
    ChordName,
    KeySpreadText,
    Import,
    PressPlay,
    PressStop,
    Transport,
    PlayPosition,  // float, quarter notes
    PatternModel,
    BankModel,
    PatternTitle,
};

constexpr int randomizeSteps = 30;

class ChordProcessor final : public ChordPlayer {
public:
    ChordProcessor(kxDSP* owner, kxStreamInfo* stream) : ChordPlayer(owner, stream) {
        setParameterTable(parameters.data(), Dummy1, ParameterCount);
    }

    void setParameter(int index, float value) override {
        ChordPlayer::setParameter(index, value);
        if (index >= RandArpeggio && index <= RandStrum) patterns_.endSeries();
        if ((index == Scale || index == Root) && stepOf(ChordMode) != Detect) notices_.raise(ScaleSet);
    }

    bool setData(int key, const void* bytes, int length) override {
        if (key >= FirstPhrase && key < RandDepth) {
            patterns_.load(key - FirstPhrase, ChordPattern::read(imageOf(bytes, length)).value_or(ChordPattern{}));
            return true;
        }
        switch (key) {
            case EditorState:
                return withValue<std::array<char, 64>>(bytes, length,
                                                       [this](const auto& state) { editorState_ = state; });
            case Import: return import(imageOf(bytes, length));
            case PressPlay: return ChordPlayer::setData(SequencerKey::Play, bytes, length);
            case PressStop: return ChordPlayer::setData(SequencerKey::Stop, bytes, length);
            case SequencerKey::Scale:
                if (const auto message = exactValueOf<ScaleMessage>(bytes, length)) followScale(*message);
                return true;
            case SequencerKey::Play:
            case SequencerKey::Stop:
            case SequencerKey::PreRender:
            case PatchKey::PartEntry: return ChordPlayer::setData(key, bytes, length);
            default: return false;
        }
    }

    const void* getData(int key, int& length) override {
        if (key >= FirstPhrase && key < RandDepth)
            return answers_.copy(key, patterns_[key - FirstPhrase].image(), length);
        switch (key) {
            case ChordName: return answerField<16>(key, chord().name(), length);
            case KeySpreadText: {
                const auto milliseconds = static_cast<int>(keySpread() * 1000.0 / stream_->sampleRate());
                return answerField<64>(key, std::to_string(milliseconds) + " ms", length);
            }
            case Transport: return ChordPlayer::getData(SequencerKey::Transport, length);
            case PlayPosition:
                return isRunning() ? answers_.copy(key, static_cast<float>(playPosition() / speed()), length)
                                   : noAnswer(length);
            case PatternModel: length = sizeof model_; return static_cast<AbstractPatternDataModel*>(&model_);
            case BankModel: length = sizeof bank_; return static_cast<AbstractMultiPatternModel*>(&bank_);
            case PatternTitle: return answerField<16>(key, "Pattern " + std::to_string(currentPattern() + 1), length);
            case DataKey::ActivityLayout: return answers_.copy(key, std::array{0, 1, 2, 1, 4}, length);
            case DataKey::Activity: {
                const Chord shown = isRunning() ? chord() : Chord{};
                return answers_.copy(key, std::array{shown.root + 1, shown.type + 1}, length);
            }
            default: return ChordPlayer::getData(key, length);
        }
    }

    void pollObserver() override {
        const unsigned notices = notices_.take(ChordDefined | Stopped | ScaleSet | PatternSelected | SoundingChanged);
        if (notices & ChordDefined) report(kxObserver::DataChanged, ChordName);
        if (notices & (PatternSelected | Stopped)) report(kxObserver::DataChanged, PatternTitle);
        model_.followPart();
        if (isRunning() || (notices & SoundingChanged)) model_.positionChanged();
        if (notices & PatternSelected) bank_.selectionChanged();
        if (notices & ScaleSet) tellScale(scale());
        ChordPlayer::pollObserver();
    }

private:
    template <std::size_t size>
    const void* answerField(int key, const std::string& text, int& length) {
        std::array<char, size> field{};
        text.copy(field.data(), size - 1);
        return answers_.copy(key, field, length);
    }

    bool import(ImageView image) {
        const auto file = readSequenceFile(image);
        const ChordPattern pattern = file ? importPattern(*file, barLengthOf(*stream_)) : ChordPattern();
        if (pattern.count() > 0) patterns_.replace(currentPattern(), pattern);
        return pattern.count() > 0;
    }

    void followScale(const ScaleMessage& message) {
        if (!instance()) return;
        const ScaleMessage taken{std::clamp(message.type, 0, 1), pitchClass(message.root)};
        receiveScale(taken);
        instance()->setChildParameter(this, ChordMode, definitionType.valueOfStep(Create));
        instance()->setChildParameter(this, Scale, scaleKindType.valueOfStep(taken.type));
        instance()->setChildParameter(this, Root, rootType.valueOfStep(taken.root));
    }

    PatternEdits<ChordPattern> patterns_{randomizeSteps, [this](int slot) {
                                             publish(slot, patterns_[slot]);
                                             model_.contentChanged();
                                         }};
    ChordSeqPatternModel model_{*this, patterns_};
    ChordSeqMultiPatternModel bank_{*this, patterns_};
    std::array<char, 64> editorState_{};  // only kept
};

const RegisteredModule<ChordProcessor> registered("ChordProcessor", MidiModule);

}  // namespace
}  // namespace Zov::N4::chords
